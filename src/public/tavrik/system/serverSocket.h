#pragma once

#include <tavrik/system/stream.h>

namespace Tavrik::System {

// Listens for connections. One accept may be outstanding at a time; another one meanwhile is an
// InProgressException.
class TAVRIK_API ServerSocket : public virtual Object {
public:
   using AcceptFunctor = Functor<void, ServerSocket*, Exception*, Stream*>;

   virtual void Accept(Ref<Stream>& out) = 0;
   // The functor runs once, on a worker of the calling thread's pool, with either the exception or
   // the stream. Both are borrowed: whoever keeps the stream takes a Ref. It may call AsyncAccept
   // again.
   virtual void AsyncAccept(AcceptFunctor const& done) = 0;
   // For good. An outstanding accept fails with "Operation was canceled".
   virtual void Close() = 0;
};

}
