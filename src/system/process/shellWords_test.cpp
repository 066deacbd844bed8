#include <gmock/gmock.h>

#include <tavrik/stringUtil.h>

using Words = std::vector<std::string>;

TEST(ShellWords, QuotesAndBackslashesGroupText) {
   for (auto const& [line, expected] :
        std::vector<std::pair<std::string, Words>>{{"", {}},
                                                   {" \t ", {}},
                                                   {"a  b\tc", {"a", "b", "c"}},
                                                   {"'' \"\"", {"", ""}},
                                                   {"a\"b c\"d", {"ab cd"}},
                                                   {R"("a\"b\\c\nd")", {"a\"b\\cnd"}},
                                                   {R"('a\b' x)", {"a\\b", "x"}},
                                                   {R"('a" b)", {"a", "b"}},
                                                   {"a\\\nb", {"ab"}},
                                                   {"\"a\\\nb\"", {"ab"}},
                                                   {"a\nb", {"a", "b"}},
                                                   {"\"a\nb c", {"a", "b", "c"}},
                                                   {"\"a\"\nb", {"ab"}},
                                                   {R"(a\ b)", {"a b"}},
                                                   {"\\  x", {" x"}},
                                                   {"''\\ x", {" ", "x"}},
                                                   {R"(\'a \\)", {"'a", "\\"}},
                                                   {"'a b", {"a b"}},
                                                   {"a\\", {"a"}},
                                                   {"$x #\xe4 \\$", {"$x", "#\xe4", "$"}}}) {
      Words words = {"old"};
      Tavrik::StringUtil::ParseShellCommand(line, words);
      EXPECT_THAT(words, testing::ElementsAreArray(expected)) << line;
   }
}
