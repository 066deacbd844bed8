/*
 * Checks that a panic ends the process by SIGABRT and leaves a readable reason on standard error,
 * whatever state the process is in. Loggers are built around a function that a test supplies, so
 * writing to the log can print, panic in turn or hang. EXPECT_EXIT runs its statement in a child
 * process, so loggers, signal handlers and masks set there don't reach the next case.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <csignal>
#include <functional>
#include <thread>

#include <tavrik/assert.h>
#include <tavrik/exception.h>
#include <tavrik/service/logWriter.h>

#include "app/service/testApp.h"
#include "main/lib/installedApp.h"

namespace Tavrik {
namespace {

class CallingWriter : public ObjectImpl, public virtual Writer {
public:
   explicit CallingWriter(std::function<void(std::string const&)> write) : _write(write) {}
   // Hands over exactly `length` characters; the data need not end in a null.
   void Write(char const* data, int length) override { _write(std::string(data, length)); }
   void Close() override {}

private:
   std::function<void(std::string const&)> const _write;
};

void LogTo(std::function<void(std::string const&)> write) {
   Ref<Service::Logger> logger;
   Service::CreateLogger(MakeRef<CallingWriter>(write).Get(), "Default", nullptr, logger);
   Service::SetDefaultLogger(logger.Get());
}

void Show(std::string const& lines) {
   // Log lines go to standard error, where the death tests can match them together with the
   // panic's own output.
   write(STDERR_FILENO, lines.data(), lines.size());
}

class LoggingApp : public Service::TestApp {
public:
   LoggingApp() {
      // The name "App" lets the expected text tell this logger's lines from those of "Default".
      Service::CreateLogger(MakeRef<CallingWriter>(Show).Get(), "App", nullptr, logger);
   }
};

[[noreturn]] void Fail() {
   // These values reappear in the expected texts as "0 == _refCount" and main/object:156. The
   // final 0 means that no bug number is printed.
   RunTimeFailure(assertPrefix, "0 == _refCount", "main/object", 156, 0);
}

void Ignore(int) {}

// However little of the process still works, it ends by SIGABRT, and standard error says why.
TEST(PanicDeathTest, EndsReadablyInEveryState) {
   // In the pattern, a leading ^ demands that the panic text is the very first output; without it
   // the match may begin anywhere.
   struct State {
      char const* name;
      std::function<void()> panic;
      char const* standardError;
   };
   for (State const& state : {
           State{"no logger, no application", Fail,
                 "^Panic: Assert Failed: \"0 == _refCount\" @ main/object:156\n"
                 "Backtrace:\n\\[00] eip 0x[0-9a-f]+  \n\\[01] "},
           State{"logger and application",
                 [] {
                    LogTo(Show);
                    Service::InstallApp(new LoggingApp());
                    Fail();
                 },
                 "error 'Default'] \n\nPanic: Assert Failed: \"0 == _refCount\" @ main/object:156\n"
                 "Backtrace:\n\\[00] eip 0x.*error 'App'] Backtrace: \n\\[00] eip 0x"},
           State{"inside a log writer",
                 [] {
                    LogTo([](std::string const&) {
                       static int calls = 0;
                       // The first call panics. If the panic logged through the same writer, the
                       // second call would exit with 1, and the test would fail for want of
                       // SIGABRT.
                       if (++calls > 1) _exit(1);  // it would wait for its own lock
                       Fail();
                    });
                    TAVRIK_LOG(Service::GetDefaultLogger(), info, "text");
                 },
                 "^Panic: Assert Failed: .*\nBacktrace:\n\\[00] eip 0x"},
           State{"on two threads at once",
                 [] {
                    // Both threads print at the same time, so just the first line is expected, not
                    // what follows it.
                    std::thread other(Fail);
                    Fail();
                 },
                 "^Panic: Assert Failed: \"0 == _refCount\""},
           State{"beside a thread inside signal(), where the thread sanitizer holds a lock",
                 [] {
                    std::thread other([] {
                       for (;;) std::signal(SIGABRT, SIG_DFL);
                    });
                    Fail();
                 },
                 "^Panic: Assert Failed: \"0 == _refCount\""},
           State{"by an exception",
                 [] {
                    LogTo(Show);
                    FileFormatException error("line 3");
                    // The exception is dumped to the log before the panic's own entry, whose
                    // message is empty here.
                    PanicExit(error);
                 },
                 "Exception: File Format Exception: line 3\n.*Backtrace:\n.*Panic: \nBacktrace:\n"},
           State{"SIGABRT is handled and blocked",
                 [] {
                    // The handler returns and the mask holds the signal back. SIGABRT can end the
                    // process only after both have been undone.
                    std::signal(SIGABRT, Ignore);
                    sigset_t all;
                    sigfillset(&all);
                    sigprocmask(SIG_BLOCK, &all, nullptr);
                    Fail();
                 },
                 "^Panic: "},
        }) {
      SCOPED_TRACE(state.name);
      EXPECT_EXIT(state.panic(), testing::KilledBySignal(SIGABRT), state.standardError);
   }
}

TEST(PanicDeathTest, BrokenStandardErrorDoesNotChangeTheEnd) {
   EXPECT_EXIT(
      {
         int ends[2];
         ASSERT_EQ(pipe(ends), 0);
         dup2(ends[1], STDERR_FILENO);
         close(ends[0]);
         Fail();
      },
      testing::KilledBySignal(SIGABRT), "");
}

TEST(SoakPanicDeathTest, StuckLogDoesNotKeepTheProcess) {
   auto const start = std::chrono::steady_clock::now();
   EXPECT_EXIT(
      {
         LogTo([](std::string const&) { pause(); });
         sigset_t all;
         sigfillset(&all);
         sigprocmask(SIG_BLOCK, &all, nullptr);
         Fail();
      },
      testing::KilledBySignal(SIGABRT), "^Panic: .*\nBacktrace:\n\\[00] eip 0x");
   // The writer never returns, so the timer set by AbortSoon has to end the process after four
   // seconds. That leaves one second for all the rest.
   EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
}

TEST(PanicDeathTest, TextsNameTheKindAndTheBug) {
   // Without an expression the quotes are left out, and the place follows the prefix directly.
   EXPECT_EXIT(RunTimeFailure(notReachedPrefix, nullptr, "file", 10, 0),
               testing::KilledBySignal(SIGABRT), "^Panic: Not Reached: @ file:10\n");
   EXPECT_EXIT(RunTimeFailure(assertPrefix, "a", "file", 10, 42), testing::KilledBySignal(SIGABRT),
               "^Panic: Bug 42: Assert Failed: \"a\" @ file:10\n");
}

}
}
