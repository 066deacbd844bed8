#include <algorithm>
#include <cstdint>
#include <iterator>
#include <string_view>

#include <boost/regex.hpp>

#include "perfCounter/queryImpl.h"

namespace Tavrik::PerfCounter {

namespace {

// The C traits need no locale objects, which would end under running threads at the process's exit.
using Expression = boost::basic_regex<char, boost::c_regex_traits<char>>;

[[noreturn]] void Refuse(boost::regex_constants::error_type reason) {
   throw boost::regex_error(reason);
}

// What may follow "(?": groups, atomic or not, looking ahead and behind, the options i, m and s.
bool IsSafeGroup(std::string_view group) {
   group.remove_prefix(std::min(group.find_first_not_of("ims-"), group.size()));
   for (std::string_view kind : {":", ")", ">", "=", "!", "<=", "<!"})
      if (group.starts_with(kind)) return true;
   return false;
}

// One that goes on after its letter, and may take a bracket in.
bool IsLongEscape(std::string_view escape) {
   return escape.find_first_of("cgkNpP", 1) == 1;
}

// The length of the bracket expression that the text begins with; 0 when there is any doubt about
// where Boost sees its end.
size_t MeasureBrackets(std::string_view text) {
   size_t const first = text.starts_with("[^") ? 2 : 1;
   for (size_t i = first; i + 1 < text.size(); ++i) {
      if (text[i] == '\\') {
         if (IsLongEscape(text.substr(i)) || text[i + 1] == 'Q' || text[i + 1] == 'E') return 0;
         ++i;
      } else if (text[i] == '[') {  // only a class such as [:alpha:], and none where a range ends
         if (text[i - 1] == '-') return 0;
         size_t const end = text.find_first_not_of("abcdefghijklmnopqrstuvwxyz", i + 2);
         if (text[i + 1] != ':' || end == text.npos || end == i + 2 || text.substr(end, 2) != ":]")
            return 0;
         i = end + 1;
      }
      if (text.substr(i + 1).starts_with(']')) return i + 2;
   }
   return 0;
}

// Boost.Regex writes outside its memory, or never returns, on some expressions with recursion,
// conditions, backtracking verbs, quotes or comments. No counter name needs them.
void RefuseUnsafe(std::string_view expression) {
   bool knowsBrackets = true;
   for (size_t i = 0; i < expression.size(); ++i) {
      std::string_view rest = expression.substr(i);
      if (rest.starts_with("\\Q") || rest.starts_with("\\E"))
         Refuse(boost::regex_constants::error_escape);
      if (rest.starts_with("(*") || (rest.starts_with("(?") && !IsSafeGroup(rest.substr(2))))
         Refuse(boost::regex_constants::error_perl_extension);
      if (rest.starts_with('\\')) {
         if (IsLongEscape(rest)) knowsBrackets = false;
         i += rest.starts_with("\\c") ? 2 : 1;
      } else if (knowsBrackets && rest.starts_with('[')) {
         size_t const length = MeasureBrackets(rest);
         knowsBrackets = length > 0;
         if (knowsBrackets) i += length - 1;
      }
   }
}

// A position in a counter's name. The matcher compares positions in each of its steps, and Boost's
// own limit allows an expression of some hundred characters seconds for one name.
class Position {
public:
   using iterator_category = std::bidirectional_iterator_tag;
   using value_type = char;
   using difference_type = std::ptrdiff_t;
   using pointer = char const*;
   using reference = char const&;

   Position() = default;
   Position(char const* text, uint64_t* steps) : _text(text), _steps(steps) {}

   reference operator*() const { return *_text; }
   Position& operator++() { return ++_text, *this; }
   Position& operator--() { return --_text, *this; }
   Position operator++(int) { return {_text++, _steps}; }
   Position operator--(int) { return {_text--, _steps}; }
   bool operator==(Position const& other) const {
      if (_steps && (*_steps)-- == 0) Refuse(boost::regex_constants::error_complexity);
      return _text == other._text;
   }

private:
   char const* _text = nullptr;
   uint64_t* _steps = nullptr;  // how many are left
};

class RegexQueryImpl : public QueryImpl {
public:
   RegexQueryImpl(RegistryImpl* registry, std::string const& expression, bool caseSensitive)
      : QueryImpl(registry) {
      RefuseUnsafe(expression);
      _expression.assign(
         expression, caseSensitive ? boost::regex_constants::perl
                                   : boost::regex_constants::perl | boost::regex_constants::icase);
   }

private:
   static constexpr uint64_t kStepsPerCharacter = 1000;

   void FilterCounters(CounterTree const& counters, Selection& selection) override {
      uint64_t steps = 0;
      for (auto const& [name, node] : counters) {
         steps += name.size() * kStepsPerCharacter;
         Position begin(name.data(), &steps), end(name.data() + name.size(), &steps);
         if (boost::regex_search(begin, end, _expression)) selection.insert(&node);
      }
   }

   Expression _expression;
};

}

Ref<QueryImpl> MakeRegexQuery(RegistryImpl* registry, std::string const& expression,
                              bool caseSensitive) {
   return MakeRef<RegexQueryImpl>(registry, expression, caseSensitive);
}

}
