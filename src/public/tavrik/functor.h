#pragma once

#include <functional>
#include <type_traits>
#include <utility>

#include <tavrik/assert.h>
#include <tavrik/ref.h>

namespace Tavrik {

// Stands for an argument that a functor does not take.
struct Nil {};

namespace Detail {

template <class Signature, class... Rest>
struct WithoutNil;
template <class R, class... Taken>
struct WithoutNil<R(Taken...)> {
   using Type = R(Taken...);
};
template <class R, class... Taken, class... Rest>
struct WithoutNil<R(Taken...), Nil, Rest...> {
   using Type = R(Taken...);
};
template <class R, class... Taken, class Next, class... Rest>
struct WithoutNil<R(Taken...), Next, Rest...> : WithoutNil<R(Taken..., Next), Rest...> {};

template <class Signature>
class Callable;

template <class R, class... A>
class Callable<R(A...)> {
public:
   Callable() = default;
   explicit Callable(std::function<R(A...)> function) : _function(std::move(function)) {}

   bool IsNull() const { return !_function; }

   // Calls on the calling thread. What the callable throws reaches the caller. An empty functor
   // ends the process.
   R Invoke(A... arguments) const {
      TAVRIK_ASSERT_TEXT(!IsNull(), "!IsNull()");
      return _function(std::forward<A>(arguments)...);
   }

private:
   std::function<R(A...)> _function;
};

}

// A callback: a value that holds one callable and all that is bound to it. Copies share nothing but
// the references they hold. Completions take an Exception* that is null on success and otherwise
// belongs to the caller: whoever keeps it keeps a Clone.
template <class R, class A1 = Nil, class A2 = Nil, class A3 = Nil, class A4 = Nil, class A5 = Nil,
          class A6 = Nil, class A7 = Nil>
class Functor
   : public Detail::Callable<typename Detail::WithoutNil<R(), A1, A2, A3, A4, A5, A6, A7>::Type> {
   using Base =
      Detail::Callable<typename Detail::WithoutNil<R(), A1, A2, A3, A4, A5, A6, A7>::Type>;
   using Function =
      std::function<typename Detail::WithoutNil<R(), A1, A2, A3, A4, A5, A6, A7>::Type>;

public:
   Functor() = default;
   template <class F>
   requires(!std::is_base_of_v<Functor, std::remove_cvref_t<F>> &&
            std::is_constructible_v<Function, F>) Functor(F&& function)
      : Base(Function(std::forward<F>(function))) {}

   void Swap(Functor& other) noexcept { std::swap(*this, other); }
};

// Binds a reference to the object: it lives at least as long as the functor.
template <class T, class C, class R, class... A>
Functor<R, A...> MakeFunctor(T* object, R (C::*method)(A...)) {
   return [self = Ref<T>(object), method](A... arguments) -> R {
      return ((*self).*method)(std::forward<A>(arguments)...);
   };
}

template <class T, class C, class R, class... A>
Functor<R, A...> MakeFunctor(Ref<T> const& object, R (C::*method)(A...)) {
   return MakeFunctor(object.Get(), method);
}

template <class R, class... A>
Functor<R, A...> MakeFunctor(R (*function)(A...)) {
   return Functor<R, A...>(function);
}

namespace Detail {

template <class R, class First, class... A, class F>
Functor<R, A...> BindFirst(Callable<R(First, A...)> const*, F const& functor,
                           std::decay_t<First> first) {
   return [functor, first = std::move(first)](A... arguments) -> R {
      return functor.Invoke(first, std::forward<A>(arguments)...);
   };
}

}

// Fixes the first argument; the result takes the others.
template <class R, class First, class... A, class Bound>
requires std::is_convertible_v<Bound const&, std::decay_t<First>>
auto MakeFunctor(Functor<R, First, A...> const& functor, Bound const& first) {
   return Detail::BindFirst(&functor, functor, first);
}

}
