/*
 * Checks log writers made by CreateLogWriter: which levels pass, which names are refused, and what
 * a failing writer does to its process and its neighbours. The two stub writers fail in different
 * ways, one by an exception that the failure action handles, the other by a panic that no action
 * can hold back. Endings of the process are tested in death tests, which run the statement in a
 * child.
 */
#include <tavrik/service/logWriter.h>

#include <csignal>

#include <gtest/gtest.h>

#include <tavrik/assert.h>
#include <tavrik/exception.h>

namespace Tavrik::Service {
namespace {

class FailingWriter : public ObjectImpl, public virtual Writer {
public:
   void Write(char const*, int) override { throw IOException(); }
   void Close() override {}
};

class PanickingWriter : public ObjectImpl, public virtual Writer {
public:
   void Write(char const*, int) override { PanicExit(std::string("no way to write")); }
   void Close() override {}
};

std::string LinesOfAllLevelsThrough(char const* writerLevel) {
   Ref<StringWriter> text;
   CreateStringWriter(text);
   Ref<LogWriter> writer;
   CreateLogWriter(writerLevel, text.Get(), "continue", writer);
   // Level none is written too, and since 0 <= 0 it passes even a writer set to "none".
   for (int level = Logger::none; level <= Logger::trivia; ++level) {
      // Each line is just the digit of its level, so the result reads as the list of levels that
      // passed.
      char const digit = char('0' + level);
      writer->Write(Logger::LogLevel(level), &digit, 1);
   }
   return text->ToString();
}

std::string RefusalOf(char const* level, char const* failureAction) {
   try {
      Ref<LogWriter> writer;
      CreateLogWriter(level, MakeRef<FailingWriter>().Get(), failureAction, writer);
      return "none";
   } catch (InvalidArgumentException const& error) {
      return error.what();
   }
}

TEST(LogWriter, PassesItsLevelAndBelow) {
   EXPECT_EQ(LinesOfAllLevelsThrough("warning"), "01234");
   EXPECT_EQ(LinesOfAllLevelsThrough("none"), "0");
   EXPECT_EQ(LinesOfAllLevelsThrough("trivia"), "01234567");
}

TEST(LogWriter, RefusesUnknownNames) {
   EXPECT_EQ(RefusalOf("info", "continue"), "none");
   EXPECT_EQ(RefusalOf("Info", "continue"), "Invalid argument : Bad log level in configuration.");
   // With both names wrong the failure action is reported, because it is parsed first.
   EXPECT_EQ(RefusalOf("Info", "Continue"), "Invalid argument : Bad failure action string");
}

TEST(LogWriter, FailureOfOneWriterLeavesTheOthersTheirLines) {
   Ref<StringWriter> text;
   CreateStringWriter(text);
   RefVector<LogWriter> writers(2);
   // The failing writer comes first, so the second gets its line only if the exception goes no
   // further.
   CreateLogWriter("info", MakeRef<FailingWriter>().Get(), "continue", writers[0]);
   CreateLogWriter("info", text.Get(), "continue", writers[1]);
   Ref<Logger> logger;
   CreateLogger(writers, "Test", nullptr, logger);
   LogInternal(logger.Get(), Logger::info, "line");
   EXPECT_TRUE(text->ToString().ends_with("'Test'] line\n"));
}

TEST(LogWriterDeathTest, FailureActions) {
   for (auto const& [action, signal] : {std::pair("abort", SIGABRT), std::pair("break", SIGTRAP)}) {
      Ref<LogWriter> writer;
      CreateLogWriter("info", MakeRef<FailingWriter>().Get(), action, writer);
      EXPECT_EXIT(writer->Write(Logger::info, "x", 1), testing::KilledBySignal(signal), "");
   }
}

// The panic is logged through the very writer that panics, whose lock is held.
TEST(LogWriterDeathTest, PanicWithinAWriterEndsTheProcess) {
   // This overload gives the writer the action "continue", so SIGABRT can come only from the panic
   // itself.
   Ref<Logger> logger;
   CreateLogger(MakeRef<PanickingWriter>().Get(), "Test", nullptr, logger);
   EXPECT_EXIT(
      {
         SetDefaultLogger(logger.Get());
         LogInternal(logger.Get(), Logger::info, "line");
      },
      testing::KilledBySignal(SIGABRT), "no way to write");
}

}
}
