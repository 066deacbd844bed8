#include "lib/dict/dictionary.h"

#include <map>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "lib/misc/commaLocale.h"
#include "lib/misc/heapText.h"
#include "lib/misc/scratchDirectory.h"
#include "lib/user/msg/testUser.h"

using namespace Tavrik::Lib;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

struct DictionaryTest : testing::Test {
   bool Load(std::string const& text) {
      return Dictionary_Load(&dict, directory.Write("file", text).c_str(), 0);
   }
   std::string Save() {
      EXPECT_TRUE(Dictionary_Write(&dict, (directory / "file").c_str())) << Msg_GetMessages();
      return directory.Read("file");
   }
   std::string Text(char const* name) {
      char const* text = Dictionary_GetAsString(&dict, name);
      return text ? text : "(none)";
   }

   TestUser user;
   ScratchDirectory directory;
   Dictionary dict;
};

using DictionaryFile = DictionaryTest;
using WordSizeDictionary = DictionaryTest;

}

TEST_F(DictionaryFile, OnlyTheChangedLineDiffers) {
   ASSERT_TRUE(
      Load("# Settings\n"
           "\n"
           "  a = b # note\n"
           "path=\"/a b/c\"   # kept\n"
           "\t# end"));
   EXPECT_EQ(Text("A"), "b");
   EXPECT_EQ(Text("path"), "/a b/c");
   EXPECT_FALSE(Dictionary_NeedSave(&dict));
   Dict_SetString(&dict, "x\"#", "%s", "a");
   EXPECT_TRUE(Dictionary_NeedSave(&dict));
   EXPECT_EQ(Save(),
             "# Settings\n"
             "\n"
             "a = \"x|22|23\"\n"
             "path=\"/a b/c\"   # kept\n"
             "\t# end\n");
   EXPECT_TRUE(Load(directory.Read("file")));
   EXPECT_EQ(Text("a"), "x\"#");
}

TEST_F(DictionaryFile, ReadsEveryFormOfADefinition) {
   for (auto const& [line, value] : std::map<std::string, std::string>{{"a=b", "b"},
                                                                       {"\ta =\t\"b\"", "b"},
                                                                       {"a = \"b # c\"#d", "b # c"},
                                                                       {"a = b=c", "b=c"},
                                                                       {"a = ", ""},
                                                                       {"a = \"\"", ""},
                                                                       {"a = p|22q|4", "p\"q|4"},
                                                                       {"a = b\r", "b"},
                                                                       {"a = b c", "syntax"},
                                                                       {"a = \"b", "syntax"},
                                                                       {"a = \"b\" c", "syntax"},
                                                                       {"a", "syntax"},
                                                                       {"= b", "syntax"},
                                                                       {"a b = c", "syntax"}}) {
      SCOPED_TRACE(line);
      bool const isBroken = value == "syntax";
      EXPECT_EQ(Load("before = 1\n" + line + "\nafter = 1\n"), !isBroken);
      EXPECT_EQ(Text("a"), isBroken ? "(none)" : value);
      EXPECT_EQ(Text("after"), isBroken ? "(none)" : "1");
      std::string const messages = Msg_GetMessagesAndReset();
      EXPECT_EQ(messages.ends_with("line 2: Syntax error.\n"), isBroken) << messages;
   }
}

TEST_F(DictionaryFile, TheFirstOfTwoDefinitionsWins) {
   std::string const text = "a = 1\nA = 2\nb = 3\n";
   EXPECT_FALSE(Load(text));
   EXPECT_THAT(Msg_GetMessagesAndReset(), HasSubstr("line 2: Variable `A' is already defined"));
   EXPECT_EQ(Text("a"), "1");
   EXPECT_EQ(Text("b"), "3");
   EXPECT_EQ(Save(), text);
}

TEST_F(DictionaryFile, NewValuesFollowTheLines) {
   ASSERT_TRUE(Load("a = 1\n"));
   HeapText const defaultText(Dict_GetString(&dict, "text", "only.%s", "read"));
   EXPECT_STREQ(defaultText.get(), "text");
   Dict_SetLong(&dict, 5, "n");
   Dict_SetBool(&dict, true, "flag");
   Dict_SetDouble(&dict, 0.1234567, "ratio");
   int32_t const undecided = -1;
   Dictionary_Set(&dict, &undecided, DictTristate | DictClearTextMark, "maybe");
   Dictionary_Unset(&dict, "a");
   EXPECT_EQ(Save(), "n = \"5\"\nflag = \"TRUE\"\nratio = \"0.123457\"\nmaybe = \"DEFAULT\"\n");
   Dictionary_Clear(&dict);
   EXPECT_EQ(Save(), "\n");

   ASSERT_TRUE(Load("a = 1\n"));
   Dict_SetLong(&dict, 5, "n");
   EXPECT_EQ(Save(), "a = 1\n\nn = \"5\"\n");
}

