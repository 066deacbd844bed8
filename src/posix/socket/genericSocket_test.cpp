/*
 * Checks how streams behave when they are closed, expire, lose their peer or outlive their pool,
 * using real sockets and pipes. Most tests hold a stream and the raw descriptor of its peer in a
 * Conversation, so they can act for the other side with plain system calls. Try turns the outcome
 * of a call into text, either "ok" or the message of the exception, and the tests compare that.
 */
#include "posix/socket/genericSocket.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <latch>
#include <thread>

#include "posix/pool/shutdownPatience.h"
#include "posix/pool/testPool.h"
#include "posix/socket/tcpStreamPosix.h"
#include "posix/socket/testLoopback.h"
#include "posix/socket/testStream.h"

namespace Tavrik::System {

// 8 MiB are more than a socket or pipe takes while nobody reads, so writing them has to wait.
static std::string const kMuch(8 << 20, 'x');
// In microseconds. Long enough that the clock ends no call by itself during a test.
constexpr int64_t kHour = 3600'000'000;

// A caller that hangs in a dead connection is lost to its pool for good.
TEST(GenericStream, ClosingAndExpiryEndSynchronousCalls) {
   ScopedPool pool;
   for (SocketType type : {SOCKET_UNIX, SOCKET_ANON_PIPE})
      for (bool reading : {true, false})
         for (bool expiry : {true, false}) {
            SCOPED_TRACE(testing::Message() << "type " << type << (reading ? " read" : " write")
                                            << (expiry ? " expires" : " is closed"));
            Conversation talk(type, reading);
            reading ? talk.stream->SetReadTimeout(kHour) : talk.stream->SetWriteTimeout(kHour);
            std::string result;
            std::thread caller([&] {
               char buffer[10];
               result = Try([&] {
                  if (reading)
                     talk.stream->Read(buffer, 10);
                  else
                     talk.stream->Write(kMuch.data(), kMuch.size());
               });
            });
            while (!talk.stream->CountTick()) std::this_thread::yield();
            // The loop above has waited for the call to get under way, so expiry and closing meet
            // it in progress.
            if (expiry)
               talk.stream->Expire("");
            else
               talk.stream->Close();
            caller.join();
            EXPECT_EQ(result, expiry ? "Operation timed out" : "Operation was canceled");
            if (!reading) {
               // The peer reads to the end, which it can reach only because expiry, too, closes
               // the stream. Less than everything shows that the write was broken off.
               EXPECT_LT(talk.ReadPeer().size(), kMuch.size());
            }
         }
}

// No worker is left for the ticker.
TEST(GenericStream, SynchronousCallsKeepTheirOwnTime) {
   constexpr int64_t kTimeout = 20000;
   // The single worker is the one that sits in the call, so the timeout can't depend on another.
   // The two work items therefore run one after the other.
   ScopedPool pool({{"MaxThreads", "1"}, {"NumKeepAlive", "1"}, {"IoMin", "0"}, {"TaskMin", "0"}});
   std::latch done(2);
   for (bool reading : {true, false})
      pool->ScheduleWorkItem([&, reading] {
         Conversation talk;
         talk.stream->SetReadTimeout(kTimeout);
         talk.stream->SetWriteTimeout(kTimeout);
         char byte;
         auto call = [&] {
            // The cast gives both branches the type void; Read returns a count, Write nothing.
            reading ? void(talk.stream->Read(&byte, 1))
                    : talk.stream->Write(kMuch.data(), kMuch.size());
         };
         int64_t const start = GetMonotonicTime();
         EXPECT_EQ(Try(call), "Operation timed out");
         EXPECT_GE(GetMonotonicTime() - start, kTimeout);
         // The timeout has closed the stream, so the second call is refused at once and doesn't
         // wait again.
         EXPECT_EQ(Try(call), "Not initialized");
         done.count_down();
      });
   done.wait();
   EXPECT_THAT(pool.End(), testing::AllOf(testing::HasSubstr("Read timeout after approximately"),
                                          testing::HasSubstr("Write timeout after approximately")));
}

TEST(GenericStream, AWaitForInputMayGiveUpWithoutHarm) {
   Conversation talk;
   // 0 only asks, 2000 waits for 2 ms. Neither may close the stream or keep the direction claimed,
   // which the successful read below confirms.
   EXPECT_FALSE(talk.stream->WaitReadable(0));
   EXPECT_FALSE(talk.stream->WaitReadable(2000));
   ASSERT_EQ(write(talk.peer.Get(), "x", 1), 1);
   EXPECT_TRUE(talk.stream->WaitReadable(0));
   char byte;
   EXPECT_EQ(talk.stream->Read(&byte, 1), 1);
   talk.peer.Reset();
   // The end of the input counts as readable, since a read would not have to wait for it.
   EXPECT_TRUE(talk.stream->WaitReadable(-1));
}

// Else one urgent byte costs a server the worker that reads what has been announced. Connections
// that the authentication daemon has passed on are Unix sockets in a TCP stream.
TEST(GenericStream, AnUrgentByteOfALocalPeerCanBeRead) {
   for (SocketType type : {SOCKET_UNIX, SOCKET_TCP}) {
      Conversation talk(type);
      ASSERT_EQ(send(talk.peer.Get(), "x", 1, MSG_OOB), 1);
      EXPECT_TRUE(talk.stream->WaitReadable(0));
      char byte;
      int count;
      // Tried directly on the descriptor: if the byte that was announced couldn't be read, this
      // would give an error, where Read would go back to waiting.
      EXPECT_EQ(talk.stream->HoldDescriptor()->ReadSome(&byte, 1, count), 0);
   }
}

// Healthy connections must not fail because new ones can't be made.
TEST(GenericStream, WaitsWhileNoDescriptorIsLeft) {
#ifdef __SANITIZE_ADDRESS__
   GTEST_SKIP() << "the sanitizer needs descriptors for its own checks";
#endif
   ScopedPool pool;
   Conversation talk;
   talk.stream->SetReadTimeout(kHour);
   char byte;
   auto read = [&] { return Try([&] { talk.stream->Read(&byte, 1); }); };
   auto awaitReader = [&] {
      while (!talk.stream->CountTick()) std::this_thread::yield();
   };
   rlimit limit;
   getrlimit(RLIMIT_NOFILE, &limit);
   // With a soft limit of 1 no new descriptor can be made, while the open ones go on working. The
   // hard limit is kept, so the old value can be set again at the end.
   rlimit const none = {1, limit.rlim_max};
   setrlimit(RLIMIT_NOFILE, &none);
   auto result = std::async(std::launch::async, read);
   awaitReader();
   EXPECT_EQ(write(talk.peer.Get(), "x", 1), 1);
   EXPECT_EQ(result.get(), "ok");
   // The first read was ended by data; this one is to be ended by Close, which also has to manage
   // without a new descriptor.
   result = std::async(std::launch::async, read);
   awaitReader();
   talk.stream->Close();
   EXPECT_EQ(result.get(), "Operation was canceled");
   setrlimit(RLIMIT_NOFILE, &limit);
}

// The number of a closed descriptor goes to the next connection, and with it the rest of the
// buffer.
TEST(GenericStream, NoByteReachesALaterConnection) {
   for (int i = 0; i < 20; i++) {
      Conversation talk;
      std::thread writer([&] { Try([&] { talk.stream->Write(kMuch.data(), kMuch.size()); }); });
      // Gives the writer time to fill the socket and start waiting, so that Close meets it in the
      // middle of the buffer.
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
      talk.stream->Close();
      // Made before the writer is joined. The kernel hands out the lowest free numbers, so the
      // closed one is used again while the writer may still be on its way out.
      std::vector<SocketPair> later(10);
      writer.join();
      char byte;
      // Nobody has written to these pairs, so a byte at one of the 20 ends could only come from
      // the old write. MSG_DONTWAIT makes recv fail at once when there is none.
      for (SocketPair const& pair : later)
         for (int end : pair.ends) EXPECT_EQ(recv(end, &byte, 1, MSG_DONTWAIT), -1);
   }
}

TEST(GenericStream, RefusesWhatCannotWork) {
   ScopedPool pool;
   char buffer[10];
   StreamResult first;
   Conversation talk;
   talk.stream->AsyncRead(buffer, 10, first.Read());
   auto read = [&](Stream* stream) { return Try([&] { stream->Read(buffer, 10); }); };
   auto asyncRead = [&](Stream* stream) {
      return Try([&] { stream->AsyncRead(buffer, 10, [](auto...) {}); });
   };
   EXPECT_EQ(read(talk.stream.Get()), "Operation is already in progress");
   EXPECT_EQ(asyncRead(talk.stream.Get()), "Operation is already in progress");
   // The outstanding read doesn't matter here, as the directions are independent: it is the length
   // 0 that is refused.
   EXPECT_EQ(Try([&] { talk.stream->Write("", 0); }), "Invalid argument");
   EXPECT_EQ(Try([&] { talk.stream->AsyncWrite("", 0, {}); }), "Invalid argument");

   talk.stream->Close();
   EXPECT_EQ(first.Get(), "Operation was canceled");
   EXPECT_EQ(read(talk.stream.Get()), "Not initialized");
   // A stream that was never connected gives the same answer as a closed one.
   EXPECT_EQ(asyncRead(MakeRef<GenericStreamPosix>(SOCKET_TCP).Get()), "Not initialized");

   // What could not even start must not block the direction.
   Conversation other;
   // Unlike an empty write, an empty read is allowed, and it returns though nothing has arrived.
   EXPECT_EQ(other.stream->Read(buffer, 0), 0);
   std::string onForeignThread[2];
   std::thread([&] {
      // The refusal comes at registration, after the direction has been claimed. The calls further
      // down work only if that claim has been undone.
      onForeignThread[0] = asyncRead(other.stream.Get());
      onForeignThread[1] = Try([&] { other.stream->AsyncWrite("x", 1, [](auto...) {}); });
   }).join();
   EXPECT_THAT(onForeignThread, testing::Each("Wrong Thread"));
   StreamResult later;
   other.stream->AsyncRead(buffer, 10, later.Read());
   other.stream->Write("x", 1);
   // Ends the input without a byte, which the read reports as a count of 0.
   shutdown(other.peer.Get(), SHUT_WR);
   EXPECT_EQ(later.Get(), "0");
}

// How a server waits for requests: no buffer and no thread while a connection is idle.
TEST(GenericStream, TellsThatBytesAreThereAndReadsThemAtOnce) {
   ScopedPool pool;
   Conversation talk;
   for (int i = 0; i < 3; i++) {
      std::promise<std::string> got;
      // With length 0 the completion only says that something can be read. The direction is free
      // again when the functor runs, so it can call Read on the same stream.
      talk.stream->AsyncRead(nullptr, 0, [&](Stream* stream, Exception* error, int count) {
         EXPECT_EQ(error, nullptr);
         EXPECT_EQ(count, 0);
         char buffer[10];
         got.set_value(std::string(buffer, stream->Read(buffer, 10)));
      });
      EXPECT_EQ(write(talk.peer.Get(), "hello", 5), 5);
      EXPECT_EQ(got.get_future().get(), "hello");
   }
}

TEST(GenericStream, ALargeWriteCompletesOnceAndHoldsNobodyUp) {
   // The outcome must be the same with the setting on and off.
   for (char const* stress : {"false", "true"}) {
      ScopedPool pool(Settings{{"stressPartialWrites", stress}});
      Conversation talk;
      StreamResult written;
      talk.stream->AsyncWrite(kMuch.data(), kMuch.size(), written.Write());

      char byte;
      std::thread reader([&] { talk.stream->Read(&byte, 1); });  // shares the descriptor
      std::promise<void> ticked;
      Ref<ScheduledItem> timer;
      // Fires while the write is outstanding and nobody reads from the peer, which shows that the
      // write keeps no worker busy.
      pool->ScheduleTimer([&] { ticked.set_value(); }, 1000, timer);
      ticked.get_future().get();
      EXPECT_EQ(write(talk.peer.Get(), "x", 1), 1);
      reader.join();

      std::string received;
      // Only now is the peer emptied, so the write can't have completed earlier.
      std::thread peer([&] { received = talk.ReadPeer(); });
      EXPECT_EQ(written.Get(), "ok");
      // Lets ReadPeer see the end of the input; without it the join would wait forever.
      talk.stream->EndOutput();
      peer.join();
      // Compared outside the macro, so that a failure doesn't print 8 MiB.
      EXPECT_TRUE(received == kMuch);
      EXPECT_EQ(write(talk.peer.Get(), "y", 1), 1);
      EXPECT_EQ(talk.stream->Read(&byte, 1), 1) << "only the output has ended";
   }
}

TEST(GenericStream, AWriteFailsWhenItsStreamIsClosedOrItsPeerGone) {
   ScopedPool pool;
   for (bool closed : {true, false}) {
      Conversation talk;
      StreamResult result;
      talk.stream->AsyncWrite(kMuch.data(), kMuch.size(), result.Write());
      if (closed)
         talk.stream->Close();
      else
         talk.peer.Reset();
      EXPECT_EQ(result.Get(), closed ? "Operation was canceled" : GetErrorMessage(EPIPE));
   }
   Conversation pipe(SOCKET_ANON_PIPE, false);
   pipe.peer.Reset();
   // A pipe has no counterpart to MSG_NOSIGNAL, so this also shows that SIGPIPE doesn't end the
   // process.
   EXPECT_EQ(Try([&] { pipe.stream->Write("x", 1); }), GetErrorMessage(EPIPE));
}

// A server's connections refer to their streams, and the functors to the connections.
TEST(GenericStream, APoolThatEndsLetsGoOfItsStreams) {
   struct Connection : ObjectImpl {
      ~Connection() override { talk.stream->Close(); }
      Conversation talk;
      char byte;
   };
   // Taken before the pool exists and compared after it has gone, so descriptors of the pool's own
   // don't disturb the count.
   int const before = CountDescriptors();
   {
      ScopedPool pool;
      Ref<GenericStreamPosix> closed;
      for (bool reading : {true, false}) {
         // After each round only the functor in the registration refers to the connection, and the
         // connection to its stream. The descriptors are closed only if the pool lets go of the
         // functor.
         Ref<Connection> const idle = MakeRef<Connection>();
         if (reading)
            idle->talk.stream->AsyncRead(&idle->byte, 1, [idle](auto...) {});
         else
            idle->talk.stream->AsyncWrite(kMuch.data(), kMuch.size(), [idle](auto...) {});
         closed = idle->talk.stream;
      }
      pool->RequestShutdown();
      // This is the writing stream, from the second round. It is closed while the pool is ending,
      // and its connection's destructor closes it as well.
      closed->Close();
   }
   EXPECT_EQ(CountDescriptors(), before);
}

TEST(GenericStream, APoolThatEndsWaitsForNobodysResult) {
   ScopedPool pool;
   Conversation talk;
   std::promise<void> waiting;
   std::promise<std::string> result;
   pool->ScheduleWorkItem([&] {
      char byte;
      talk.stream->AsyncRead(&byte, 1, {});
      // Fulfilled after the read has been started, so that End meets it outstanding. The byte
      // lives until WaitRead has returned, as the read may still fill it.
      waiting.set_value();
      result.set_value(Try([&] { talk.stream->WaitRead(); }));
   });
   waiting.get_future().wait();
   pool.End();
   EXPECT_EQ(result.get_future().get(), "Operation was canceled");
}

// What others wait for, the application may want to finish before it ends.
TEST(GenericStream, OnlyAWaitWithAPatienceEndsWithThePool) {
   ScopedPool pool;
   Conversation talk;
   pool->RequestShutdown();
   // Declared after the conversation and the pool, so it is joined before they are destroyed.
   std::jthread const slow([&] {
      std::this_thread::sleep_for(std::chrono::milliseconds(400));
      EXPECT_EQ(write(talk.peer.Get(), "x", 1), 1);
   });
   char byte;
   auto const read = [&] { return Try([&] { talk.stream->Read(&byte, 1); }); };
   {
      ShutdownPatience const patience(100000);
      // The patience of 100 ms ends well before the byte arrives at 400 ms.
      EXPECT_EQ(read(), "Operation was canceled");
      ShutdownPatience const more(kHour);
      // The outer patience is used up by now. That this returns false and doesn't throw shows that
      // the inner one counts.
      EXPECT_FALSE(talk.stream->WaitReadable(1000));
   }
   // Without a patience the read waits for the byte although the pool is ending. It also shows
   // that the cancellation above has left the stream open.
   EXPECT_EQ(read(), "ok");
}

// What has been waited for since long before may still need its time.
TEST(GenericStream, APatienceCanBeginWithTheShutdown) {
   ScopedPool pool;
   Conversation talk;
   int64_t ended;
   std::thread reader([&, pool = pool.Get()] {
      pool->EnlistThisThread();
      ShutdownPatience const patience(200000, ShutdownPatience::WithShutdown);
      char byte;
      EXPECT_EQ(Try([&] { talk.stream->Read(&byte, 1); }), "Operation was canceled");
      ended = GetMonotonicTime();
      pool->DelistThisThread();
   });
   // Twice the patience of 200 ms. Were it counted from its construction, the read would have
   // ended before the shutdown and the difference below would be negative.
   std::this_thread::sleep_for(std::chrono::milliseconds(400));
   int64_t const start = GetMonotonicTime();
   pool->RequestShutdown();
   reader.join();
   EXPECT_GE(ended - start, 200000);
}

TEST(GenericStream, TellsItsEndpoints) {
   int bound;
   Descriptor const listener = BindToFreePort(bound);
   ASSERT_EQ(listen(listener.Get(), 1), 0);
   Socket client(NewTcpSocket().Release());
   // The kernel completes the connection from the listener's backlog, so nobody has to accept it.
   ASSERT_TRUE(ConnectToLoopback(client.fd, bound));

   Ref<StreamBase> stream;
   CreateStreamFromTCPSocket(client, stream);
   // The stream has taken over the descriptor.
   EXPECT_EQ(client.fd, -1);
   Ref<BindingInfo> local, peer;
   stream->GetBindingInfo(typeid(TCPBindingInfo), local, peer);
   std::string const port = std::to_string(bound);
   EXPECT_EQ(peer->ToString(), "127.0.0.1:" + port);
   EXPECT_EQ(stream->ToString(),
             "TCP(local=" + local->ToString() + ", peer=127.0.0.1:" + port + ")");
   // Asking for the endpoints of another kind of transport is no error; both results become null.
   stream->GetBindingInfo(typeid(AnonPipeBindingInfo), local, peer);
   EXPECT_EQ(local, nullptr);
   EXPECT_EQ(peer, nullptr);

   stream->Close();
   EXPECT_EQ(stream->ToString(), "TCP(<null>)");
   EXPECT_THROW(stream->GetBindingInfo(typeid(TCPBindingInfo), local, peer),
                NotInitializedException);

   Conversation pipe(SOCKET_ANON_PIPE);
   // Fetched before Close, as there is no descriptor to ask afterwards. Unlike the TCP stream, a
   // closed pipe still tells its number and its endpoints.
   std::string const number = std::to_string(pipe.stream->HoldDescriptor()->Get());
   pipe.stream->Close();
   EXPECT_EQ(pipe.stream->ToString(), "ANONPIPE(" + number + ")");
   pipe.stream->GetBindingInfo(typeid(AnonPipeBindingInfo), local, peer);
   EXPECT_EQ(peer->ToString(), "ANONPIPE:" + number);
}

}
