// What it takes to get work done on another thread: one item on an idle pool, beside a bare mutex
// and condition; and requests on many kept connections.

#include <benchmark/benchmark.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

#include "traffic.h"

namespace {

using namespace Tavrik;
using Clock = std::chrono::steady_clock;

// Measures from `handOver` to the other thread's call of the function that it is given.
template <class F>
void MeasureStart(benchmark::State& state, F handOver) {
   // The clock's ticks when the work began; 0 means that it hasn't yet.
   std::atomic<Clock::rep> started;
   for (auto _ : state) {
      std::this_thread::sleep_for(
         std::chrono::microseconds(100));  // the other thread goes to sleep
      // Has to come before the hand-over, or the loop below would end at once with the last
      // round's value.
      started = 0;
      auto const begin = Clock::now();
      // The function refers to locals of this round's caller, so the round must not end before it
      // has run. Spinning sees to that and adds no wake-up of this thread to the time.
      handOver([&] { started = Clock::now().time_since_epoch().count(); });
      while (!started) continue;
      // Both are ticks since the clock's epoch. With ticks of a nanosecond, a begin at 5,000 and a
      // start at 12,000 give 7 us.
      state.SetIterationTime(
         std::chrono::duration<double>(Clock::duration(started) - begin.time_since_epoch())
            .count());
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
         // The condition is checked under the lock before the worker sleeps, so work stored
         // earlier isn't missed.
         condition.wait(lock, [&] { return work || stop; });
         if (stop) return;
         // Leaves `work` empty, else the next wait would return at once and run it again. The call
         // is made without the lock, so it can't hold up the next hand-over.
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
      // Set under the lock, so the worker can't miss the notification between its check and its
      // sleep.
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

// A worker takes the request, answers, and waits for the next one.
class Connection {
public:
   Connection(System::ThreadPool* pool, int fd) : _pool(pool), _fd(fd) { Wait(); }

private:
   void Wait() {
      _pool->SchedulePollable([this] { Answer(); }, _fd, _handle);
   }
   void Answer() {
      char request[200];
      char const answer[150] = {};
      // Doesn't block the worker. No data, a closed peer or an error ends the waiting on this
      // connection.
      if (recv(_fd, request, sizeof(request), MSG_DONTWAIT) <= 0) return;
      send(_fd, answer, sizeof(answer), MSG_DONTWAIT | MSG_NOSIGNAL);
      // Waiting again only after the answer keeps a connection to one request at a time.
      if (!_pool->IsShuttingDown()) Wait();
   }

   System::ThreadPool* const _pool;
   int const _fd;
   Ref<System::ScheduledItem> _handle;
};

void Requests(benchmark::State& state) {
   AllowManyConnections();
   std::vector<int> clientEnds[2], idleEnds, serverEnds;
   // The first pairs are busy and alternate between the two clients. With 8 busy and 1000 idle,
   // pairs 0 to 7 give 4 to each, and 8 to 1007 are idle.
   for (int i = 0; i < state.range(0) + state.range(1); i++) {
      int ends[2];
      if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) abort();
      (i < state.range(0) ? clientEnds[i % 2] : idleEnds).push_back(ends[0]);
      serverEnds.push_back(ends[1]);
   }
   // Declared outside the pool's scope, as the scheduled functions hold bare pointers to these
   // objects until the pool has shut down.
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
