/*
 * Runs nested scopes in two threads and compares the whole log, with tracing switched on only in
 * the middle. Scopes before and after must leave no line.
 */
#include <tavrik/service/stackTracer.h>

#include <thread>

#include <gtest/gtest.h>

#include <tavrik/system/thread.h>

#include "main/logger/capturedLog.h"

namespace Tavrik::Service {
namespace {

TEST(StackTracer, IndentsEachThreadsScopes) {
   CapturedLog log;
   SetDefaultLogger(log.logger.Get());
   { StackTracer untraced("untraced"); }
   EnableStackTracing();
   std::string other;
   {
      StackTracer outer("outer");
      // Joined before inner begins, which fixes the order of the lines.
      std::thread([&] {
         other = std::to_string(System::GetThreadId());
         StackTracer tracer("other");
      }).join();
      StackTracer inner("inner");
   }
   DisableStackTracing();
   { StackTracer untraced("untraced"); }

   std::string const self = std::to_string(System::GetThreadId());
   std::string lines = log.Lines();
   // Durations vary, so "(12 ms)" becomes "(N ms)". The next search starts 3 characters after the
   // N and so passes the spot just replaced.
   for (size_t end = 0; (end = lines.find(" ms)", end + 3)) != lines.npos;) {
      size_t const start = lines.rfind('(', end) + 1;
      lines.replace(start, end - start, "N");
      end = start;
   }
   std::string expected;
   // Depth is counted per thread: other has one space like outer, inner has two.
   for (std::string const& text :
        {"[" + self + "] Enter outer", "[" + other + "] Enter other",
         "[" + other + "] Exit other (N ms)", "[" + self + "]  Enter inner",
         "[" + self + "]  Exit inner (N ms)", "[" + self + "] Exit outer (N ms)"}) {
      expected += "info 'StackTracer'] " + text + "\n";
   }
   EXPECT_EQ(lines, expected);
   SetDefaultLogger(nullptr);
}

}
}
