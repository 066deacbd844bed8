/*
 * Tests loggers from the layout of a single line up to process exit under logging threads. Most
 * cases log into a CapturedLog and compare its lines; Argument and PieceWriter run a function in
 * the middle of a line, while its text is rendered or while it is being written. That is how the
 * tests reach nested lines, writers that log and loggers that end during their own write. The last
 * cases replace the default logger and exit while other threads use it.
 */
#include <tavrik/service/logger.h>

#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <tavrik/exception.h>
#include <tavrik/functor.h>
#include <tavrik/service/logWriter.h>
#include <tavrik/system/dateTime.h>

#include "main/logger/capturedLog.h"
#include "main/logger/defaultLogger.h"
#include "posix/thread/threadPosix.h"

namespace Tavrik::Service {
namespace {

// Runs its function when a line asks for its text.
class Argument : public ObjectImpl {
public:
   explicit Argument(std::function<void()> function) : _function(std::move(function)) {}
   std::string ToString() override {
      _function();
      return "argument";
   }

private:
   std::function<void()> const _function;
};

// Keeps each piece that it was given.
class PieceWriter : public ObjectImpl, public virtual Writer {
public:
   void Write(char const* data, int length) override {
      // Each call adds an element of its own, so the number of pieces is the number of writes.
      pieces.emplace_back(data, length);
      if (onWrite) onWrite();
   }
   void Close() override {}

