#include "posix/backtracePosix.h"

#include <execinfo.h>

#include <cinttypes>
#include <cstdint>
#include <cstdio>

namespace Tavrik::System {

BacktracePosix::BacktracePosix() {
   _count = backtrace(_frames, kMaxFrames);
}

std::string BacktracePosix::GetFrameString(int index) const {
   if (index < 0 || index >= _count) return "Stack request out of bounds";
   char line[64];
   auto address = reinterpret_cast<uintptr_t>(_frames[index]);
   if (address)
      std::snprintf(line, sizeof line, "[%02d] eip %#08" PRIxPTR "  \n", index, address);
   else
      std::snprintf(line, sizeof line, "[%02d] eip (null)  \n", index);
   return line;
}

std::string BacktracePosix::ToString() {
   std::string text;
   for (int i = 0; i < _count; ++i) text += GetFrameString(i);
   return text;
}

}
