#include "lib/user/msg/formatArguments.h"

#include <algorithm>
#include <map>
#include <optional>
#include <string>

namespace Tavrik::Lib {

namespace {

// How a format reads its arguments, by their positions from 1 on. The C library's own parser tells
// only the last use of each, and not all that matters about it.
using Arguments = std::map<int, std::string>;

class FormatParser {
public:
   explicit FormatParser(std::string_view format) : _rest(format) {}

   // None for a format that printf must not see.
   std::optional<Arguments> Parse() {
      for (size_t at; _valid && (at = _rest.find('%')) != _rest.npos;) {
         _rest.remove_prefix(at + 1);
         // A text that ends like "100%" is no format, and may be translated by another such text.
         if (_rest.empty())
            _arguments[0] = "none";
         else if (!Skip('%'))
            ParseConversion();
      }
      if (!_valid || (_hasPositions && _last > 0)) return {};
      return _arguments;
   }

private:
   static constexpr char kDigits[] = "0123456789";

   void ParseConversion() {
      int const position = TakePosition();
      TakeAll("-+ #0'I");
      TakeAmount("width");
      std::string const precision = Skip('.') ? "." + TakeAmount("precision") : "";
      std::string const length = TakeAll("hlLqjzt");
      bool const isInt = length.empty() || length == "h" || length == "hh";
      if (SkipOneOf("diouxX"))
         Use(position, isInt ? "int" : length + " int");
      else if (SkipOneOf("aAeEfFgG"))
         Use(position, length.empty() || length == "l" ? "double" : length + " double");
      else if (Skip('c'))
         Use(position, length.empty() ? "int" : length + " character");
      else if (Skip('s'))
         Use(position, length + " text" + precision);  // with a precision it needs no end
      else if (Skip('p'))
         Use(position, length + " pointer");
      else if (!Skip('m') || position != 0)  // printf would fetch all arguments up to that one
         _valid = false;
   }

   // 0 when there is none.
   int TakePosition() {
      size_t const end = _rest.find_first_not_of(kDigits);
      if (end == 0 || end == _rest.npos || _rest[end] != '$') return 0;
      int const position = TakeNumber();
      if (position == 0) _valid = false;
      Skip('$');
      _hasPositions = true;
      return position;
   }

   // A number, or the argument that holds it.
   std::string TakeAmount(char const* kind) {
      if (Skip('*')) return "*" + std::to_string(Use(TakePosition(), kind));
      return std::to_string(TakeNumber());
   }

   int TakeNumber() {
      size_t constexpr kMostDigits = 4;
      std::string const digits = TakeAll(kDigits);
      if (digits.size() > kMostDigits) _valid = false;
      return _valid && !digits.empty() ? std::stoi(digits) : 0;
   }

   // Position 0 is the next one. Returns the position.
   int Use(int position, std::string const& type) {
      if (position == 0) position = ++_last;
      if (_arguments.try_emplace(position, type).first->second != type) _valid = false;
      return position;
   }

   std::string TakeAll(std::string_view characters) {
      std::string const taken(_rest.substr(0, _rest.find_first_not_of(characters)));
      _rest.remove_prefix(taken.size());
      return taken;
   }

   bool Skip(char character) { return SkipOneOf({&character, 1}); }
   bool SkipOneOf(std::string_view characters) {
      if (_rest.empty() || characters.find(_rest[0]) == characters.npos) return false;
      _rest.remove_prefix(1);
      return true;
   }

   std::string_view _rest;
   Arguments _arguments;
   int _last = 0;  // of those that were used without a position
   bool _hasPositions = false;
   bool _valid = true;
};

}

bool TakesSameArguments(std::string_view translation, std::string_view original) {
   auto const arguments = FormatParser(translation).Parse();
   return arguments && arguments == FormatParser(original).Parse();
}

}
