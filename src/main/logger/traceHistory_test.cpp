/*
 * Fills a small ring past its end and compares both printed forms, newest first and as stored.
 */
#include "main/logger/traceHistory.h"

#include <gtest/gtest.h>

namespace Tavrik::Service {
namespace {

std::string Line(int64_t threadId, uintptr_t address) {
   char line[80];
   snprintf(line, sizeof line, "Thread: %016llx EIP : %0*zx\n", static_cast<long long>(threadId),
            int(2 * sizeof address), address);
   return line;
}

TEST(WordSizeTraceHistory, KeepsAllButOneOfItsSize) {
   TraceHistory history(4);
   history.AddInstTrace(9, nullptr);
   for (int i = 1; i <= 6; ++i) history.AddInstTrace(i, reinterpret_cast<void*>(0x1000 + i));

   Ref<StringWriter> out;
   CreateStringWriter(out);
   history.Write(out.Get());
   EXPECT_EQ(out->ToString(), Line(6, 0x1006) + Line(5, 0x1005) + Line(4, 0x1004));

   out->Reset();
   history.DumpTraceMem(out.Get());
   // Samples 1 to 4 fill the slots 0 to 3, then 5 and 6 overwrite slots 0 and 1. Slot 2 was
   // cleared as the new gap, and 4 remains in slot 3.
   EXPECT_EQ(out->ToString(), "\n****** EIP HISTORY ******\n" + Line(5, 0x1005) + Line(6, 0x1006) +
                                 Line(0, 0) + Line(4, 0x1004));
}

}
}
