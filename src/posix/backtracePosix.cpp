#include "posix/backtracePosix.h"

#include <unwind.h>

#include <cinttypes>
#include <cstdint>
#include <cstdio>

#include "posix/descriptor.h"

namespace Tavrik::System {

// The unwinder itself, not the C library's backtrace(): that one loads a library and allocates on
// its first call, and the sanitizers put a frame of their own into its result.
BacktracePosix::BacktracePosix() {
   auto take = [](_Unwind_Context* context, void* self) {
      auto* trace = static_cast<BacktracePosix*>(self);
      auto address = reinterpret_cast<void*>(_Unwind_GetIP(context));
      if (!address || trace->_count == kMaxFrames) return _URC_END_OF_STACK;
      trace->_frames[trace->_count++] = address;
      return _URC_NO_REASON;
   };
   _Unwind_Backtrace(take, this);
}

int BacktracePosix::PrintFrame(int index, char (&line)[64]) const {
   return std::snprintf(line, sizeof line, "[%02d] eip %#08" PRIxPTR "  \n", index,
                        reinterpret_cast<uintptr_t>(_frames[index]));
}

std::string BacktracePosix::GetFrameString(int index) const {
   if (index < 0 || index >= _count) return "Stack request out of bounds";
   char line[64];
   return std::string(line, PrintFrame(index, line));
}

void BacktracePosix::WriteTo(int descriptor) const {
   char line[64];
   for (int i = 0; i < _count; ++i) WriteAll(descriptor, line, PrintFrame(i, line));
}

std::string BacktracePosix::ToString() {
   std::string text;
   for (int i = 0; i < _count; ++i) text += GetFrameString(i);
   return text;
}

}
