#include "posix/pool/clientWait.h"

#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include <tavrik/system/clock.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/nativeMutex.h>

#include "main/logger/defaultLogger.h"
#include "posix/pool/threadPool.h"

namespace Tavrik::System {

// Knows who waits. While a group is crowded it has a thread of its own: a timer would need one of
// the workers that it is to set free.
class ClientWait::Watch {
public:
   // Never destroyed: threads may outlive main.
   static Watch& Get() {
      static Watch& watch = *new Watch;
      return watch;
   }

   void Add(ClientWait& wait) {
      {
         Guard guard(_lock);
         if (_isEnding) throw CanceledException();
         _waits[wait._group].push_back(&wait);
         if (!IsAnyCrowded() || std::exchange(_hasThread, true)) return;
      }
      try {
         Ref<Thread> thread;
         GetThreadPool()->CreateDedicatedThread([this] { Run(); }, thread);
      } catch (std::exception const&) {
         // Nobody would end this wait. The next one tries again.
         Guard guard(_lock);
         _hasThread = false;
         std::erase(_waits[wait._group], &wait);
         throw;
      }
   }

   void Remove(ClientWait& wait) {
      Guard guard(_lock);
      std::erase(_waits[wait._group], &wait);
   }

   void GiveUpAll() {
      RefVector<Stream> streams;
      {
         Guard guard(_lock);
         _isEnding = true;
         for (auto& [group, waits] : _waits) GiveUp(waits, streams, [](auto&) { return true; });
      }
      for (auto const& stream : streams) stream->Close();
   }

private:
   using Waits = std::vector<ClientWait*>;

   static bool IsMajority(Waits const& waits, size_t count) {
      return count > 0 && 2 * int(count) > waits.front()->_group->realMax;
   }

   static bool IsCrowded(Waits const& waits) { return IsMajority(waits, waits.size()); }

   // Half of the time is enough to tell, or those who follow the ones given up would shield the
   // rest.
   static bool IsStuck(Waits const& waits, int64_t now) {
      return IsMajority(waits, std::ranges::count_if(waits, [now](ClientWait* wait) {
                           return !wait->_isReader && now - wait->_since >= kShortPatience / 2;
                        }));
   }

   bool IsAnyCrowded() const {
      return std::ranges::any_of(_waits, [](auto const& group) { return IsCrowded(group.second); });
   }

   // Their streams are to be closed without the lock.
   template <class Predicate>
   static void GiveUp(Waits& waits, RefVector<Stream>& streams, Predicate const& isLate) {
      std::erase_if(waits, [&](ClientWait* wait) {
         if (!isLate(*wait)) return false;
         streams.emplace_back(&wait->_stream);
         return wait->_isGivenUp = true;
      });
   }

   void Run() {
      while (true) {
         GetThisThread()->Sleep(kShortPatience / 16);
         int64_t const now = GetMonotonicTime();
         RefVector<Stream> streams;
         bool isLineDue;
         {
            Guard guard(_lock);
            _hasThread = IsAnyCrowded();
            if (!_hasThread) return;
            for (auto& [group, waits] : _waits) {
               if (!IsCrowded(waits)) continue;
               GiveUp(waits, streams, [now, isStuck = IsStuck(waits, now)](ClientWait const& wait) {
                  return now - wait._since >=
                         (isStuck && !wait._isReader ? kShortPatience : kPatience);
               });
            }
            isLineDue = !streams.empty() && now >= _nextLine;
            if (isLineDue) _nextLine = now + 1'000'000;
         }
         if (isLineDue)
            TAVRIK_LOG(Service::HoldDefaultLogger(), warning,
                       "Too many workers wait for slow clients. Closing stream %1 and others",
                       streams.front());
         for (auto const& stream : streams) stream->Close();
      }
   }

   NativeMutex _lock;
   std::map<ThreadPoolSettings::LabelInfo const*, Waits> _waits;
   bool _hasThread = false;
   bool _isEnding = false;
   int64_t _nextLine = 0;
};

ClientWait::ClientWait(Stream& stream, bool isReader)
   : _stream(stream),
     _group(ThreadPoolPosix::GetGroupOfThisThread()),
     _since(GetMonotonicTime()),
     _isReader(isReader) {
   if (_group) Watch::Get().Add(*this);
}

bool ClientWait::End() {
   if (_group) Watch::Get().Remove(*this);
   _group = nullptr;
   return !_isGivenUp;
}

void ClientWait::GiveUpAll() {
   Watch::Get().GiveUpAll();
}

}
