#pragma once

#include <memory>
#include <string>
#include <unordered_map>

#include <tavrik/system/nativeMutex.h>
#include <tavrik/system/scheduledItem.h>
#include <tavrik/weakLink.h>

namespace Tavrik::System {

class StreamBase;

// Counts down the timeouts of all streams with one timer, every five seconds. It runs on the pool
// of the thread that has registered the first stream, and on the next one's when that pool has
// ended.
class TimeoutTicker {
public:
   static constexpr int64_t kTickMicroseconds = 5000000;

   static TimeoutTicker& GetTicker();
   explicit TimeoutTicker(int64_t tickMicroseconds = kTickMicroseconds) : _tick(tickMicroseconds) {}

   // Once is enough, until UnregisterStream. Throws WrongThreadException when there is no timer yet
   // and the thread belongs to no pool; then the stream is not registered.
   void RegisterStream(StreamBase* stream);
   // Before the stream ends.
   void UnregisterStream(StreamBase* stream);

private:
   struct Entry {
      WeakRef<StreamBase> stream;
      std::string description;
   };
   // Stands for one chain of ticks. The pool drops it when it will not run the next one.
   struct Chain {};

   // With the lock held.
   void ScheduleTick(std::shared_ptr<Chain> const& chain);
   void Tick(std::shared_ptr<Chain> const& chain);

   int64_t const _tick;
   NativeMutex _lock;  // no stream's lock is taken under it
   std::unordered_map<StreamBase*, Entry> _streams;
   std::weak_ptr<Chain> _chain;
   Ref<ScheduledItem> _timer;
};

}
