#include <tavrik/object.h>

#include <gtest/gtest.h>

#include <tavrik/assert.h>
#include <tavrik/exception.h>
#include <tavrik/system/mutex.h>

namespace Tavrik {
namespace {

// Says when it dies.
class Witness : public ObjectImpl {
public:
   explicit Witness(bool& alive) : _alive(alive) { _alive = true; }
   ~Witness() override { _alive = false; }

private:
   bool& _alive;
};

TEST(ObjectImpl, LivesWhileReferenced) {
   bool alive = false;
   Ref<Object> first(new Witness(alive));
   Ref<Object> second = first;
   first.Reset();
   EXPECT_TRUE(alive);
   second.Reset();
   EXPECT_FALSE(alive);
}

TEST(NarrowToType, NamesTheObjectOfAnotherClass) {
   Ref<Object> object(new ObjectImpl());
   EXPECT_EQ(NarrowToType<System::Mutex>(nullptr), nullptr);
   try {
      NarrowToType<System::Mutex>(object.Get());
      FAIL();
   } catch (TypeMismatchException const& error) {
      EXPECT_EQ(error.what(), object->ToString());
   }
}

TEST(PanicDeathTest, NamesTheFailedCheck) {
   EXPECT_EXIT(TAVRIK_ASSERT(1 == 2), testing::KilledBySignal(SIGABRT),
               "Panic: Assert Failed: \"1 == 2\" @ main/object/object_test.cpp:");
}

}
}
