/*
 * Carries out a panic: the text goes to standard error and the log, the user gets a message, and
 * the process ends. The settings are atomics that Panic_Init fills from the configuration and the
 * setters change. Panic_Panic drives the rest and counts its calls, because its own steps may
 * panic in turn; a later call does less than the first, so the process still ends.
 */
#include <tavrik/lib/panic.h>

#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <cstring>

#include <tavrik/lib/config.h>
#include <tavrik/lib/log.h>
#include <tavrik/lib/msg.h>
#include <tavrik/lib/productState.h>
#include <tavrik/lib/str.h>
#include <tavrik/lib/util.h>
#include <tavrik/lib/vthread.h>

#include "lib/misc/heapText.h"

using namespace Tavrik::Lib;

namespace {

struct Options {
   std::atomic<bool> post = true;
   std::atomic<bool> dumpCore = true;
   std::atomic<bool> loop = false;
   std::atomic<int> breakLevel = 0;
   std::atomic<int> coreDumpFlags = 0;
   std::atomic<char*> coreFileName = nullptr;  // owned
};

// Initialized at compile time, so a panic in the constructor of a global object already finds
// valid settings.
constinit Options options;
constinit std::atomic<int> panics = 0;

// The lowest level that counts as on: a configured 1 still reads as off.
int constexpr kBreak = 2;

void WriteToStderr(char const* text) {
   if (write(STDERR_FILENO, text, strlen(text)) < 0) return;  // nobody is left to tell
}

}

// Overwrites what the setters stored earlier, except the post flag and the core file name, which
// it leaves alone.
void Panic_Init() {
   options.dumpCore = Config_GetBool(true, "coreDumpOnPanic");
   options.loop = Config_GetBool(false, "panic.loopOnPanic");
   options.breakLevel = Config_GetLong(0, "panic.breakOnPanic");
   options.coreDumpFlags = Config_GetLong(0, "coreDumpFlags");
}

void Panic_SetPanicMsgPost(Bool post) {
   options.post = post;
}

void Panic_SetCoreDumpOnPanic(Bool dump) {
   options.dumpCore = dump;
}

Bool Panic_GetCoreDumpOnPanic() {
   return options.dumpCore;
}

int Panic_GetCoreDumpFlags() {
   return options.coreDumpFlags;
}

// Keeps its own copy; null clears the name. The exchange hands each caller a different old string,
// so none is freed twice.
void Panic_SetCoreDumpFileName(char const* name) {
   free(options.coreFileName.exchange(name ? NewText(name) : nullptr));
}

void Panic_SetBreakOnPanic(Bool on) {
   options.breakLevel = on ? kBreak : 0;
}

Bool Panic_GetBreakOnPanic() {
   return options.breakLevel >= kBreak;
}

void Panic_BreakOnPanic() {}

void Panic_LoopOnPanic() {
   if (!options.loop) return;
   char text[40];
   Str_Snprintf(text, sizeof text, "Looping pid=%d\n", int(getpid()));
   WriteToStderr(text);
   // A debugger clears it.
   while (options.loop) sleep(1);
}

// Collects one message piece by piece and shows it with the final Msg_Post. The advice depends on
// whether the log, the core file, both or neither have a name.
void Panic_PostPanicMsg(char const* format, ...) {
   if (!options.post) return;
   char text[1024];
   va_list arguments;
   va_start(arguments, format);
   Str_Vsnprintf(text, sizeof text, format, arguments);
   va_end(arguments);

   Msg_Append("@&!*@*@(msg.log.error.unrecoverable)%s%s unrecoverable error: (%s)\n%s",
              Msg_Present() ? "\n" : "", ProductState_GetName(), VThread_CurName(), text);
   char const* log = Log_GetFileName();
   char const* core = options.coreFileName;
   if (log) Msg_Append("@&!*@*@(msg.panic.haveLog)A log file is available in \"%s\".  ", log);
   if (core) {
      if (!*core) NotReached();
      Msg_Append("@&!*@*@(msg.panic.haveCore)A core file is available in \"%s\".  ", core);
   }
   if (log && core) {
      Msg_Append(
         "@&!*@*@(msg.panic.requestSupport.withLogAndCore)Please request support and include the "
         "contents of the log file and core file.  ");
   } else if (log) {
      Msg_Append(
         "@&!*@*@(msg.panic.requestSupport.withLog)Please request support and include the contents "
         "of the log file.  ");
   } else if (core) {
      Msg_Append(
         "@&!*@*@(msg.panic.requestSupport.withCore)Please request support and include the "
         "contents of the core file.  ");
   } else {
      Msg_Append("@&!*@*@(msg.panic.requestSupport.withoutLog)Please request support.  ");
   }
   Msg_Append(
      "@&!*@*@(msg.panic.requestSupport.quSupport)\nTo collect files to submit to Zarvel support, "
      "run \"%s\".\n",
      "qu-support");
   Msg_Post(MsgError,
            "@&!*@*@(msg.panic.response)We will respond on the basis of your support "
            "entitlement.\n");
}

void Panic_Panic(char const* format, va_list arguments) {
   static char constexpr kLoop[] = "Panic loop\n";
   char text[1024];
   Str_Vsnprintf(text, sizeof text, format, arguments);
   WriteToStderr(text);
   Log_DisableThrottling();

   // Counted before anything is logged, so a panic raised by the steps below, or by another
   // thread, gets a higher number and a shorter way out.
   int const earlierPanics = panics++;
   if (earlierPanics == 0) {
      // The text is already formatted and may hold percent signs, so it must not serve as the
      // format.
      Log("%s", text);
      Util_Backtrace(0);
      Log_SetAlwaysKeep(true);
      Panic_LoopOnPanic();
      Panic_PostPanicMsg("%s", text);
      exit(-1);
   }
   // The second panic still tries the log. From the third on, logging may itself be what panics,
   // so it is left out.
   if (earlierPanics == 1) {
      Log("%s", text);
      Log("%s", kLoop);
   }
   WriteToStderr(kLoop);
   // Exit handlers are skipped, since one of them may have panicked.
   Util_ExitProcessAbruptly(1);
}
