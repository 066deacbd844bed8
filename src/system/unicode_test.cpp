/*
 * Runs tables of byte strings through the conversions and compares exact results. The wide texts
 * and the names are checked in both directions, and the decoder also gets names that the encoder
 * does not produce. The test of bad sequences installs a captured log to count warnings.
 */
#include <tavrik/system/unicode.h>

#include <random>

#include <gtest/gtest.h>

#include <tavrik/exception.h>

#include "main/logger/capturedLog.h"

namespace Tavrik::System {
namespace {

using namespace std::string_literals;

TEST(Unicode, WideTextsHoldOneElementForEachCharacter) {
   for (auto const& [narrow, wide] : {std::pair(""s, L""s),
                                      {"a/b", L"a/b"},
                                      {"\xC3\xA9\xE2\x82\xAC", L"\u00E9\u20AC"},
                                      {"\0x"s, L"\0x"s},
                                      {"\xEF\xBF\xBF", L"\uFFFF"}}) {
      EXPECT_EQ(ToUCS2(narrow), wide);
      EXPECT_EQ(ToUTF8(wide), narrow);
   }
   EXPECT_EQ(ToUTF8(L"a\U0001F600b"), "ab");
}

TEST(Unicode, TellsOfEachBadSequence) {
   // Has to come before SetDefaultLogger, since the exception arises from logging without a
   // default logger.
   EXPECT_THROW(ToUCS2("\xC3"), NotInitializedException);
   Service::CapturedLog log;
   Service::SetDefaultLogger(log.logger.Get());
   EXPECT_EQ(ToUCS2("\xC3"), L"?");
   EXPECT_EQ(ToUCS2("\xE2\x82"), L"?");
   EXPECT_EQ(ToUCS2("\xF0\x9F\x98\x80x"), L"???x");
   std::string const lines = log.Lines();
   // One warning for each '?': 1 + 1 + 3.
   EXPECT_EQ(std::count(lines.begin(), lines.end(), '\n'), 5);
   EXPECT_TRUE(
      lines.starts_with("warning 'Test'] ToUCS2: Invalid UTF-8 sequence during conversion.\n"));
}

TEST(Unicode, NamesBecomeAsciiAndComeBack) {
   for (auto const& [text, name] : {std::pair("a+b"s, "a+Kw-b"s),
                                    {"\xC3\xA9", "+w6k"},
                                    {"A*B*C", "A+Kg-B+Kg-C"},
                                    {"/var/log", "/var/log"},
                                    {"", ""}}) {
      EXPECT_EQ(UTF8ToUTF7NS(text), name);
      EXPECT_EQ(UTF7NSToUTF8(name), text);
   }
   // The default seed repeats the same texts on each run. Their bytes need not be valid UTF-8, as
   // the coding works on plain bytes.
   std::minstd_rand random;
   for (int i = 0; i < 2000; ++i) {
      std::string text(random() % 12, '\0');
      for (char& c : text) c = char(random() >> 8);
      EXPECT_EQ(UTF7NSToUTF8(UTF8ToUTF7NS(text)), text);
   }
   // In turn: an escaped '+', a run of one character, a raw byte outside a run, which is dropped,
   // one that ends a run, which is kept, and an empty run.
   for (auto const& [name, text] : {std::pair("+-"s, "+"s),
                                    {"+K-x", "(x"},
                                    {"a\xE9z", "az"},
                                    {"+Kw\xE9", "+\xE9"},
                                    {"x+", "x"}}) {
      EXPECT_EQ(UTF7NSToUTF8(name), text);
   }
}

TEST(Unicode, ScrubbedTextIsValid) {
   // Each bad byte becomes one '?', so both sides of a pair have equal length.
   for (auto const& [text, clean] :
        {std::pair("ab\xC3\xA9\xF0\x9F\x98\x80"s, "ab\xC3\xA9\xF0\x9F\x98\x80"s),
         {"\xC3", "?"},
         {"\xC0\xAFx", "??x"},
         {"\xE0\x80\x80", "???"},
         {"\xED\xA0\x80", "???"},
         {"\xF4\x90\x80\x80", "????"},
         {"\xE2\x82z", "??z"},
         {"\xFF\0"s, "?\0"s}}) {
      std::string scrubbed = text;
      ScrubUTF8(scrubbed);
      EXPECT_EQ(scrubbed, clean);
   }
}

}
}
