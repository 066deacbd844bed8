/*
 * Reads and writes lines whose value may stand in quotes, with awkward bytes given as "|" and two
 * hex digits. Reading lowers the key, strips the quotes and then decodes. Writing encodes the
 * value and leaves it to WriteSetting to prove that the line reads back. Trees that don't fit one
 * level of plain keys are refused.
 */
#include <set>

#include <tavrik/assert.h>
#include <tavrik/exception.h>
#include <tavrik/stringUtil.h>

#include "main/config/configBackend.h"
#include "main/config/flatConfigBase.h"
#include "main/config/hexDigits.h"
#include "main/config/trim.h"

namespace Tavrik::Service {

namespace {

constexpr char kEscape = '|';

bool EscapeChar(char c) {
   // A plain char may be signed, and then bytes from 128 up would be negative and count as less
   // than a blank.
   auto const byte = static_cast<unsigned char>(c);
   return (byte < ' ' && c != '\t') || byte >= 127 || c == '"' || c == '#' || c == kEscape;
}

std::string Escape(std::string const& value) {
   constexpr char kDigits[] = "0123456789abcdef";
   std::string text;
   for (char c : value) {
      if (EscapeChar(c)) {
         // The masks drop the sign bits that shifting a negative char brings in: the byte e9
         // becomes "|e9".
         text += {kEscape, kDigits[(c >> 4) & 15], kDigits[c & 15]};
      } else {
         text += c;
      }
   }
   return text;
}

// False for an escape without two hex digits, as in "|zz". What came before it has then already
// been added to `value`, so callers pass a local string.
bool Unescape(std::string_view text, std::string* value) {
   constexpr size_t kDigits = 2;
   while (!text.empty()) {
      char next = text.front();
      text.remove_prefix(1);
      if (next == kEscape) {
         auto const code = ReadHexDigits(text, kDigits);
         if (!code) return false;
         text.remove_prefix(kDigits);
         next = char(*code);
      }
      *value += next;
   }
   return true;
}

[[noreturn]] void Refuse(std::string const& reason) {
   throw InvalidArgumentException("QuxConfigImpl::WriteSubtree failed. " + reason + ".");
}

// One level of keys, without ids.
class QuxConfigImpl : public FlatConfigBase {
public:
   using FlatConfigBase::FlatConfigBase;

private:
   bool ExtractKeyVal(std::string const& line, std::string* key, std::string* value) override {
      TAVRIK_ASSERT_TEXT(!IsCommentLine(line), "!line.empty() && line.at(0) != '#'");
      std::string_view name, rest;
      if (!Split(line, &name, &rest)) return false;
      // Blanks are trimmed outside the quotes only, so a quoted value keeps its own.
      rest = Trim(rest);
      if (rest.starts_with('"')) {
         rest.remove_prefix(1);
         // The opening quote is already gone here, so a lone quote fails and can't serve as both
         // ends, while `""` gives an empty value.
         if (!rest.ends_with('"')) return false;
         rest.remove_suffix(1);
      }
      std::string text;
      if (!Unescape(rest, &text)) return false;
      *key = StringUtil::ToLower(std::string(name));
      *value = text;
      return true;
   }

   void WriteSubtree(Writer* writer, std::string const&, Node* root) override {
      if (root->GetVal()) Refuse("Root node has value: " + *root->GetVal());
      std::set<std::string> keys;
      for (auto const& child : root->GetChildren()) {
         std::string const& key = child->GetTag();
         if (child->GetId()) Refuse("Node has key with id: " + key + "[" + *child->GetId() + "]");
         if (!child->GetVal()) Refuse("Node has no value: " + key);
         // Of such keys only the last would be read.
         bool const isNew = keys.insert(StringUtil::ToLower(key)).second;
         if (!isNew) Refuse("Keys differ only in case: " + key);
         WriteSetting(writer, key, *child->GetVal(), Escape(*child->GetVal()));
      }
   }
};

}

void CreateQuxFileConfig(std::string const& path, Ref<Config>& out) {
   out = MakeRef<QuxConfigImpl>(MakeRef<FileConfigBackend>(path).Get());
}

}
