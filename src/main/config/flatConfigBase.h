#pragma once

#include <string>
#include <string_view>

#include "main/config/storedConfig.h"

namespace Tavrik::Service {

// A configuration stored as one setting per line. The key is the setting's path. Lines without a
// meaning are skipped.
class FlatConfigBase : public StoredConfig {
public:
   using StoredConfig::StoredConfig;

protected:
   virtual bool IsCommentLine(std::string const& line) {
      return line.empty() || line.front() == '#';
   }
   // False, with `key` and `value` as they were, for a line without a meaning.
   virtual bool ExtractKeyVal(std::string const& line, std::string* key, std::string* value) = 0;
   // Writes the node and all below it; `path` is its parent's. The tree's lock is held.
   virtual void WriteSubtree(Writer* writer, std::string const& path, Node* node) = 0;

   // Cuts the line at its first "=" and trims the key. False for a line that has none of either.
   static bool Split(std::string_view line, std::string_view* key, std::string_view* rest);
   // Writes the line for `value`, which stands in it as `written`. Throws InvalidArgumentException
   // when the line would be read as anything else.
   void WriteSetting(Writer* writer, std::string const& key, std::string const& value,
                     std::string const& written);

private:
   void Parse(Reader* in, ConfigRoot* tree) final;
   std::string Print() final;
};

}
