/*
 * Checks that a functor keeps its target object alive, that arguments are bound from the front,
 * and that unsuitable arguments are refused at compile time. The listener writes calls and its own
 * end into one string, which shows their order.
 */
#include <tavrik/functor.h>

#include <gtest/gtest.h>

#include <csignal>
#include <string>

#include <tavrik/object.h>

namespace Tavrik {
namespace {

class Listener : public ObjectImpl {
public:
   explicit Listener(std::string& heard) : _heard(heard) {}
   ~Listener() override { _heard += "end"; }
   void Hear(std::string who, int number) { _heard += who + std::to_string(number) + " "; }

private:
   std::string& _heard;
};

// True if the MakeFunctor call would compile, so a refusal can be tested without breaking the
// build.
template <class First, class Bound>
constexpr bool kBinds = requires(Functor<void, First> f, Bound bound) {
   MakeFunctor(f, bound);
};
static_assert(kBinds<std::string const&, char const*> && kBinds<Ref<Listener>, Ref<Listener>>);
static_assert(!kBinds<Listener*, int> && !kBinds<Listener*, Listener const*>);

TEST(Functor, KeepsItsObjectAndBindsArgumentsFromTheFront) {
   std::string heard;
   Functor<void> call;
   {
      Functor<void, std::string, int> hear = MakeFunctor(new Listener(heard), &Listener::Hear);
      Functor<void, int> bound = MakeFunctor(hear, std::string("a"));
      call = MakeFunctor(bound, 1);
      hear.Invoke("b", 2);
   }
   call.Invoke();
   call.Invoke();
   EXPECT_EQ(heard, "b2 a1 a1 ");
   // The other functors are gone with their block, so this drops the last reference and the
   // listener ends.
   call = {};
   EXPECT_TRUE(call.IsNull());
   EXPECT_EQ(heard, "b2 a1 a1 end");
   EXPECT_EXIT(call.Invoke(), testing::KilledBySignal(SIGABRT), "\"!IsNull\\(\\)\"");
}

}
}
