#include <atomic>
#include <stdexcept>

#include <gtest/gtest.h>

#include <tavrik/exception.h>
#include <tavrik/formatter.h>
#include <tavrik/system/dateTime.h>

using namespace Tavrik;

TEST(MessageFormatter, Placeholders) {
   struct {
      char const* format;
      char const* text;
   } const cases[] = {
      {"%2-%1", "x-7"},   {"%1%1%2", "77x"}, {"100%%", "100%"},
      {"%x %0", "%x %0"}, {"%12", "72"},     {"a%", "a"},
      {"", ""},           {"none", "none"},  {"%%1 is %1", "%1 is 7"},
   };
   for (auto const& [format, text] : cases) {
      EXPECT_EQ(MessageFormatter::ASPrint(format, 7, "x"), text) << format;
   }
}

TEST(MessageFormatter, MissingArgumentNamesTheFormatAfterWritingWhatCameBefore) {
   Ref<StringWriter> out;
   CreateStringWriter(out);
   try {
      MessageFormatter::Print(out.Get(), "a%1b%3c", 1, 2);
      FAIL();
   } catch (InvalidFormatStringException const& error) {
      EXPECT_STREQ(error.what(), "a%1b%3c");
   }
   EXPECT_EQ(out->ToString(), "a1b");
}

TEST(PrintFormatter, EachKindOfValue) {
   struct Thing : ObjectImpl {
      std::string ToString() override { return "thing"; }
   };
   Ref<Thing> thing = MakeRef<Thing>();
   std::string const withNul("a\0b", 3);
   std::runtime_error const error("broken");
   System::DateTime const when(2024, 2, 29, 13, 5, 9.5);
   enum Plain { some = -3 };
   enum Wide : uint64_t { most = 18446744073709551615u };
   std::atomic<int> const count = -4;
   std::atomic<uint32_t> const size = 4294967295u;
   struct {
      PrintFormatter argument;
      std::string text;
   } const cases[] = {
      {true, "true"},
      {{true, "%d"}, "true"},
      {"text", "text"},
      {withNul, withNul},
      {int64_t(-9223372036854775807 - 1), "-9223372036854775808"},
      {uint64_t(18446744073709551615u), "18446744073709551615"},
      {-2147483647 - 1, "-2147483648"},
      {4294967295u, "4294967295"},
      {int16_t(-5), "-5"},
      {some, "-3"},
      {most, "18446744073709551615"},
      {PrintFormatter(count), "-4"},
      {PrintFormatter(size), "4294967295"},
      {{5, "%02d"}, "05"},
      {{int64_t(255), "%Lx"}, "ff"},
      {1.5f, "1.500000"},
      {1e300, "1e+300"},
      {'c', "c"},
      {{'A', "%02x"}, "41"},
      {reinterpret_cast<void const*>(0x1234), "0x1234"},
      {thing, "thing"},
      {&error, "St13runtime_error(broken)"},
      {DatePrintFormatter(when), "2024-02-29 13:05:09.500"},
      {DateTimePrintFormatter(when), "2024-02-29T13:05:09.5Z"},
      {static_cast<char const*>(nullptr), "(null)"},
      {static_cast<void const*>(nullptr), "(null)"},
      {static_cast<Object*>(nullptr), "(null)"},
      {static_cast<std::exception const*>(nullptr), "(null)"},
   };
   for (auto const& [argument, expected] : cases) {
      std::string text = "replaced";
      argument.PrintToString(text);
      EXPECT_EQ(text, expected);
   }
}

// A number that does not fit its buffer must neither be cut nor overrun it.
TEST(PrintFormatter, TextBeyondTheBufferIsRefusedNamingTheConversion) {
   for (auto const& [argument, conversion] :
        std::initializer_list<std::pair<PrintFormatter, char const*>>{
           {{1e300, "%f"}, "%f"}, {{'\xE9', "%02x"}, "%02x"}, {{1, "%024d"}, "%024d"}}) {
      std::string text;
      try {
         argument.PrintToString(text);
         FAIL() << conversion;
      } catch (InvalidFormatStringException const& error) {
         EXPECT_STREQ(error.what(), conversion);
      }
   }
}
