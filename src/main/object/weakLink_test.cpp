/*
 * Checks that a weak reference gives its object only while a counted reference holds it, both step
 * by step and while other threads race with the last release.
 */
#include <tavrik/weakLink.h>

#include <gtest/gtest.h>

#include <csignal>
#include <thread>

namespace Tavrik {
namespace {

class Linkable : public WeakLinkableImpl<ObjectImpl> {
public:
   int value = 7;
};

TEST(WeakRef, GivesTheObjectOnlyWhileItLives) {
   Ref<Linkable> owner(new Linkable());
   WeakRef<Linkable> weak(owner.Get());
   Ref<Linkable> promoted;
   ASSERT_TRUE(weak.Promote(promoted));
   // From here the promoted reference alone keeps the object alive.
   owner.Reset();
   EXPECT_EQ(promoted->value, 7);

   Ref<WeakLink> link;
   promoted->GetWeakLink(link);
   EXPECT_FALSE(link->IsDetached());
   promoted.Reset();
   EXPECT_TRUE(link->IsDetached());

   // Starts out with another object, so the null below shows that a failed promotion clears it.
   promoted.Reset(new Linkable());
   EXPECT_FALSE(weak.Promote(promoted));
   EXPECT_EQ(promoted, nullptr);
}

// The last release races with promotions: what they give is alive, and it ends only once.
TEST(WeakRef, PromotionNeverRevivesAnEndingObject) {
   for (int turn = 0; turn < 100; ++turn) {
      Ref<Linkable> owner(new Linkable());
      std::atomic<int> ready = 0;
      auto promote = [&ready, weak = WeakRef<Linkable>(owner.Get())] {
         // Counted so that the release waits until both threads run.
         ++ready;
         for (int i = 0; i < 100; ++i) {
            Ref<Linkable> promoted;
            EXPECT_TRUE(!weak.Promote(promoted) || promoted->value == 7);
         }
      };
      std::thread first(promote), second(promote);
      while (ready < 2) std::this_thread::yield();
      owner.Reset();
      first.join();
      second.join();
   }
}

TEST(WeakRefDeathTest, UnreferencedObjectHasNoLink) {
   // A local object has no counted reference, so asking for its link fails the assertion and
   // aborts.
   EXPECT_EXIT(
      {
         Linkable local;
         Ref<WeakLink> link;
         local.GetWeakLink(link);
      },
      testing::KilledBySignal(SIGABRT), "\"0 != this->_refCount\"");
}

}
}
