/*
 * Checks the helpers of util.cpp, utilPath.cpp and safeTemp.cpp, mostly with tables of inputs and
 * results. Take receives the strings that the functions hand out, so that they are compared and
 * freed in one step. Some tests change the environment or the process name and don't restore them,
 * and the remembered temporary directory also outlasts its test.
 */
#include <tavrik/lib/util.h>

#include <pwd.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <map>
#include <string>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "lib/misc/heapText.h"
#include "lib/misc/scratchDirectory.h"
#include "lib/user/msg/testUser.h"

using namespace Tavrik::Lib;
using testing::HasSubstr;

namespace {

// Frees the text after copying it, and makes null visible as "(null)", so tables can hold expected
// failures.
std::string Take(char* text) {
   HeapText const owned(text);
   return text ? text : "(null)";
}

std::string Hexadecimal(uintptr_t number) {
   char text[20];
   snprintf(text, sizeof text, "%#zx", size_t(number));
   return text;
}

// Has the form that Util_BacktraceWithFunc calls for its output; the first argument is the string
// to fill.
void Collect(void* text, char const* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   char line[100];
   vsnprintf(line, sizeof line, format, arguments);
   va_end(arguments);
   *static_cast<std::string*>(text) += line;
}

// Returns where the caller goes on.
__attribute__((noinline)) uintptr_t Trace(std::string* lines) {
   Util_BacktraceWithFunc(7, Collect, lines);
   // Not being inlined gives this function a frame of its own, so this address lies in the test
   // and must turn up in the backtrace.
   return uintptr_t(__builtin_return_address(0));
}

}

