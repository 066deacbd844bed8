// What it takes to get work done on another thread: one item on an idle pool, beside a bare mutex and
// condition; and requests on many kept connections.

#include <benchmark/benchmark.h>
#include <sys/epoll.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

#include <tavrik/service/logWriter.h>
#include <tavrik/system/systemFactory.h>
#include <tavrik/system/threadPool.h>

namespace {

using namespace Tavrik;
using Clock = std::chrono::steady_clock;

// Measures how long work takes to start on another thread, and how many requests the pool answers
// on many connections. The first is done with a bare mutex and condition and with the pool,
// through the same MeasureStart. For the second, each socket pair has a Connection on the pool at
// one end, while the other end belongs to one of two Clients or stays idle. A request, its answer
// and the next request follow each other, so each busy connection has one exchange under way.
class Pool {
public:
   Pool() {
      Ref<StringWriter> log;
      CreateStringWriter(log);
      Ref<Service::Logger> logger;
      Service::CreateLogger(log.Get(), "Bench", nullptr, logger);
      Service::SetDefaultLogger(logger.Get());
      System::GetSystemFactory()->CreateThreadPool(nullptr, _pool);
      _pool->EnlistThisThread();
   }
   ~Pool() {
      // Undoes the constructor's enlisting, so a Pool has to be destroyed on the thread that made
      // it.
      _pool->DelistThisThread();
      _pool->RequestShutdown();
      _pool->WaitShutdown(-1);
   }
   System::ThreadPool* Get() { return _pool.Get(); }
   System::ThreadPool* operator->() { return Get(); }

private:
   Ref<System::ThreadPool> _pool;
};

// Measures from `handOver` to the other thread's call of the function that it is given.
template <class F>
void MeasureStart(benchmark::State& state, F handOver) {
   std::atomic<Clock::rep> started;
   for (auto _ : state) {
      std::this_thread::sleep_for(std::chrono::microseconds(100));  // the other thread goes to sleep
      // Cleared for each round, since any other value tells the loop below that the work has
      // started.
      started = 0;
      auto const begin = Clock::now();
      // Runs on the other thread and stores when it got there. The time for coming back to this
      // thread isn't part of the result.
      handOver([&] { started = Clock::now().time_since_epoch().count(); });
      while (!started) continue;
      state.SetIterationTime(
         std::chrono::duration<double>(Clock::duration(started) - begin.time_since_epoch()).count());
   }
}

void HandOverBare(benchmark::State& state) {
   std::mutex mutex;
   std::condition_variable condition;
   std::function<void()> work;
   bool stop = false;
   std::thread worker([&] {
      std::unique_lock lock(mutex);
      while (true) {
         condition.wait(lock, [&] { return work || stop; });
         if (stop) return;
         // Takes the work out and empties the slot in one step under the lock; a full slot would
         // make the next wait return at once.
         std::function<void()> const now = std::exchange(work, {});
         lock.unlock();
         now();
         lock.lock();
      }
   });
   MeasureStart(state, [&](auto const& function) {
      {
         std::lock_guard lock(mutex);
         work = function;
      }
      condition.notify_one();
   });
   {
      // The worker holds this mutex from its check of `stop` until it sleeps, so the change can't
      // fall between the two and go unnoticed.
      std::lock_guard lock(mutex);
      stop = true;
   }
   condition.notify_one();
   worker.join();
}
BENCHMARK(HandOverBare)->UseManualTime();

void HandOverToPool(benchmark::State& state) {
   Pool pool;
   MeasureStart(state, [&](auto const& function) { pool->ScheduleWorkItem(function); });
}
BENCHMARK(HandOverToPool)->UseManualTime();

// Sends a request on each connection whenever the last one was answered.
class Clients {
public:
   explicit Clients(std::vector<int> const& connections) : _epoll(epoll_create1(EPOLL_CLOEXEC)) {
      for (int fd : connections) {
         epoll_event event = {EPOLLIN, {.fd = fd}};
         epoll_ctl(_epoll, EPOLL_CTL_ADD, fd, &event);
         // The first request has to come from here, as Run sends only in reply to an answer.
         Send(fd);
      }
      _thread = std::thread([this] { Run(); });
   }
   ~Clients() {
      // Run notices this after its current wait of at most 100 ms. The epoll descriptor is closed
      // after the join, since Run still waits on it.
      _stop = true;
      _thread.join();
      close(_epoll);
   }

