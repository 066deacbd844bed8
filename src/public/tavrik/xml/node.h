#pragma once

#include <string>

#include <tavrik/object.h>
#include <tavrik/writer.h>

namespace Tavrik::Xml {

class ElementNode;

// One node of an XML tree. A node owns its children; the links back up and to the left hold no
// reference. Getters return plain pointers, null when there is nothing.
class TAVRIK_API Node : public virtual Object {
public:
   virtual Node* GetParent() = 0;
   virtual Node* GetFirstChild() = 0;
   virtual Node* GetLastChild() = 0;
   virtual Node* GetNextSibling() = 0;
   virtual Node* GetPrevSibling() = 0;
   // A node that is inserted leaves its former parent first.
   virtual void AppendChild(Node* node) = 0;
   virtual void InsertAfterChild(Node* node, Node* pos) = 0;
   virtual void InsertBeforeChild(Node* node, Node* pos) = 0;
   virtual void RemoveChild(Node* node) = 0;
   virtual int GetNodeType() = 0;
   virtual void WriteNode(Writer* out) = 0;
   virtual void PrettyWriteNode(Writer* out) = 0;
   virtual ElementNode* GetChildElementByTag(std::string const& tag) = 0;
   virtual ElementNode* GetSiblingElementByTag(std::string const& tag) = 0;
};

}
