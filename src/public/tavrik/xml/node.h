#pragma once

#include <string>

#include <tavrik/object.h>
#include <tavrik/writer.h>

namespace Tavrik::Xml {

class ElementNode;

// What GetNodeType returns.
enum NodeType : int {
   TextNodeType,
   CDataNodeType,
   CommentNodeType,
   ElementNodeType,
   ProcessingInstructionNodeType,
};

// One node of an XML tree. A node owns its children; the links back up and to the left hold no
// reference, and are null once the node that they named is gone. Getters return plain pointers,
// null when there is nothing.
//
// Trees have no lock: each is used by one thread at a time. They may be nested deeper than any
// stack: walk them in a loop.
class TAVRIK_API Node : public virtual Object {
public:
   virtual Node* GetParent() = 0;
   virtual Node* GetFirstChild() = 0;
   virtual Node* GetLastChild() = 0;
   virtual Node* GetNextSibling() = 0;
   virtual Node* GetPrevSibling() = 0;
   // A node that is inserted leaves its former parent first. All nodes, `pos` too, must come from
   // this library and not be null. InvalidArgumentException, with the tree unchanged, when `pos` is
   // not a child of this node, or when `node` is this node or stands above it.
   virtual void AppendChild(Node* node) = 0;
   virtual void InsertAfterChild(Node* node, Node* pos) = 0;
   virtual void InsertBeforeChild(Node* node, Node* pos) = 0;
   // The node keeps its own children. InvalidArgumentException when it is not a child of this one.
   virtual void RemoveChild(Node* node) = 0;
   virtual int GetNodeType() = 0;
   // The node as XML text: as it is, or with elements on lines of their own, indented by two blanks
   // a level.
   virtual void WriteNode(Writer* out) = 0;
   virtual void PrettyWriteNode(Writer* out) = 0;
   // The first child, or the first sibling after this node, that is an element with this tag,
   // whatever its prefix.
   virtual ElementNode* GetChildElementByTag(std::string const& tag) = 0;
   virtual ElementNode* GetSiblingElementByTag(std::string const& tag) = 0;
};

}
