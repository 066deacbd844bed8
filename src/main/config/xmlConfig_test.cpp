#include <gmock/gmock.h>

#include <tavrik/exception.h>
#include <tavrik/xml/parser.h>

#include "main/config/storedConfigTest.h"

namespace Tavrik::Service {
namespace {

using testing::StrEq;
using testing::ThrowsMessage;

class XmlConfigTest : public StoredConfigTest {};

TEST_F(XmlConfigTest, ReadsElements) {
   for (auto const& [text, expected] : Settings{
           {"<c><a>1</a><b><c>2</c></b></c>", "a=1 b{c=2}"},
           {"<c><a> x\n</a><b>\" x \"</b><d>\"</d></c>", "a=x b= x  d=\""},
           {"<c> <a/><b> </b><d><!-- - --></d><e><![CDATA[x]]></e></c>", "a= b= d= e="},
           {"<c><a>x<!-- - --> y </a><p:b id='' other='1'>2</p:b></c>", "a=y b[]=2"},
           {"<c><a id='2'/><a id='10'/><a/></c>", "a= a[10]= a[2]="},
        }) {
      Store(text);
      EXPECT_EQ(Loaded(CreateXmlFileConfig), expected) << text;
   }
}

TEST_F(XmlConfigTest, AFailedLoadKeepsWhatWasReadBefore) {
   std::string const both = "File Format Exception: Node has both value and children";
   for (auto const& [text, message] : Settings{
           {"<c><a>1</a><b><x/><d/><d/></b></c>", "File Format Exception: Duplicate child: d"},
           {"<c><a>1</a><b>x<d/></b></c>", both},
           {"<c><a>1</a><b><d/>x</b></c>", both},
        }) {
      Store(text);
      Ref<Config> const config = New(CreateXmlFileConfig);
      EXPECT_THAT([&] { config->Load(); }, ThrowsMessage<FileFormatException>(StrEq(message)));
      EXPECT_EQ(SettingsText(config), "a=1");
      Store("<c/>");
      config->Load();
      EXPECT_EQ(SettingsText(config), "");
   }
   Store("");
   EXPECT_THROW(Loaded(CreateXmlFileConfig), Xml::XMLParseException);
}

TEST_F(XmlConfigTest, WritesSortedElementsOnLinesOfTheirOwn) {
   Ref<Config> const config =
      New(CreateXmlFileConfig, {{"a", " x "}, {"s[2]/v", "1"}, {"s[10]/v", "2"}});
   EXPECT_TRUE(config->Flush());
   EXPECT_EQ(Stored(),
             "<ConfigRoot>\n"
             "  <a>&quot; x &quot;</a>\n"
             "  <s id=\"10\">\n"
             "    <v>2</v>\n"
             "  </s>\n"
             "  <s id=\"2\">\n"
             "    <v>1</v>\n"
             "  </s>\n"
             "</ConfigRoot>");
   EXPECT_EQ(Loaded(CreateXmlFileConfig), SettingsText(config));
}

TEST_F(XmlConfigTest, KeepsTheNameOfTheRoot) {
   std::string text = "<settings a='1'><b/></settings>";
   Ref<Config> config;
   CreateXmlStringConfig(text, config);
   config->Load();
   config->Flush();
   EXPECT_EQ(text, "<settings>\n  <b/>\n</settings>");
}

TEST_F(XmlConfigTest, ReadsAllValuesAndIdsBack) {
   std::string text = "\t\r\n";
   for (char c = ' '; c < 127; ++c) text += c;
   text += "\x7f\xc3\xa9 \n";
   Ref<Config> const config = New(CreateXmlFileConfig, {{"a", text},
                                                        {"b", '"' + text + '"'},
                                                        {"c", "\""},
                                                        {"d", "\"\""},
                                                        {"e", " "},
                                                        {"f[ \t\r\n\"<&>' ]", ""},
                                                        {"f[]", ""}});
   config->Flush();
   EXPECT_EQ(Loaded(CreateXmlFileConfig), SettingsText(config));
}

// An agent that saves what it can't read again would not start any more.
TEST_F(XmlConfigTest, RefusesWhatNoFileCanHold) {
   Store("good");
   std::string deep;
   for (int i = 0; i < 100'000; ++i) deep += "a/";
   for (auto const& [key, value] : Settings{{"a b", ""},
                                            {"1", ""},
                                            {"a><b", ""},
                                            {"p:a", ""},
                                            {"\xe2\x82\xac", ""},
                                            {"a", "\xe9"},
                                            {"a", "\xef\xbf\xbf"},
                                            {"a[\xe9]", ""},
                                            {deep, ""}}) {
      Ref<Config> const config = New(CreateXmlFileConfig, {{key, value}});
      EXPECT_THROW(config->Flush(), InvalidArgumentException) << key.substr(0, 99);
      EXPECT_EQ(Stored(), "good");
   }
}

}
}