   // Read by the benchmark's thread while Run counts. No other data depends on the count, so
   // relaxed order is enough.
   std::atomic<int64_t> answers = 0;

private:
   static void Send(int fd) {
      char const request[100] = {};
      if (write(fd, request, sizeof(request)) < 0) abort();
   }

   void Run() {
      epoll_event events[256];
      char answer[200];
      while (!_stop) {
         int const count = epoll_wait(_epoll, events, std::size(events), 100);
         for (int i = 0; i < count; i++) {
            // An answer of 150 bytes fits into the buffer of 200, so one read takes all of it. If
            // nothing was read, no request follows, and the connection falls silent.
            if (read(events[i].data.fd, answer, sizeof(answer)) <= 0) continue;
            answers.fetch_add(1, std::memory_order_relaxed);
            Send(events[i].data.fd);
         }
      }
   }

   int const _epoll;
   std::atomic<bool> _stop = false;
   std::thread _thread;
};

// A worker takes the request, answers, and waits for the next one.
class Connection {
public:
   // All members are initialized before Wait, after which a worker may call Answer at any time.
   Connection(System::ThreadPool* pool, int fd) : _pool(pool), _fd(fd) { Wait(); }

private:
   void Wait() {
      _pool->SchedulePollable([this] { Answer(); }, _fd, _handle);
   }
   void Answer() {
      char request[200];
      char const answer[150] = {};
      // Returns at once even when there is nothing to read, so a worker isn't tied to one
      // connection.
      if (recv(_fd, request, sizeof(request), MSG_DONTWAIT) <= 0) return;
      // With MSG_NOSIGNAL a closed peer makes the call fail instead of raising SIGPIPE, which
      // would end the process.
      send(_fd, answer, sizeof(answer), MSG_DONTWAIT | MSG_NOSIGNAL);
      // Schedules nothing more once the shutdown has begun, so that it can come to an end.
      if (!_pool->IsShuttingDown()) Wait();
   }

   System::ThreadPool* const _pool;
   int const _fd;
   Ref<System::ScheduledItem> _handle;
};

void Requests(benchmark::State& state) {
   rlimit files;
   getrlimit(RLIMIT_NOFILE, &files);
   // Raises the soft limit to the hard one, which needs no privileges. Each pair takes two
   // descriptors, so 8000 connections need 16,000.
   files.rlim_cur = files.rlim_max;
   setrlimit(RLIMIT_NOFILE, &files);

   std::vector<int> clientEnds[2], idleEnds, serverEnds;
   for (int i = 0; i < state.range(0) + state.range(1); i++) {
      int ends[2];
      if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) abort();
      (i < state.range(0) ? clientEnds[i % 2] : idleEnds).push_back(ends[0]);
      serverEnds.push_back(ends[1]);
   }
   // Outlives the pool, whose scheduled functions point to these objects. In the scope below the
   // clients stop first, then the pool, and the descriptors are closed after both.
   std::vector<std::unique_ptr<Connection>> connections;
   {
      Pool pool;
      for (int fd : serverEnds) connections.push_back(std::make_unique<Connection>(pool.Get(), fd));
      Clients first(clientEnds[0]), second(clientEnds[1]);
      int64_t const before = first.answers + second.answers;
      for (auto _ : state) std::this_thread::sleep_for(std::chrono::seconds(1));
      state.SetItemsProcessed(first.answers + second.answers - before);
   }
   for (int fd : serverEnds) close(fd);
   for (auto const& ends : {clientEnds[0], clientEnds[1], idleEnds})
      for (int fd : ends) close(fd);
}
BENCHMARK(Requests)
   ->ArgNames({"busy", "idle"})
   ->ArgsProduct({{1, 8, 64}, {0, 1000, 5000}})
   ->Args({2000, 0})
   ->Args({8000, 0})
   ->Iterations(2)
   ->UseRealTime();

}
