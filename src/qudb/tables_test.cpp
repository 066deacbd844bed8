/*
 * Checks the poll object and the stream pipe through their procedural tables. The fixture puts a
 * pipe on one end of a conversation and lets the test speak raw bytes at the other. An
 * asynchronous call goes from an initiate to the callback Done, which collects the result under
 * the mutex, and Completion hands it to the test.
 */
#include "qudb/tables.h"

#include <gmock/gmock.h>

#include <mutex>

#include "posix/pool/testPool.h"
#include "posix/socket/testStream.h"
#include "posix/thread/testWait.h"

namespace Tavrik::Qudb {
namespace {

using namespace std::literals;
using testing::HasSubstr;

TEST(QudbPoll, CallsOnceWhatIsStillRegistered) {
   System::ScopedPool pool;
   System::SocketPair a, b, c;
   std::atomic<int> calls = 0, unwanted = 0;
   QudbPollFn const count = [](void* counter) { ++*static_cast<std::atomic<int>*>(counter); };
   auto const poll = Hold(IQudbPoll_Alloc());
   auto released = Hold(IQudbPoll_Alloc());

   EXPECT_EQ(poll->Register(poll.get(), 3, count, &unwanted, a.ends[0]), QUDB_E_NOT_IMPLEMENTED);
   // A plain new thread doesn't belong to the pool, and registering from there is refused.
   std::thread([&] {
      EXPECT_EQ(poll->Register(poll.get(), 1, count, &unwanted, a.ends[0]), QUDB_E_FAIL);
   }).join();
   EXPECT_EQ(released->Register(released.get(), 1, count, &unwanted, c.ends[0]), 0);
   // Drops the only reference held here, so the byte written to c later must not call back.
   released.reset();
   for (int fd : {a.ends[0], b.ends[0]})
      EXPECT_EQ(poll->Register(poll.get(), 1, count, &calls, fd), 0);
   // Matches no registration, as the data differs. The next call matches two, for a and b, and
   // takes away just one, hence the single call at the end although both get a byte.
   poll->Unregister(poll.get(), 1, count, &unwanted);
   poll->Unregister(poll.get(), 1, count, &calls);

   for (int fd : {c.ends[1], a.ends[1], b.ends[1]}) EXPECT_EQ(write(fd, "x", 1), 1);
   EXPECT_TRUE(Eventually([&] { return calls > 0; }));
   pool.End();
   EXPECT_EQ(calls, 1);
   EXPECT_EQ(unwanted, 0);
}

class QudbStreamPipe : public testing::Test {
protected:
   ~QudbStreamPipe() override {
      // Waits for a Done that is using the pipe.
      std::lock_guard const guard(mutex);
      pipe.reset();
   }

   void Open(PipeOptions const& options = {}) {
      pipe =
         Hold(NewPipe(log.logger.Get(), MakeRef<StreamCloser>(talk.stream.Get()).Get(), options));
   }
   void Say(std::string_view bytes) {
      EXPECT_EQ(System::WriteAll(talk.peer.Get(), bytes.data(), bytes.size()), 0);
   }
   unsigned State() { return pipe->GetIoState(pipe.get()); }
   std::string Next() {
      // Starts out empty, so a failed read shows as its code and a space, such as "-26 ".
      char text[16] = "";
      return std::to_string(pipe->ReadStr(pipe.get(), text, sizeof text)).append(" ").append(text);
   }

   template <QudbPipe2CompletionType type>
   static void Done(void* data) {
      auto& self = *static_cast<QudbStreamPipe*>(data);
      std::lock_guard const guard(self.mutex);
      self.completion = self.pipe->CheckIOCompletion(self.pipe.get(), type);
      // A completion can be collected once; asking again is an error.
      EXPECT_EQ(self.pipe->CheckIOCompletion(self.pipe.get(), type), QUDB_E_BAD_STATE);
   }
   int Completion() {
      EXPECT_TRUE(Eventually([&] {
         std::lock_guard const guard(mutex);
         return completion.has_value();
      }));
      // Empties the result for the next operation. After a wait in vain it gives 99, a code no
      // test expects.
      return std::exchange(completion, {}).value_or(99);
   }
   void InitiateReceive() {
      // While this is held, Done can't collect the first receive, so the second call is sure to
      // find it in progress.
      std::lock_guard const guard(mutex);
      EXPECT_EQ(pipe->RecvInitiate(pipe.get(), Done<QUDB_PIPE2_RECV>, this), 1);
      EXPECT_EQ(pipe->RecvInitiate(pipe.get(), Done<QUDB_PIPE2_RECV>, this), QUDB_E_IN_PROGRESS);
   }

