/*
 * Turns lines of text into a settings tree and back. Reading passes each line that is no comment
 * to the format's ExtractKeyVal and sets the result through a view of the new tree. Printing lets
 * the format's WriteSubtree walk the tree under its lock.
 */
#include "main/config/flatConfigBase.h"

#include <tavrik/exception.h>
#include <tavrik/stringUtil.h>
#include <tavrik/system/guard.h>

#include "main/config/configView.h"
#include "main/config/trim.h"

namespace Tavrik::Service {

void FlatConfigBase::Parse(Reader* in, ConfigRoot* tree) {
   Ref<ViewBase> const all = CreateView("/", tree);
   Ref<BufferedReader> lines;
   CreateBufferedReader(in, 0, lines);
   std::string line, key, value;
   while (lines->ReadLine(&line)) {
      if (!IsCommentLine(line) && ExtractKeyVal(line, &key, &value)) all->Set(key, value);
   }
}

std::string FlatConfigBase::Print() {
   Ref<StringWriter> text;
   CreateStringWriter(text);
   System::Guard guard(_root->lock);
   WriteSubtree(text.Get(), "", _root.Get());
   return text->ToString();
}

bool FlatConfigBase::Split(std::string_view line, std::string_view* key, std::string_view* rest) {
   size_t const separator = line.find('=');
   // A "=" in the first column is refused, but one blank before it is enough: ` = "root"` passes
   // with an empty key, which stands for the root itself.
   if (separator == line.npos || separator == 0) return false;
   *key = Trim(line.substr(0, separator));
   *rest = line.substr(separator + 1);
   return true;
}

void FlatConfigBase::WriteSetting(Writer* writer, std::string const& key, std::string const& value,
                                  std::string const& written) {
   std::string line = key + " = \"" + written + '"';
   std::string readKey, readValue;
   bool const isOneLine = line.find_first_of("\r\n") == line.npos;
   // Reads the finished line back before it is written. Case is ignored in the key, since a format
   // may lower it on reading.
   if (!isOneLine || IsCommentLine(line) || !ExtractKeyVal(line, &readKey, &readValue) ||
       StringUtil::ToLower(readKey) != StringUtil::ToLower(key) || readValue != value) {
      throw InvalidArgumentException("No line can hold the setting " + key);
   }
   line += '\n';
   writer->Write(line.data(), int(line.size()));
}

}
