/*
 * Checks the key table by exact key values and the slots by objects that report their own
 * destruction. The tests rely on the index released last being handed out next, which is how a new
 * key meets an object left by an old one.
 */
#include "posix/thread/tlsObjects.h"

#include <gtest/gtest.h>

#include <functional>

#include <tavrik/system/thread.h>

#include "main/logger/capturedLog.h"

namespace Tavrik::System {

namespace {

class Dying : public ObjectImpl {
public:
   explicit Dying(std::function<void()> lastWords) : _lastWords(std::move(lastWords)) {}
   ~Dying() override { _lastWords(); }

private:
   std::function<void()> _lastWords;
};

}

// An index that comes back with its old version would show one component another one's objects.
TEST(TlsKeyTable, AnIndexComesBackWithANewVersion) {
   // A table of its own starts at index 0 and version 1, whatever the process has reserved.
   TlsKeyTable table;
   TlsKey first = table.Reserve(), second = table.Reserve();
   EXPECT_EQ(first, 1 << 16);
   EXPECT_EQ(second, 1 | 2 << 16);

   table.Release(first);
   table.Release(second);
   // The free list now runs from 1 to 0, so index 1 comes back first.
   EXPECT_EQ(table.Reserve(), 1 | 3 << 16);
   EXPECT_EQ(table.Reserve(), 4 << 16);

   TlsKey last = 4 << 16;
   // Index 0 goes round with versions 5 to 65535.
   for (int i = 5; i <= 0xFFFF; i++) {
      table.Release(last);
      last = table.Reserve();
   }
   EXPECT_EQ(static_cast<unsigned>(last), 0xFFFFu << 16);
   table.Release(last);
   EXPECT_EQ(table.Reserve(), 1 << 16) << "0 is no version";
   // Index 0 is in use again, but with version 1 instead of 65535.
   EXPECT_DEATH(table.Release(last), "key == \\(TlsKey\\)_keys\\[index\\]");
}

TEST(TlsObjects, ASlotOfAReleasedKeyReadsAsEmpty) {
   TlsObjects objects;
   bool released = false;
   TlsKey old = ReserveTlsKey();
   objects.Set(old, new Dying([&] { released = true; }));
   ASSERT_NE(objects.Get(old), nullptr);

   ReleaseTlsKey(old);
   // The object is still in its slot; the key is refused before the slot is looked at.
   EXPECT_EQ(objects.Get(old), nullptr);
   TlsKey next = ReserveTlsKey();
   // `next` has the index of `old`. Get sees the older version and empties the slot, which is what
   // destroys the object.
   EXPECT_EQ(objects.Get(next), nullptr);
   EXPECT_TRUE(released);

   objects.Set(next, new Dying([] {}));
   EXPECT_EQ(objects.Get(old), nullptr);
   objects.Set(old, nullptr);
   EXPECT_NE(objects.Get(next), nullptr) << "the old key must not touch the new owner's object";
}

// The logger's own slot gets the index, and what it finds there is logged.
TEST(TlsObjects, TheFirstLogLineMayFindALeakedObject) {
   Service::CapturedLog log;
   Service::SetDefaultLogger(log.logger.Get());
   TlsKey key = ReserveTlsKey();
   // Uses the calling thread's own slots, because a logger that stores something for this thread
   // would look there.
   GetThisThread()->SetTls(key, new Dying([] {}));
   ReleaseTlsKey(key);
   TAVRIK_LOG(log.logger, info, "first");
   EXPECT_NE(log.Lines().find("first"), std::string::npos);
   Service::SetDefaultLogger(nullptr);
}

// A destructor may store further objects, which moves the slots under its feet.
TEST(TlsObjects, DestructorsMayUseTheStore) {
   TlsObjects objects;
   TlsKey first = ReserveTlsKey();
   int released = 0;
   auto storeMore = [&] {
      released++;
      // A hundred new indices make the vector grow while Set or Cleanup is still at work further
      // up the stack.
      for (int i = 0; i < 100; i++) {
         TlsKey key = ReserveTlsKey();
         objects.Set(key, new Dying([&] { released++; }));
         EXPECT_NE(objects.Get(key), nullptr);
      }
   };
   objects.Set(first, new Dying(storeMore));
   // Destroys the first object, which leaves 100 others in the slots.
   objects.Set(first, nullptr);
   EXPECT_EQ(released, 1);

   objects.Set(first, new Dying(storeMore));
   objects.Cleanup();
   // 1 from before, the 100 it left, the second storing object, and the 100 stored during Cleanup.
   EXPECT_EQ(released, 202);
}

}
