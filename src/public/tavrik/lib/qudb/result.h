#pragma once

#include <tavrik/lib/basicTypes.h>

// What the functions of the database return. Negative codes are failures. 0 is success and, for a
// question, "yes"; 1 is a successful "no": not set, nothing more, nothing to do.
enum : int {
   QUDB_S_SNAPSHOT_MASTER_CHANGED = 3,
   QUDB_S_NO_SCHEMA = 2,
   QUDB_S_FALSE = 1,
   QUDB_S_OK = 0,
   QUDB_E_FAIL = -1,
   QUDB_E_NO_SCHEMA = -2,
   QUDB_E_NOT_IMPLEMENTED = -3,
   QUDB_E_ROOT_OP = -4,
   QUDB_E_EXISTS = -5,
   QUDB_E_BAD_ARG = -6,
   QUDB_E_NO_MEMORY = -7,
   QUDB_E_ALREADY_SUBSCRIBED = -8,
   QUDB_E_BAD_POINTER = -9,
   QUDB_E_BAD_TYPE = -10,
   QUDB_E_TYPE_MISMATCH = -11,
   QUDB_E_SNAPSHOT_MASTER_CHANGED = -12,
   QUDB_E_SCHEMA_MISMATCH = -13,
   QUDB_E_PIPE_BROKEN = -14,
   QUDB_E_NOT_LOCAL = -15,
   QUDB_E_BAD_PATH = -16,
   QUDB_E_NESTED_XREF = -17,
   QUDB_E_NULL_XREF = -18,
   QUDB_E_ONEOF_CONFLICT = -19,
   QUDB_E_STALE = -20,
   QUDB_E_IN_TRANSACTION = -21,
   QUDB_E_CIRCULAR_XREF = -22,
   QUDB_E_BUFFER_TOO_SMALL = -23,
   QUDB_E_NOT_IN_TRANSACTION = -24,
   QUDB_E_PIPE_WOULD_BLOCK = -26,
   QUDB_E_PIPE_EOM = -27,
   QUDB_E_PIPE_BAD_VERSION = -28,
   QUDB_E_PIPE_BAD_TOKEN = -29,
   QUDB_E_DISTRIBUTED_COMMIT = -30,
   QUDB_E_PIPE_WRITE_FAILED = -31,
   QUDB_E_PIPE_READ_FAILED = -32,
   QUDB_E_PIPE_READ_ERROR = -33,
   QUDB_E_NULL_POLL = -34,
   QUDB_E_NULL = -35,
   QUDB_E_NOT_NULL = -36,
   QUDB_E_ACCESS_DENIED = -37,
   QUDB_E_BAD_SUBJECT_SID = -38,
   QUDB_E_BAD_OBJECT_SID = -39,
   QUDB_E_NO_CALLBACK = -40,
   QUDB_E_TIMEOUT = -41,
   QUDB_E_SHM_NOT_FORMATTED = -42,
   QUDB_E_BAD_STATE = -43,
   QUDB_E_MESSAGE = -44,
   QUDB_E_CONNECT_FAILED = -45,
   QUDB_E_LAUNCH_FAILED = -46,
   QUDB_E_NO_SUBPOLICY = -47,
   QUDB_E_CANCELLED = -48,
   QUDB_E_WRONG_PROCESS = -49,
   QUDB_E_IN_PROGRESS = -50,
   QUDB_E_NO_PEER = -51,
   QUDB_E_BAD_SUBSCRIPTION = -52,
   QUDB_E_HOST_ONLY = -53,
   QUDB_E_NEED_KEY = -54,
   QUDB_E_FILE_NOT_FOUND = -55,
   QUDB_E_ASYNC_PENDING = -56,
   QUDB_E_MSG_DISPLAYED = -57,
   QUDB_E_FILE_CORRUPT = -58,
};

extern "C" {

// A constant text, also for an unknown code. Any thread.
TAVRIK_API char const* Qudb_GetErrorText(int code);

// Appends to the process's trace file, "qudb-<thread>.log" in $TMPDIR (else /tmp/), which the first
// call makes for its owner alone. Where that fails, traces go to standard error. Any thread.
TAVRIK_API void QudbTraceLog(char const* format, ...) TAVRIK_PRINTF(1, 2);

// Traces a message that a connection sent or received.
TAVRIK_API void QudbTraceLogCmd(struct QudbCnx const* connection, Bool sent, char const* message);
}
