/*
 * Drives StreamBase and TimeoutTicker through a stream that does no input or output. AsyncRead and
 * AsyncWrite only note that an operation is pending, and the test supplies its result later
 * through CompleteRead or CompleteWrite, from whichever thread it wants. The first tests cover who
 * gets a result: a functor, a waiting thread or nobody. The later ones cover timeouts, first by
 * calling CountTick and Expire by hand, then through a real ticker on a pool. A test that sets a
 * timeout needs a live ScopedPool, since SetReadTimeout refuses a thread without a pool.
 */
#include "system/stream/streamBase.h"

#include <gmock/gmock.h>

#include <latch>
#include <thread>

#include <tavrik/system/clock.h>
#include <tavrik/system/guard.h>

#include "posix/pool/testPool.h"
#include "system/stream/timeoutTicker.h"

namespace Tavrik::System {

namespace {

// Its operations end when the test says so.
class ScriptedStream : public StreamBase {
public:
   void AsyncRead(char*, int, ReadFunctor const& done) override {
      Guard guard(*this);
      CheckStart(_asyncRead);
      StartOperation(_asyncRead, done.IsNull());
      // Stored last, so that a start that is refused leaves the functor of the pending read in
      // place.
      _readFun = done;
   }
   void AsyncWrite(char const*, int, WriteFunctor const& done) override {
      Guard guard(*this);
      StartOperation(_asyncWrite, done.IsNull());
      _writeFun = done;
   }
   void CompleteRead(int result, Exception* error = nullptr) {
      Guard guard(*this);
      DoInvocation(true, result, error);
   }
   void CompleteWrite(Exception* error = nullptr) {
      Guard guard(*this);
      DoInvocation(false, 0, error);
   }
   bool IsCompleting() { return _asyncRead.state == AsyncState::COMPLETING; }
   int GetTicksLeft() { return _asyncRead.ticksLeft; }

   void CloseNoLock() override {
      // Set before the throw, so the attempt counts even when closing fails.
      closed = true;
      if (closingFails) throw InvalidStateException();
   }
   void Close() override {}
   int Read(char*, int) override { return 0; }
   void Write(char const*, int) override {}
   size_t WriteSome(std::span<std::string_view const>) override { return 0; }

