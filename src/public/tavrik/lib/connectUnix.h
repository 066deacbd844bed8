#pragma once

#include <tavrik/lib/connect.h>

// Both ends of handing a connection over to a process of this machine, and the run directory
// (Cnx_SetRunDirectory) in which they meet. What has to be done there as root is done so by the
// calling thread, where the process may. Failures are logged. Any thread.
extern "C" {

// The receiver.

// Calls nest. The first makes the process's socket directory, whose name ends in `id` (0: the
// process id); the last Cnx_ListenExit removes it with all that is in it.
TAVRIK_API Bool Cnx_ListenInit(int id);
TAVRIK_API Bool Cnx_ListenExit();
// A fresh socket directory; its path as a new text, or null. The prefix of its name may be null.
TAVRIK_API char* Cnx_CreateSocketDir(char const* prefix);
TAVRIK_API Bool Cnx_RemoveSocketDir(char const* prefix);

// With `use`: leads senders from the configuration, a path or a mere name, to this process's socket
// directory. False while another process has it, whose listener `serverName` then sees one accept
// fail. Without: gives the configuration up, if it is this process's.
TAVRIK_API Bool Cnx_UseConfigFile(char const* configPath, Bool use, char const* serverName);

// Makes `listener` listen: for hand-overs under the name of local parameters, or on the TCP port of
// remote ones. When Cnx_GetWaitFD is readable, Cnx_CompleteAsyncOperation takes a connection; it
// waits up to 20 seconds for a hand-over. Only TCP failures reach Cnx_GetLastError.
TAVRIK_API Bool Cnx_PrepareToListen(ConnectParams const* params, CnxConnection* listener);
// Removes the socket's file. The socket is closed with its handle.
TAVRIK_API Bool Cnx_StopListening(ConnectParams const* params);

// The sender.

// A non-blocking socket to the configuration's listener; `socketName` is its name and "-fd". -1
// when there is no listener or its queue is full, -2 for other failures.
TAVRIK_API int CnxUnix_ConnectToSocket(char const* configName, char const* socketName);
// The same, but waits for room in the queue and for the listener's greeting.
TAVRIK_API int CnxUnix_FindSocket(char const* configName, char const* socketName, int seconds);
// Hands a copy of `descriptor` over in the name of the process's real user; 0 or -1. The caller
// then closes `socket`. A null `ip` is "local"; `sessionId` may be null.
TAVRIK_API int CnxUnix_PassFD(int socket, int descriptor, char const* ip, Bool ssl, Bool proxy,
                              char const* sessionId);
// Both ends are non-blocking, or -1.
TAVRIK_API Bool Cnx_CreateSocketPair(int* first, int* second);
// Not on this platform: ends the process.
TAVRIK_API int CnxUnix_FindQUKSocket();

// A configuration's files.

// The paths of its link and of its lock, as new texts.
TAVRIK_API char* CnxUnix_HashCfg(char const* configPath);
TAVRIK_API char* QUAuthdConfigLockPath(char const* configPath);
TAVRIK_API Bool CnxUnix_AcquireLock(char const* configPath, int seconds);
TAVRIK_API Bool CnxUnix_ReleaseLock(char const* configPath);
// The link that leads from a socket directory back to its configuration.
TAVRIK_API void CnxUnix_GetCfgBackLink(char const* socketDirectory, char* buffer, size_t size);
TAVRIK_API Bool CnxUnix_UseCfgBackLink(char const* configPath, Bool create);
}
