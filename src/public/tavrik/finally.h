#pragma once

#include <utility>

namespace Tavrik {

// Runs its function at the end of the scope, also when an exception leaves it. The function must
// not throw. For resources prefer an owner of their own kind.
template <class F>
class [[nodiscard]] Finally {
public:
   explicit Finally(F function) : _function(std::move(function)) {}
   Finally(Finally const&) = delete;
   Finally& operator=(Finally const&) = delete;
   ~Finally() {
      if (!_dismissed) _function();
   }

   void Dismiss() { _dismissed = true; }

private:
   F _function;
   bool _dismissed = false;
};

}
