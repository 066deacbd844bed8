/*
 * Pins down the edge cases of the string helpers: bytes outside ASCII, empty and one-character
 * input, the limits of each number type, and escapes in globs. The number cases turn each outcome,
 * a value or an exception, into a string, so that one table can compare parsers of different
 * types. The last test covers reading a value through a stream manipulator.
 */
#include <tavrik/stringUtil.h>

#include <memory>

#include <gtest/gtest.h>

using namespace Tavrik;

TEST(StringUtil, TextIsBytesWithAsciiRules) {
   EXPECT_EQ(StringUtil::Trim(" \t\v a b\f\r\n"), "a b");
   EXPECT_EQ(StringUtil::Trim(" \t "), "");
   // 0xA0 is a no-break space in Latin-1, but not one of the blanks that are trimmed.
   EXPECT_EQ(StringUtil::Trim("\xA0x\xA0"), "\xA0x\xA0");
   // The brace comes right after 'z' in ASCII, as the bracket below does after 'Z', so both check
   // the upper end of the range.
   EXPECT_EQ(StringUtil::ToUpper("az\xE4{1"), "AZ\xE4{1");
   EXPECT_EQ(StringUtil::ToLower("AZ\xC4[1"), "az\xC4[1");
   // Blank and tilde are the first and last printable characters.
   EXPECT_TRUE(StringUtil::IsPrintableAscii(" ~"));
   EXPECT_FALSE(StringUtil::IsPrintableAscii("\t"));
   EXPECT_FALSE(StringUtil::IsPrintableAscii("\xE4"));
   // The length must be given, since the text starts with a NUL. The newline stays as it is.
   EXPECT_EQ(StringUtil::EscapeBinaryString("\0A\\\n\xFF", 5), "\\x00A\\x5c\n\\xff");
}

TEST(StringUtil, TokenizeGivesNoEmptyTokens) {
   using Tokens = std::vector<std::string>;
   // The old token must be gone after the first call.
   Tokens tokens = {"old"};
   EXPECT_EQ(StringUtil::Tokenize(",a,,b;,", tokens, ",;"), 2);
   EXPECT_EQ(tokens, (Tokens{"a", "b"}));
   EXPECT_EQ(StringUtil::Tokenize("a,b", tokens, ""), 1);
   EXPECT_EQ(StringUtil::Tokenize("", tokens, ","), 0);
   EXPECT_TRUE(tokens.empty());
}

TEST(StringUtil, PrefixesSuffixesAndQuotes) {
   EXPECT_TRUE(StringUtil::StartsWith("abcd", 2, "cd"));
   EXPECT_FALSE(StringUtil::StartsWith("abcd", 2, "cde"));
   // Position 5 is beyond the four characters, so even an empty prefix fails.
   EXPECT_FALSE(StringUtil::StartsWith("abcd", 5, ""));
   EXPECT_FALSE(StringUtil::EndsWith("cd", "bcd"));
   EXPECT_EQ(StringUtil::Unquote("\"a'\""), "a'");
   EXPECT_EQ(StringUtil::Unquote("\"\""), "");
   EXPECT_EQ(StringUtil::Unquote("\"a'"), "\"a'");
   EXPECT_EQ(StringUtil::Unquote("'"), "'");
}

namespace {

// The number, or which exception came.
template <class T>
std::string Result(T (*parse)(std::string const&), char const* text) {
   // A parser of int8_t works too: to_string takes its result as an int and prints digits. Other
   // exceptions pass through and fail the test.
   try {
      return std::to_string(parse(text));
   } catch (NumberRangeException const&) {
      return "range";
   } catch (NumberFormatException const&) {
      return "format";
   }
}

}

// Empty text is 0 for ParseInt but a format error for ParseFloat. The long row of nines with an
// "x" behind it reports the range, which is checked first. "-1" read as unsigned wraps to
// 4294967295.
TEST(WordSizeStringUtil, Numbers) {
   struct {
      std::string result, expected;
   } const cases[] = {
      {Result(StringUtil::ParseInt, " 12 \r\n"), "12"},
      {Result(StringUtil::ParseInt, "12x"), "format"},
      {Result(StringUtil::ParseInt, ""), "0"},
      {Result(StringUtil::ParseInt, "-2147483648"), "-2147483648"},
      {Result(StringUtil::ParseInt, "2147483648"), "range"},
      {Result(StringUtil::ParseInt, "99999999999999999999x"), "range"},
      {Result(StringUtil::ParseUInt, "-1"), "4294967295"},
      {Result(StringUtil::ParseUInt, "4294967296"), "range"},
      {Result(StringUtil::ParseInt16, "0xff"), "255"},
      {Result(StringUtil::ParseInt16, "ff"), "255"},
      {Result(StringUtil::ParseShort, "32768"), "range"},
      {Result(StringUtil::ParseByte, "-128"), "-128"},
      {Result(StringUtil::ParseByte, "-129"), "range"},
      {Result(StringUtil::ParseLong, "-9223372036854775808"), "-9223372036854775808"},
      {Result(StringUtil::ParseLong, "-"), "0"},
      {Result(StringUtil::ParseLong, " 1"), "format"},
      {Result(StringUtil::ParseDouble, " 1.5abc"), "1.500000"},
      {Result(StringUtil::ParseDouble, "abc"), "format"},
      {Result(StringUtil::ParseFloat, ""), "format"},
   };
   for (auto const& [result, expected] : cases) EXPECT_EQ(result, expected);
}

// In "a/b?,}" the slash vanishes, and with no brace open the comma and the brace stay plain. In
// "{\},\.}" the escaped brace does not close the group, so the comma after it still separates two
// choices.
TEST(StringUtil, RegexFromGlob) {
   for (auto const& [glob, regex] :
        std::vector<std::pair<char const*, char const*>>{{"*.log", "^.*\\.log$"},
                                                         {"a{b,c}", "^a(b|c)$"},
                                                         {"", "^$"},
                                                         {"a/b?,}", "^ab.,}$"},
                                                         {R"(\*\?\{\}\,\\\x)", R"(^\*\?\{},\\x$)"},
                                                         {R"({\},\.})", R"(^(}|\.)$)"},
                                                         {"trailing\\", "^trailing$"}}) {
      EXPECT_EQ(StringUtil::RegexFromGlob(glob), regex);
   }
}

TEST(StringUtil, Base64) {
   // Seven bytes with a NUL in front, which a plain C string would lose.
   std::string const bytes("\0\xFF text", 7);
   EXPECT_EQ(StringUtil::Base64Decode(StringUtil::Base64Encode(bytes)), bytes);
   EXPECT_EQ(StringUtil::Base64Decode("!"), "");
}

TEST(IOStreamUtil, ReadsOneValueAndIgnoresTheRest) {
   uint64_t size = 0;
   IOStreamUtil::FromString("1a;extension", std::hex, size);
   // Hex reading stops at the semicolon: 1 * 16 + 10 is 26.
   EXPECT_EQ(size, 26u);
   try {
      IOStreamUtil::FromString("g1", std::hex, size);
      // Reached only when nothing was thrown, since 'g' is no hex digit.
      FAIL();
   } catch (InvalidArgumentException const& error) {
      EXPECT_STREQ(error.what(), "Invalid argument : g1");
   }
}
