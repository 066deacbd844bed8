/*
 * Looks things up in a parsed tree: the namespace of an element, the nearest element among
 * siblings or children, and the value at a simple path. The sibling and child searches share one
 * loop that passes over nil elements. Paths go down by FindChild instead, which doesn't.
 */
#include <vector>

#include <tavrik/stringUtil.h>
#include <tavrik/xml/document.h>

namespace Tavrik::Xml {

// Searches from the element upwards, so the innermost declaration wins. For p:r it looks for
// xmlns:p, without a prefix for xmlns.
bool GetNamespace(ElementNode* element, std::string& uri) {
   if (!element) return false;
   std::string const prefix = element->GetPrefix();
   std::string const declaration = prefix.empty() ? "xmlns" : "xmlns:" + prefix;
   for (; element; element = dynamic_cast<ElementNode*>(element->GetParent()))
      if (element->GetAttribute(declaration, uri)) return true;
   return false;
}

// Compares the names as written; another prefix for the same namespace isn't recognized.
bool IsNil(ElementNode* element) {
   for (char const* name : {"xsi:nil", "xsi:null"}) {
      std::string value;
      if (element->GetAttribute(name, value) && (value == "true" || value == "1")) return true;
   }
   return false;
}

// The node itself counts too, so a caller that wants a later one must pass the next sibling.
ElementNode* GetFirstSiblingElement(Node* node) {
   for (; node; node = node->GetNextSibling()) {
      if (node->GetNodeType() != ElementNodeType) continue;
      auto* element = dynamic_cast<ElementNode*>(node);
      if (!IsNil(element)) return element;
   }
   return nullptr;
}

ElementNode* GetNextSiblingElement(Node* node) {
   return node ? GetFirstSiblingElement(node->GetNextSibling()) : nullptr;
}

ElementNode* GetFirstChildElement(Node* node) {
   return node ? GetFirstSiblingElement(node->GetFirstChild()) : nullptr;
}

static ElementNode* FindChild(ElementNode* element, std::string const& step) {
   if (step != "*") return element->GetChildElementByTag(step);
   Node* child = element->GetFirstChild();
   while (child && child->GetNodeType() != ElementNodeType) child = child->GetNextSibling();
   return dynamic_cast<ElementNode*>(child);
}

bool EvaluateSimplePath(ElementNode* element, std::string const& path, std::string& value) {
   std::vector<std::string> steps;
   if (!element || StringUtil::Tokenize(path, steps, "/") == 0) return false;
   if (steps[0] != "*" && steps[0] != element->GetTag()) return false;

   for (size_t i = 1; i < steps.size(); ++i) {
      std::string const& step = steps[i];
      if (step[0] == '@' && element->GetAttribute(step.substr(1), value)) return true;
      element = FindChild(element, step);
      if (!element) return false;
   }
   // Just the first child counts: text after a comment or a child element isn't found.
   auto* text = dynamic_cast<TextNode*>(element->GetFirstChild());
   if (!text) return false;
   value = text->GetText();
   return true;
}

bool EvaluateSimplePath(Document* document, std::string const& path, std::string& value) {
   return document && EvaluateSimplePath(document->GetRoot(), path, value);
}

}