   // Atomic because the ticker closes the stream on a pool thread while the test polls this.
   std::atomic<bool> closed = false;
   bool closingFails = false;
};

// Turns either outcome into text, so that one comparison covers a result and an exception: 7
// becomes "7", a thrown Exception its message.
std::string Try(std::function<int()> const& operation) {
   try {
      return std::to_string(operation());
   } catch (Exception const& error) {
      return error.what();
   }
}

}

struct StreamModel : testing::Test {
   Ref<ScriptedStream> stream = MakeRef<ScriptedStream>();
};

TEST_F(StreamModel, AFunctorMayCollectItsOwnResult) {
   CanceledException failure;
   for (Exception* error : {static_cast<Exception*>(nullptr), static_cast<Exception*>(&failure)}) {
      int runs = 0;
      stream->AsyncRead(nullptr, 0, [&](Stream*, Exception* got, int result) {
         runs++;
         EXPECT_EQ(got, error);
         EXPECT_EQ(result, 5);
         // The functor is already running, yet the read does not count as completed until WaitRead
         // has collected the result on this same thread.
         EXPECT_FALSE(stream->HasReadCompleted());
         EXPECT_EQ(Try([&] { return stream->WaitRead(); }), error ? error->what() : "5");
         EXPECT_TRUE(stream->HasReadCompleted());
         // No write functor is running on this thread, so the question itself is refused.
         EXPECT_THROW(stream->HasWriteCompleted(), WrongThreadException);
      });
      stream->CompleteRead(5, error);
      EXPECT_EQ(runs, 1);
      EXPECT_THROW(stream->HasReadCompleted(), WrongThreadException);
      EXPECT_THROW(stream->WaitRead(), NotInProgressException);
   }
}

// How a server goes on: the next read may complete on another thread before this functor returns.
TEST_F(StreamModel, AFunctorMayStartTheNextOperation) {
   std::vector<int> results;
   stream->AsyncRead(nullptr, 0, [&](Stream*, Exception*, int first) {
      results.push_back(first);
      stream->AsyncRead(nullptr, 0, [&](Stream*, Exception*, int second) {
         results.push_back(second);
         stream->AsyncRead(nullptr, 0, [&](auto, auto, int third) { results.push_back(third); });
      });
      // The second read completes, and its functor runs, on another thread while this one waits in
      // join. That would deadlock if the stream's lock were held during a functor, as CompleteRead
      // takes it too.
      std::thread([&] { stream->CompleteRead(2); }).join();
   });
   stream->CompleteRead(1);
   // The second functor has left the third read pending. Another start is refused and must not
   // disturb it.
   EXPECT_THROW(stream->AsyncRead(nullptr, 0, {}), InProgressException);
   stream->CompleteRead(3);
   EXPECT_EQ(results, (std::vector{1, 2, 3}));
}

TEST_F(StreamModel, AResultWithoutFunctorWaitsForItsCollector) {
   stream->AsyncRead(nullptr, 0, {});
   std::atomic<bool> completed = false;
   std::thread worker([&] {
      stream->CompleteRead(7);
      completed = true;
   });
   // The pause gives a worker that returns too early the time to show it. A slow worker cannot
   // make the check fail.
   std::this_thread::sleep_for(std::chrono::milliseconds(10));
   EXPECT_FALSE(completed);
   EXPECT_EQ(stream->WaitRead(), 7);
   worker.join();

   stream->AsyncRead(nullptr, 0, {});
   // The loop below waits until result 8 is there and its worker is held up with it. Only then
   // does the next AsyncRead meet an uncollected result, which it drops, letting the worker go.
   worker = std::thread([&] { stream->CompleteRead(8); });
   while (!stream->IsCompleting()) std::this_thread::yield();
   int result = 0;
   stream->AsyncRead(nullptr, 0, [&](Stream*, Exception*, int count) { result = count; });
   worker.join();
   stream->CompleteRead(9);
   EXPECT_EQ(result, 9);
}

TEST_F(StreamModel, AWaitMayGiveUp) {
   bool ran = false;
   stream->AsyncRead(nullptr, 0, [&](auto...) { ran = true; });
   // Giving up the wait leaves the read pending, and its functor still gets the result.
   EXPECT_THROW(stream->TimedWaitRead(0), TimeoutException);
   stream->CompleteRead(1);
   EXPECT_TRUE(ran);

   stream->AsyncRead(nullptr, 0, {});
   EXPECT_THROW(stream->TimedWaitRead(0), TimeoutException);
   // Returns although nobody collects the result, because the wait has been given up. Without that
   // it would hang, as the only possible collector is this same thread.
   stream->CompleteRead(1);
   EXPECT_THROW(stream->WaitRead(), InvalidStateException) << "nobody has collected it";
   EXPECT_THROW(stream->AsyncRead(nullptr, 0, {}), InvalidStateException);
   // No write is in progress, but the bad length is what gets reported.
   EXPECT_THROW(stream->TimedWaitWrite(-5), InvalidArgumentException);
}

// Both are woken by one result.
TEST_F(StreamModel, OneOfTwoWaitsGetsTheResult) {
   stream->AsyncRead(nullptr, 0, {});
   std::string results[2];
   std::thread waits[2];
   for (int i : {0, 1})
      waits[i] = std::thread([&, i] { results[i] = Try([&] { return stream->WaitRead(); }); });
   // Gives both threads time to be waiting. One that comes later finds the operation over and
   // fails with the same text, so the outcome does not hang on the pause.
   std::this_thread::sleep_for(std::chrono::milliseconds(10));
   stream->CompleteRead(7);
   for (auto& wait : waits) wait.join();
   EXPECT_THAT(results, testing::UnorderedElementsAre("7", "Operation is not in progress"));
}

TEST_F(StreamModel, SurvivesWhatFunctorsThrow) {
   Service::CapturedLog log;
   Service::SetDefaultLogger(log.logger.Get());
   stream->AsyncRead(nullptr, 0, [](auto...) { throw InvalidStateException("bad read"); });
   stream->CompleteRead(1);
   stream->AsyncWrite(nullptr, 0, [](auto...) { throw InvalidStateException("bad write"); });
   stream->CompleteWrite();
   stream->AsyncRead(nullptr, 0, [](auto...) { throw 3; });
   // An int is not an Exception, so it leaves through CompleteRead. The read has ended all the
   // same, as the WaitRead below shows.
   EXPECT_THROW(stream->CompleteRead(1), int);
   EXPECT_THAT(log.Lines(), testing::AllOf(testing::HasSubstr("readFun.Invoke: bad read : "),
                                           testing::HasSubstr("writeFun.Invoke: bad write\n")));
   EXPECT_THROW(stream->WaitRead(), NotInProgressException);
   Service::SetDefaultLogger(nullptr);
}

TEST_F(StreamModel, ExpiryClosesOnlyForTheOperationThatWasCounted) {
   ScopedPool pool;
   // A length of 0 still takes one tick, so a single CountTick reports the expiry.
   stream->SetReadTimeout(0);
   std::string result;
   auto read = [&] {
      stream->AsyncRead(nullptr, 0, [&](Stream*, Exception* error, int count) {
         result = error ? error->what() : std::to_string(count);
      });
   };
   read();
   ASSERT_TRUE(stream->CountTick());
   // The read completes after it was counted out but before Expire, which can happen because the
   // ticker calls Expire without its lock.
   stream->CompleteRead(5);
   EXPECT_EQ(result, "5") << "came just in time";
   read();
   stream->Expire("late");
   EXPECT_FALSE(stream->closed) << "the next operation is brand new";

   ASSERT_TRUE(stream->CountTick());
   stream->Expire("STREAM");
   EXPECT_TRUE(stream->closed);
   // A result that arrives after the expiry is replaced by the timeout error.
   stream->CompleteRead(5);
   EXPECT_EQ(result, "Operation timed out");
   EXPECT_THAT(pool.End(), testing::HasSubstr(
                              "Read timeout after approximately 5000ms. Closing stream STREAM"));
}

// That of a host program's own kind may.
TEST_F(StreamModel, AStreamThatFailsToCloseHasTimedOutToo) {
   ScopedPool pool;
   stream->closingFails = true;
   stream->SetReadTimeout(0);
   std::string result;
   stream->AsyncRead(nullptr, 0, [&](Stream*, Exception* error, int) { result = error->what(); });
   ASSERT_TRUE(stream->CountTick());
   EXPECT_THROW(stream->Expire("STREAM"), InvalidStateException);
   // The read is ended as canceled, but the functor must hear of the timeout that caused it, even
   // though closing threw.
   CanceledException canceled;
   stream->CompleteRead(0, &canceled);
   EXPECT_EQ(result, "Operation timed out");
}

// The first tick may come at once.
TEST_F(StreamModel, NoTimeoutIsOverBeforeItsLength) {
   ScopedPool pool;
   // The ticks are the length in units of five seconds, rounded up, plus one. For 6 seconds that
   // is 2 + 1 = 3, so at least 10 seconds pass even if the first tick comes at once; 5 seconds
   // give 1 + 1 = 2, and 0 gives 1.
   for (auto [seconds, ticks] : {std::pair(0, 1), {1, 2}, {4, 2}, {5, 2}, {6, 3}, {60, 13}}) {
      stream->SetReadTimeout(seconds * int64_t{1000000});
      EXPECT_EQ(stream->GetTicksLeft(), ticks) << seconds;
   }
}

TEST_F(StreamModel, TheTickerNeedsNoRoomAmongTheWorkItems) {
   // Ticker and gate are declared before the pool and so outlive it, since its threads use both.
   TimeoutTicker ticker(1000);
   Gate gate;
   ScopedPool pool(Settings{{"TaskMin", "1"}, {"TaskMax", "1"}});
   // Occupies the one task worker until the gate opens. The loop below ends only if ticks run all
   // the same.
   pool->ScheduleWorkItem([&] { gate.Pass(); });
   stream->SetReadTimeout(1);
   stream->AsyncRead(nullptr, 0, [](auto...) {});
   ticker.RegisterStream(stream.Get());
   while (!stream->closed) std::this_thread::yield();
   ticker.UnregisterStream(stream.Get());
   gate.Open();
}

// Ticks that are still due when their timer is given up must not go on beside the next one's.
TEST_F(StreamModel, TheTickerKeepsItsPace) {
   constexpr int64_t kInterval = 10000;
   TimeoutTicker ticker(kInterval);
   ScopedPool pool({{"MaxThreads", "1"}, {"NumKeepAlive", "1"}, {"IoMin", "0"}, {"TaskMin", "0"}});
   // 2^40 microseconds are more than twelve days, so ticks are counted but the read does not
   // expire here.
   stream->SetReadTimeout(int64_t{1} << 40);
   stream->AsyncRead(nullptr, 0, [](auto...) {});
   for (int i = 0; i < 5; i++) {
      Gate gate;
      std::latch blocked(1);
      pool->ScheduleWorkItem([&] {
         blocked.count_down();
         gate.Pass();
      });
      blocked.wait();
      // The pool's only thread is blocked, so a tick falls due during the sleep of two intervals.
      // Registering again then starts a new chain while the old tick is still waiting.
      ticker.RegisterStream(stream.Get());
      std::this_thread::sleep_for(std::chrono::microseconds(2 * kInterval));
      ticker.UnregisterStream(stream.Get());
      ticker.RegisterStream(stream.Get());
      gate.Open();
      // With a single thread, this item runs after the blocked one has returned. Gate and latch
      // are then no longer in use when the round ends and destroys them.
      std::promise<void> passed;
      pool->ScheduleWorkItem([&] { passed.set_value(); });
      passed.get_future().wait();
      // The last round stays registered, and the pace of its chain is measured below.
      if (i < 4) ticker.UnregisterStream(stream.Get());
   }
   int const before = stream->GetTicksLeft();
   int64_t const start = GetMonotonicTime();
   while (stream->GetTicksLeft() > before - 20) std::this_thread::yield();
   // Twenty ticks should take about twenty intervals; 15 leaves room for a first tick that is near
   // and for late timers that catch up. Old chains running alongside would multiply the pace and
   // fall well short.
   EXPECT_GE(GetMonotonicTime() - start, 15 * kInterval);
   ticker.UnregisterStream(stream.Get());
}

// Streams that outlive a pool have their timeouts on the next one.
TEST_F(StreamModel, TheTickerMovesToTheNextPool) {
   TimeoutTicker ticker(1000);
   stream->AsyncRead(nullptr, 0, [](auto...) {});
   // Neither call works on a thread without a pool, and the failed registration must leave the
   // ticker able to start on the pools below.
   EXPECT_THROW(stream->SetReadTimeout(int64_t{1} << 40), WrongThreadException);
   EXPECT_THROW(ticker.RegisterStream(stream.Get()), WrongThreadException);
   for (int i = 0; i < 2; i++) {
      ScopedPool pool;
      Ref<ScriptedStream> const other = MakeRef<ScriptedStream>();
      stream->SetReadTimeout(int64_t{1} << 40);
      // The second round registers only the other stream. The first one is still registered from
      // the round before and must count down too, as one chain serves all entries.
      ticker.RegisterStream(i ? other.Get() : stream.Get());
      int const before = stream->GetTicksLeft();
      while (stream->GetTicksLeft() == before) std::this_thread::yield();
      if (i) {
         ticker.UnregisterStream(other.Get());
         ticker.UnregisterStream(stream.Get());
      }
   }
}

}
