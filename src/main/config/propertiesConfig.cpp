/*
 * Reads settings with backslash escapes and refuses to write them. A line is cut at its first "=",
 * the value is decoded from left to right, and one bad escape makes the whole line meaningless.
 */
#include <tavrik/exception.h>
#include <tavrik/system/unicode.h>

#include "main/config/configBackend.h"
#include "main/config/flatConfigBase.h"
#include "main/config/hexDigits.h"
#include "main/config/trim.h"

namespace Tavrik::Service {

namespace {

// Appends what the text after a backslash stands for and removes it from the text.
bool TakeEscape(std::string_view* text, std::string* out) {
   // The two strings run in parallel: the name at an index stands for the byte at the same index,
   // so "t" at 0 gives a tab. Both must keep the same length and order.
   constexpr std::string_view kNames = "tfnr#!=:\\ ", kBytes = "\t\f\n\r#!=:\\ ";
   if (text->empty()) return false;
   char const name = text->front();
   text->remove_prefix(1);
   if (size_t const at = kNames.find(name); at != kNames.npos) {
      *out += kBytes[at];
      return true;
   }
   constexpr size_t kDigits = 4;
   auto const code = ReadHexDigits(*text, kDigits);
   if (name != 'u' || !code) return false;
   text->remove_prefix(kDigits);
   *out += System::UTF16ToUTF8(std::wstring(1, wchar_t(*code)));
   return true;
}

class PropertiesConfigImpl : public FlatConfigBase {
public:
   using FlatConfigBase::FlatConfigBase;

private:
   bool ExtractKeyVal(std::string const& line, std::string* key, std::string* value) override {
      std::string_view path, rest;
      // Escapes are decoded in values only, so a key with a backslash is refused, not taken
      // literally.
      if (!Split(line, &path, &rest) || path.find('\\') != path.npos) return false;
      std::string text;
      while (!rest.empty()) {
         char const next = rest.front();
         rest.remove_prefix(1);
         if (next != '\\') {
            text += next;
         } else if (!TakeEscape(&rest, &text)) {
            return false;
         }
      }
      *key = path;
      // Not before: the last blank may belong to a backslash.
      *value = Trim(text);
      return true;
   }

   void WriteSubtree(Writer*, std::string const&, Node*) override { throw NotSupportedException(); }
};

}

void CreatePropertiesFileConfig(std::string const& path, Ref<Config>& out) {
   out = MakeRef<PropertiesConfigImpl>(MakeRef<FileConfigBackend>(path).Get());
}

}
