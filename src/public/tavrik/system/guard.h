#pragma once

#include <tavrik/ref.h>

namespace Tavrik::System {

// Holds a lock for a scope: Guard guard(_mutex). Takes anything with Lock and Unlock, or a Ref to
// it. References that the scope lets go are moved into a local declared before the guard, so that
// no destructor runs under the lock.
template <class L>
class [[nodiscard]] Guard {
public:
   explicit Guard(L& lock) : _lock(lock) { _lock.Lock(); }
   explicit Guard(Ref<L> const& lock) : Guard(*lock) {}
   Guard(Guard const&) = delete;
   Guard& operator=(Guard const&) = delete;
   ~Guard() { _lock.Unlock(); }

private:
   L& _lock;
};
template <class L>
Guard(Ref<L> const&) -> Guard<L>;
template <class L>
Guard(Ref<L>&) -> Guard<L>;

// Lets a held lock go for a scope.
template <class L>
class [[nodiscard]] Unguard {
public:
   explicit Unguard(L& lock) : _lock(lock) { _lock.Unlock(); }
   explicit Unguard(Ref<L> const& lock) : Unguard(*lock) {}
   Unguard(Unguard const&) = delete;
   Unguard& operator=(Unguard const&) = delete;
   ~Unguard() { _lock.Lock(); }

private:
   L& _lock;
};
template <class L>
Unguard(Ref<L> const&) -> Unguard<L>;
template <class L>
Unguard(Ref<L>&) -> Unguard<L>;

}
