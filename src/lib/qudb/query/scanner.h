#pragma once

#include <string>
#include <string_view>

namespace Tavrik::Qudb {

struct QueryToken {
   enum Kind {
      kEnd,
      kOpenQuote,  // a quoted text without its end
      kOpen,
      kClose,
      kText,  // a word, an operator, or what stood in quotes
      kSelect,
      kFrom,
      kWhere,
      kExists,
      kAnd,
      kOr,
      kNot,
   };

   bool IsKeyword() const { return kind >= kSelect; }
   bool IsVariable() const { return text.starts_with('$'); }

   Kind kind;
   size_t position;
   std::string text;
};

// The token at or behind `position`, which moves past it.
QueryToken ScanQueryToken(std::string_view query, size_t& position);

}
