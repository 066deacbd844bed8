/*
 * Tests the message functions as callers use them, from pending messages and translations to the
 * terminal dialogue and use by several threads. TestUser stands in for a host program: `seen`
 * holds what reached its callbacks, with the id in front, and its log can be read back. The
 * terminal tests put a pipe or a pseudo-terminal in place of standard input and let the built-in
 * callbacks run. Catalogue and callbacks are shared by the whole process, so a test must not count
 * on what another one left.
 */
#include <tavrik/lib/msg.h>

#include <fcntl.h>
#include <unistd.h>

#include <map>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "app/service/testApp.h"
#include "lib/misc/heapText.h"
#include "lib/misc/scratchDirectory.h"
#include "lib/user/msg/testUser.h"
#include "main/lib/installedApp.h"

using namespace Tavrik::Lib;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// Takes a text and a number, so translations can get the order, the types or the count wrong.
char constexpr kNotOpened[] = "@&!*@*@(msg.open)Cannot open \"%s\": error %d.\n";

std::string Formatted(char const* text, int number) {
   return HeapText(Msg_Format(kNotOpened, text, number)).get();
}

// What the built-in callbacks do with this input.
struct Terminal {
   explicit Terminal(std::string const& input) {
      int ends[2];
      EXPECT_EQ(pipe(ends), 0);
      // Written before anybody reads, so the input has to fit into the pipe's buffer.
      EXPECT_EQ(write(ends[1], input.data(), input.size()), ssize_t(input.size()));
      dup2(ends[0], STDIN_FILENO);
      // With the write end closed, a reader meets the end of the input after the last line and
      // doesn't hang.
      close(ends[1]);
      // An earlier test may have left stdin at its end, and that mark would outlast the new
      // descriptor.
      clearerr(stdin);
      testing::internal::CaptureStdout();
   }
   // Ends the capture that the constructor began, so it is called once for each Terminal.
   static std::string Output() { return testing::internal::GetCapturedStdout(); }
};

}

TEST(Msg, PendingMessagesAreShownTogether) {
   TestUser const user;
   EXPECT_FALSE(Msg_Present());
   Msg_Append(kNotOpened, "a", 2);
   Msg_Append("@&!*@*@(msg.next)Next.\n");
   // Reading leaves the messages pending: the post below still shows them.
   EXPECT_STREQ(Msg_GetMessages(), "Cannot open \"a\": error 2.\nNext.\n");
   // The argument "%s" must come out unchanged, which shows that a finished text is not used as a
   // format again.
   Msg_Post(MsgError, "@&!*@*@(msg.last)Last %s.\n", "%s");
   EXPECT_FALSE(Msg_Present());
   EXPECT_THAT(TestUser::seen,
               ElementsAre("msg.last: Cannot open \"a\": error 2.\nNext.\nLast %s.\n"));
   // The log names the id of each message, while the user sees the id of the post alone.
   EXPECT_THAT(user.log.Lines(),
               HasSubstr("Msg_Post: Error\n[msg.open] Cannot open \"a\": error 2.\n"
                         "[msg.next] Next.\n[msg.last] Last %s.\n-----"));

   Msg_Append("@&!*@*@(msg.next)Next.\n");
   EXPECT_STREQ(Msg_GetMessagesAndReset(), "Next.\n");
   EXPECT_FALSE(Msg_Present());
}

