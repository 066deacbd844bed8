#pragma once

#include <typeinfo>

#include <tavrik/http/connectionSpec.h>
#include <tavrik/system/stream.h>

namespace Tavrik::Http {

// Opens connections, and keeps those that are handed back. One that the server closes meanwhile, or
// on which it sends something, is dropped; so are all when their thread pool ends. A pool lives at
// least as long as it keeps any. A connection to a named pipe stays that of the user who has opened
// it, whoever takes it later. None is kept over the streams of a host program's own SystemFactory.
// Any thread may use the pool.
class TAVRIK_API HttpConnectionPool : public virtual Object {
public:
   // The one that was handed back last for this very specification, or else a new one. Resolving,
   // connecting, tunnel and handshake run in the caller's thread, which has to be enlisted in a
   // thread pool. The stream has no timeouts.
   virtual void GetConnection(ConnectionSpec* spec, Ref<System::Stream>& out) = 0;
   // No read or write may be outstanding. Beyond the capacity, the connection that has waited
   // longest is closed, and its specification's binding information is forgotten. A stream that no
   // pool has made is a TypeMismatchException.
   virtual void ReturnConnection(System::Stream* stream) = 0;
   // Closes the idle connections of `spec` and forgets its binding information. Null: closes
   // all idle connections and forgets nothing.
   virtual void PurgeConnections(ConnectionSpec* spec) = 0;
   // Of the connection that was opened last for `spec`. Both are null unless both ends
   // are known. The type is that of TCPBindingInfo, NamedPipeBindingInfo or SSLBindingInfo; another
   // one ends the process.
   virtual void GetBindingInfo(ConnectionSpec* spec, std::type_info const& type,
                               Ref<System::BindingInfo>& local, Ref<System::BindingInfo>& peer) = 0;
};

// The capacity counts the idle connections of all specifications; a negative one is 0.
TAVRIK_API void CreateHttpConnectionPool(int capacity, Ref<HttpConnectionPool>& out);
// Borrowed. It has the capacity 20 and is never destroyed.
TAVRIK_API HttpConnectionPool* GetDefaultConnectionPool();

}