   // Declared before the pool, so that this and the completion outlive its callbacks.
   std::mutex mutex;
   std::optional<int> completion;
   System::ScopedPool pool;
   Service::CapturedLog log;
   System::Conversation talk;
   TableRef<IQudbPipe2> pipe;
};

// With asynchronous reads, then with the thread that a Recv brings.
TEST_F(QudbStreamPipe, MessagesComeWholeAndBeforeTheEnd) {
   Open();
   EXPECT_EQ(State(), QUDB_IO_WRITE_IDLE);
   EXPECT_EQ(Next(), "-26 ");
   InitiateReceive();
   EXPECT_EQ(pipe->CheckIOCompletion(pipe.get(), QUDB_PIPE2_RECV), QUDB_E_FAIL);
   // Two strings, "a" and "bc", in one message, fed byte by byte. ReadStr gives 0 while more
   // strings follow and 1 with the last.
   for (char byte : "1 a2 bc"s + '\0') Say({&byte, 1});
   EXPECT_EQ(Completion(), 0);
   // No room for "a" and its terminator. The refused read must leave the string in place for the
   // next one.
   char tiny[1];
   EXPECT_EQ(pipe->ReadStr(pipe.get(), tiny, sizeof tiny), QUDB_E_BUFFER_TOO_SMALL);
   EXPECT_EQ(State(), QUDB_IO_READABLE | QUDB_IO_WRITE_IDLE);
   EXPECT_EQ(Next(), "0 a");
   EXPECT_EQ(Next(), "1 bc");

   // A timeout is logged as a failed read but doesn't break the pipe, as the next message shows.
   EXPECT_EQ(pipe->Recv(pipe.get(), 10), QUDB_E_PIPE_READ_FAILED);
   EXPECT_THAT(log.Lines(), HasSubstr("IQudbPipe2Impl: Read failed: "));
   Say("1 d\0"sv);
   EXPECT_EQ(pipe->Recv(pipe.get(), 30000), 0);
   EXPECT_EQ(Next(), "1 d");

   // The escape takes three octal digits, so this is the message "e" and then "1 ", the start of
   // another that is cut off. The whole one is delivered before the break is reported.
   Say("1 e\0001 "sv);
   talk.peer.Reset();
   InitiateReceive();
   EXPECT_EQ(Completion(), 0);
   EXPECT_EQ(Next(), "1 e");
   InitiateReceive();
   EXPECT_EQ(Completion(), QUDB_E_PIPE_BROKEN);
   EXPECT_EQ(pipe->Recv(pipe.get(), 30000), QUDB_E_PIPE_BROKEN);
   EXPECT_EQ(State(), QUDB_IO_WRITE_IDLE);
}

TEST_F(QudbStreamPipe, ACallbackThatThrowsIsNotTheLast) {
   Open();
   QudbPollFn const unruly = [](void* self) {
      Done<QUDB_PIPE2_RECV>(self);
      throw 1;
   };
   for (auto const message : {"1 a\0"sv, "1 b\0"sv}) {
      EXPECT_EQ(pipe->RecvInitiate(pipe.get(), unruly, this), 1);
      Say(message);
      ASSERT_EQ(Completion(), 0);
      // The 1 in the message is a length and the 1 from Next is ReadStr's result; they happen to
      // agree, so one text serves for both.
      EXPECT_EQ(Next(), message.data());
   }
}

TEST_F(QudbStreamPipe, AMessageWithoutEndBreaksIt) {
   Open({.maxMessage = 10000});
   InitiateReceive();
   // One byte over the limit, without an end.
   Say(std::string(10001, 'x'));
   EXPECT_EQ(Completion(), QUDB_E_PIPE_READ_FAILED);
   EXPECT_TRUE(State() & QUDB_IO_BROKEN);
}

// Who answers with a byte now and then would else hold his caller for as long as he likes.
TEST_F(QudbStreamPipe, OnlyALargeMessageMayTakeLongerThanTheTimeout) {
   Open();
   std::jthread peer([&](std::stop_token stop) {
      // Announces 0x10000, that is 65,536 bytes, but sends about one every 10 ms. Recv must give
      // up after its 300 ms although bytes keep coming.
      Say("10000 "sv);
      for (; !stop.stop_requested(); std::this_thread::sleep_for(10ms)) Say("x"sv);
   });
   EXPECT_EQ(pipe->Recv(pipe.get(), 300), QUDB_E_PIPE_READ_FAILED);
   peer = {};

   System::Conversation other;
   auto const large = Hold(IQudbPipe2_Alloc(log.logger.Get(), other.stream.Get()));
   peer = std::jthread([&] {
      std::string const piece(100'000, 'x');
      System::WriteAll(other.peer.Get(), "927c0 ", 6);  // 600,000 bytes
      // Six pieces with a pause of 400 ms after each: the message ends after about 2.4 seconds,
      // beyond the timeout of 1500 ms, and is still received because so much arrives.
      for (int i = 0; i < 6; ++i, std::this_thread::sleep_for(400ms))
         System::WriteAll(other.peer.Get(), piece.data(), piece.size());
      System::WriteAll(other.peer.Get(), "", 1);
   });
   EXPECT_EQ(large->Recv(large.get(), 1500), 0);
}

TEST_F(QudbStreamPipe, ReadingPausesWhileTooMuchWaits) {
   Open();
   // 3e8 is 1000, so a message has 1005 bytes and all 4000 about 4 MB. The pipe reads ahead, past
   // 1000 messages, but must stop before 2000 while nobody takes them.
   std::string const message = "3e8 " + std::string(1000, 'x') + '\0';
   int const count = 4000;
   std::atomic<int> said = 0;
   std::jthread peer([&] {
      for (; said < count; ++said) Say(message);
   });
   EXPECT_EQ(pipe->Recv(pipe.get(), 30000), 0);
   EXPECT_TRUE(Eventually([&] { return said > 1000; }));
   std::this_thread::sleep_for(100ms);
   EXPECT_LT(said, count / 2);
   for (int heard = 0; heard < count; ++heard) {
      char text[1001];
      // With the Recv above there is one more than there are messages, so Recv has to succeed at
      // once while one is waiting.
      ASSERT_EQ(pipe->Recv(pipe.get(), 30000), 0);
      ASSERT_GE(pipe->ReadStr(pipe.get(), text, sizeof text), 0);
   }
}

TEST_F(QudbStreamPipe, WhatTheStreamDoesNotTakeAtOnceFollows) {
   Open({.sendsAtOnce = true});
   auto const initiate = [&](std::string const& text) {
      std::lock_guard const guard(mutex);
      EXPECT_EQ(pipe->WriteStr(pipe.get(), text.c_str()), 0);
      return pipe->SendInitiate(pipe.get(), Done<QUDB_PIPE2_SEND>, this);
   };
   std::string const large(1 << 20, 'x');
   EXPECT_EQ(initiate("a"), 0);
   // More than the stream takes at once while nobody reads, so the rest goes out later and Done is
   // called. Until then WriteStr refuses more, and "lost" must not turn up at the peer.
   EXPECT_EQ(initiate(large), 1);
   EXPECT_EQ(pipe->WriteStr(pipe.get(), "lost"), QUDB_E_PIPE_WOULD_BLOCK);
   EXPECT_EQ(State(), QUDB_IO_UNSENT | QUDB_IO_SEND_INITIATED);

   auto heard = std::async(std::launch::async, [&] { return talk.ReadPeer(); });
   EXPECT_EQ(Completion(), 0);
   EXPECT_EQ(State(), QUDB_IO_WRITE_IDLE);
   pipe.reset();
   EXPECT_TRUE(heard.get() == "1 a\000100000 "s + large + '\0');
}

TEST_F(QudbStreamPipe, WaitsForADeafAndSilentPeerEnd) {
   Open();
   auto received = std::async(std::launch::async, [&] { return pipe->Recv(pipe.get(), 100000); });
   System::Conversation other;
   auto const sender = Hold(IQudbPipe2_Alloc(log.logger.Get(), other.stream.Get()));
   EXPECT_EQ(sender->WriteStr(sender.get(), std::string(1 << 20, 'x').c_str()), 0);
   EXPECT_EQ(sender->Send(sender.get(), 50), QUDB_E_PIPE_WRITE_FAILED);
   EXPECT_FALSE(sender->GetIoState(sender.get()) & QUDB_IO_WRITE_IDLE);

   pool->RequestShutdown();
   // Far less than the 100 seconds given to Recv, so only the pool's shutdown can have ended the
   // wait.
   EXPECT_EQ(received.wait_for(30s), std::future_status::ready);
   EXPECT_EQ(received.get(), QUDB_E_PIPE_READ_FAILED);
}

}
}
