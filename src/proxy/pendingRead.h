#pragma once

#include <utility>

#include <tavrik/functor.h>

namespace Tavrik::Http {

// A stream takes one read at a time, and the request handler's wait for its client can't be
// withdrawn. Whoever reads next, a tunnel or the closing of the connection, queues up here. The
// wait takes no bytes, so none are lost.
class PendingRead {
public:
   bool IsOutstanding() const { return _isOutstanding; }

   void Begin() { _isOutstanding = true; }
   // Returns who is next; null if nobody has queued up.
   [[nodiscard]] Functor<void> End() {
      _isOutstanding = false;
      return std::exchange(_next, {});
   }

   // Runs `next` at once when nothing is outstanding.
   void Then(Functor<void> const& next) {
      if (_isOutstanding)
         _next = next;
      else
         next.Invoke();
   }

private:
   bool _isOutstanding = false;
   Functor<void> _next;
};

}