   std::vector<std::string> pieces;
   std::function<void()> onWrite;
};

std::string NumberedLine(int thread, int line) {
   std::string text = std::to_string(thread) + "." + std::to_string(line) + ":";
   return text.append(line % 7 * 100, char('a' + thread)) + ";";
}

TEST(Logger, LineHasTimeThreadLevelAndName) {
   Ref<StringWriter> text;
   CreateStringWriter(text);
   Ref<Logger> root, logger;
   CreateLogger(text.Get(), "App", nullptr, root);
   root->CreateLogger("TCP", logger);
   // Taken before and after the line, these two enclose its time. The comparison below is one of
   // texts and needs a format that sorts by time.
   std::string const before = System::GetLocalDateTime().ToShortString();
   LogInternal(logger.Get(), Logger::warning, "%1 of %2", 3, "x");
   std::string const after = System::GetLocalDateTime().ToShortString();

   std::string const line = text->ToString();
   EXPECT_THAT(line,
               testing::MatchesRegex("\\[[-0-9]+ [:.0-9]+ 0x[0-9a-f]+ warning 'TCP'\\] 3 of x\n"));
   EXPECT_LE(before, line.substr(1, before.size()));
   EXPECT_GE(after, line.substr(1, after.size()));
}

TEST(Logger, SubLoggerKeepsTheLevelItWasMadeWith) {
   // The level is copied when the sub-logger is made, so raising the parent to trivia afterwards
   // doesn't let the inherited warning through.
   CapturedLog log;
   Ref<Logger> inherited, own;
   log.logger->SetLevel(Logger::error);
   log.logger->CreateLogger("Inherited", inherited);
   log.logger->CreateLogger("Own", Logger::verbose, own);
   log.logger->SetLevel(Logger::trivia);
   TAVRIK_LOG(inherited, warning, "dropped");
   TAVRIK_LOG(inherited, error, "%1 stays in a text without arguments");
   TAVRIK_LOG(own, verbose, "%1", 1);
   TAVRIK_LOG(own, trivia, "%1", 1);
   EXPECT_EQ(log.Lines(),
             "error 'Inherited'] %1 stays in a text without arguments\n"
             "verbose 'Own'] 1\n");
   // Level names are case-sensitive, and a refused name leaves the old level in place.
   EXPECT_FALSE(own->SetLevelByName("Info"));
   EXPECT_EQ(own->GetLevelByName(), "verbose");
}

// A line that breaks off must not leave its thread's next line behind it.
TEST(Logger, FailingArgumentEndsTheLine) {
   CapturedLog log;
   auto failing = MakeRef<Argument>([] { throw IOException(); });
   // There is one argument, so "%2" fails after "first " is already in the buffer; that much is
   // still delivered.
   LogInternal(log.logger.Get(), Logger::info, "first %2 lost", 1);
   LogInternal(log.logger.Get(), Logger::info, "second %1 lost", failing);
   LogInternal(log.logger.Get(), Logger::info, "third");
   LogInternal(nullptr, Logger::info, "nobody");
   EXPECT_EQ(log.Lines(), "info 'Test'] first \ninfo 'Test'] second \ninfo 'Test'] third\n");
}

// Writers may change files between two writes.
TEST(Logger, LongLineReachesTheWriterInOnePiece) {
   auto writer = MakeRef<PieceWriter>();
   Ref<Logger> logger;
   CreateLogger(writer.Get(), "Test", nullptr, logger);
   std::string const part(5000, 'x');
   // The text alone has 15000 characters, and still the writer may be called only once.
   LogInternal(logger.Get(), Logger::info, "%1%1%1", part);
   ASSERT_EQ(writer->pieces.size(), 1u);
   EXPECT_TRUE(writer->pieces[0].ends_with("] " + part + part + part + "\n"));
}

// The argument's object may need a lock that another thread holds while it logs.
TEST(Logger, OtherThreadsLogWhileAnArgumentIsRendered) {
   CapturedLog log;
   // The argument waits for the other thread, so this would hang if the output's lock were held
   // during rendering. The other line comes out first, because the outer one is delivered only at
   // its end.
   auto argument = MakeRef<Argument>(
      [&] { std::thread([&] { LogInternal(log.logger.Get(), Logger::info, "other"); }).join(); });
   LogInternal(log.logger.Get(), Logger::info, "%1 %2", std::string(1000, 'x'), argument);
   EXPECT_EQ(log.Lines(),
             "info 'Test'] other\ninfo 'Test'] " + std::string(1000, 'x') + " argument\n");
}

TEST(Logger, LineWithinALineStaysApart) {
   CapturedLog log;
   Logger* const logger = log.logger.Get();
   // This line would be the fourth open on the thread. The expected text has no trace of it, while
   // the third line around it is complete.
   auto innermost = MakeRef<Argument>([&] { LogInternal(logger, Logger::info, "too deep"); });
   auto inner =
      MakeRef<Argument>([&] { LogInternal(logger, Logger::info, "third %1", innermost); });
   auto outer = MakeRef<Argument>([&] { LogInternal(logger, Logger::error, "second %1", inner); });
   LogInternal(logger, Logger::info, "first %1", outer);
   EXPECT_EQ(log.Lines(),
             "info 'Test'] (Log recursion level 3) third argument\n"
             "error 'Test'] (Log recursion level 2) second argument\n"
             "info 'Test'] first argument\n");
}

TEST(Logger, WriterThatLogsComesToAnEnd) {
   auto writer = MakeRef<PieceWriter>();
   Ref<Logger> logger;
   CreateLogger(writer.Get(), "Test", nullptr, logger);
   // Each write logs again from inside the writer, on the thread that already holds the output's
   // lock.
   writer->onWrite = [&] { LogInternal(logger.Get(), Logger::info, "written"); };
   LogInternal(logger.Get(), Logger::info, "first");
   LogInternal(logger.Get(), Logger::info, "next");
   // Each of the two lines brings two nested ones before the depth limit stops the chain: 2 * 3 =
   // 6.
   EXPECT_EQ(writer->pieces.size(), 6u);
}

// A writer that gives up may put another default logger in the place of its own, which ends there.
TEST(Logger, WriterMayEndItsLogger) {
   auto first = MakeRef<PieceWriter>(), second = MakeRef<PieceWriter>();
   RefVector<LogWriter> writers(2);
   CreateLogWriter("info", first.Get(), "continue", writers[0]);
   CreateLogWriter("info", second.Get(), "continue", writers[1]);
   Ref<Logger> logger;
   CreateLogger(writers, "Test", nullptr, logger);
   // The local references have to go, or replacing the default logger below would not end this
   // one.
   writers.clear();
   SetDefaultLogger(logger.Get());
   logger.Reset();

   // Ending the logger closes its output and empties the list of writers, so the loop stops before
   // it gets to the second writer.
   first->onWrite = [] { SetDefaultLogger(CapturedLog().logger.Get()); };
   TAVRIK_LOG(GetDefaultLogger(), info, "last");
   EXPECT_EQ(first->pieces.size(), 1u);
   EXPECT_EQ(second->pieces.size(), 0u);
}

TEST(Logger, LinesOfManyThreadsAreWhole) {
   constexpr int kThreads = 8, kLines = 2000;
   CapturedLog log;
   std::vector<std::thread> threads;
   for (int thread = 0; thread < kThreads; ++thread) {
      threads.emplace_back([&, thread] {
         Ref<Logger> logger;
         // Each thread has a sub-logger of its own, but they all share one output and its lock.
         log.logger->CreateLogger("Sub", logger);
         for (int line = 0; line < kLines; ++line) {
            LogInternal(logger.Get(), Logger::info, "%1", NumberedLine(thread, line));
         }
      });
   }
   for (std::thread& thread : threads) thread.join();

   std::istringstream lines(log.Lines());
   // Holds the next line number due from each thread. Threads may interleave in any way, but the
   // lines of one thread must be in order and without gaps.
   int next[kThreads] = {};
   for (std::string line; std::getline(lines, line);) {
      std::string const text = line.substr(line.find("] ") + 2);
      // One digit is enough to name the thread while kThreads is at most 10.
      int const thread = text[0] - '0';
      ASSERT_TRUE(0 <= thread && thread < kThreads) << line;
      ASSERT_EQ(text, NumberedLine(thread, next[thread]++));
   }
   EXPECT_THAT(next, testing::Each(kLines));
}

TEST(Logger, CloseEndsTheWholeFamily) {
   CapturedLog log;
   Ref<Logger> logger;
   log.logger->CreateLogger("Sub", logger);
   // Closing a sub-logger does nothing; only the root's Close below silences both.
   logger->Close();
   LogInternal(logger.Get(), Logger::info, "still open");
   EXPECT_EQ(log.Lines(), "info 'Sub'] still open\n");
   log.logger->Close();
   LogInternal(logger.Get(), Logger::info, "nobody");
   EXPECT_EQ(log.Lines(), "");  // a closed string writer is empty
}

TEST(DefaultLogger, MayBeReplacedWhileOthersUseIt) {
   // Needs a process in which no default logger is set yet.
   EXPECT_THROW(GetDefaultLogger(), NotInitializedException);
   EXPECT_EQ(HoldDefaultLogger(), nullptr);
   std::atomic<bool> done = false;
   std::thread user([&] {
      while (!done) TAVRIK_LOG(HoldDefaultLogger(), info, "line");
   });
   // Each round replaces a logger that the other thread may be logging through at that moment.
   for (int i = 0; i < 300; ++i) SetDefaultLogger(CapturedLog().logger.Get());
   done = true;
   user.join();
   EXPECT_EQ(GetDefaultLogger()->GetSubsystemName(), "Test");
   SetDefaultLogger(nullptr);
   EXPECT_THROW(GetDefaultLogger(), NotInitializedException);
}

// Stays at 0 in the parent, since EXPECT_EXIT runs its statement in the child, so each run counts
// from the start.
std::atomic<int> sEndedThreads;

void StartLoggingThread();

// Starts its successor before it ends, so the four chains begun by the test never die out and the
// exit always meets running threads.
void LogAndMakePlace() {
   for (int i = 0; i < 10; ++i) TAVRIK_LOG(GetDefaultLogger(), info, "%1", std::string(100, 'x'));
   ++sEndedThreads;
   StartLoggingThread();
}

void StartLoggingThread() {
   Ref<System::Thread> thread;
   System::ThreadPosix::CreateThread(MakeFunctor(LogAndMakePlace), 256, thread);
}

// Threads log, start and end while the process ends.
TEST(SoakLogger, ExitUnderLoggingThreads) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
   constexpr int kRuns = 20;  // the sanitizers take about a second for an exit
#else
   constexpr int kRuns = 200;
#endif
   for (int run = 0; run < kRuns; ++run) {
      // Exit begins once 20 threads have ended. Code 0 means that the cleanup got through while
      // the chains went on.
      EXPECT_EXIT(
         {
            SetDefaultLogger(CapturedLog().logger.Get());
            for (int i = 0; i < 4; ++i) StartLoggingThread();
            while (sEndedThreads < 20) std::this_thread::yield();
            std::exit(0);
         },
         testing::ExitedWithCode(0), "");
   }
}

}
}
