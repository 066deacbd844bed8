/*
 * Tests the parser through the trees it builds, the errors it reports and the stack it needs, then
 * the pool that lends parsers. The fixture gives each test a parser with a document builder; Parse
 * returns the tree, and Outline turns it into one line to compare. Tests with malformed, oversized
 * or deep input parse again with the same parser, which shows that a failure doesn't spoil the
 * next document. Deep documents run in OnSmallStack, where recursion on each level would overflow.
 */
#include <tavrik/xml/parser.h>

#include <pthread.h>

#include <functional>
#include <string>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <tavrik/xml/document.h>
#include <tavrik/xml/parserPool.h>

namespace Tavrik::Xml {
namespace {

using testing::ThrowsMessage;

class XmlParser : public testing::Test {
protected:
   XmlParser() {
      Ref<XMLHandler> builder;
      CreateXMLDocumentHandler(builder);
      CreateXMLParser(builder.Get(), parser);
   }

   // Throws whatever the parser throws. The cast relies on the fixture's handler, which puts a
   // Document in the result.
   Ref<Document> Parse(std::string const& text) {
      Ref<Object> result;
      parser->Parse(text, result);
      return NarrowToType<Document>(result.Get());
   }

   Ref<XMLParser> parser;
};

// Each node with its kind: r(T"text" C(T"cdata")).
std::string Outline(Node* node) {
   std::string outline;
   if (auto* element = dynamic_cast<ElementNode*>(node)) {
      if (!element->GetPrefix().empty()) outline += element->GetPrefix() + "|";
      outline += element->GetTag() + "@" + std::to_string(element->GetLineNumber()) + "," +
                 std::to_string(element->GetColumnNumber());
      // A map, so attributes come out sorted by name and not in the order of the text.
      std::map<std::string, std::string> attributes;
      element->GetAttributes(attributes);
      for (auto const& [name, value] : attributes) outline += " " + name + "=" + value;
   } else if (auto* text = dynamic_cast<TextNode*>(node)) {
      outline += "T'" + text->GetText() + "'";
   } else if (auto* comment = dynamic_cast<CommentNode*>(node)) {
      outline += "!'" + comment->GetComment() + "'";
   } else {
      outline += "C";
   }
   if (!node->GetFirstChild()) return outline;
   outline += "(";
   // Recurses once per level, so it can't serve for the tree in NestingTakesNoStack.
   for (Node* child = node->GetFirstChild(); child; child = child->GetNextSibling())
      outline += (child->GetPrevSibling() ? " " : "") + Outline(child);
   return outline + ")";
}

TEST_F(XmlParser, BuildsTheTreeThatTheTextShows) {
   Ref<Document> document = Parse(
      "<?xml version='1.0' encoding='ISO-8859-1'?>\n"
      "<!-- before --><?pi before?>\n"
      "<p:r xmlns:p='u' a='&lt;1'>\n"
      " <b>fish &amp;\r\nchips<?pi inside?> &#33;</b><!--c--><![CDATA[<d>\n]]>\xe9</p:r><!-- after "
      "-->");
   EXPECT_EQ(document->GetXMLVersion(), "1.0");
   EXPECT_EQ(document->GetEncoding(), "ISO-8859-1");
   EXPECT_EQ(document->GetComment(), "");
   // The instruction inside b leaves no node, and the text on both sides of it becomes one: the
   // entity gives &, the two characters \r\n become one line feed and &#33; gives the exclamation
   // mark. The byte e9 is ISO-8859-1 and arrives as the two UTF-8 bytes c3 a9.
   EXPECT_EQ(
      Outline(document->GetRoot()),
      "p|r@3,0 a=<1 xmlns:p=u(T'\n ' b@4,1(T'fish &\nchips !') !'c' C(T'<d>\n') T'\xc3\xa9')");
   EXPECT_EQ(Parse("<r/>")->GetXMLVersion(), "");

   Ref<StringWriter> written;
   CreateStringWriter(written);
   document->WriteDocument(written.Get());
   // The tree is written as UTF-8. If the text still declared ISO-8859-1, those two bytes would be
   // read back as two characters.
   EXPECT_THAT(Outline(Parse(written->ToString())->GetRoot()), testing::EndsWith("T'\xc3\xa9')"));
}

TEST_F(XmlParser, SaysWhatIsWrongAndWhereAndGoesOn) {
   struct Case {
      char const* text;
      char const* message;
      int line;
   };
   for (auto const& [text, message, line] :
        {Case{"", "no element found", 1}, Case{"<a>\n<b>\n</a>", "mismatched tag", 3},
         Case{"<a>\n", "no element found", 2}, Case{"<a/>\n<b/>", "junk after document element", 2},
         Case{"<a b='1' b='2'/>", "duplicate attribute", 1}}) {
      SCOPED_TRACE(text);
      Ref<Object> result;
      try {
         parser->Parse(text, result);
         ADD_FAILURE();
      } catch (XMLParseException const& error) {
         EXPECT_STREQ(error.what(), message);
         EXPECT_EQ(error.GetLineNumber(), line);
      }
      // The document is handed out before any text is read, so the caller has one even when
      // parsing fails at the first byte.
      EXPECT_NE(dynamic_cast<Document*>(result.Get()), nullptr);
      EXPECT_EQ(Outline(Parse("<r>text</r>")->GetRoot()), "r@1,0(T'text')");
   }
}

// Gives one byte at a time with a pause after each, then fails.
class FailingReader : public ObjectImpl, public virtual Reader {
public:
   int Read(char* buffer, int) override {
      if (_text.empty()) throw IOException("connection lost");
      // The flag flips on each call, so calls give 0 and one byte in turn, beginning with 0. A
      // length of 0 must not be taken for the end, which is -1.
      if ((_pause = !_pause)) return 0;
      *buffer = _text[0];
      _text.erase(0, 1);
      return 1;
   }
   void Close() override {}

private:
   std::string _text = "<r><a>text</a>";
   bool _pause = false;
};

TEST_F(XmlParser, ErrorsOfTheReaderComeThrough) {
   Ref<Object> result;
   EXPECT_THAT([&] { parser->Parse(MakeRef<FailingReader>().Get(), result); },
               ThrowsMessage<IOException>("connection lost"));
   // What was read before the failure stays in the tree, and the four letters that came one by one
   // form a single text node.
   EXPECT_EQ(Outline(NarrowToType<Document>(result.Get())->GetRoot()), "r@1,0(a@1,3(T'text'))");
}

// Notes each start and end tag it is told of, and throws at every start tag.
class FailingHandler : public XMLHandler, public ObjectImpl {
public:
   void StartNewDocument(Ref<Object>&) override {}
   void OnXMLDeclaration(std::string const&, std::string const&) override {}
   void OnStartElement(std::string const& name, int, int, char const**) override {
      calls += name;
      throw TimeoutException();
   }
   void OnEndElement(std::string const&) override { calls += "/"; }
   void OnStartCData() override {}
   void OnEndCData() override {}
   void OnComment(std::string const&) override {}
   void OnCharacters(std::string const&) override {}
   void OnProcessingInstruction(std::string const&, std::string const&) override {}

