/*
 * Tests the XML tree, its search functions and its writer, mostly by parsing a short text, working
 * on the tree and comparing the result. The helpers at the top build, parse and write; Children
 * also checks the links between siblings, so that each move is checked from both ends. Values
 * preset to "untouched" show that a failed search leaves them alone.
 */
#include <tavrik/xml/document.h>

#include <string>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <tavrik/exception.h>
#include <tavrik/xml/parser.h>

namespace Tavrik::Xml {
namespace {

using testing::ThrowsMessage;

Ref<ElementNode> Element(std::string const& tag, std::string const& prefix = "") {
   Ref<ElementNode> element;
   CreateElementNode(prefix, tag, element);
   return element;
}

Ref<TextNode> Text(std::string const& text) {
   Ref<TextNode> node;
   CreateTextNode(node);
   node->SetText(text);
   return node;
}

// The parser drives the handler that builds the tree. The returned reference is made while the
// result still holds the document.
Ref<Document> Parsed(std::string const& text) {
   Ref<XMLHandler> builder;
   CreateXMLDocumentHandler(builder);
   Ref<XMLParser> parser;
   CreateXMLParser(builder.Get(), parser);
   Ref<Object> result;
   parser->Parse(text, result);
   return NarrowToType<Document>(result.Get());
}

std::string Written(Node* node) {
   Ref<StringWriter> text;
   CreateStringWriter(text);
   node->WriteNode(text.Get());
   return text->ToString();
}

std::string PrettyWritten(Node* node) {
   Ref<StringWriter> text;
   CreateStringWriter(text);
   node->PrettyWriteNode(text.Get());
   return text->ToString();
}

// The tags of an element's children, after a look at all the links between them.
std::string Children(Node* parent) {
   std::string tags;
   Node* prev = nullptr;
   for (Node* child = parent->GetFirstChild(); child; child = child->GetNextSibling()) {
      EXPECT_EQ(child->GetParent(), parent);
      EXPECT_EQ(child->GetPrevSibling(), prev);
      // Every child has to be an element: for another node the cast gives null.
      tags += dynamic_cast<ElementNode*>(child)->GetTag();
      prev = child;
   }
   EXPECT_EQ(parent->GetLastChild(), prev);
   return tags;
}

// The tree holds the only references to its nodes: moving them must not end them.
TEST(XmlTree, NodesMoveWithinAndBetweenTrees) {
   Ref<Document> document = Parsed("<r><a/><b/><c/><d><e/></d></r>");
   Ref<Node> root = document->GetRoot();
   auto node = [&](char const* tag) { return root->GetChildElementByTag(tag); };

   root->AppendChild(node("a"));
   EXPECT_EQ(Children(root.Get()), "bcda");
   root->InsertBeforeChild(node("a"), node("b"));
   EXPECT_EQ(Children(root.Get()), "abcd");
   root->InsertAfterChild(node("a"), node("b"));
   EXPECT_EQ(Children(root.Get()), "bacd");
   // b goes from the front to behind d, the last child, so both ends of the list change.
   root->InsertAfterChild(node("b"), node("d"));
   EXPECT_EQ(Children(root.Get()), "acdb");
   root->InsertBeforeChild(node("c"), node("c"));
   EXPECT_EQ(Children(root.Get()), "acdb");

   Node* d = node("d");
   d->InsertBeforeChild(node("c"), d->GetFirstChild());
   EXPECT_EQ(Children(root.Get()), "adb");
   EXPECT_EQ(Children(d), "ce");
   root->RemoveChild(node("a"));
   EXPECT_EQ(Children(root.Get()), "db");
}

TEST(XmlTree, RefusesWhatWouldBreakIt) {
   Ref<Document> document = Parsed("<r><a><b/></a><c/></r>");
   Node* r = document->GetRoot();
   Node* a = r->GetFirstChild();
   Node* b = a->GetFirstChild();
   Node* c = r->GetLastChild();
   auto const refused = ThrowsMessage<InvalidArgumentException>("Invalid argument");
   // b is a grandchild of r, so r can neither remove it nor use it as a position.
   EXPECT_THAT([&] { r->RemoveChild(b); }, refused);
   EXPECT_THAT([&] { r->InsertAfterChild(c, b); }, refused);
   EXPECT_THAT([&] { r->InsertBeforeChild(c, b); }, refused);
   // These would make a cycle: a stands above b, and no node can be its own parent.
   EXPECT_THAT([&] { b->AppendChild(a); }, refused);
   EXPECT_THAT([&] { a->AppendChild(a); }, refused);
   EXPECT_EQ(Written(r), "<r><a><b/></a><c/></r>");
}

// Whoever keeps a part of a document doesn't keep the rest, and must not run into it.
TEST(XmlTree, NodesOutliveTheirDocument) {
   Ref<Document> document = Parsed("<r xmlns='u'><a/><b><c>text</c></b><d/></r>");
   Ref<Node> b = document->GetRoot()->GetChildElementByTag("b");
   // Ends r, a and d, but b is still referenced and keeps what is below it.
   document.Reset();
   EXPECT_EQ(b->GetParent(), nullptr);
   EXPECT_EQ(b->GetPrevSibling(), nullptr);
   EXPECT_EQ(b->GetNextSibling(), nullptr);
   EXPECT_EQ(Written(b.Get()), "<b><c>text</c></b>");
   std::string uri;
   // The default namespace was declared on r, which b no longer has above it.
   EXPECT_FALSE(GetNamespace(NarrowToType<ElementNode>(b.Get()), uri));
}

TEST(XmlSearch, NamespacesComeFromTheNearestElement) {
   Ref<Document> document = Parsed("<r xmlns:a='u'><a:b/><b xmlns='v'><a:c xmlns:a='w'/></b></r>");
   // Tags are compared without their prefix, so this is a:b and the next one is the unprefixed b.
   ElementNode* first = document->GetRoot()->GetChildElementByTag("b");
   ElementNode* second = first->GetSiblingElementByTag("b");
   std::string uri = "untouched";
   // r has no prefix and declares no default namespace; its declaration of the prefix a doesn't
   // apply to it.
   EXPECT_FALSE(GetNamespace(document->GetRoot(), uri));
   EXPECT_EQ(uri, "untouched");
   EXPECT_TRUE(GetNamespace(first, uri));
   EXPECT_EQ(uri, "u");
   EXPECT_TRUE(GetNamespace(second, uri));
   EXPECT_EQ(uri, "v");
   // The nearest declaration of a prefix wins: w on the element itself, not u on r.
   EXPECT_TRUE(GetNamespace(second->GetChildElementByTag("c"), uri));
   EXPECT_EQ(uri, "w");
}

TEST(XmlSearch, NilElementsArePassedOver) {
   // The blank text, the two nil elements and the comment are skipped; a nil of 'false' doesn't
   // count.
   Ref<Document> document = Parsed(
      "<r> <a xsi:nil='true'/><b xsi:null='1'/><!----><c xsi:nil='false'/><d xsi:nil='1'/></r>");
   ElementNode* found = GetFirstChildElement(document->GetRoot());
   ASSERT_TRUE(found);
   EXPECT_EQ(found->GetTag(), "c");
   // The first sibling is searched from the node itself, the next one from behind it, where only
   // the nil d is left.
   EXPECT_EQ(GetFirstSiblingElement(found), found);
   EXPECT_EQ(GetNextSiblingElement(found), nullptr);
   EXPECT_EQ(GetNextSiblingElement(nullptr), nullptr);
}

TEST(XmlSearch, SimplePaths) {
   Ref<Document> document =
      Parsed("<r><!-- --><p:a x='1'>t<b>u</b></p:a><a>second</a><c><!-- -->v</c></r>");
   // The first match counts, and its text must come before any other child: r/a gives t and not
   // second, while r/c gives nothing, as a comment stands before v. Empty steps are skipped, and
   // so is whatever follows an attribute. Prefixes don't matter.
   for (auto const& [path, expected] :
        std::vector<std::pair<char const*, char const*>>{{"r/a", "t"},
                                                         {"//r//a/", "t"},
                                                         {"*/*/@x", "1"},
                                                         {"r/a/@x/whatever", "1"},
                                                         {"r/*/b", "u"},
                                                         {"r/a/@y", nullptr},
                                                         {"q/a", nullptr},
                                                         {"r", nullptr},
                                                         {"r/c", nullptr},
                                                         {"r/a/b/c", nullptr},
                                                         {"/", nullptr},
                                                         {"", nullptr}}) {
      SCOPED_TRACE(path);
      std::string value = "untouched";
      EXPECT_EQ(EvaluateSimplePath(document.Get(), path, value), expected != nullptr);
      EXPECT_EQ(value, expected ? expected : "untouched");
   }
   Ref<Document> empty;
   CreateDocument(empty);
   std::string value;
   EXPECT_FALSE(EvaluateSimplePath(empty.Get(), "*", value));
}

TEST(XmlWriter, PrettyTextPutsElementsOnLines) {
   Ref<Document> document = Parsed(
      "<r><a x='1' b='2'/><p:b>text<c><d/></c></p:b><e><!--1--><f/></e><g><h/>text<i/></g></r>");
   EXPECT_EQ(Written(document->GetRoot()),
             "<r><a b=\"2\" x=\"1\"/><p:b>text<c><d/></c></p:b><e><!--1--><f/></e>"
             "<g><h/>text<i/></g></r>");
   // Each level is indented by two spaces. An element that begins with text or a comment gets no
   // line breaks between its own children, so c follows its text on the same line, though its
   // indentation is still written. In g, which begins with an element, each child ends its line.
   EXPECT_EQ(PrettyWritten(document->GetRoot()),
             "<r>\n"
             "  <a b=\"2\" x=\"1\"/>\n"
             "  <p:b>text    <c>\n"
             "      <d/>\n"
             "    </c></p:b>\n"
             "  <e><!--1-->    <f/></e>\n"
             "  <g>\n"
             "    <h/>\n"
             "text\n"
             "    <i/>\n"
             "  </g>\n"
             "</r>");
}

TEST(XmlWriter, DocumentsBeginWithWhatIsKnownOfThem) {
   Ref<Document> document;
   CreateDocument(document);
   document->SetEncoding("UTF-8");
   auto written = [&] {
      Ref<StringWriter> text;
      CreateStringWriter(text);
      document->PrettyWriteDocument(text.Get());
      return text->ToString();
   };
   EXPECT_EQ(written(), "");
   document->SetRoot(Element("Body", "s").Get());
   // The encoding is set, but without a version there is no declaration.
   EXPECT_EQ(written(), "<s:Body/>");
   document->SetXMLVersion("1.0");
   // The text looks like a placeholder of the formatter and must come out unchanged.
   document->SetComment("100%1");
   EXPECT_EQ(written(), "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<!-- 100%1 -->\n<s:Body/>");
}

// What is written is read back, but for control characters, which XML can't express.
TEST(XmlWriter, TextSurvivesTheWayThroughAParser) {
   // A parser turns a raw \r\n into \n, and a raw tab or line break in an attribute into a space,
   // so these only survive if written as character references.
   std::string const text = " <a href='x'>&amp;]]>\"\t\r\n\r \x7f\xc3\xa9";
   Ref<ElementNode> element = Element("r");
   element->DefineAttribute("a", text);
   element->AppendChild(Text(text).Get());
   Ref<CDataNode> section;
   CreateCDataNode(section);
   element->AppendChild(section.Get());
   // The end mark ]]> is spread over two text nodes. The writer ends the section between ]] and >
   // and opens a new one, which makes three sections whose contents join to the whole text.
   section->AppendChild(Text("a<b&]").Get());
   section->AppendChild(Text("]>]]>").Get());
   EXPECT_EQ(Written(section.Get()), "<![CDATA[a<b&]]]]><![CDATA[>]]]]><![CDATA[>]]>");

   Ref<Document> document = Parsed(Written(element.Get()));
   std::string value;
   EXPECT_TRUE(document->GetRoot()->GetAttribute("a", value));
   EXPECT_EQ(value, text);
   EXPECT_TRUE(EvaluateSimplePath(document.Get(), "r", value));
   EXPECT_EQ(value, text);

   // The length is given because the text begins with a null character. Control characters come
   // out as % and two hex digits, but the tab stays.
   EXPECT_EQ(Written(Text({"\0\a\x1f\t", 4}).Get()), "%00%07%1f\t");
}

}
}
