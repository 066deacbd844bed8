#include <clocale>
#include <string>

#include <gtest/gtest.h>

#include <tavrik/lib/base64.h>
#include <tavrik/lib/codeSet.h>
#include <tavrik/lib/escape.h>
#include <tavrik/lib/fmtConv.h>
#include <tavrik/lib/url.h>

#include "lib/misc/heapText.h"

using Tavrik::Lib::HeapText;

namespace {

std::string Take(char* text, size_t length) {
   return std::string(HeapText(text).get(), length);
}

std::string Take(char* text) {
   return HeapText(text).get();
}

std::string Undo(std::string const& text) {
   size_t length = 0;
   char* plain = Escape_Undo('%', text.data(), text.size(), &length);
   return Take(plain, length);
}

}

TEST(Escape, ChosenBytesBecomeHexadecimal) {
   int set[256] = {};
   set['%'] = set['|'] = set[0xe4] = 1;
   size_t length = 0;
   std::string text = "a|b%\xe4";
   char* escaped = Escape_Do('%', set, text.data(), text.size(), &length);
   EXPECT_EQ(Take(escaped, length), "a%7Cb%25%E4");
   EXPECT_EQ(Undo("a%7Cb%25%e4"), text);
}

TEST(Escape, AbandonedEscapesStay) {
   for (char const* text : {"a%zz", "a%4", "%", "%%41", "%4%41", "%g%4"}) {
      EXPECT_EQ(Undo(text), text);
   }
   EXPECT_EQ(Undo("%4z%41"), "%4zA");
}

// The shell must read back exactly the text, whoever chose it.
TEST(Escape, ShellSeesOneWord) {
   std::string text = "it's; $(false) \"x\" \\ `y`\n'";
   std::string command = "printf %s " + Take(Escape_Sh(text.data(), text.size(), nullptr));
   FILE* shell = popen(command.c_str(), "r");
   ASSERT_NE(shell, nullptr);
   char output[100] = {};
   size_t size = fread(output, 1, sizeof output, shell);
   pclose(shell);
   EXPECT_EQ(std::string(output, size), text);
}

TEST(Escape, CarriageReturnsGoBeforeLineFeedsOnly) {
   EXPECT_EQ(Take(Escape_AnsiToUnix("a\r\nb\r", 5, nullptr)), "a\nb\r");
}

// Any process chooses its own name: an escape cut short must not be read past the text's end.
TEST(Escape, CStringEscapesAreWhole) {
   for (auto const& [escaped, plain] :
        std::vector<std::pair<std::string, std::string>>{{"a\\nb\\\\n", "a\nb\\n"},
                                                         {"\\101\\1012", "AA2"},
                                                         {"\\10", "\\10"},
                                                         {"\\1", "\\1"},
                                                         {"\\189", "\\189"},
                                                         {"\\x", "\\x"},
                                                         {"\\", "\\"}}) {
      HeapText text(strdup(escaped.c_str()));
      Escape_UnescapeCString(text.get());
      EXPECT_EQ(text.get(), plain);
   }
}

TEST(Base64, PadsAndReadsBack) {
   for (auto const& [plain, encoded] :
        std::vector<std::pair<std::string, std::string>>{{"", ""},
                                                         {"a", "YQ=="},
                                                         {"ab", "YWI="},
                                                         {"abc", "YWJj"},
                                                         {"\xff\xfe\xfd\xfc", "//79/A=="}}) {
      char* text;
      ASSERT_TRUE(Base64_EasyEncode(plain.data(), plain.size(), &text));
      EXPECT_EQ(Take(text), encoded);
      void* bytes;
      size_t length;
      ASSERT_TRUE(Base64_EasyDecode(encoded.c_str(), &bytes, &length));
      EXPECT_EQ(Take(static_cast<char*>(bytes), length), plain);
   }
}

TEST(Base64, NothingIsWrittenBeyondTheTarget) {
   char target[5];
   size_t written = 9;
   EXPECT_FALSE(Base64_Encode("abc", 3, target, 4, &written));
   EXPECT_EQ(written, 0u);
   EXPECT_TRUE(Base64_Encode("abc", 3, target, 5, &written));
   EXPECT_EQ(written, 4u);

   size_t decoded;
   EXPECT_FALSE(Base64_Decode("YWJj", target, 2, &decoded));
   EXPECT_TRUE(Base64_Decode("YW I=ignored", target, 2, &decoded));
   EXPECT_EQ(std::string(target, decoded), "ab");
   EXPECT_FALSE(Base64_Decode("YW-j", target, 5, &decoded));
}

