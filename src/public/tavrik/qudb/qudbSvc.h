#pragma once

#include <string>
#include <typeinfo>

#include <tavrik/lib/qudb/connection.h>
#include <tavrik/qudb/callbackCtx.h>
#include <tavrik/service/logger.h>
#include <tavrik/system/serverSocket.h>

namespace Tavrik::Qudb {

// Puts a database on the network: it publishes to the peers that it accepts, and mounts paths of
// those that it connects to. A connection is named by its element, "/db/connection/#N/". One that
// fails is forgotten, and never made again. What the database refuses is thrown as a QudbError.
//
// Any thread; Init, Listen, Connect and CreateCallbackCtx need one that is enlisted in a pool.
//
// There is no login, and TLS keeps nobody out: it accepts any client certificate, and none. Whoever
// reaches a listening socket is the user "__qudb_subscriber__", and reads and writes all that the
// schema's QUDB_PERM_ flags allow. Who may write or run commands can also use up the host's memory
// or the database's map. So it is for trusted peers: listen on the loopback address or on a Unix
// socket, or give the database a security policy.
//
// The setting, with its default:
//
//    tavrik/qudb/maxConnectionCount   100   with so many connections, those of Connect included,
//                                           further peers are closed; below 1 there is no limit
//
// An accepted peer is also closed when it sends a message above 64 MiB, and when it takes more than
// 360 s to read one.
//
// A write to what is mounted holds its thread until the owner answers, for up to 180 s, or while a
// large message is arriving. So agents that mount each other, and the middle of a chain whose owner
// hangs, can run out of workers.
class TAVRIK_API QudbSvc : public virtual Object {
public:
   // Borrowed.
   virtual QudbDb* GetQudbDb() = 0;

   // Greets the publisher at the other end and returns the connection's path. `flag` is 0 or
   // QUDB_CNX_VALIDATE_SCHEMA. The stream is closed with the connection, or when this fails. Each
   // such connection has a thread.
   virtual std::string Connect(System::Stream* stream, int flag) = 0;
   // Also unsets what it had mounted. Whoever is waiting for the peer's answer has a second left,
   // and so long this may take. A connection of Connect that has failed keeps its element and its
   // mounts until this is called.
   virtual void RemoveConnection(std::string const& path) = 0;
   // Throws the code that the connection has failed with; QUDB_E_PIPE_BROKEN when it is gone.
   virtual void CheckConnection(std::string const& path) = 0;
   // That of the connection's stream. Both are null for an unknown path and an ended connection.
   virtual void GetConnectionBindingInfo(std::string const& path, std::type_info const& type,
                                         Ref<System::BindingInfo>& local,
                                         Ref<System::BindingInfo>& peer) = 0;

   // As Qudb_Mount, for at most 5 s, and Qudb_Unmount. They wait for a worker of the pool; a thread
   // that is enlisted gives up when that shuts down. An empty `localPath` unmounts all of the
   // connection's mounts.
   virtual void Mount(std::string const& connectionPath, std::string const& remotePath,
                      std::string const& localPath) = 0;
   virtual void Unmount(std::string const& connectionPath, std::string const& localPath,
                        bool doUnset) = 0;

   // Accepts peers until the socket is closed.
   virtual void Listen(System::ServerSocket* socket) = 0;
   virtual void CreateCallbackCtx(Ref<CallbackCtx>& out) = 0;

   // Comes first: from now on the service notices the end of connections. It lives until Exit.
   virtual void Init() = 0;
   // Closes the listening sockets. Connections stay open. Harmless without Init, and twice.
   virtual void Exit() = 0;
};

// Takes a reference to `db`. With null the service makes a database of its own, whose connections
// end when the service goes.
TAVRIK_API void CreateQudbSvc(Service::Logger* logger, QudbDb* db, Ref<QudbSvc>& out);

}
