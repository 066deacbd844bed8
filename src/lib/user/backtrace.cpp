#include <unwind.h>

#include <cinttypes>

#include <tavrik/lib/log.h>
#include <tavrik/lib/str.h>
#include <tavrik/lib/util.h>

namespace {

struct Walk {
   uintptr_t start;
   Util_OutputFunc output;
   void* clientData;
   int frames = 0;
};

// Prints the frames at and above the start. Compilers keep no frame pointers that one could follow.
_Unwind_Reason_Code PrintFrame(_Unwind_Context* context, void* data) {
   int constexpr kMaxFrames = 256;
   Walk& walk = *static_cast<Walk*>(data);
   uintptr_t const frame = _Unwind_GetCFA(context);
   if (frame <= walk.start) return _URC_NO_REASON;
   if (walk.frames == kMaxFrames) return _URC_END_OF_STACK;
   walk.output(walk.clientData, "Backtrace[%d] %#08" PRIxPTR " eip %#08" PRIxPTR " \n",
               walk.frames++, frame, uintptr_t(_Unwind_GetIP(context)));
   return _URC_NO_REASON;
}

}

void Util_Backtrace(int bugNr) {
   Util_BacktraceWithFunc(bugNr, Util_LogWrapper, nullptr);
}

void Util_BacktraceWithFunc(int bugNr, Util_OutputFunc output, void* clientData) {
   if (bugNr == 0) {
      output(clientData, "Backtrace:\n");
   } else {
      output(clientData, "Backtrace for bugNr=%d\n", bugNr);
   }
   auto const frame = static_cast<uintptr_t*>(__builtin_frame_address(0));
   Util_BacktraceFromPointerWithFunc(frame, output, clientData);
}

void Util_BacktraceFromPointer(uintptr_t* frame) {
   Util_BacktraceFromPointerWithFunc(frame, Util_LogWrapper, nullptr);
}

void Util_BacktraceFromPointerWithFunc(uintptr_t* frame, Util_OutputFunc output, void* clientData) {
   Walk walk{reinterpret_cast<uintptr_t>(frame), output, clientData};
   _Unwind_Backtrace(PrintFrame, &walk);
}

void Util_LogWrapper(void*, char const* format, ...) {
   char text[255];
   va_list arguments;
   va_start(arguments, format);
   Str_Vsnprintf(text, sizeof text, format, arguments);
   va_end(arguments);
   Log("%s", text);
}
