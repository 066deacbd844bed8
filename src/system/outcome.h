#pragma once

#include <optional>
#include <utility>

#include <tavrik/system/mutex.h>

namespace Tavrik::System {

// What an operation has come to. One thread finishes it and another one waits for that; the first
// result holds, whoever else comes later. It belongs to an object and is used under its lock.
template <class Result>
class Outcome {
public:
   bool IsSet() const { return _result.has_value(); }
   // False when there was a result already.
   bool Set(WaitableObject& owner, Result result) {
      if (_result) return false;
      _result.emplace(std::move(result));
      owner.Broadcast();  // others may wait for something else of the owner's
      return true;
   }
   // Takes the result as soon as there is one. The lock is free meanwhile.
   Result Wait(WaitableObject& owner) {
      while (!_result) owner.Wait();
      Result result = std::move(*_result);
      _result.reset();
      return result;
   }

private:
   std::optional<Result> _result;
};

}
