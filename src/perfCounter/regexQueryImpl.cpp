#include <cstring>
#include <iterator>

#include <boost/regex.hpp>

#include "perfCounter/queryImpl.h"

namespace Tavrik::PerfCounter {

namespace {

// The C traits need no locale objects, which would end under running threads at the process's exit.
using Expression = boost::basic_regex<char, boost::c_regex_traits<char>>;

[[noreturn]] void Refuse(boost::regex_constants::error_type reason) {
   throw boost::regex_error(reason);
}

// Boost.Regex writes outside its memory, or never returns, on some expressions with recursion,
// conditions, backtracking verbs, quotes or comments. No counter name needs them: after "(?" stay
// the plain group, the atomic one, looking ahead and behind, and the options i, m and s.
void RefuseUnsafe(std::string const& expression) {
   for (size_t i = 0; i < expression.size(); ++i) {
      char const* next = expression.c_str() + i + 1;
      if (expression[i] == '\\') {
         if (*next == 'Q' || *next == 'E') Refuse(boost::regex_constants::error_escape);
         ++i;
      } else if (expression[i] == '(' && *next == '*') {
         Refuse(boost::regex_constants::error_perl_extension);
      } else if (expression[i] == '(' && *next == '?') {
         char const* kind = next + 1 + std::strspn(next + 1, "ims-");
         bool isKnown =
            *kind == '<' ? kind[1] == '=' || kind[1] == '!' : *kind && std::strchr(":)=!>", *kind);
         if (!isKnown) Refuse(boost::regex_constants::error_perl_extension);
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
   Position(char const* text, size_t* steps) : _text(text), _steps(steps) {}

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
   size_t* _steps = nullptr;  // how many are left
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
   static constexpr size_t stepsPerCharacter = 1000;

   void FilterCounters(CounterTree const& counters, Selection& selection) override {
      for (auto const& [name, node] : counters) {
         size_t steps = name.size() * stepsPerCharacter;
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
