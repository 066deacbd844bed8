/*
 * Writes a tree as XML text. WriteNode walks the nodes without recursion, calling WriteStart on
 * the way down and WriteEnd on the way up; both share one level, which is -1 when nothing is to be
 * indented. Text passes through WriteEscaped with one of three tables, built at compile time, for
 * text, attributes and CDATA. A CDATA section writes its children itself.
 */
#include <array>
#include <initializer_list>
#include <string_view>
#include <utility>

#include <tavrik/formatter.h>

#include "main/xml/nodeImpl.h"
#include "main/xml/walk.h"

namespace Tavrik::Xml {

namespace {

void Write(Writer* out, std::string_view text) {
   out->Write(text.data(), static_cast<int>(text.size()));
}

// What is written for a byte; nothing when it stands for itself.
struct Escape {
   // The longest forms, such as &quot;, take six bytes.
   char text[7] = {};
   unsigned char length = 0;
};
using Escapes = std::array<Escape, 256>;

// Later rows replace earlier ones. A form too long for its field doesn't compile, since this runs
// at compile time.
consteval Escapes With(Escapes escapes,
                       std::initializer_list<std::pair<unsigned char, std::string_view>> rows) {
   for (auto const& [byte, text] : rows) {
      text.copy(escapes[byte].text, text.size());
      escapes[byte].length = text.size();
   }
   return escapes;
}

// XML has no form for these at all.
consteval Escapes ControlCharacters() {
   Escapes escapes;
   for (unsigned char byte = 0; byte < 32; ++byte) {
      if (byte == '\t' || byte == '\n' || byte == '\r') continue;
      // Byte 27 becomes %1b: 27 / 16 is 1, and 27 % 16 is 11, the digit b.
      escapes[byte] = {{'%', "01"[byte / 16], "0123456789abcdef"[byte % 16]}, 3};
   }
   return escapes;
}

constexpr Escapes kInCData = ControlCharacters();
// A parser takes a plain carriage return for a line feed.
constexpr Escapes kInText = With(kInCData, {{'<', "&lt;"},
                                            {'>', "&gt;"},
                                            {'&', "&amp;"},
                                            {'\'', "&apos;"},
                                            {'"', "&quot;"},
                                            {'\r', "&#13;"}});
// There it takes white space for blanks.
constexpr Escapes kInAttribute = With(kInText, {{'\t', "&#9;"}, {'\n', "&#10;"}});

// Passes on the stretches between escapes whole: a<b takes three writes, a, &lt; and b.
void WriteEscaped(Writer* out, std::string_view text, Escapes const& escapes) {
   size_t written = 0;
   for (size_t i = 0; i < text.size(); ++i) {
      // Without the cast, bytes of UTF-8 beyond 127 could be negative indexes.
      Escape const& escape = escapes[static_cast<unsigned char>(text[i])];
      if (!escape.length) continue;
      if (i > written) Write(out, text.substr(written, i - written));
      Write(out, {escape.text, escape.length});
      written = i + 1;
   }
   if (written < text.size()) Write(out, text.substr(written));
}

// Elements stand on lines of their own when there is no text in front of them.
bool HasChildrenOnLines(NodeImpl* node) {
   // The node must have a child, or the second test would follow a null pointer.
   return node->GetNodeType() == ElementNodeType &&
          node->GetFirstChild()->GetNodeType() == ElementNodeType;
}

}

// Returns the level for the children, or -1 again when indenting is off.
int WriteIndent(Writer* out, int level) {
   if (level < 0) return -1;
   for (int i = 0; i < level; ++i) Write(out, "  ");
   return level + 1;
}

void WriteText(Writer* out, std::string const& text) {
   WriteEscaped(out, text, kInText);
}

void NodeImpl::WriteNode(Writer* out, int indent) {
   int level = indent;
   Walk(
      this,
      [&](NodeImpl* node) {
         // The top node gets no line feed, as its parent isn't being written. With indent 0, a
         // holding b gives <a>, then <b/> on a line of its own behind two blanks, then </a> on a
         // third.
         if (node != this && level >= 0 && HasChildrenOnLines(node->_parent)) Write(out, "\n");
         return node->WriteStart(out, level);
      },
      [&](NodeImpl* node) { node->WriteEnd(out, level); });
}

bool ElementNodeImpl::WriteStart(Writer* out, int& level) {
   level = WriteIndent(out, level);
   Write(out, "<");
   Write(out, _name);
   if (_attributes) {
      for (auto const& [name, value] : *_attributes) {
         Write(out, " ");
         Write(out, name);
         Write(out, "=\"");
         WriteEscaped(out, value, kInAttribute);
         Write(out, "\"");
      }
   }
   Write(out, GetFirstChild() ? ">" : "/>");
   return true;
}

void ElementNodeImpl::WriteEnd(Writer* out, int& level) {
   // Undoes the step of WriteStart, so the end tag lines up with the start tag and the next
   // sibling starts at the same level.
   if (level >= 0) --level;
   if (!GetFirstChild()) return;
   if (level >= 0 && HasChildrenOnLines(this)) {
      Write(out, "\n");
      WriteIndent(out, level);
   }
   Write(out, "</");
   Write(out, _name);
   Write(out, ">");
}

bool TextNodeImpl::WriteStart(Writer* out, int&) {
   WriteText(out, _text);
   return false;
}

bool CDataNodeImpl::WriteStart(Writer* out, int& level) {
   Ref<StringWriter> content;
   CreateStringWriter(content);
   // Collected first, because an end mark may be spread over several children. Text goes in as it
   // is, since references aren't resolved inside CDATA.
   for (NodeImpl* child = GetFirstChild(); child; child = child->GetNextSibling()) {
      if (auto* text = dynamic_cast<TextNodeImpl*>(child))
         Write(content.Get(), text->GetText());
      else
         child->WriteNode(content.Get(), level);
   }

   // What would end the section is divided between two.
   std::string const text = content->ToString();
   std::string_view rest = text;
   Write(out, "<![CDATA[");
   // The brackets stay in the first section and the > opens the next: a]]>b is written as
   // <![CDATA[a]]]]><![CDATA[>b]]>.
   for (size_t end; (end = rest.find("]]>")) != rest.npos; rest.remove_prefix(end + 2)) {
      WriteEscaped(out, rest.substr(0, end + 2), kInCData);
      Write(out, "]]><![CDATA[");
   }
   WriteEscaped(out, rest, kInCData);
   Write(out, "]]>");
   // Keeps the walk from writing the children a second time.
   return false;
}

bool CommentNodeImpl::WriteStart(Writer* out, int&) {
   MessageFormatter::Print(out, "<!--%1-->", _comment);
   return false;
}

bool ProcessingInstructionNodeImpl::WriteStart(Writer* out, int&) {
   MessageFormatter::Print(out, "<?%1 %2?>", _target, _data);
   return false;
}

}
