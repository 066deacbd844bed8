/*
 * Checks how a panic ends the process and what the user gets to see. The death tests panic in a
 * child process, so the callbacks and names set there don't reach the other tests.
 */
#include <tavrik/lib/panic.h>

#include <cstdio>

#include <gtest/gtest.h>

#include <tavrik/lib/msg.h>

namespace {

[[noreturn]] void PanicWith(char const* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   Panic_Panic(format, arguments);
}

// Replaces just the post callback and keeps the others as they were.
void ShowWith(void (*post)(int, char const*, char const*)) {
   MsgCallbackList callbacks;
   Msg_GetCallback(&callbacks);
   callbacks.post = post;
   Msg_SetCallback(&callbacks);
}

}

TEST(PanicDeathTest, TellsTheUserAndEnds) {
   auto die = [] {
      ShowWith([](int, char const*, char const* text) { fprintf(stderr, "<%s>", text); });
      Panic_SetCoreDumpFileName("/core");
      // The percent sign in the argument shows that the finished text isn't formatted a second
      // time.
      PanicWith("bad %s", "100%s");
   };
   // Exit status -1 arrives as 255. The dots in the pattern match line breaks too.
   EXPECT_EXIT(die(), testing::ExitedWithCode(255),
               "^bad 100%s.*Backtrace:.*<.*unrecoverable error: \\(app\\)\nbad 100%sA core file is "
               "available in \"/core\".  Please request support and include the contents of the "
               "core file.  \nTo collect .*\"qu-support\"\\.\nWe will respond .*entitlement\\.\n>");
}

TEST(PanicDeathTest, APanicDuringAPanicEndsAtOnce) {
   auto die = [] {
      atexit([] { fputs("exit handlers ran", stderr); });
      ShowWith([](int, char const*, char const*) { PanicWith("again"); });
      PanicWith("first");
   };
   // Output of the exit handler would follow the last line and break the match at the end.
   EXPECT_EXIT(die(), testing::ExitedWithCode(1), "again.*Panic loop\n$");
}

TEST(Panic, PostsNothingWhenToldSo) {
   Panic_SetPanicMsgPost(false);
   ShowWith([](int, char const*, char const*) { ADD_FAILURE(); });
   Panic_PostPanicMsg("x");
   EXPECT_FALSE(Msg_Present());
   Panic_SetBreakOnPanic(true);
   EXPECT_TRUE(Panic_GetBreakOnPanic());
   // Reading the configuration again replaces the level set above with the default, 0.
   Panic_Init();
   EXPECT_FALSE(Panic_GetBreakOnPanic());
}