TEST(CodeSet, ConvertsWhatItCan) {
   setlocale(LC_ALL, "C");
   char* text;
   size_t length;
   ASSERT_TRUE(CodeSet_Utf8ToCurrent("ab\xc3\xa4z", 5, &text, &length));
   EXPECT_EQ(Take(text, length), "ab");

   setlocale(LC_ALL, "C.UTF-8");
   ASSERT_TRUE(CodeSet_Utf8ToCurrent("ab\xc3\xa4z", 5, &text, &length));
   EXPECT_EQ(Take(text, length), "ab\xc3\xa4z");
   ASSERT_TRUE(CodeSet_CurrentToUtf16le("a", 1, &text, &length));
   EXPECT_EQ(Take(text, length), std::string("\xff\xfe"
                                             "a\0",
                                             4));
}

TEST(CodeSet, BrokenInputIsReported) {
   char* text;
   size_t length;
   EXPECT_FALSE(CodeSet_Utf8ToUtf16le("a\xff", 2, &text, &length));
   EXPECT_EQ(text, nullptr);
   EXPECT_FALSE(CodeSet_Utf16leToUtf8("a\0b", 3, &text, &length));

   std::string input;
   std::string expected;
   for (int i = 0; i < 3000; ++i) {
      input += std::string("\xe4\0", 2);
      expected += "\xc3\xa4";
   }
   ASSERT_TRUE(CodeSet_Utf16leToUtf8(input.data(), input.size(), &text, &length));
   EXPECT_EQ(Take(text, length), expected);
}

TEST(Url, EncodesAllButAlphanumerics) {
   char target[16];
   URL_EncodeURL("a b/c", target, sizeof target);
   EXPECT_STREQ(target, "a%20b%2fc");
   // Cut, never in the middle of a byte.
   URL_EncodeURL("////////", target, 9);
   EXPECT_STREQ(target, "%2f%2f");
   URL_EncodeURL("abc", target, 4);
   EXPECT_STREQ(target, "");
}

TEST(Url, OnlyTheCoreDumpPageTakesParameters) {
   URL_SetAppend(0, "serial");
   URL_SetAppend(1, "/var/a.log");
   std::string plain = Take(URL_Get(8, false));
   EXPECT_TRUE(plain.ends_with("/info?id=8")) << plain;
   EXPECT_EQ(Take(URL_Get(8, true)), plain + "&logFile=%2fvar%2fa%2elog");
   EXPECT_TRUE(Take(URL_Get(9, true)).ends_with("/info?id=9"));
   EXPECT_EQ(URL_Get(13, true), nullptr);
   EXPECT_EQ(URL_Get(0, true), nullptr);
   URL_Destroy();
   EXPECT_EQ(Take(URL_Get(8, true)), plain);
}

TEST(FmtConv, DialectsConvertBothWays) {
   struct Case {
      int (*convert)(char const*, char**);
      char const* format;
      int status;
      char const* result;
   };
   for (Case const& c : std::initializer_list<Case>{
           {FmtConv_GlibcToWin32, "x=%d y=%5.2s", 0, "x=%1!d! y=%2!5.2s!"},
           {FmtConv_GlibcToWin32, "%2$Ld 100%% %1$s", 0, "%2!I64d! 100%% %1!s!"},
           {FmtConv_GlibcToWin32, "%d %2$s", -2, nullptr},
           {FmtConv_GlibcToWin32, "%1$d %s", -2, nullptr},
           {FmtConv_GlibcToWin32, "%f", -3, nullptr},
           {FmtConv_GlibcToWin32, "%", -2, nullptr},
           {FmtConv_GlibcToWin32, "%5", -2, nullptr},
           {FmtConv_GlibcToWin32, "%*d", -2, nullptr},
           {FmtConv_GlibcToGlibc, "%-5d%%%f", 0, "%1$-5d%%%2$f"},
           {FmtConv_Win32ToGlibc, "%1 and %2!I64d!", 0, "%1$s and %2$Ld"},
           {FmtConv_Win32ToGlibc, "%3%% %! %1", 0, "%3$s%% ! %1$s"},
           {FmtConv_Win32ToGlibc, "%1!d", -2, nullptr},
           {FmtConv_Win32ToGlibc, "%1!!d", -2, nullptr},
           {FmtConv_Win32ToGlibc, "a%", -2, nullptr}}) {
      SCOPED_TRACE(c.format);
      char* result = nullptr;
      EXPECT_EQ(c.convert(c.format, &result), c.status);
      EXPECT_STREQ(HeapText(result).get(), c.result);
   }
}
