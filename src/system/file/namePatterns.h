#pragma once

#include <string>
#include <vector>

namespace Tavrik::System {

// Shell patterns of which a file's whole name has to match one. No patterns at all, an empty one
// and a malformed one throw InvalidArgumentException.
class NamePatterns {
public:
   NamePatterns(std::vector<std::string> const& patterns, bool caseSensitive);
   ~NamePatterns();

   bool Match(std::string const& name) const;

private:
   struct Expression;

   std::vector<Expression> _expressions;
};

}
