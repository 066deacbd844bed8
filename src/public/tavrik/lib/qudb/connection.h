#pragma once

#include <tavrik/lib/qudb/db.h>
#include <tavrik/lib/qudb/pipe.h>

// Connections between databases. The publisher serves its paths, as far as their QUDB_PERM_ flags
// and the security policy allow; the subscriber mounts them, reads its copy and writes through.
//
// Each end is an element "/db/connection/#N/", whose path names it in these calls. When a
// connection fails, a publisher's element goes, and with it the connection. A subscriber's stays
// until it is removed, with the code in "lastError". Qudb_RemoveConnection (db.h) also unsets what
// was mounted; when another thread is at work in the connection, that thread does so as it leaves.
//
// Any thread of any process that shares the database; the caller doesn't hold the database's lock.
// The work is done in the process that added the connection: when that has ended, calls give
// QUDB_E_PIPE_BROKEN. A process that is killed while it writes to a mount leaves the connection's
// element in the map for good. Buffers for paths hold QUDB_MAX_PATH bytes.

enum : unsigned {
   // The peer's schema is only compared with the local one. Values without a local node are
   // skipped.
   QUDB_CNX_VALIDATE_SCHEMA = 1,
};

// Whom the authentication daemon is asked for.
enum : int { QUDB_CNX_KIND_SERVERD = 2, QUDB_CNX_KIND_PROXY = 3 };

extern "C" {

// Takes references on `pipe` and `poll`. The peer acts as `user`, which may be null. A subscriber
// waits for the publisher's greeting, 180 s a step. After a failure nothing is left.
TAVRIK_API int Qudb_AddConnection2Ex(QudbDb* db, int isPublisher, IQudbPipe2* pipe, IQudbPoll* poll,
                                     char const* user, unsigned flags, char* outPath);
// The same through QudbPipe2_AllocOnPipe.
TAVRIK_API int Qudb_AddConnectionEx(QudbDb* db, int isPublisher, QudbPipe* pipe, IQudbPoll* poll,
                                    char const* user, unsigned flags, char* outPath);
TAVRIK_API int Qudb_AddConnection_Secure(QudbDb* db, int isPublisher, QudbPipe* pipe,
                                         IQudbPoll* poll, char const* user, char* outPath);
TAVRIK_API int Qudb_AddConnection(QudbDb* db, int isPublisher, QudbPipe* pipe, IQudbPoll* poll,
                                  char* outPath);

// Sends what a publisher, or with null every one, has pending, and waits until it is gone. 1 when
// the path names no publisher.
TAVRIK_API int Qudb_FlushConnection(QudbDb* db, char const* path);

// Makes the peer's `remotePath` appear at `localPath`, in place of what was there. Waits with the
// context's wait function (QUDB_E_NO_CALLBACK without one) while the connection's poll object does
// the work. QUDB_E_FAIL when the connection has mounted either path already;
// QUDB_E_ALREADY_SUBSCRIBED inside or above another mount; QUDB_E_TIMEOUT; or the publisher's
// refusal, which also ends the connection.
//
// Cross references and derived nodes that the publisher declares lead only into the mounts of this
// connection: a path that runs elsewhere through one gives QUDB_E_BAD_PATH.
TAVRIK_API int Qudb_Mount(QudbCtx* ctx, char const* connectionPath, char const* remotePath,
                          char const* localPath, int timeoutMs);
// Ends the mount at `localPath`, or with null all of the connection's. Without `doUnset` the copy
// stays as local data. Waits like Qudb_Mount, for at most 10 s.
TAVRIK_API int Qudb_Unmount(QudbCtx* ctx, char const* connectionPath, char const* localPath,
                            Bool doUnset);

// Subscriber connections through the authentication daemon, for the context's database and user.
// `poll` is one of the host's, as QudbPipe2_AllocOnPipe needs it: that of IQudbPoll_Alloc won't do.
// QUDB_E_MESSAGE comes with a text in `outError`, which the caller frees. Any other kind than those
// named ends the process.
//
// Port 0 is 902. `requireTls` counts for QUDB_CNX_KIND_PROXY. With TLS, the peer's certificate must
// be for the host identity that the daemon names, or else for `host`.
TAVRIK_API int QudbCnx_ConnectStreams(QudbCtx* ctx, IQudbPoll* poll, char const* host, int port,
                                      int kind, char const* ignored, char const* user,
                                      char const* password, Bool requireTls, char* outPath,
                                      char** outError);
// Only QUDB_CNX_KIND_SERVERD.
TAVRIK_API int QudbCnx_ConnectLocal(QudbCtx* ctx, IQudbPoll* poll, int kind, char const* ignored,
                                    char* outPath, char** outError);
// Not provided: ends the process.
TAVRIK_API int QudbCnx_ConnectHttp();
}
