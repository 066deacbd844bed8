/*
 * Follows printf-style texts from standard error to their loggers, and a panic to the end of its
 * process.
 */
#include <tavrik/lib/log.h>

#include <cerrno>
#include <csignal>

#include <gtest/gtest.h>

#include "main/logger/capturedLog.h"

namespace Tavrik::Service {
namespace {

// One case: the routes keep the loggers of the first default logger that they meet.
TEST(PlainEntryPoints, GoToStandardErrorFirstAndThenToTheirLoggers) {
   testing::internal::CaptureStderr();
   // Finding no logger is not remembered, so the same route works once a default logger is set.
   Log("early %d", 1);
   Warning("Overhead memory report is 1 level with x");
   EXPECT_EQ(testing::internal::GetCapturedStderr(), "early 1\n");

   CapturedLog log;
   SetDefaultLogger(log.logger.Get());
   errno = EFBIG;
   Log("SPINDLIB-%s\n", "text");
   EXPECT_EQ(errno, EFBIG);
   // One of the two line breaks is removed, and "%1" stays because the finished text is not
   // formatted again.
   Warning("%s\n\n", "100%1");
   Warning("Overhead memory report is 2 level with x");
   Log("%s", "");
   // The buffer has 4096 bytes with the terminator, so 4095 of the 5000 characters remain.
   Log("%s", std::string(5000, 'x').c_str());
   EXPECT_EQ(log.Lines(),
             "info 'Spindlib'] SPINDLIB-text\n"
             "warning 'Libs'] 100%1\n\n"
             "info 'Libs'] \n"
             "info 'Libs'] " +
                std::string(4095, 'x') + "\n");
   SetDefaultLogger(nullptr);
}

TEST(PlainEntryPointsDeathTest, PanicEndsTheProcess) {
   EXPECT_EXIT(Panic("PANIC %s:%d\n", "file", 7), testing::KilledBySignal(SIGABRT), "PANIC file:7");
}

}
}
