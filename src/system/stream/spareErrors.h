#pragma once

#include <cerrno>
#include <memory>
#include <new>

#include <tavrik/system/systemException.h>

namespace Tavrik::System {

// For completions, which must tell of a failure even when there is no memory for an exception. Not
// to be used otherwise: all share them, and their back traces say nothing.
struct SpareErrors {
   // A pool asks for them when it starts: later there may be no memory.
   static SpareErrors& Get() {
      static auto& errors = *new SpareErrors;  // never destroyed: threads may outlive main
      return errors;
   }

   CanceledException canceled;
   TimeoutException timedOut;
   SystemException outOfMemory{ENOMEM};
};

// A new exception, or without memory the spare one.
template <class E>
std::shared_ptr<Exception> MakeError(E SpareErrors::*spare) {
   try {
      return std::make_shared<E>();
   } catch (std::bad_alloc const&) {
      return {std::shared_ptr<Exception>(), &(SpareErrors::Get().*spare)};
   }
}

}
