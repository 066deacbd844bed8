#include <tavrik/lib/qudb/result.h>

char const* Qudb_GetErrorText(int code) {
   // clang-format off
   switch (code) {
      case QUDB_S_SNAPSHOT_MASTER_CHANGED: return "The master of a snapshot has changed";
      case QUDB_S_NO_SCHEMA: return "Schema path not found";
      case QUDB_S_FALSE: return "False";
      case QUDB_S_OK: return "OK";
      case QUDB_E_FAIL: return "QUDB failure";
      case QUDB_E_NO_SCHEMA: return "Schema path not found";
      case QUDB_E_NOT_IMPLEMENTED: return "Not implemented";
      case QUDB_E_ROOT_OP: return "Illegal operation occurred at the root node";
      case QUDB_E_EXISTS: return "File or directory already exists";
      case QUDB_E_BAD_ARG: return "Invalid argument";
      case QUDB_E_NO_MEMORY: return "Not enough memory";
      case QUDB_E_ALREADY_SUBSCRIBED: return "Already subscribed";
      case QUDB_E_BAD_POINTER: return "Invalid pointer";
      case QUDB_E_BAD_TYPE: return "Invalid type";
      case QUDB_E_TYPE_MISMATCH: return "Type mismatch";
      case QUDB_E_SNAPSHOT_MASTER_CHANGED: return "The master of a snapshot has changed";
      case QUDB_E_SCHEMA_MISMATCH: return "Schema mismatch";
      case QUDB_E_PIPE_BROKEN: return "Pipe connection has been broken";
      case QUDB_E_NOT_LOCAL: return "Not a local path";
      case QUDB_E_BAD_PATH: return "Invalid path";
      case QUDB_E_NESTED_XREF: return "Nested cross reference";
      case QUDB_E_NULL_XREF: return "Null cross reference";
      case QUDB_E_ONEOF_CONFLICT: return "A one-of constraint has been violated";
      case QUDB_E_STALE: return "Stale data";
      case QUDB_E_IN_TRANSACTION: return "Transaction is already in progress";
      case QUDB_E_CIRCULAR_XREF: return "Circular cross reference";
      case QUDB_E_BUFFER_TOO_SMALL: return "The supplied buffer is too small";
      case QUDB_E_NOT_IN_TRANSACTION: return "Not in transaction";
      case QUDB_E_PIPE_WOULD_BLOCK: return "Pipe: Would block";
      case QUDB_E_PIPE_EOM: return "Pipe: End of message";
      case QUDB_E_PIPE_BAD_VERSION: return "Pipe: Bad version";
      case QUDB_E_PIPE_BAD_TOKEN: return "Pipe: Bad token";
      case QUDB_E_DISTRIBUTED_COMMIT: return "Cannot commit across distributed paths";
      case QUDB_E_PIPE_WRITE_FAILED: return "Pipe: Write failed";
      case QUDB_E_PIPE_READ_FAILED: return "Pipe: Read failed";
      case QUDB_E_PIPE_READ_ERROR: return "Pipe: Read error";
      case QUDB_E_NULL_POLL: return "QUDB: Null poll";
      case QUDB_E_NULL: return "QUDB: Null";
      case QUDB_E_NOT_NULL: return "QUDB: Not null";
      case QUDB_E_ACCESS_DENIED: return "No permission to perform this operation";
      case QUDB_E_BAD_SUBJECT_SID: return "Invalid subject SID";
      case QUDB_E_BAD_OBJECT_SID: return "Invalid object SID";
      case QUDB_E_NO_CALLBACK: return "A needed callback function was not provided";
      case QUDB_E_TIMEOUT: return "The operation has timed out";
      case QUDB_E_SHM_NOT_FORMATTED: return "The provided shared memory was not formatted";
      case QUDB_E_BAD_STATE: return "Operation inconsistent with current state";
      case QUDB_E_MESSAGE: return "Message";
      case QUDB_E_CONNECT_FAILED: return "Failed to connect to peer process";
      case QUDB_E_LAUNCH_FAILED: return "Failed to launch peer process";
      case QUDB_E_NO_SUBPOLICY: return "No security sub-policy for the given path";
      case QUDB_E_CANCELLED: return "Operation cancelled";
      case QUDB_E_WRONG_PROCESS: return "Method called from the wrong process";
      case QUDB_E_IN_PROGRESS: return "The requested operation is already in progress";
      case QUDB_E_NO_PEER: return "Cannot find a valid peer process to connect to";
      case QUDB_E_BAD_SUBSCRIPTION: return "Bad subscription path or no longer subscribed";
      case QUDB_E_HOST_ONLY: return "The device can only be used on the host";
      case QUDB_E_NEED_KEY: return "A needed key was not supplied";
      case QUDB_E_FILE_NOT_FOUND: return "File not found";
      case QUDB_E_ASYNC_PENDING: return "An asynchronous commit has yet to complete";
      case QUDB_E_MSG_DISPLAYED: return "Message has already been displayed";
      case QUDB_E_FILE_CORRUPT: return "QUX file is corrupt";
      default: return "Unrecognized QUDB error code";
   }
   // clang-format on
}
