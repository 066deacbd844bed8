#include "posix/pool/threadPool.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/resource.h>

#include <latch>
#include <thread>

#include "posix/pool/testPool.h"
#include "posix/socket/tcpLog.h"
#include "posix/socket/testLoopback.h"

namespace Tavrik::System {

// A bad value must not leave behind what the next pool trips over.
TEST(ThreadPool, RefusesBadSettingsAndCanBeMadeAgain) {
   for (auto const& [settings, message] : std::vector<std::pair<Settings, std::string>>{
           {{{"MaxThreads", "abc"}}, "Config Value not an integer"},
           {{{"catchWorkItemExceptions", "1"}}, "Config Value not a boolean"},
           {{{"NumKeepAlive", "26"}}, "NumKeepAlive <= MaxThreads"},
           {{{"IoMin", "24"}}, "IoMin + TaskMin <= MaxThreads"},
           {{{"TaskMax", "1"}}, "min <= max"}}) {
      try {
         ScopedPool pool(settings);
         ADD_FAILURE() << "accepted; expected " << message;
      } catch (Exception const& error) {
         EXPECT_THAT(error.what(), testing::HasSubstr(message));
      }
   }
   int starts = 0;
   EXPECT_THROW(ScopedPool({}, [&] { return ++starts < 2; }), SystemException) << "no worker";
   EXPECT_THROW(ScopedPool({}, [] { return false; }), SystemException) << "no poll thread";
   ScopedPool pool(Settings{{"catchWorkItemExceptions", "TRUE"}});
}

TEST(ThreadPoolSettings, StackSizesAreClamped) {
   for (auto const& [text, size, warning] : std::vector<std::tuple<char const*, int, char const*>>{
           {"32", 32, ""},
           {"2048", 2048, ""},
           {"0", 256, ""},
           {"4194304", 256,
            "Illegal stack size value '4194304' in configuration file, setting to "
            "default = 256"},
           {"3000", 2048, "Stack size value 3000 bigger than maxStackSize 2048, Set to max"},
           {"16", 32, "Stack size value 16 smallerr than minStackSize 32, Set to min"},
           {"-5", 32, "Stack size value -5 smallerr than minStackSize 32, Set to min"}}) {
      SCOPED_TRACE(text);
      Service::CapturedLog log;
      TestConfig config(Settings{{"ThreadStackSizeKb", text}});
      EXPECT_EQ(ThreadPoolSettings(*config.view, log.logger.Get()).threadStackSizeKb, size);
      EXPECT_EQ(log.Lines(), *warning ? "warning 'Test'] " + std::string(warning) + "\n" : "");
   }
}

TEST(ThreadPool, IsFoundOnEnlistedThreads) {
   ScopedPool pool;
   pool->EnlistThisThread();
   pool->DelistThisThread();
   EXPECT_EQ(GetThreadPool(), pool.Get());
   std::thread([&] {
      EXPECT_FALSE(IsEnlisted());
      EXPECT_THROW(GetThreadPool(), WrongThreadException);
   }).join();

   std::promise<ThreadPool*> found;
   Ref<Thread> thread;
   pool->CreateDedicatedThread([&] { found.set_value(GetThreadPool()); }, thread);
   EXPECT_EQ(found.get_future().get(), pool.Get());
}

// Waiting tasks of a full group hold up neither completions nor one another for good.
TEST(ThreadPool, LimitsEachGroup) {
   ScopedPool pool(Settings{{"TaskMax", "3"}});
   Gate gate;
   std::atomic<int> running = 0, most = 0;
   std::latch done(8);
   for (int i = 0; i < 8; i++)
      pool->ScheduleWorkItem([&] {
         int const now = ++running;
         for (int seen = most; seen < now && !most.compare_exchange_weak(seen, now);) continue;
         gate.Pass();
         running--;
         done.count_down();
      });
   std::promise<int> value;
   pool->ScheduleIOCompletion(nullptr, 7, [&](Exception*, int got) { value.set_value(got); });
   EXPECT_EQ(value.get_future().get(), 7);
   while (running < 3) std::this_thread::yield();
   gate.Open();
   done.wait();
   EXPECT_EQ(most, 3);
   pool->PrintStatisticsReport();
   EXPECT_THAT(pool.End(), testing::ContainsRegex("Number of work refusals   : [1-9]"));
}

TEST(ThreadPool, SurvivesWhatItemsThrow) {
   ScopedPool pool(Settings{{"TaskMin", "1"}, {"TaskMax", "1"}});  // one after the other
   pool->ScheduleWorkItem([] { throw InvalidStateException("first"); });
   pool->ScheduleWorkItem([] { throw std::runtime_error("second"); });
   pool->ScheduleWorkItem([] { throw 3; });
   std::promise<void> alive;
   pool->ScheduleWorkItem([&] { alive.set_value(); });
   alive.get_future().get();
   EXPECT_THAT(pool.End(),
               testing::AllOf(testing::HasSubstr("Worker: Unhandled exception:\nfirst"),
                              testing::HasSubstr("Backtrace: \n"),
                              testing::HasSubstr("Worker: Unhandled exception:\nsecond"),
                              testing::HasSubstr("Worker: Unhandled exception of unknown type")));
}

// The thread limit of a container must not stop the workers that exist, nor flood the log.
TEST(ThreadPool, GoesOnWithTheWorkersThatCouldBeStarted) {
   std::atomic<int> starts = 0;
   ScopedPool pool({}, [&] { return ++starts <= 2; });
   for (int i = 0; i < 100; i++) {
      std::promise<void> ran;
      pool->ScheduleWorkItem([&] { ran.set_value(); });
      ran.get_future().get();
   }
   EXPECT_THAT(pool.End(), testing::HasSubstr("No further worker thread can be started"));
   EXPECT_LT(starts, 20);
}

TEST(ThreadPool, ALentThreadWorksUntilShutdown) {
   ScopedPool pool;
   Thread* const host = GetThisThread();
   std::atomic<bool> lent = false;
   std::function<void()> work = [&] {
      if (GetThisThread() == host) lent = true;
      if (lent)
         pool->RequestShutdown();
      else
         pool->ScheduleWorkItem(work);
   };
   for (int i = 0; i < 3; i++) pool->ScheduleWorkItem(work);
   EXPECT_FALSE(pool->ThreadRun());
   EXPECT_TRUE(lent);
   pool.End();  // before `work` goes
}

TEST(ThreadPool, TimersRunOnceOrNeverAndInOrder) {
   ScopedPool pool(Settings{{"TaskMax", "1"}, {"TaskMin", "1"}});
   std::vector<int> order;
   std::promise<void> last;
   Ref<ScheduledItem> handles[4];
   pool->ScheduleTimer([&] { order.push_back(0), last.set_value(); }, 30000, handles[0]);
   pool->ScheduleTimer([&] { order.push_back(1); }, 20000, handles[1]);
   pool->ScheduleTimer([&] { order.push_back(2); }, 0, handles[2]);
   pool->ScheduleTimer([&] { order.push_back(3); }, 25000, handles[3]);
   EXPECT_TRUE(handles[3]->Cancel());
   EXPECT_FALSE(handles[3]->Cancel());
   last.get_future().get();
   EXPECT_EQ(order, (std::vector<int>{2, 1, 0}));
   EXPECT_FALSE(handles[0]->Cancel());
   EXPECT_THROW(pool->ScheduleTimer([] {}, -1, handles[0]), InvalidArgumentException);
}

TEST(ThreadPool, ReportsWhatBecameOfReads) {
   ScopedPool pool;
   char buffer[10];
   Ref<ScheduledItem> handle;
   auto pass = [](SocketPair&) {};
   auto closeIt = [](SocketPair& pair) { close(std::exchange(pair.ends[0], -1)); };
   for (auto const& [name, before, after, expected] :
        std::vector<std::tuple<char const*, std::function<void(SocketPair&)>,
                               std::function<void(SocketPair&)>, char const*>>{
           {"data", pass, [](SocketPair& pair) { EXPECT_EQ(write(pair.ends[1], "hello", 5), 5); },
            "5 bytes"},
           {"end", pass, [](SocketPair& pair) { shutdown(pair.ends[1], SHUT_WR); }, "0 bytes"},
           {"closed before", closeIt, pass, "Operation was canceled"},
           {"closed meanwhile", pass, closeIt, "Operation was canceled"},
           {"a file",
            [&](SocketPair& pair) {
               closeIt(pair);
               pair.ends[0] = open("/proc/self/stat", O_RDONLY | O_CLOEXEC);
            },
            pass, "10 bytes"}}) {
      SCOPED_TRACE(name);
      SocketPair pair;
      IoResult result;
      before(pair);
      pool->RegisterReadHandle(pair.ends[0], result.GetCompletion(), buffer, 10, handle);
      after(pair);
      EXPECT_EQ(result.Get(), expected);
   }
}

// Who closes a registered descriptor must not spoil it for the next one with the same number.
TEST(ThreadPool, AReopenedDescriptorStartsAnew) {
   ScopedPool pool;
   SocketPair first, second;
   IoResult old, next;
   char buffer[10];
   Ref<ScheduledItem> handle;
   pool->RegisterReadHandle(first.ends[0], old.GetCompletion(), buffer, 10, handle);
   EXPECT_THROW(pool->SchedulePollable([] {}, first.ends[0], handle), AlreadyExistsException);
   ASSERT_EQ(dup2(second.ends[0], first.ends[0]), first.ends[0]);
   pool->RegisterReadHandle(first.ends[0], next.GetCompletion(), buffer, 10, handle);
   EXPECT_EQ(old.Get(), "Operation was canceled");
   EXPECT_EQ(write(second.ends[1], "hello", 5), 5);
   EXPECT_EQ(next.Get(), "5 bytes");
}

// A peer that has gone ends neither the process nor the poll thread.
TEST(ThreadPool, WritesToNobodyFail) {
   ScopedPool pool;
   Ref<ScheduledItem> handle;
   SocketPair pair;
   shutdown(pair.ends[1], SHUT_RD);
   IoResult toSocket;
   pool->RegisterWriteHandle(pair.ends[0], toSocket.GetCompletion(), "hello", 5, handle);
   EXPECT_EQ(toSocket.Get(), GetErrorMessage(EPIPE));

   int pipe[2];
   ASSERT_EQ(pipe2(pipe, O_CLOEXEC | O_NONBLOCK), 0);
   close(pipe[0]);
   IoResult toPipe;
   pool->RegisterWriteHandle(pipe[1], toPipe.GetCompletion(), "hello", 5, handle);
   EXPECT_EQ(toPipe.Get(), GetErrorMessage(EPIPE));
   close(pipe[1]);

   IoResult toClosed;
   pool->RegisterWriteHandle(pipe[1], toClosed.GetCompletion(), "hello", 5, handle);
   EXPECT_EQ(toClosed.Get(), "Operation was canceled");
}

// The socket's buffer takes a part at a time. The descriptor is in blocking mode, as a synchronous
// call elsewhere may have left it: that must not stop the poll thread.
TEST(ThreadPool, ALargeWriteGoesInPieces) {
   ScopedPool pool;
   SocketPair pair;
   std::string sent(4 << 20, ' '), received;
   for (size_t i = 0; i < sent.size(); i++) sent[i] = 'a' + i / 1000 % 26;
   std::thread reader([&] {
      std::vector<char> part(100000);
      while (received.size() < sent.size())
         received.append(part.data(), read(pair.ends[1], part.data(), part.size()));
   });
   int pieces = 0;
   Ref<ScheduledItem> handle;
   for (size_t done = 0; done < sent.size(); pieces++) {
      IoResult result;
      pool->RegisterWriteHandle(pair.ends[0], result.GetCompletion(), sent.data() + done,
                                sent.size() - done, handle);
      done += std::stoi(result.Get());
   }
   reader.join();
   EXPECT_GT(pieces, 1);
   EXPECT_EQ(received, sent);
}

TEST(ThreadPool, StressedWritesMoveHalf) {
   ScopedPool pool(Settings{{"stressPartialWrites", "true"}});
   SocketPair pair;
   Ref<ScheduledItem> handle;
   for (auto [length, expected] : {std::pair(10, "6 bytes"), {1, "1 bytes"}}) {
      IoResult result;
      pool->RegisterWriteHandle(pair.ends[0], result.GetCompletion(), "0123456789", length, handle);
      EXPECT_EQ(result.Get(), expected);
   }
}

TEST(ThreadPool, TellsHowAConnectEnded) {
   ScopedPool pool;
   int port;
   Descriptor const listener = BindToFreePort(port);

   Ref<ScheduledItem> handle, accepting;
   for (bool listening : {false, true}) {
      IoResult connected, accepted;
      if (listening) {
         ASSERT_EQ(listen(listener.Get(), 1), 0);
         pool->RegisterAcceptHandle(listener.Get(), accepted.GetWatcher(), accepting);
      }
      Descriptor const client = NewTcpSocket(SOCK_NONBLOCK);
      ConnectToLoopback(client.Get(), port);
      pool->RegisterConnectHandle(client.Get(), connected.GetWatcher(), handle);
      EXPECT_EQ(connected.Get(), listening ? "ready" : GetErrorMessage(ECONNREFUSED));
      if (listening) {
         EXPECT_EQ(accepted.Get(), "ready");
      }
   }
}

TEST(ThreadPool, ACancelledRegistrationCompletesOnce) {
   ScopedPool pool;
   SocketPair pair;
   IoResult result;
   char buffer[10];
   Ref<ScheduledItem> reading, polling;
   bool polled = false;
   pool->RegisterReadHandle(pair.ends[0], result.GetCompletion(), buffer, 10, reading);
   pool->SchedulePollable([&] { polled = true; }, pair.ends[1], polling);
   EXPECT_TRUE(reading->Cancel());
   EXPECT_EQ(result.Get(), "Operation was canceled");
   EXPECT_TRUE(polling->Cancel());

   // An old handle must not cut the next connection that gets the same descriptor.
   IoResult next;
   Ref<ScheduledItem> handle;
   pool->RegisterReadHandle(pair.ends[0], next.GetCompletion(), buffer, 10, handle);
   EXPECT_TRUE(reading->Cancel());
   EXPECT_EQ(write(pair.ends[1], "hello", 5), 5);
   EXPECT_EQ(next.Get(), "5 bytes");
   EXPECT_FALSE(polled);
}

TEST(PollContainer, IsFullWithAllButOneEntry) {
   rlimit files;
   getrlimit(RLIMIT_NOFILE, &files);
   files.rlim_cur = files.rlim_max;
   setrlimit(RLIMIT_NOFILE, &files);
   if (files.rlim_cur < 8300) GTEST_SKIP() << "too few descriptors";

   SocketPair pair;
   std::vector<Descriptor> copies;
   Ref<PollContainer> container(new PollContainer);
   int64_t number;
   auto add = [&](Ref<IoWorker> const& worker) {
      container->AddIoWorker(worker, number = container->MakeNumber());
   };
   for (int i = 0; i < 8191; i++) {
      copies.emplace_back(dup(pair.ends[0]));
      add(new Poller(copies.back().Get(), {}));
   }
   int64_t const last = number;
   EXPECT_THROW(add(new Poller(pair.ends[0], {})), FullException);
   add(new Connector(copies[0].Get(), {}));
   EXPECT_THROW(add(new Connector(copies[0].Get(), {})), AlreadyExistsException);
   EXPECT_TRUE(container->RemoveIoWorker(copies.back().Get(), POLLIN, last));
   add(new Poller(pair.ends[0], {}));
   container->Close();
}

// Between taking its place and being watched, a registration tries its I/O without the lock.
TEST(PollContainer, ARegistrationUnderWayKeepsItsPlace) {
   struct Meddler : Poller {
      explicit Meddler(int fd) : Poller(fd, {}) {}
      bool TryIo() override {
         meddle();
         return false;
      }
      std::function<void()> meddle;
   };
   SocketPair pair;
   Ref<PollContainer> const container(new PollContainer);
   Ref<Meddler> const worker(new Meddler(pair.ends[0]));
   worker->meddle = [&] {
      Ref<IoWorker> const second(new Poller(pair.ends[0], {}));
      EXPECT_THROW(container->AddIoWorker(second, container->MakeNumber()), AlreadyExistsException);
   };
   container->AddIoWorker(worker, container->MakeNumber());
   EXPECT_EQ(write(pair.ends[1], "x", 1), 1);
   RefVector<Worker> finished;
   while (finished.empty()) container->DoPoll(finished);
   EXPECT_EQ(finished.front().Get(), worker.Get());
}

// A file is ready at once, but the poll thread may not have come to it yet. Whoever has cancelled
// closes it and frees the buffer.
TEST(PollContainer, WhatIsReadyCanBeCancelledUntilItIsProcessed) {
   Descriptor const file(open("/proc/self/stat", O_RDONLY | O_CLOEXEC));
   Ref<PollContainer> const container(new PollContainer);
   int64_t const number = container->MakeNumber();
   Ref<IoWorker> const worker(new Poller(file.Get(), {}));
   container->AddIoWorker(worker, number);
   EXPECT_EQ(container->RemoveIoWorker(file.Get(), POLLIN, number).Get(), worker.Get());
   RefVector<Worker> finished;
   container->DoPoll(finished);
   EXPECT_TRUE(finished.empty());
}

// Whatever nobody will complete any more holds streams, their descriptors and the pool itself.
TEST(ThreadPool, ShutdownLetsGoOfAllThatIsPending) {
   auto witness = std::make_shared<int>();
   int const descriptors = CountDescriptors();
   char buffer[10];
   {
      SocketPair pair;
      Ref<ScheduledItem> reading, timer, late;
      {
         ScopedPool pool(Settings{{"NumKeepAlive", "1"}, {"MaxThreads", "4"}, {"TaskMax", "2"}});
         Gate gate;
         pool->RegisterReadHandle(
            pair.ends[0], [witness](int, void*, int, Exception*) { ADD_FAILURE(); }, buffer, 10,
            reading);
         pool->ScheduleTimer([witness] { ADD_FAILURE(); }, 600000000, timer);
         std::latch blocked(2);
         for (int i = 0; i < 2; i++)
            pool->ScheduleWorkItem([&] {
               blocked.count_down();
               gate.Pass();
            });
         blocked.wait();
         for (int i = 0; i < 10; i++) pool->ScheduleWorkItem([witness] { ADD_FAILURE(); });

         pool->RequestShutdown();
         EXPECT_FALSE(pool->WaitShutdown(20000));
         EXPECT_FALSE(reading->Cancel());
         EXPECT_THROW(pool->SchedulePollable([] {}, pair.ends[1], late), InvalidStateException);
         gate.Open();
         EXPECT_TRUE(pool->WaitShutdown(-1));
         pool->ScheduleWorkItem([witness] { ADD_FAILURE(); });
         pool->ScheduleTimer([witness] { ADD_FAILURE(); }, 0, late);
         EXPECT_EQ(witness.use_count(), 1);
         EXPECT_TRUE(timer->Cancel()) << "it never ran";
      }
   }
   EXPECT_EQ(CountDescriptors(), descriptors);
}

TEST(ThreadPool, AShutdownThatTakesTooLongLeavesTheNextPoolAlone) {
   struct Slow : ObjectImpl {
      ~Slow() override { gate->Pass(); }
      Gate* gate = nullptr;
   };
   Gate gate;
   ScopedPool first;
   std::latch stored(1);
   first->ScheduleWorkItem([&] {
      auto const slow = MakeRef<Slow>();
      slow->gate = &gate;
      GetThisThread()->SetTls(ReserveTlsKey(), slow.Get());
      stored.count_down();
   });
   stored.wait();
   first->DelistThisThread();
   first->RequestShutdown();
   while (sTCPLog) EXPECT_FALSE(first->WaitShutdown(1000));
   EXPECT_FALSE(first->WaitShutdown(1000)) << "a thread is still busy with its slots";
   {
      ScopedPool second;
      gate.Open();
      EXPECT_TRUE(first->WaitShutdown(-1));
      EXPECT_NE(GetTCPLog(), nullptr);
   }
   first->EnlistThisThread();
}

}
