#pragma once

#include <string>

#include <tavrik/lib/log.h>
#include <tavrik/lib/qudb/schema.h>

#include "main/logger/loggedText.h"

namespace Tavrik::Qudb {

inline char const* OrNull(char const* text) {
   return text ? text : "(null)";
}

// A path or a value for a log line: it can't forge lines, and what peers may not read isn't shown.
class Logged {
public:
   // `node` is that of a value.
   explicit Logged(char const* text, QudbSchemaNode const* node = nullptr)
      : _text(node && !(node->flags & QUDB_PERM_READ) ? "<hidden>"
                                                      : LoggedText(Beginning(OrNull(text)))) {}

   char const* operator*() const { return _text.c_str(); }

private:
   // A line shows no more, and escaping a peer's megabytes under the lock would hold everybody up.
   static std::string Beginning(std::string_view text) { return std::string(text.substr(0, 4096)); }

   std::string _text;
};

}