TEST(Util, ThrottleThinsOutRepeatedEvents) {
   for (uint32_t count : {0, 99, 100, 200, 10'000, 20'000, 1'000'000, 2'000'000}) {
      EXPECT_TRUE(Util_Throttle(count)) << count;
   }
   // These are multiples of the step before, not of the current one: 10,100 is a multiple of 100
   // but not of 10,000.
   for (uint32_t count : {101, 10'100, 1'010'000}) EXPECT_FALSE(Util_Throttle(count)) << count;
}

// 4293001441 is 65521 squared, so it is found composite only if the largest divisor is tried. The
// last two rows end at the largest 32-bit prime.
TEST(WordSizeUtil, FindsTheNextPrime) {
   for (auto const& [n, prime] : std::map<uint32_t, uint32_t>{{0, 2},
                                                              {2, 2},
                                                              {3, 3},
                                                              {4, 5},
                                                              {8, 11},
                                                              {10, 11},
                                                              {24, 29},
                                                              {4293001441, 4293001469},
                                                              {4294967280, 4294967291},
                                                              {4294967291, 4294967291}}) {
      EXPECT_EQ(Util_GetPrime(n), prime) << n;
   }
}

TEST(WordSizeUtil, ComparesVersionsByNumber) {
   struct Case {
      char const *a, *b;
      int result;
   };
   // "4.10" beats "4.9.9" since parts compare as numbers. "4294967297" must not wrap to 1, which
   // would put it below "2".
   for (auto const& [a, b, result] : std::initializer_list<Case>{{"4.0.0", "4.0.1", -1},
                                                                 {"4.10", "4.9.9", 1},
                                                                 {"4", "4.0.0.0.0", 0},
                                                                 {"none", "1", 0},
                                                                 {"1.2 build 3", "1.2", 0},
                                                                 {"4294967297", "2", 1}}) {
      SCOPED_TRACE(a);
      EXPECT_EQ(Util_CompareDotted(a, b), result);
      // Swapping the versions must turn the sign around.
      EXPECT_EQ(Util_CompareDotted(b, a), -result);
   }
}

TEST(Util, StringsTravelAsOneText) {
   // Covers an empty string in the middle and the escape character itself.
   char const* const strings[] = {"a", "", "b#"};
   HeapText const combined(Util_CombineStrings(strings, 3));
   EXPECT_STREQ(combined.get(), "a#00#00b#23#00");
   int count;
   char** separated = Util_SeparateStrings(combined.get(), &count);
   ASSERT_EQ(count, 3);
   for (int i = 0; i < count; ++i) EXPECT_EQ(Take(separated[i]), strings[i]);
   // The strings were freed one by one above; the array is a separate block.
   free(separated);
}

TEST(Util, BytesAreCutToTheBuffer) {
   // Room for two bytes of three characters each and the final zero, so the third byte is dropped.
   char text[9];
   EXPECT_TRUE(Util_Data2Buffer(text, sizeof text, "\x01\xfe\x7f", 3));
   EXPECT_STREQ(text, " 01 FE");
   // A single character has room for the final zero only.
   Util_Data2Buffer(text, 1, "\x01", 1);
   EXPECT_STREQ(text, "");
}

// Every process chooses its own name.
TEST(Util, TheProcessNameIsReadAsItWasSet) {
   // Holds a line break, backslashes and a blank, the characters that could upset reading the name
   // back.
   prctl(PR_SET_NAME, "a\n\\1 \\");
   char name[16];
   ASSERT_TRUE(Util_GetProcessName(getpid(), name, sizeof name));
   EXPECT_STREQ(name, "a\n\\1 \\");
   // The name has 6 characters and needs 7 with its zero.
   EXPECT_FALSE(Util_GetProcessName(getpid(), name, 6));
   EXPECT_FALSE(Util_GetProcessName(-1, name, sizeof name));
   // The kernel accepts an empty name, and reading it must succeed.
   prctl(PR_SET_NAME, "");
   ASSERT_TRUE(Util_GetProcessName(getpid(), name, sizeof name));
   EXPECT_STREQ(name, "");
}

TEST(Util, ABacktraceNamesTheCallers) {
   std::string lines;
   uintptr_t const here = Trace(&lines);
   EXPECT_THAT(lines, HasSubstr("Backtrace for bugNr=7\nBacktrace[0] 0x"));
   // The address must stand in a line of its own frame, printed in the same hexadecimal form.
   EXPECT_THAT(lines, HasSubstr(" eip " + Hexadecimal(here) + " \n"));
}

TEST(UtilPath, ExpandsHomesAndVariables) {
   TestUser const user;
   setenv("HOME", "/h", true);
   setenv("X_1", "value", true);
   // These names must be missing from the environment, which otherwise comes before the built-in
   // values.
   unsetenv("NOPE");
   unsetenv("PID");
   unsetenv("USER");
   std::string tooMany;
   // Each "$" starts a new chunk, so this makes 101, one more than allowed.
   for (int i = 0; i < 101; ++i) tooMany += "$X_1";
   for (auto const& [text, expanded] :
        std::map<std::string, std::string>{{"~/a", "/h/a"},
                                           {"~", "/h"},
                                           {"/a~b", "/a~b"},
                                           {"~root/a", "/root/a"},
                                           {"~no such user/a$X_1", "~no such user/avalue"},
                                           {"$X_1-$X_1.$", "value-value.$"},
                                           {"$NOPE/x", "/x"},
                                           {"$Pid", std::to_string(getpid())},
                                           {"$USER", getpwuid(getuid())->pw_name},
                                           {tooMany, "(null)"}}) {
      EXPECT_EQ(Take(Util_ExpandString(text.c_str())), expanded) << text;
   }
   // The undefined variable vanishes from the result, so the log is the only trace of it.
   EXPECT_THAT(user.log.Lines(),
               HasSubstr("Environment variable 'NOPE' not defined in '$NOPE/x'."));
   EXPECT_THAT(Msg_GetMessages(), HasSubstr("has too many chunks."));
}

TEST(UtilPath, DerivedNamesLieBesideTheirSource) {
   struct Case {
      char const *source, *name, *extension, *result;
   };
   // The second row has its dot in the directory, where it must not be taken for an extension. The
   // last asks for no change at all and is refused.
   for (auto const& c : std::initializer_list<Case>{{"/d/f.cfg", nullptr, "log", "/d/f.log"},
                                                    {"/d.x/f", nullptr, "log", "/d.x/f.log"},
                                                    {"/f.cfg", nullptr, "log", "/f.log"},
                                                    {"f.cfg", nullptr, "log", "f.log"},
                                                    {"./f.cfg", "x", "log", "x.log"},
                                                    {"/d/f.cfg", "x", nullptr, "/d/x"},
                                                    {"/d/f.cfg", "/e/x", nullptr, "/e/x"},
                                                    {"/d/f.cfg", nullptr, nullptr, "(null)"}}) {
      EXPECT_EQ(Take(Util_DeriveFileName(c.source, c.name, c.extension)), c.result);
   }
}

TEST(UtilPath, LongPathsKeepTheirEnd) {
   char text[10];
   Util_ShortenPath(text, "/short", sizeof text);
   // Six characters are already too many for the uncut form with this buffer; five, below, are
   // not.
   EXPECT_STREQ(text, ".../short");
   Util_ShortenPath(text, "/five", sizeof text);
   EXPECT_STREQ(text, "/five");
   Util_ShortenPath(text, "/a/long/path/to/file", sizeof text);
   EXPECT_STREQ(text, "...o/file");
}

TEST(UtilPath, MakesDirectoriesAccessible) {
   ScratchDirectory const directory;
   std::string const path = directory / "new";
   EXPECT_TRUE(Util_MakeSureDirExistsAndAccessible(path.c_str(), 0700));
   // The second call finds the directory in place and just checks it.
   EXPECT_TRUE(Util_MakeSureDirExistsAndAccessible(path.c_str(), 0700));
   // The parent "a" doesn't exist, and it isn't made on the way.
   EXPECT_FALSE(Util_MakeSureDirExistsAndAccessible((path + "/a/b").c_str(), 0700));
   // Resetting the messages keeps this one out of the next check.
   EXPECT_THAT(Msg_GetMessagesAndReset(), HasSubstr("Cannot create directory"));
   std::string const file = directory.Write("file", "");
   EXPECT_FALSE(Util_MakeSureDirExistsAndAccessible(file.c_str(), 0700));
   EXPECT_THAT(Msg_GetMessagesAndReset(), HasSubstr("exists, but it is not a directory."));
}

// Whoever prepares the well-known name must not get at our files.
TEST(UtilTemp, DirectoriesOfOthersArePassedOver) {
   ScratchDirectory const directory;
   setenv("TMPDIR", directory.Path().c_str(), true);
   std::string const usual = Take(Util_GetSafeTmpDir(false));
   EXPECT_THAT(usual, testing::StartsWith(directory / "zarvel-"));
   // The same directory is given out again while it remains in order.
   EXPECT_EQ(Take(Util_GetSafeTmpDir(false)), usual);

   // A link now takes the usual name. Its target would pass every test of owner and mode, so the
   // link itself has to be noticed.
   rmdir(usual.c_str());
   mkdir((directory / "trap").c_str(), 0700);
   ASSERT_EQ(symlink("trap", usual.c_str()), 0);
   std::string const other = Take(Util_GetSafeTmpDir(false));
   EXPECT_THAT(other, testing::StartsWith(usual + "-"));
   // A new search would turn down this mode, but the remembered directory needs only the owner's
   // bits.
   chmod(other.c_str(), 0755);
   EXPECT_EQ(Take(Util_GetSafeTmpDir(false)), other);

   char* path;
   // A tag that is no full path goes to the remembered directory, not to the usual name.
   int const file = Util_MakeSafeTemp("x", &path);
   EXPECT_GE(file, 0);
   EXPECT_EQ(Take(path), other + "/x0");
   close(file);
}
