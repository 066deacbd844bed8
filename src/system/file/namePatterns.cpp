#include "system/file/namePatterns.h"

#include <algorithm>

#include <boost/regex.hpp>

#include <tavrik/exception.h>
#include <tavrik/stringUtil.h>

namespace Tavrik::System {

// The C traits need no locale objects, which would end under running threads at the process's exit.
struct NamePatterns::Expression : boost::basic_regex<char, boost::c_regex_traits<char>> {
   using basic_regex::basic_regex;
};

namespace {

// Boost gives up on a long name that it could divide between several stars in many ways. Where all
// that stands between two stars has a fixed length, the first place where it fits is as good as
// any.
std::string WithoutBacktracking(std::string const& glob) {
   std::string expression = StringUtil::RegexFromGlob(glob);
   if (glob.find_first_of("[{\\") != glob.npos) return expression;
   std::string_view constexpr kStar = ".*", kFirstFit = "(?>.*?";
   size_t star = expression.find(kStar);
   while (star != expression.npos) {
      size_t const next = expression.find(kStar, star + kStar.size());
      if (next == expression.npos) break;
      expression.insert(next, ")");
      expression.replace(star, kStar.size(), kFirstFit);
      star = next + 1 + kFirstFit.size() - kStar.size();
   }
   return expression;
}

}

NamePatterns::NamePatterns(std::vector<std::string> const& patterns, bool caseSensitive) {
   if (patterns.empty()) throw InvalidArgumentException();
   auto const syntax =
      boost::regex::perl | (caseSensitive ? boost::regex::normal : boost::regex::icase);
   for (std::string const& pattern : patterns) {
      if (pattern.empty()) throw InvalidArgumentException();
      try {
         _expressions.emplace_back(WithoutBacktracking(pattern), syntax);
      } catch (boost::regex_error const&) {
         throw InvalidArgumentException();
      }
   }
}

NamePatterns::~NamePatterns() = default;

bool NamePatterns::Match(std::string const& name) const {
   try {
      return std::any_of(_expressions.begin(), _expressions.end(), [&](Expression const& wanted) {
         return boost::regex_match(name, wanted);
      });
   } catch (boost::regex_error const&) {  // takes too many steps
      throw InvalidArgumentException();
   }
}

}