// Such a line would define something else or end the next load.
TEST_F(DictionaryFile, NamesThatNoLineCanHoldAreLeftOut) {
   for (char const* name : {"a b", "a#", "a\nb", "", "a\tb"}) Dict_SetBool(&dict, true, "%s", name);
   Dictionary_RestoreFromString(&dict, "a b=c");
   Dict_SetString(&dict, "line\nbreak", "\"good\"");
   EXPECT_EQ(Save(), "\"good\" = \"line|0Abreak\"\n");
}

TEST_F(DictionaryFile, HeaderLinesComeFirst) {
   char const* const header[] = {"# one", "# two", nullptr};
   Dictionary_Set(&dict, "UTF-8", DictString | DictHeaderMark, "encoding");
   Dict_SetBool(&dict, true, "a");
   Dictionary_SetFileHeader(header, &dict);
   std::string const text = "# one\n# two\nencoding = \"UTF-8\"\na = \"TRUE\"\n";
   EXPECT_EQ(Save(), text);
   ASSERT_TRUE(Load(text));
   Dictionary_SetFileHeader(header, &dict);
   EXPECT_EQ(Save(), text);
}

TEST_F(DictionaryFile, AnEncryptedOneStaysAsItIs) {
   std::string const text = "# c\nencryption.keySafe = \"safe|23\"\nencryption.data = \"YWJj\"\n";
   ASSERT_TRUE(Load(text));
   EXPECT_TRUE(Dictionary_IsEncrypted(&dict));
   EXPECT_FALSE(Dictionary_Unlock(&dict, nullptr, nullptr, 0));
   EXPECT_EQ(Save(), text);
}

// The same on 32 and 64 bits.
TEST_F(WordSizeDictionary, NumbersHave32Bits) {
   struct Case {
      char const* text;
      int32_t value;
      char const* complaint;
   };
   for (auto const& [text, value, complaint] :
        std::vector<Case>{{"0x10", 16, ""},
                          {"010", 8, ""},
                          {"-2147483648", INT32_MIN, ""},
                          {"4294967295", -1, ""},
                          {"4294967296", -1, "integerTooBig"},
                          {"99999999999999999999", -1, "integerTooBig"},
                          {"12x", 12, "notInteger"},
                          {"", 0, ""}}) {
      SCOPED_TRACE(text);
      TestUser::seen.clear();
      ASSERT_TRUE(Load(std::string("n = ") + text));
      EXPECT_EQ(Dict_GetLong(&dict, 7, "n"), value);
      EXPECT_EQ(TestUser::seen.size(), *complaint ? 1 : 0);
      for (auto const& message : TestUser::seen) EXPECT_THAT(message, HasSubstr(complaint));
   }
}

TEST_F(WordSizeDictionary, PacksAndPrintsAlike) {
   ASSERT_TRUE(Load("a = 3000000000\nb = 0.1\nc = 1e300\n"));
   EXPECT_EQ(Dict_GetLong(&dict, 0, "a"), -1294967296);
   EXPECT_DOUBLE_EQ(Dict_GetDouble(&dict, 0, "b"), 0.1);
   Dict_SetDouble(&dict, Dict_GetDouble(&dict, 0, "c") * 10, "c");
   Dict_SetAny(&dict, nullptr, "d");
   char* buffer;
   size_t size;
   Dictionary_Marshall(&dict, &buffer, &size);
   HeapText const owned(buffer);
   using namespace std::string_literals;
   EXPECT_EQ(std::string(buffer, size), "a\0\0-1294967296\0b\0\0000.1\0c\0\0001e+301\0d\0\1"s);
   EXPECT_EQ(Save(), "a = 3000000000\nb = 0.1\nc = \"1e+301\"\n\nd = \"\"\n");
}

TEST_F(DictionaryTest, DecimalNumbersIgnoreTheProcessLocale) {
   if (!SpeakWithCommas()) GTEST_SKIP() << "no locale can be made here";
   ASSERT_TRUE(Load("a = 0.5\nold = 1,5\nbad = 1.5,5\n"));
   EXPECT_EQ(Dict_GetDouble(&dict, 0, "a"), 0.5);
   EXPECT_EQ(Dict_GetDouble(&dict, 0, "old"), 1.5);
   EXPECT_THAT(TestUser::seen, ElementsAre());
   EXPECT_EQ(Dict_GetDouble(&dict, 0, "bad"), 1.5);
   EXPECT_THAT(TestUser::seen, ElementsAre(HasSubstr("not a valid floating-point")));
   Dict_SetDouble(&dict, 2.5, "old");
   EXPECT_STREQ(Dict_GetAny(&dict, "", "old"), "2.5");
}

