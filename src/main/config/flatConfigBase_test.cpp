/*
 * Checks the line formats from outside, with tables of texts and settings. One test stores a text
 * and compares what Load makes of it, one saves settings and compares the bytes as well as what is
 * read back, and one expects Flush to throw and leave the file as it was.
 */
#include <tuple>

#include <gmock/gmock.h>

#include <tavrik/exception.h>

#include "main/config/storedConfigTest.h"

namespace Tavrik::Service {
namespace {

using testing::StrEq;
using testing::ThrowsMessage;

class LineConfigTest : public StoredConfigTest {};

TEST_F(LineConfigTest, ReadsWhatHasAMeaning) {
   // A later line for the same key wins, and a line without a meaning changes nothing. A blank
   // before "#" matters: in the properties rows "#a = 1" is a comment, while " #b = 2" sets the
   // key "#b".
   for (auto const& [create, text, expected] :
        std::vector<std::tuple<CreateConfig, char const*, char const*>>{
           {CreateFlatFileConfig, "", ""},
           {CreateFlatFileConfig, "/a/b = \"x\"\r\n\r\n c[1]/d=\" y \" rest", "a{b=x} c[1]{d= y }"},
           {CreateFlatFileConfig, "a = \"say \"hi\"\"\ra = 1\na = \"\nb\n= \"x\"", "a=say \"hi\""},
           {CreateFlatFileConfig, "#a = \"1\"\na = \"1\"\na = \"2\"", "#a=1 a=2"},
           {CreatePropertiesFileConfig, "#a = 1\n #b = 2\n=3\nc:4\nd=", "#b=2 d="},
           {CreatePropertiesFileConfig, "a = \\ x\\ty\\u00e9\\=\\ \nb=\\u20aC",
            "a=x\ty\xc3\xa9= b=\xe2\x82\xac"},
           {CreatePropertiesFileConfig, "a=\\q\nb=\\\nc\\ d=1\ne=\\u00g0\nf=\\u123\ng=\\u-123", ""},
           {CreateQuxFileConfig,
            "# c = 1\nName = \"a|22b\"\nraw = a b \nempty =", "empty= name=a\"b raw=a b"},
           {CreateQuxFileConfig, "a = \"a|2\"\nb = \"a|zz\"\nc = \"x\nd = \"\ne = \"\"", "e="},
        }) {
      Store(text);
      EXPECT_EQ(Loaded(create), expected) << text;
   }
}

TEST_F(LineConfigTest, WritesWhatItReads) {
   std::string bytes;
   // Holds each byte value once. The flat row starts at 14, just behind "\r" (13), because a line
   // of that format can't hold the line breaks 10 and 13.
   for (int byte = 0; byte < 256; ++byte) bytes += char(byte);
   for (auto const& [create, settings, expected] :
        std::vector<std::tuple<CreateConfig, Settings, std::string>>{
           {CreateFlatFileConfig,
            {{"d", "say \"hi\""}, {"a/b[x]/c", "1"}, {"a/b", ""}},
            "/a/b = \"\"\n/a/b[x]/c = \"1\"\n/d = \"say \"hi\"\"\n"},
           {CreateFlatFileConfig, {{"", "root"}}, " = \"root\"\n"},
           {CreateFlatFileConfig, {{"a", bytes.substr(14)}}, "/a = \"" + bytes.substr(14) + "\"\n"},
           {CreateQuxFileConfig,
            {{"b", "\t\n#|\"\x7f\xe9"}, {"a", ""}},
            "a = \"\"\nb = \"\t|0a|23|7c|22|7f|e9\"\n"},
        }) {
      Ref<Config> const config = New(create, settings);
      EXPECT_TRUE(config->Flush());
      EXPECT_EQ(Stored(), expected);
      EXPECT_EQ(Loaded(create), SettingsText(config));
   }
   // This format can take all 256 bytes, line breaks and the zero byte included, since it escapes
   // control characters.
   Ref<Config> const config = New(CreateQuxFileConfig, {{"a", bytes}});
   config->Flush();
   EXPECT_EQ(Loaded(CreateQuxFileConfig), SettingsText(config));
}

// What would be lost, or read as other settings, must not replace a good file.
TEST_F(LineConfigTest, RefusesWhatNoLineCanHold) {
   std::string const qux = "QuxConfigImpl::WriteSubtree failed. ";
   Store("good");
   // The first value would end its own line early and add a second one, `/admin = "1"`. The key
   // "a[k=v]" would be cut at its first "=", and "#a" would come back as a comment.
   for (auto const& [create, path, value, reason] :
        std::vector<std::tuple<CreateConfig, std::string, std::string, std::string>>{
           {CreateFlatFileConfig, "a", "\"\n/admin = \"1", "No line can hold the setting /a"},
           {CreateFlatFileConfig, "a", "x\ry", "No line can hold the setting /a"},
           {CreateFlatFileConfig, "a[k=v]", "", "No line can hold the setting /a[k=v]"},
           {CreateQuxFileConfig, "a=b", "", "No line can hold the setting a=b"},
           {CreateQuxFileConfig, "#a", "", "No line can hold the setting #a"},
           {CreateQuxFileConfig, "", "1", qux + "Root node has value: 1."},
           {CreateQuxFileConfig, "a[x]", "1", qux + "Node has key with id: a[x]."},
           {CreateQuxFileConfig, "a/b", "1", qux + "Node has no value: a."},
        }) {
      Ref<Config> const config = New(create, {{path, value}});
      EXPECT_THAT([&] { config->Flush(); },
                  ThrowsMessage<InvalidArgumentException>(StrEq("Invalid argument : " + reason)));
      EXPECT_EQ(Stored(), "good");
   }

   // Keys are lowered on reading, so these two would become one.
   EXPECT_THROW(New(CreateQuxFileConfig, {{"a", "1"}, {"A", "2"}})->Flush(),
                InvalidArgumentException);

   // Brings in an id that is itself the separator of paths. It comes from XML and a merge, not
   // from a path given to Set.
   std::string xml = "<c><a id='/'>1</a></c>";
   Ref<Config> other;
   CreateXmlStringConfig(xml, other);
   other->Load();
   Ref<Config> const flat = New(CreateFlatFileConfig);
   Ref<Config::View> from, to;
   other->GetMainView(from);
   flat->GetMainView(to);
   to->MergeView(from.Get(), true);
   EXPECT_THROW(flat->Flush(), InvalidArgumentException);

   // This format can be read only, and the refusal must come before the file is replaced.
   EXPECT_THROW(New(CreatePropertiesFileConfig)->Flush(), NotSupportedException);
   EXPECT_EQ(Stored(), "good");
}

}
}
