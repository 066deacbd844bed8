#pragma once

#include <map>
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

   // Makes a node that is in no tree the last child.
   void Adopt(Ref<NodeImpl> child) { LinkAfter(_lastChild, std::move(child)); }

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

class ElementNodeImpl : public NodeImpl, public virtual ElementNode {
public:
   ElementNodeImpl() = default;
   ElementNodeImpl(int line, int column) : _line(line), _column(column) {}

   int GetNodeType() override { return ElementNodeType; }
   std::string GetPrefix() override { return _prefix; }
   void SetPrefix(std::string const& prefix) override { _prefix = prefix; }
   std::string GetTag() override { return _tag; }
   void SetTag(std::string const& tag) override { _tag = tag; }
   int GetLineNumber() override { return _line; }
   int GetColumnNumber() override { return _column; }
   bool GetAttribute(std::string const& name, std::string& value) override;
   void GetAttributes(std::map<std::string, std::string>& out) override { out = _attributes; }
   void DefineAttribute(std::string const& name, std::string const& value) override {
      _attributes[name] = value;
   }
   void DefineAttribute(std::string const& name, char const* value) { _attributes[name] = value; }

   bool HasTag(std::string const& tag) const { return _tag == tag; }

protected:
   bool WriteStart(Writer* out, int& level) override;
   void WriteEnd(Writer* out, int& level) override;

private:
   std::string GetName() const { return _prefix.empty() ? _tag : _prefix + ":" + _tag; }

   std::map<std::string, std::string> _attributes;
   std::string _prefix;
   std::string _tag;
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
