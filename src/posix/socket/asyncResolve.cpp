/*
 * Resolves host names without blocking the caller, and lets equal questions share one lookup. The
 * first asker of a pool, host and port starts a dedicated thread; later ones only add their
 * functor to the waiting list. LookUp takes the whole list and answers each through the pool.
 */
#include "posix/socket/asyncResolve.h"

#include <map>
#include <tuple>
#include <vector>

#include <tavrik/finally.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/nativeMutex.h>
#include <tavrik/system/threadPool.h>

#include "system/stream/tryAgainSoon.h"

namespace Tavrik::System {

namespace {

// The pool, the host and the port.
using Question = std::tuple<ThreadPool*, std::string, int>;

// Who waits for the answer to each question that a thread is asking.
struct Askers {
   NativeMutex lock;
   std::map<Question, std::vector<ResolveFunctor>> waiting;
};

// Never destroyed: threads may outlive main.
Askers& TheAskers() {
   static Askers& askers = *new Askers;
   return askers;
}

void Answer(ResolveFunctor const& done, Ref<IpAddresses> const& addresses,
            std::shared_ptr<Exception> const& failure) {
   // Even an answer known at once goes through the pool: the asker may hold a lock that its
   // functor needs, as AsyncConnect does.
   GetThreadPool()->ScheduleIOCompletion(
      nullptr, 0, [done, addresses, failure](auto...) { done.Invoke(addresses, failure.get()); });
}

// Who asks can't be told that there is no memory.
void LookUp(Question const& question) {
   Ref<IpAddresses> addresses;
   std::shared_ptr<Exception> failure;
   InsistOn([&] {
      try {
         ResolveIPAddress(std::get<std::string>(question), std::get<int>(question), addresses);
      } catch (Exception const& error) {
         failure.reset(error.Clone());
      }
   });
   std::vector<ResolveFunctor> answered;
   {
      Askers& askers = TheAskers();
      Guard guard(askers.lock);
      // Removes the entry under the lock. Whoever asks after this starts a new lookup and can't
      // join a list that has already been taken.
      answered = std::move(askers.waiting.extract(question).mapped());
   }
   for (ResolveFunctor const& done : answered) InsistOn([&] { Answer(done, addresses, failure); });
}

}

void AsyncResolveIPAddress(std::string const& host, int port, ResolveFunctor const& done) {
   ThreadPool* const pool = GetThreadPool();
   Ref<IpAddresses> numeric;
   if (FindAddresses(host.c_str(), port, AI_NUMERICHOST, numeric) == 0)
      return Answer(done, numeric, nullptr);

   Question const question(pool, host, port);
   Askers& askers = TheAskers();
   Guard guard(askers.lock);
   auto& waiting = askers.waiting[question];
   waiting.push_back(done);
   // A size of 2 or more means that a thread is already asking.
   if (waiting.size() > 1) return;
   // If no thread can be created, the entry must go. Otherwise the next asker would find a size of
   // 2 and wait for nobody.
   Finally forget([&] { askers.waiting.erase(question); });
   Ref<Thread> thread;
   pool->CreateDedicatedThread([question] { LookUp(question); }, thread);
   forget.Dismiss();
}

}