   std::string calls;
};

TEST_F(XmlParser, ErrorsOfTheHandlerEndTheParse) {
   auto handler = MakeRef<FailingHandler>();
   parser->SetXMLHandler(handler.Get());
   Ref<Object> result;
   for (char const* text : {"<a/>", "<a><b/></a>"})
      EXPECT_THROW(parser->Parse(text, result), TimeoutException);
   // One name for each text: after the throw neither the end of a nor the element b is reported.
   // The second parse throws its own error, so the first one was cleared.
   EXPECT_EQ(handler->calls, "aa");
}

void OnSmallStack(std::function<void()> run) {
   pthread_attr_t attributes;
   pthread_attr_init(&attributes);
   // 262,144 bytes, less than half a byte for each of the 600,000 levels below.
   pthread_attr_setstacksize(&attributes, 256 * 1024);
   pthread_t thread;
   auto call = [](void* function) -> void* {
      (*static_cast<std::function<void()>*>(function))();
      return nullptr;
   };
   // The thread gets the address of the parameter. That is valid because the join comes before the
   // return.
   ASSERT_EQ(pthread_create(&thread, &attributes, call, &run), 0);
   pthread_join(thread, nullptr);
   pthread_attr_destroy(&attributes);
}

std::string Repeated(std::string const& text, int count) {
   std::string repeated;
   for (int i = 0; i < count; ++i) repeated += text;
   return repeated;
}

// A worker parses what peers send, and its stack is small.
TEST_F(XmlParser, NestingTakesNoStack) {
   OnSmallStack([this] {
      constexpr int kDepth = 600'000;
      std::string const start = Repeated("<a>", kDepth);
      // Here the tree is dropped half built, at full depth, so freeing it must not recurse either.
      EXPECT_THAT([&] { Parse(start); }, ThrowsMessage<XMLParseException>("no element found"));

      std::string const text = start + "." + Repeated("</a>", kDepth);
      Ref<Document> document = Parse(text);
      Ref<StringWriter> written;
      CreateStringWriter(written);
      document->WriteDocument(written.Get());
      // Not EXPECT_EQ, which would print both texts of 4.2 million bytes on failure.
      EXPECT_TRUE(written->ToString() == text);
   });
}

// A few lines must not become gigabytes.
TEST_F(XmlParser, DocumentTypesCannotBlowADocumentUp) {
   // Each entity is twice the one below it: e0 has 2 bytes, e1 has 4, and e29 would have 2 to the
   // power of 30, a gigabyte.
   std::string entities = "<!ENTITY e0 'ha'>";
   for (int i = 1; i < 30; ++i) {
      std::string const below = "&e" + std::to_string(i - 1) + ";";
      entities += "<!ENTITY e" + std::to_string(i) + " '" + below + below + "'>";
   }
   // Nested deep as well, but each entity holds just one reference, so the last one still stands
   // for three letters.
   std::string chain = "<!ENTITY e0 'end'>";
   for (int i = 1; i < 50'000; ++i)
      chain += "<!ENTITY e" + std::to_string(i) + " '&e" + std::to_string(i - 1) + ";'>";
   std::string const value(100'000, 'x');

   OnSmallStack([&] {
      // The first three grow by entities, in text and in an attribute. The last two grow by
      // default attributes alone: three empty ones count 5 bytes each, so an element of 4 bytes
      // adds 15 and the first mebibyte is passed at element 69,906. With the long value it is
      // passed at the eleventh. Their root needs no end tag, as the error comes first.
      for (std::string const& text :
           {"<!DOCTYPE r [" + entities + "]><r>&e29;</r>",
            "<!DOCTYPE r [" + entities + "]><r a='&e29;'/>",
            "<!DOCTYPE r [<!ENTITY e '" + value + "'>]><r>" + Repeated("&e;", 100'000) + "</r>",
            "<!DOCTYPE r [<!ATTLIST a b CDATA '' c CDATA '' d CDATA ''>]><r>" +
               Repeated("<a/>", 100'000),
            "<!DOCTYPE r [<!ATTLIST a b CDATA '" + value + "'>]><r>" + Repeated("<a/>", 100'000)}) {
         SCOPED_TRACE(text.substr(0, 50));
         EXPECT_THAT([&] { Parse(text); },
                     ThrowsMessage<XMLParseException>(
                        "limit on input amplification factor (from DTD and entities) breached"));
      }
      // Depth alone is no error, even on the small stack.
      EXPECT_EQ(
         Outline(Parse("<!DOCTYPE r [" + chain + "]><r>&e49999;</r>")->GetRoot()).substr(0, 2),
         "r@");
   });
   // Modest use of a document type works. An element from an entity gets the position of the
   // reference, here column 61, and the default attribute appears like a written one.
   EXPECT_EQ(
      Outline(
         Parse("<!DOCTYPE r [<!ENTITY e 'x<b/>'><!ATTLIST b c CDATA 'd'>]><r>&e;</r>")->GetRoot()),
      "r@1,58(T'x' b@1,61 c=d)");
}

TEST(XmlParserPool, LendsEachParserToOneHolder) {
   Ref<XMLParserPool> pool;
   CreateXMLParserPool(pool);
   Ref<XMLParserPool::ParserLease> first, second;
   pool->GetParserLease(first);
   pool->GetParserLease(second);
   XMLParser* parser = first->parser.Get();
   EXPECT_NE(second->parser, parser);
   Ref<Object> result;
   // Leaves the parser in the middle of a document, to be returned in that state.
   EXPECT_THROW(parser->Parse("<a>", result), XMLParseException);

   // Without this the old lease would still hold its parser while the next is fetched, and the
   // pool would have to make another.
   first.Reset();
   pool->GetParserLease(first);
   EXPECT_EQ(first->parser, parser);
   // A lease calls its pool when it ends, so it must work after the test has let go of the pool.
   pool.Reset();
   first->parser->Parse("<a/>", result);
   EXPECT_EQ(Outline(NarrowToType<Document>(result.Get())->GetRoot()), "a@1,0");
}

}
}
