/*
 * Keeps a head's fields as offsets into one string, _text, in a vector sorted by name for binary
 * search. ReadFields works in a fixed order: append and sort the lines, stop at a fault, take out
 * the cookies, then drop repeated names. Removing or replacing a field leaves its old bytes in
 * _text until ClearHeader.
 */
#include "http/http/header.h"

#include <algorithm>
#include <stdexcept>

#include <tavrik/stringUtil.h>

#include "http/http/headText.h"
#include "http/http/httpHeaderConstants.h"

namespace Tavrik::Http {

using namespace HttpHeaderConstants;

bool Header::CaseInsensitiveStringCmp::operator()(std::string_view a, std::string_view b) const {
   return CompareIgnoringCase(a, b) < 0;
}

// More than one only while a head is being read.
std::ranges::subrange<Header::Fields::const_iterator> Header::Find(std::string_view name) const {
   // Needs _fields in the order of this same comparison. For a name that isn't there the empty
   // range still marks where it belongs, which SetField uses to insert.
   return std::ranges::equal_range(_fields, name, CaseInsensitiveStringCmp(),
                                   [this](Field const& field) { return Text(field.name); });
}

std::optional<std::string_view> Header::FindField(std::string_view name) const {
   auto const found = Find(name);
   if (found.empty()) return {};
   return Text(found.front().value);
}

bool Header::GetField(std::string_view name, std::string& value) const {
   auto const found = FindField(name);
   if (found) value = *found;
   return found.has_value();
}

void Header::SetField(std::string_view name, std::string const& value) {
   if (!FitsOneLine(name) || !FitsOneLine(value)) throw InvalidArgumentException();
   RemoveField(name);
   // Offsets rather than pointers, since the append below may move _text. With 10 bytes there, "A"
   // and "2" get name {10, 1} and value {11, 1}.
   Field const field{{_text.size(), name.size()}, {_text.size() + name.size(), value.size()}};
   _text.append(name).append(value);
   _fields.insert(Find(name).begin(), field);
}

void Header::RemoveField(std::string_view name) {
   auto const found = Find(name);
   _fields.erase(found.begin(), found.end());
}

void Header::ClearHeader() {
   _text.clear();
   _fields.clear();
   _framing = {};
   _contentLength = -1;
   _cookies.clear();
}

void Header::AppendFields(std::string& head) const {
   for (Field const& field : _fields) {
      head.append(Text(field.name)).append(": ").append(Text(field.value)).append(kLineEnd);
   }
}

bool Header::GetContentLength(int64_t& length) const {
   if (_contentLength < 0) return false;
   length = _contentLength;
   return true;
}

int64_t Header::GetContentLength() const {
   return std::max<int64_t>(_contentLength, -1);
}

bool Header::IsChunkedTransferEncoding() const {
   auto const coding = FindField(kTransferEncoding);
   return coding && !EqualIgnoringCase(*coding, kIdentity);
}

bool Header::GetKeepAlive() const {
   // A missing field compares unequal to kClose and so means true.
   return FindField(kConnection) != kClose;
}

void Header::AddCookie(Cookie* cookie) {
   _cookies.emplace_back(cookie);
}

void Header::FromString(std::string_view text, bool response) {
   ReadFields(text, response, ScanFields(text));
}

void Header::ReadFields(std::string_view text, bool response, HeadFraming const& framing) {
   if (text.find("\r\n\r\n") != text.npos) throw std::out_of_range("Empty line in a head");
   _framing = framing;
   // Done before a fault is thrown, so the fields are in the block even then, though length and
   // cookies are not taken over.
   ReadLines(text);
   if (framing.fault) throw MalformedHeaderException(framing.fault);
   _contentLength = framing.length;
   // Must come before repeated names are dropped: a response may have several Set-Cookie fields,
   // and all but the first would be lost.
   TakeCookies(response);

   auto const repeated = std::ranges::unique(
      _fields, EqualIgnoringCase, [this](Field const& field) { return Text(field.name); });
   _fields.erase(repeated.begin(), repeated.end());
}

// Sorts once, at the end: a head made of thousands of fields would else take long.
void Header::ReadLines(std::string_view text) {
   while (!text.empty()) {
      size_t const begin = _text.size();
      do {
         // The line ends are left out, so a continued line simply joins on: "Host: a" and " b"
         // become "Host: a b".
         _text += TakeLine(text);
      } while (text.starts_with(' ') || text.starts_with('\t'));

      std::string_view const line = std::string_view(_text).substr(begin);
      size_t const colon = line.find(':');
      if (colon == line.npos) continue;
      auto const piece = [this](std::string_view part) {
         return Piece{size_t(part.data() - _text.data()), part.size()};
      };
      _fields.push_back(
         {piece(Trimmed(line.substr(0, colon))), piece(Trimmed(line.substr(colon + 1)))});
   }

   std::ranges::sort(_fields, [this](Field const& a, Field const& b) {
      int const order = CompareIgnoringCase(Text(a.name), Text(b.name));
      // The sort isn't stable. The place in _text decides between equal names, so the first in the
      // head stays first and is the one kept.
      return order != 0 ? order < 0 : a.name.begin < b.name.begin;
   });
}

void Header::TakeCookies(bool response) {
   auto const found = Find(response ? kSetCookie : kCookie);
   for (Field const& field : found) {
      ParseCookieHeaderString(std::string(Text(field.value)), response,
                              [this](Cookie* cookie) { AddCookie(cookie); });
      // A request's further Cookie fields are not read, but the erase below removes them with the
      // first.
      if (!response) break;
   }
   _fields.erase(found.begin(), found.end());
}

void ClientResponseHeader::FromString(std::string const& text) {
   std::string_view rest = text;
   if (text.find(kLineEnd) == text.npos) throw MalformedHeaderException("status not found");
   std::string_view status = TakeLine(rest);
   status.remove_prefix(status.find(' ') + 1);  // all of it stays when there is no blank
   status = status.substr(0, status.find(' '));
   _responseCode = GetResponseCodeInfo(StringUtil::ParseInt(std::string(Trimmed(status))));
   // The framing needs the status line for version and status, so it is scanned from `text` and
   // not from `rest`.
   ReadFields(rest, true, ScanResponseHead(text));
}

}