// A worker thread may meet the same failure every minute, for years.
TEST(Msg, MessagesThatNobodyTakesDontPileUp) {
   // The messages have up to 32 bytes and would come to about 319,000 together.
   for (int i = 0; i < 10'000; ++i) Msg_Append(kNotOpened, "file", i);
   std::string const messages = Msg_GetMessages();
   EXPECT_LT(messages.size(), 100'000u);
   // What is dropped ends at a line's end, so the rest starts with a whole message.
   EXPECT_TRUE(messages.starts_with("Cannot open"));
   EXPECT_TRUE(messages.ends_with("error 9998.\nCannot open \"file\": error 9999.\n"));
}

TEST(Msg, AQuestionShowsWhatIsPending) {
   TestUser const user;
   // The default is 0, so a 1 must come from the user.
   TestUser::answer = 1;
   Msg_Append("@&!*@*@(msg.why)It exists. ");
   EXPECT_EQ(Msg_Question(Msg_YesNoButtons, 0, "@&!*@*@(msg.ask)Overwrite %s?", "x"), 1);
   EXPECT_THAT(TestUser::seen, ElementsAre("msg.ask: It exists. Overwrite x?"));
   EXPECT_FALSE(Msg_Present());
}

// A translation that takes other arguments would read memory that was never passed.
TEST(Msg, TranslationsTakeTheSameArguments) {
   ScratchDirectory const directory;
   std::string const english = Formatted("a", 2);
   // Where `english` is expected, the translation must be refused. "%2$d in %1$s" passes because
   // only the order differs, and "%2$03x" because x reads an int as d does. "%2$d" alone fails, as
   // it says nothing about argument 1. The line with "löschen" has the right arguments and fails
   // only because the code set here lacks the "ö".
   for (auto const& [translation, text] :
        std::map<std::string, std::string>{{"Fehler %2$d in %1$s", "Fehler 2 in a"},
                                           {"%s: %d (100%%)", "a: 2 (100%)"},
                                           {"%d: %s", english},
                                           {"%s: %d %s", english},
                                           {"%s", english},
                                           {"%s %n", english},
                                           {"%s %ld", english},
                                           {"%2$d", english},
                                           {"%1$s %2$03x %1$s", "a 002 a"},
                                           {"%s %d zu 100%", english},
                                           {"%ls %d", english},
                                           {"%s %9999999999d", english},
                                           {"%1$d%1$s%2$d", english},
                                           {"%1$n%1$s%2$d", english},
                                           {"%1$s %2$*2$d", english},
                                           {"%s %2$d", english},
                                           {"%1$s %2$d %9999$m", english},
                                           {"%s %d nicht l\xc3\xb6schen", english},
                                           {"%1000000000$d", english}}) {
      SCOPED_TRACE(translation);
      // Unloads the previous round's translation, so that each one starts without a catalogue.
      Msg_Exit();
      ASSERT_TRUE(Msg_LoadMessageFile(
         "de", directory.Write("texts", "msg.open = \"" + translation + "\"\n").c_str()));
      EXPECT_EQ(Formatted("a", 2), text);
   }
   EXPECT_STREQ(Msg_GetLocale(), "de");

   // To printf that is no conversion: it would take the pointer for the text.
   ASSERT_TRUE(Msg_LoadMessageFile("de", directory.Write("more", "at = \"%hhhp %s\"\n").c_str()));
   // The parser keeps the length letters in the type, so "hhh pointer" differs from " pointer" and
   // the English is used.
   EXPECT_STREQ(HeapText(Msg_GetString("@&!*@*@(at)%p %s")).get(), "%p %s");
}

TEST(Msg, ABrokenCatalogueLeavesTheOldOne) {
   ScratchDirectory const directory;
   TestUser const user;
   EXPECT_FALSE(Msg_LoadMessageFile("de", directory.Write("broken", "a b c\n").c_str()));
   // Nothing was loaded before, so a failed load must not set a locale either.
   EXPECT_EQ(Msg_GetLocale(), nullptr);
   ASSERT_TRUE(Msg_LoadMessageFile("de", directory.Write("1", "button.yes = \"Ja\"\n").c_str()));
   // The second file adds its text to the first, and the locale remains "de".
   ASSERT_TRUE(Msg_LoadMessageFile("fr", directory.Write("2", "button.no = \"Nein\"\n").c_str()));
   Msg_SetLocale("xx", "missing");
   EXPECT_THAT(user.log.Lines(), HasSubstr("Cannot load message dictionary "
                                           "\"/usr/lib/zarvel/messages/xx/missing.qumsg\"."));
   EXPECT_STREQ(Msg_GetLocale(), "de");
   EXPECT_STREQ(HeapText(Msg_GetString(Msg_YesNoButtons[0])).get(), "Ja");
   EXPECT_STREQ(HeapText(Msg_GetString(Msg_YesNoButtons[1])).get(), "Nein");
   // Answers are compared with the English "Yes" even while users see "Ja".
   EXPECT_EQ(Msg_CompareAnswer(Msg_YesNoButtons, 0, "YES"), 0);
   Msg_SetLocale(nullptr, "");
   EXPECT_STREQ(HeapText(Msg_GetStringSafe(Msg_YesNoButtons[0])).get(), "Yes");
   EXPECT_STREQ(HeapText(Msg_GetStringSafe("plain")).get(), "plain");
}

TEST(Msg, ProgressIsScaledToItsOperation) {
   TestUser const user;
   Msg_ProgressScaled(50, 1, 4, false);
   // With 4 operations the marks 101 and -1 are dropped. With a total of 0 the 101 goes through as
   // it is.
   Msg_ProgressScaled(101, 1, 4, false);
   Msg_ProgressScaled(-1, 1, 4, false);
   Msg_ProgressScaled(101, 0, 0, false);
   EXPECT_THAT(TestUser::seen, ElementsAre(": 37", ": 101"));
}

TEST(Msg, TheTerminalRepeatsUntilAnAnswerFits) {
   // 2 is too high, "x" and the empty line hold no number, and "1 x" has something behind it. The
   // last line fits in spite of its blanks.
   Terminal const terminal("2\nx\n\n1 x\n \t1 \n");
   EXPECT_EQ(Msg_Question(Msg_YesNoButtons, 0, "@&!*@*@(msg.ask)Go on?"), 1);
   // The input is used up, so the default is returned.
   EXPECT_EQ(Msg_Question(Msg_YesNoButtons, 0, "@&!*@*@(msg.ask)Go on?"), 0);
   std::string const output = Terminal::Output();
   std::string const prompt = "Please choose a number [0-1]: ";
   EXPECT_THAT(output, HasSubstr(" Question:\nGo on?\n0) Yes\n1) No\n\n" + prompt + "\n" + prompt));
}

// An agent must go on when nobody is there.
TEST(Msg, OnlyATerminalsUserPressesEnter) {
   // Posts are written to standard error, so this capture doesn't disturb that of Terminal.
   auto asksForEnter = [] {
      testing::internal::CaptureStderr();
      Msg_Post(MsgError, "@&!*@*@(msg.last)Last.\n");
      return testing::internal::GetCapturedStderr().find("Press \"Enter\"") != std::string::npos;
   };
   {
      // A line is there to be read, but a pipe is no terminal.
      Terminal const supervisor("\n");
      EXPECT_FALSE(asksForEnter());
      Terminal::Output();
   }
   int const terminal = posix_openpt(O_RDWR | O_NOCTTY);
   if (terminal < 0 || grantpt(terminal) != 0 || unlockpt(terminal) != 0) GTEST_SKIP();
   dup2(open(ptsname(terminal), O_RDWR | O_NOCTTY), STDIN_FILENO);
   // Enter is pressed in advance, or the post would wait forever. The second newline is a spare,
   // in case the last post waits by mistake.
   ASSERT_EQ(write(terminal, "\n\n", 2), 2);
   EXPECT_TRUE(asksForEnter());
   // An installed application rules the prompt out even on a terminal. This comes last because
   // nothing here removes it again.
   Tavrik::Service::InstallApp(new Tavrik::Service::TestApp);
   EXPECT_FALSE(asksForEnter());
}

// Library code reports from all threads while others change the language.
TEST(Msg, ThreadsKeepTheirMessagesApart) {
   ScratchDirectory const directory;
   std::string const texts = directory.Write("texts", "msg.open = \"%s, %d\"\n");
   TestUser const user;
   std::vector<std::thread> threads;
   for (int id = 0; id < 4; ++id) {
      threads.emplace_back([id, &texts] {
         for (int i = 0; i < 200; ++i) {
            // Thread 2 loads in rounds 2, 52, 102 and 152 and unloads ten rounds later, so
            // messages are formatted with and without a catalogue.
            if (i % 50 == id) Msg_LoadMessageFile("de", texts.c_str());
            if (i % 50 == id + 10) Msg_SetLocale(nullptr, nullptr);
            Msg_Append(kNotOpened, "x", id);
            // Both languages contain the number and no other digit, so another thread's message in
            // its place would be noticed.
            EXPECT_THAT(Msg_GetMessagesAndReset(), HasSubstr(std::to_string(id)));
         }
      });
   }
   for (auto& thread : threads) thread.join();
}
