#pragma once

#include <cstddef>
#include <functional>
#include <string>

#include <tavrik/http/endpointSpec.h>
#include <tavrik/system/stream.h>

namespace Tavrik::Http {

// Where a service or a tunnel listens: at a TCP port or a named pipe.
class BackEnd {
public:
   using ConnectFunctor = Functor<void, Exception*>;

   explicit BackEnd(EndpointSpec const& spec);

   bool IsNamedPipe() const { return _isNamedPipe; }
   // "host:port", or the pipe's name.
   std::string GetAddress() const;
   // For a KindLimit.
   size_t GetKind() const { return std::hash<std::string>()(_name) + _port; }

   // Connects a new stream, which is in `out` before `done` can run. Throws what is known at once.
   void AsyncConnect(Ref<System::Stream>& out, ConnectFunctor const& done) const;

private:
   template <class Local, class Remote, class Pipe>
   bool Read(EndpointSpec const& spec);

   bool _isNamedPipe = false;
   std::string _name;  // of the host or the pipe
   int _port = 0;
};

}
