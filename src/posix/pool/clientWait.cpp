#include "posix/pool/clientWait.h"

#include <algorithm>
#include <array>
#include <atomic>

#include <tavrik/system/clock.h>

#include "main/logger/defaultLogger.h"
#include "posix/pool/foreignWait.h"
#include "posix/pool/threadPool.h"
#include "system/log/lineLimit.h"

namespace Tavrik::System {

static constexpr int64_t kSecond = 1'000'000;

static constinit std::array<std::atomic<int>, kThreadLabelCount> sWaiting = {};
static constinit std::atomic<bool> sIsEnding = false;

// It is over when nobody has seen it for a second.
static constinit struct {
   std::atomic<int64_t> lastSeen = -kSecond;
   // Set before lastSeen is, so that it is never that of an old one.
   std::atomic<int64_t> begin = 0;
   std::atomic<int> givenUp = 0;
} sShortage;

ClientWait::ClientWait() : _group(ThreadPoolPosix::GetGroupOfThisThread()) {
   if (_group) sWaiting[int(*_group)]++;
}

ClientWait::~ClientWait() {
   if (_group) sWaiting[int(*_group)]--;
}

bool ClientWait::IsCrowded() {
   auto const group = ThreadPoolPosix::GetGroupOfThisThread();
   if (!group) return false;
   int const limit = ThreadPoolPosix::GetThreadPoolPosix()->GetLimit(*group);
   return 2 * (sWaiting[int(*group)] + 1) > limit ||
          GetMonotonicTime() - sShortage.lastSeen < kSecond;
}

std::optional<double> ClientWait::GetLeastSpeed(int64_t waited) {
   if (!IsCrowded() || !ThreadPoolPosix::GetThreadPoolPosix()->LacksThisWorker()) return {};
   int64_t const now = GetMonotonicTime();
   if (now - sShortage.lastSeen >= kSecond) {
      sShortage.givenUp = 0;
      sShortage.begin = now;
   }
   sShortage.lastSeen = now;

   // A good client may lose a packet or its processor for a second. After a queue of bad ones there
   // is less time for each.
   constexpr int64_t kPatience = 1'200'000;
   if (waited <= kPatience / (1 + sShortage.givenUp)) return {};
   double const seconds = double(now - sShortage.begin) / kSecond;
   return std::min(25e3 * seconds * seconds, 2e6);
}

void ClientWait::GiveUp(Stream& stream) {
   static constinit LineLimit sLines;
   sShortage.givenUp++;
   if (sLines.IsDue())
      TAVRIK_LOG(Service::HoldDefaultLogger(), warning,
                 "Too many workers wait for slow clients. Closing stream %1 and others", &stream);
}

void ClientWait::GiveUpAll() {
   sIsEnding = true;
   ForeignWait::CloseAll(ForeignWait::ForClient);
}

bool ClientWait::IsEnding() {
   return sIsEnding;
}

}