TEST_F(DictionaryTest, WordsMeanTruth) {
   ASSERT_TRUE(Load("a =\nb = Yes\nc = off\nd = maybe\ne = Auto\nf = maybe\n"));
   EXPECT_TRUE(Dict_GetBool(&dict, false, "a"));
   EXPECT_TRUE(Dict_GetBool(&dict, false, "b"));
   EXPECT_FALSE(Dict_GetBool(&dict, true, "c"));
   EXPECT_THAT(TestUser::seen, ElementsAre());
   EXPECT_FALSE(Dict_GetBool(&dict, true, "d"));
   EXPECT_EQ(*static_cast<int32_t*>(Dictionary_Get(&dict, nullptr, DictTristate, "e")), -1);
   EXPECT_EQ(*static_cast<int32_t*>(Dictionary_Get(&dict, nullptr, DictTristate, "f")), 0);
   EXPECT_THAT(TestUser::seen,
               ElementsAre(HasSubstr("`maybe' for variable `d' is not a valid bool"),
                           HasSubstr("not a valid tristate")));
}

// A number must never be read as the address of a text.
TEST_F(DictionaryTest, ANameReadAsTwoTypesIsConverted) {
   Dict_SetLong(&dict, 42, "n");
   EXPECT_STREQ(Dict_GetAny(&dict, "", "n"), "42");
   EXPECT_EQ(Dict_GetDouble(&dict, 0, "n"), 42);
   EXPECT_STREQ(HeapText(Dict_GetString(&dict, "", "n")).get(), "42");

   Dict_SetString(&dict, "fast", "s");
   Dict_SetAny(&dict, "fast", "a");
   Dictionary source;
   Dict_SetAny(&source, "fast", "u");
   Dictionary_Update(&dict, &source);
   for (char const* name : {"n", "s", "a", "u"})
      EXPECT_FALSE(Dict_GetBool(&dict, true, "%s", name));
   EXPECT_EQ(Save(), "n = \"42\"\ns = \"fast\"\na = \"fast\"\nu = \"fast\"\n")
      << "reading changes nothing";
}

TEST_F(DictionaryTest, ValuesOfAnotherTypeStay) {
   ASSERT_TRUE(Load("dev.a = true\ndev.file = /x\ndev.n = 5\nother = true\n"));
   Dict_GetLong(&dict, 0, "dev.n");
   Bool const off = false;
   Dictionary_SetAll(&dict, "dev.", DictBool, &off);
   EXPECT_EQ(Save(), "dev.a = \"FALSE\"\ndev.file = /x\ndev.n = 5\nother = true\n");

   Dictionary source;
   Dict_SetString(&source, "text", "dev.n");
   Dict_SetString(&source, "/y", "dev.file");
   Dict_SetLong(&source, 1, "new");
   Dictionary_Update(&dict, &source);
   EXPECT_EQ(Save(),
             "dev.a = \"FALSE\"\ndev.file = \"/y\"\ndev.n = 5\nother = true\n\nnew = \"1\"\n");
}

TEST_F(DictionaryTest, TextInMemoryHoldsDefinitionsOnly) {
   EXPECT_TRUE(Dictionary_LoadFromBuffer(&dict, "a = 1\r\nb = 2\r\n", 0, false));
   EXPECT_FALSE(Dictionary_LoadFromBuffer(&dict, "# x\nc = 3", 0, true));
   std::string all;
   auto collect = [](char const* name, char const* value, int index, void* text) {
      *static_cast<std::string*>(text) += std::to_string(index) + name + value + " ";
   };
   EXPECT_EQ(Dictionary_Iterate(&dict, collect, &all, false), 3);
   EXPECT_EQ(all, "0a1 1b2 2c3 ");
}

TEST_F(DictionaryTest, SecretsStayOutOfTheLog) {
   Dict_SetString(&dict, "secret", "ssl.KEY");
   Dict_SetString(&dict, "open", "name");
   Dictionary_LogNotDefault(&dict);
   EXPECT_THAT(user.log.Lines(), HasSubstr("ssl.KEY = <not printed>"));
   EXPECT_THAT(user.log.Lines(), HasSubstr("name = open"));
}
