/*
 * Counts the timeouts of registered streams on a chain of timer ticks, each of which schedules the
 * next. Only the closures handed to the pool keep a Chain alive, so the weak _chain expires when
 * the pool drops them, and the next RegisterStream starts a new chain. _lock guards the shared
 * state, while streams are closed outside it.
 */
#include "system/stream/timeoutTicker.h"

#include <new>
#include <vector>

#include <tavrik/system/guard.h>

#include "main/logger/defaultLogger.h"
#include "posix/pool/threadPool.h"
#include "system/stream/streamBase.h"
#include "system/stream/tryAgainSoon.h"

namespace Tavrik::System {

TimeoutTicker& TimeoutTicker::GetTicker() {
   static auto* const ticker = new TimeoutTicker;
   return *ticker;
}

void TimeoutTicker::RegisterStream(StreamBase* stream) {
   Entry entry = {WeakRef<StreamBase>(stream), stream->ToString()};
   auto chain = std::make_shared<Chain>();
   Guard guard(_lock);
   // Comes before the entry is added, so that a throw leaves the stream unregistered.
   if (_chain.expired()) ScheduleTick(chain);
   _streams.try_emplace(stream, std::move(entry));
}

void TimeoutTicker::UnregisterStream(StreamBase* stream) {
   // Declared outside the block, so that the entry is destroyed after the lock is released.
   decltype(_streams)::node_type ended;
   Ref<ScheduledItem> timer;
   {
      Guard guard(_lock);
      ended = _streams.extract(stream);
      if (!_streams.empty()) return;
      timer.Swap(_timer);
      _chain.reset();
   }
   if (timer) timer->Cancel();
}

void TimeoutTicker::ScheduleTick(std::shared_ptr<Chain> const& chain) {
   ThreadPoolPosix::GetThreadPoolPosix()->ScheduleTick([this, chain] { Tick(chain); }, _tick,
                                                       _timer);
   _chain = chain;
}

// A tick that was already due when its chain was given up must not start a second one.
void TimeoutTicker::Tick(std::shared_ptr<Chain> const& chain) {
   try {
      Guard guard(_lock);
      if (_chain.lock() != chain) return;
      // Scheduled before the counting, so that slow closing does not hold up the next tick.
      ScheduleTick(chain);
   } catch (std::bad_alloc const&) {
      return TryAgainSoon([&] { return [this, chain] { Tick(chain); }; });
   }
   // Holds copies, because an entry may be unregistered while Expire runs without the lock.
   std::vector<Entry> expired;
   {
      Guard guard(_lock);
      for (auto& [stream, entry] : _streams)
         if (stream->CountTick()) expired.push_back(entry);
   }
   for (Entry const& entry : expired) {
      Ref<StreamBase> stream;
      if (!entry.stream.Promote(stream)) continue;
      try {
         stream->Expire(entry.description);
      } catch (Exception const& error) {
         TAVRIK_LOG(Service::HoldDefaultLogger(), error, "Closing stream %1 failed: %2",
                    entry.description, error.what());
      }
   }
}

}
