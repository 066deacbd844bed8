#include <algorithm>
#include <ranges>
#include <string_view>
#include <utility>
#include <vector>

#include <tavrik/exception.h>
#include <tavrik/system/guard.h>
#include <tavrik/xml/document.h>
#include <tavrik/xml/parser.h>

#include "main/config/configBackend.h"
#include "main/config/storedConfig.h"
#include "main/config/trim.h"
#include "main/xml/walk.h"

namespace Tavrik::Service {

namespace {

constexpr char kId[] = "id";

bool IsQuoted(std::string_view text) {
   return text.size() >= 2 && text.starts_with('"') && text.ends_with('"');
}

// Quotes keep white space from being trimmed, and quotes from being taken for these.
std::string QuoteIfNeeded(std::string const& value) {
   constexpr std::string_view kBlanks = " \t\n\v\f\r";
   bool const isTrimmed =
      kBlanks.find(value.front()) == kBlanks.npos && kBlanks.find(value.back()) == kBlanks.npos;
   bool const hasQuotes = value.front() == '"' && value.back() == '"';
   return isTrimmed && !hasQuotes ? value : '"' + value + '"';
}

void SetText(ConfigNode* node, std::string const& text) {
   std::string_view value = Trim(text);
   if (value.empty()) return;
   if (node->GetNumChildren()) throw FileFormatException("Node has both value and children");
   if (IsQuoted(value)) value = value.substr(1, value.size() - 2);
   node->SetVal(std::string(value));
}

Ref<ConfigNode> MakeNode(Xml::ElementNode* element, ConfigNode const* parent) {
   if (parent->GetVal()) throw FileFormatException("Node has both value and children");
   std::string const tag = element->GetTag();
   std::string id;
   bool const hasId = element->GetAttribute(kId, id);
   auto node = MakeRef<ConfigNode>(tag, hasId ? &id : nullptr, nullptr);
   ConfigNode* sibling;
   if (parent->FindChild(tag, node->GetId(), &sibling)) {
      throw FileFormatException("Duplicate child: " + tag);
   }
   return node;
}

// Of the names that XML allows these are the ones without a prefix. Which letters beyond ASCII are
// allowed is left to the parser.
bool IsPlainName(std::string_view name) {
   auto const isLetter = [](char c) {
      return ('a' <= c && c <= 'z') || ('A' <= c && c <= 'Z') || c == '_' || (c & 0x80);
   };
   auto const isInner = [&](char c) {
      return isLetter(c) || ('0' <= c && c <= '9') || c == '-' || c == '.';
   };
   return !name.empty() && isLetter(name.front()) && std::ranges::all_of(name, isInner);
}

Ref<Xml::ElementNode> MakeElement(std::string const& name, ConfigNode const* node) {
   if (!IsPlainName(name)) throw InvalidArgumentException("No XML element can be named " + name);
   Ref<Xml::ElementNode> element;
   Xml::CreateElementNode("", name, element);
   if (node->GetId()) element->DefineAttribute(kId, *node->GetId());
   if (node->GetVal() && !node->GetVal()->empty()) {
      Ref<Xml::TextNode> text;
      Xml::CreateTextNode(text);
      text->SetText(QuoteIfNeeded(*node->GetVal()));
      element->AppendChild(text.Get());
   }
   return element;
}

// An element for each node, with its id as an attribute and its value as text.
class XmlConfigImpl : public StoredConfig {
public:
   explicit XmlConfigImpl(ConfigBackend* backend) : StoredConfig(backend) {
      Ref<Xml::XMLHandler> handler;
      Xml::CreateXMLDocumentHandler(handler);
      Xml::CreateXMLParser(handler.Get(), _parser);
   }

private:
   void Parse(Reader* in, ConfigRoot* tree) override {
      Ref<Object> result;
      _parser->Parse(in, result);
      Xml::ElementNode* root = NarrowToType<Xml::Document>(result.Get())->GetRoot();
      _rootTag = root->GetTag();
      for (auto* child = root->GetFirstChild(); child; child = child->GetNextSibling()) {
         LoadSubtree(child, tree);
      }
   }

   std::string Print() override {
      Ref<Xml::Document> document;
      Xml::CreateDocument(document);
      {
         System::Guard guard(_root->lock);
         document->SetRoot(ConstructXmlTree().Get());
      }
      Ref<StringWriter> text;
      CreateStringWriter(text);
      document->PrettyWriteDocument(text.Get());
      RequireReadable(text->ToString());
      return text->ToString();
   }

   // A node joins its parent when all below it is loaded: a failure discards the whole child of the
   // root that it happens in.
   static void LoadSubtree(Xml::Node* xmlNode, Node* parent) {
      RefVector<Node> open;
      auto const current = [&] { return open.empty() ? parent : open.back().Get(); };
      auto const enter = [&](Xml::Node* node) {
         if (node->GetNodeType() == Xml::TextNodeType) {
            SetText(current(), NarrowToType<Xml::TextNode>(node)->GetText());
         } else if (node->GetNodeType() == Xml::ElementNodeType) {
            open.push_back(MakeNode(NarrowToType<Xml::ElementNode>(node), current()));
            return true;
         }
         return false;
      };
      auto const leave = [&](Xml::Node* node) {
         if (node->GetNodeType() != Xml::ElementNodeType) return;
         Ref<Node> const done = std::move(open.back());
         open.pop_back();
         if (!done->GetVal() && !done->GetNumChildren()) done->SetVal("");
         current()->AddChild(done.Get());
      };
      Xml::Walk(xmlNode, enter, leave);
   }

   // The elements for the whole tree. Their indentation grows with the square of the depth, hence
   // the limit.
   Ref<Xml::ElementNode> ConstructXmlTree() {
      struct Pending {
         Xml::ElementNode* parent;
         Node const* node;
         int depth;
      };
      Ref<Xml::ElementNode> root;
      std::vector<Pending> pending{{nullptr, _root.Get(), 0}};
      while (!pending.empty()) {
         auto const [parent, node, depth] = pending.back();
         pending.pop_back();
         if (depth > kMaxDepth) throw InvalidArgumentException("Settings nested too deeply");
         Ref<Xml::ElementNode> const element =
            MakeElement(parent ? node->GetTag() : _rootTag, node);
         if (parent) {
            parent->AppendChild(element.Get());
         } else {
            root = element;
         }
         for (auto const& child : std::views::reverse(node->GetChildren())) {
            pending.push_back({element.Get(), child.Get(), depth + 1});
         }
      }
      return root;
   }

   // Names and values may hold what no XML file can.
   void RequireReadable(std::string const& text) {
      Ref<Object> result;
      try {
         _parser->Parse(text, result);
      } catch (Xml::XMLParseException const& error) {
         throw InvalidArgumentException(std::string("No XML file can hold the settings: ") +
                                        error.what());
      }
   }

   static constexpr int kMaxDepth = 1000;

   Ref<Xml::XMLParser> _parser;
   std::string _rootTag = "ConfigRoot";
};

}

void CreateXmlFileConfig(std::string const& path, Ref<Config>& out) {
   out = MakeRef<XmlConfigImpl>(MakeRef<FileConfigBackend>(path).Get());
}

void CreateXmlStringConfig(std::string& text, Ref<Config>& out) {
   out = MakeRef<XmlConfigImpl>(MakeRef<StringConfigBackend>(&text).Get());
}

}
