#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include <tavrik/object.h>
#include <tavrik/ref.h>
#include <tavrik/xml/document.h>

namespace Tavrik::Xml {

// The links of a node. Each child is held by its previous sibling, the first one by the parent.
class NodeImpl : public ObjectImpl, public virtual Node {
public:
   // Children that are still referenced from elsewhere live on, each in no tree.
   ~NodeImpl() override;

   NodeImpl* GetParent() override { return _parent; }
   NodeImpl* GetFirstChild() override { return _firstChild.Get(); }
   NodeImpl* GetLastChild() override { return _lastChild; }
   NodeImpl* GetNextSibling() override { return _nextSibling.Get(); }
   NodeImpl* GetPrevSibling() override { return _prevSibling; }
   void AppendChild(Node* node) override;
   void InsertAfterChild(Node* node, Node* pos) override;
   void InsertBeforeChild(Node* node, Node* pos) override;
   void RemoveChild(Node* node) override;
   void WriteNode(Writer* out) override { WriteNode(out, -1); }
   void PrettyWriteNode(Writer* out) override { WriteNode(out, 0); }
   ElementNode* GetChildElementByTag(std::string const& tag) override;
   ElementNode* GetSiblingElementByTag(std::string const& tag) override;

   // `indent` is the node's level, or -1 for text without indentation.
   void WriteNode(Writer* out, int indent);

   // Makes a new node the last child.
   template <class N>
   N* Adopt(N* child) {
      LinkAfter(_lastChild, child);
      return child;
   }

protected:
   // Writes what stands before the node's children, and returns whether they follow; then
   // WriteEnd comes after them. Between the two, `level` is that of the children.
   virtual bool WriteStart(Writer* out, int& level) = 0;
   virtual void WriteEnd(Writer* out, int& level) {}

private:
   static ElementNode* LookForTag(NodeImpl* start, std::string const& tag);

   // Takes the child from its former parent, if it may come into this node.
   void Reparent(NodeImpl* child);
   void CheckIsChild(NodeImpl* node);
   // A null `prev` stands for the start of the children.
   void LinkAfter(NodeImpl* prev, Ref<NodeImpl> child);
   Ref<NodeImpl> Unlink(NodeImpl* child);

   Ref<NodeImpl> _firstChild;
   NodeImpl* _lastChild = nullptr;
   Ref<NodeImpl> _nextSibling;
   NodeImpl* _prevSibling = nullptr;
   NodeImpl* _parent = nullptr;
};

// Documents have many of these: what most elements lack takes no room.
class ElementNodeImpl : public NodeImpl, public virtual ElementNode {
public:
   ElementNodeImpl() = default;
   ElementNodeImpl(int line, int column) : _line(line), _column(column) {}

   int GetNodeType() override { return ElementNodeType; }
   std::string GetPrefix() override;
   void SetPrefix(std::string const& prefix) override { SetName(prefix, GetTag()); }
   std::string GetTag() override { return _name.substr(_tagStart); }
   void SetTag(std::string const& tag) override { SetName(GetPrefix(), tag); }
   int GetLineNumber() override { return _line; }
   int GetColumnNumber() override { return _column; }
   bool GetAttribute(std::string const& name, std::string& value) override;
   void GetAttributes(std::map<std::string, std::string>& out) override;
   void DefineAttribute(std::string const& name, std::string const& value) override {
      MakeAttributes()[name] = value;
   }
   void DefineAttribute(std::string const& name, char const* value) {
      MakeAttributes()[name] = value;
   }

   // The whole name, as in "soap:Body".
   void SetName(std::string const& name);
   void SetName(std::string const& prefix, std::string const& tag);
   bool HasTag(std::string const& tag) const {
      return _name.compare(_tagStart, _name.npos, tag) == 0;
   }

protected:
   bool WriteStart(Writer* out, int& level) override;
   void WriteEnd(Writer* out, int& level) override;

private:
   using Attributes = std::map<std::string, std::string>;

   Attributes& MakeAttributes();

   std::string _name;
   uint32_t _tagStart = 0;                   // in the name
   std::unique_ptr<Attributes> _attributes;  // null while there are none
   int const _line = -1;
   int const _column = -1;
};

class TextNodeImpl : public NodeImpl, public virtual TextNode {
public:
   int GetNodeType() override { return TextNodeType; }
   std::string GetText() override { return _text; }
   void SetText(std::string const& text) override { _text = text; }

   void AppendText(std::string const& text) { _text += text; }

protected:
   bool WriteStart(Writer* out, int& level) override;

private:
   std::string _text;
};

class CDataNodeImpl : public NodeImpl, public virtual CDataNode {
public:
   int GetNodeType() override { return CDataNodeType; }

protected:
   bool WriteStart(Writer* out, int& level) override;
};

class CommentNodeImpl : public NodeImpl, public virtual CommentNode {
public:
   int GetNodeType() override { return CommentNodeType; }
   std::string GetComment() override { return _comment; }
   void SetComment(std::string const& comment) override { _comment = comment; }

protected:
   bool WriteStart(Writer* out, int& level) override;

private:
   std::string _comment;
};

class ProcessingInstructionNodeImpl : public NodeImpl, public virtual ProcessingInstructionNode {
public:
   int GetNodeType() override { return ProcessingInstructionNodeType; }
   std::string GetTarget() override { return _target; }
   void SetTarget(std::string const& target) override { _target = target; }
   std::string GetData() override { return _data; }
   void SetData(std::string const& data) override { _data = data; }

protected:
   bool WriteStart(Writer* out, int& level) override;

private:
   std::string _target;
   std::string _data;
};

}
