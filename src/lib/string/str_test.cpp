/*
 * Checks the bounded functions that copy, append, format, search and change case, in narrow and
 * wide forms. The formatting calls Str_Snprintf and Str_Snwprintf answer a text that is too long
 * with a negative result, while copying, appending, Str_Sprintf and Str_Swprintf end the process.
 * Those fatal calls run in death tests, so they happen in a child process.
 */
#include <tavrik/lib/str.h>

#include <clocale>
#include <string>

#include <gtest/gtest.h>

#include "lib/misc/heapText.h"

using Tavrik::Lib::Free;
using Tavrik::Lib::HeapText;

// Callers tell a cut text by -1, and may log what is left of it.
TEST(Str, CutTextIsReportedAndTerminated) {
   char buffer[4];
   EXPECT_EQ(Str_Snprintf(buffer, sizeof buffer, "%s", "abc"), 3);
   EXPECT_EQ(Str_Snprintf(buffer, sizeof buffer, "%s", "abcd"), -1);
   EXPECT_STREQ(buffer, "abc");
   buffer[0] = 'x';
   // With size 0 not even the terminator fits, so an empty text counts as cut and nothing may be
   // written.
   EXPECT_EQ(Str_Snprintf(buffer, 0, "%s", ""), -1);
   EXPECT_EQ(buffer[0], 'x');
}

TEST(Str, BoundCountsTheTerminator) {
   char buffer[8];
   EXPECT_STREQ(Str_Strcpy(buffer, "1234567", 8), "1234567");
   Str_Strcpy(buffer, "abc", 8);
   // The 8 is the size of the whole buffer and the 3 limits what is taken from the source: 3 + 3 +
   // 1 makes 7.
   EXPECT_STREQ(Str_Strncat(buffer, 8, "defghij", 3), "abcdef");
   Str_Strcpy(buffer, "abc", 8);
   EXPECT_STREQ(Str_Strncat(buffer, 8, "de", 10), "abcde");
   EXPECT_STREQ(Str_Strcat(buffer, "fg", 8), "abcdefg");

   wchar_t wide[8];
   EXPECT_STREQ(Str_Wcscat(Str_Wcscpy(wide, L"abc", 8), L"defg", 8), L"abcdefg");
   EXPECT_LT(Str_Snwprintf(wide, 4, L"%d", 123456), 0);
   EXPECT_STREQ(wide, L"123");
}

TEST(StrDeathTest, OverflowEndsTheProcess) {
   char buffer[8] = "abc";
   wchar_t wide[8] = L"abc";
   char const* message = "string/str.cpp:[0-9]+ Buffer too small 0x[0-9a-f]+";
   // Seven characters and the terminator need 8, one more than the bound, though the array has the
   // room.
   EXPECT_DEATH(Str_Strcpy(buffer, "1234567", 7), message);
   EXPECT_DEATH(Str_Strcat(buffer, "defgh", 8), message);
   EXPECT_DEATH(Str_Strncat(buffer, 8, "defghij", 5), message);
   EXPECT_DEATH(Str_Sprintf(buffer, 8, "%d", 12345678), message);
   EXPECT_DEATH(Str_Wcsncat(wide, 8, L"defghij", 5), message);
   EXPECT_DEATH(Str_Swprintf(wide, 8, L"%d", 12345678), message);
}

// Doubling a buffer until the text fits would never end for bytes that are no text.
TEST(Str, WideFormattingEnds) {
   setlocale(LC_ALL, "C.UTF-8");
   size_t length = 99;
   auto format = [&](wchar_t const* format, char const* argument) {
      return std::unique_ptr<wchar_t, Free>(Str_Aswprintf(&length, format, argument));
   };
   EXPECT_EQ(format(L"%s", "\xff\xfe"), nullptr);
   EXPECT_STREQ(format(L"%s", "\xc3\xa4").get(), L"\u00e4");
   EXPECT_EQ(length, 1u);
   EXPECT_STREQ(format(L"", nullptr).get(), L"");
   EXPECT_EQ(format(L"%s", std::string(5000, 'x').c_str()).get()[4999], L'x');
}

TEST(Str, SearchStaysWithinTheLimit) {
   char const* text = "abcdef";
   EXPECT_EQ(Str_Strnstr(text, "cd", 3), nullptr);
   EXPECT_EQ(Str_Strnstr(text, "cd", 4), text + 2);
   EXPECT_EQ(Str_Strnstr(text, "", 0), text);
   // A limit beyond the terminator must not carry the search past it.
   EXPECT_EQ(Str_Strnstr(text, "fg", 100), nullptr);
}

TEST(Str, CaseChangesAsciiLettersOnly) {
   // These signs are direct neighbours of the letter ranges: '[' follows 'Z', '`' precedes 'a' and
   // '{' follows 'z'.
   char text[] = "aZ[`{\xe4\xc4";
   EXPECT_STREQ(Str_ToUpper(text), "AZ[`{\xe4\xc4");
   EXPECT_STREQ(Str_ToLower(text), "az[`{\xe4\xc4");
}
