#include "lib/qudb/query/scanner.h"

#include <algorithm>
#include <cstring>

namespace Tavrik::Qudb {

namespace {

bool IsSpace(char c) {
   return c == ' ' || (c >= '\t' && c <= '\r');
}

// The length of the parenthesis or operator that the text begins with, or 0.
size_t SignLength(std::string_view text) {
   return text.starts_with("!=") ? 2 : std::string_view("()=<>").find(text[0]) != text.npos;
}

// Letters only; `keyword` is in capitals.
bool Spells(std::string_view word, std::string_view keyword) {
   return std::ranges::equal(word, keyword, [](char a, char b) { return (a & ~0x20) == b; });
}

QueryToken::Kind KindOf(std::string_view word) {
   using enum QueryToken::Kind;
   static constexpr std::pair<std::string_view, QueryToken::Kind> kKeywords[] = {
      {"SELECT", kSelect}, {"FROM", kFrom}, {"WHERE", kWhere}, {"EXISTS", kExists},
      {"AND", kAnd},       {"OR", kOr},     {"NOT", kNot}};
   for (auto const& [keyword, kind] : kKeywords) {
      if (Spells(word, keyword)) return kind;
   }
   return word == "(" ? kOpen : word == ")" ? kClose : kText;
}

// An unknown escape ends the text.
char Unescape(char c) {
   size_t const known = std::string_view("\"\\abfnrtv").find(c);
   return known == std::string_view::npos ? '\0' : "\"\\\a\b\f\n\r\t\v"[known];
}

QueryToken ScanQuoted(std::string_view query, size_t& position) {
   QueryToken token = {QueryToken::kOpenQuote, position++};
   while (position < query.size()) {
      char const c = query[position++];
      if (c == '"') {
         token.kind = QueryToken::kText;
         token.text.resize(std::strlen(token.text.c_str()));
         break;
      }
      token.text += c == '\\' && position < query.size() ? Unescape(query[position++]) : c;
   }
   return token;
}

}

QueryToken ScanQueryToken(std::string_view query, size_t& position) {
   while (position < query.size() && IsSpace(query[position])) ++position;
   if (position == query.size()) return {QueryToken::kEnd, position};
   if (query[position] == '"') return ScanQuoted(query, position);

   size_t const start = position;
   if (size_t const length = SignLength(query.substr(position))) {
      position += length;
   } else {
      while (position < query.size() && !IsSpace(query[position]) &&
             !SignLength(query.substr(position))) {
         ++position;
      }
   }
   std::string_view const word = query.substr(start, position - start);
   return {KindOf(word), start, std::string(word)};
}

}
