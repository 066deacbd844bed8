/*
 * Checks the label buffer first on a single thread, where the exact order of labels and reuse of
 * space can be foreseen, and then with a writer that changes it as fast as it can while the test
 * reads through the registry.
 */
#include <tavrik/system/threadState.h>

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include <tavrik/system/thread.h>

namespace Tavrik::System {

using Labels = std::list<std::string>;

// One try is enough, as nobody changes the state meanwhile.
static Labels Read(ThreadState const& state) {
   Labels labels;
   ThreadState::Buffer buffer;
   EXPECT_TRUE(state.CopyState(labels, 1, buffer));
   return labels;
}

TEST(ThreadState, LabelsMayGoInAnyOrder) {
   Ref<ThreadState> state(new ThreadState);
   unsigned a = state->Add("a"), bc = state->Add("bc");
   EXPECT_EQ(Read(*state), (Labels{"a", "bc"}));
   // Clears bytes 0 and 1 only; "bc" stays at 2 and "d" goes to 5.
   state->Remove(a);
   unsigned d = state->Add("d");
   EXPECT_EQ(Read(*state), (Labels{"bc", "d"}));
   state->Remove(bc);
   state->Remove(d);
   EXPECT_EQ(Read(*state), Labels());
   EXPECT_EQ(state->Add("e"), a) << "the space was not given back";
   // Index 2 is gone: "e" is the one entry left.
   EXPECT_DEATH(state->Remove(d), "index < _positionPointers.size\\(\\)");
}

TEST(ThreadState, WhatDoesNotFitIsReported) {
   Ref<ThreadState> state(new ThreadState);
   state->Add("kept");
   unsigned tooLong = state->Add(std::string(5000, 'x').c_str());
   unsigned late = state->Add("late");
   EXPECT_EQ(Read(*state), (Labels{"kept", "Overflow"}));
   // The overlong label still holds the rest of the buffer. Removing it next puts _used back to 5,
   // behind "kept" and its zero.
   state->Remove(late);
   state->Remove(tooLong);
   EXPECT_EQ(Read(*state), (Labels{"kept"}));
}

// Readers take whole labels only, however fast the thread changes them.
TEST(ThreadState, ReadersNeverSeeHalfALabel) {
   std::atomic<int64_t> writerId = 0;
   std::atomic<bool> stop = false;
   std::thread writer([&] {
      writerId = GetThreadId();
      for (int i = 0; !stop; i++)
         RemoveThreadState(AddThreadState(std::string(50, 'a' + i % 26).c_str()));
   });
   while (!writerId) std::this_thread::yield();

   for (int i = 0; i < 2000; i++) {
      std::map<int64_t, Labels> states;
      CopyThreadStates(states, 100);
      for (std::string const& label : states[writerId]) {
         // With a writer this busy, all 100 tries may fail. Otherwise the label must be 50 equal
         // letters; a mixture would betray a torn read.
         if (label != "Failed to read thread state") {
            EXPECT_EQ(label, std::string(50, label[0]));
         }
      }
   }
   stop = true;
   writer.join();

   std::map<int64_t, Labels> states;
   CopyThreadStates(states, 1);
   EXPECT_FALSE(states.contains(writerId)) << "the thread has ended";
}

}
