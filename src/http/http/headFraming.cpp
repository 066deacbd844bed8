/*
 * Finds out from a head's text how the end of the body is announced, and whether others might read
 * it otherwise. The Scan functions give the fields to a FieldScanner, which collects length,
 * codings and connection options field by field and evaluates length and codings once all are
 * seen. Doubts only set isUnclear and the reading goes on generously; contradictions and bad
 * numbers also set a fault. A FieldText points into the head, which must outlive it.
 */
#include "http/http/headFraming.h"

#include <algorithm>
#include <charconv>

#include "http/http/headText.h"
#include "http/http/httpHeaderConstants.h"

namespace Tavrik::Http {

using namespace HttpHeaderConstants;
using Coding = HeadFraming::Coding;

namespace {

constexpr std::string_view kBlanks = " \t";

bool IsDigits(std::string_view text) {
   return !text.empty() && std::ranges::all_of(text, [](char c) { return '0' <= c && c <= '9'; });
}

// The only white space that everybody passes over.
std::string_view WithoutBlanks(std::string_view text) {
   // For nothing but blanks both searches give npos: min then takes all of the text off, and npos
   // + 1 is 0.
   text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
   return text.substr(0, text.find_last_not_of(kBlanks) + 1);
}

bool ListHas(std::string_view list, std::string_view word) {
   for (size_t comma; (comma = list.find(',')) != list.npos; list.remove_prefix(comma + 1)) {
      if (EqualIgnoringCase(Trimmed(list.substr(0, comma)), word)) return true;
   }
   return EqualIgnoringCase(Trimmed(list), word);
}

class FieldScanner {
public:
   HeadFraming Scan(std::string_view fields, bool isHttp11) {
      Expect(!HasBareLineBreak(fields));
      while (!fields.empty() && fields != kLineEnd) Take(TakeField(fields));
      // After a contradiction no length is parsed, so it stays -1.
      if (_length && !_framing.fault) ParseLength(*_length);
      if (_codings) ParseCodings(*_codings);
      Expect(!_codings || (isHttp11 && !_length));
      if (!isHttp11 && !_saysKeepAlive) _framing.closes = true;
      return _framing;
   }

private:
   void Expect(bool clear) { _framing.isUnclear = _framing.isUnclear || !clear; }

   void Fail(char const* fault) {
      _framing.isUnclear = true;
      if (!_framing.fault) _framing.fault = fault;
   }

   // Judges by the strict form but reads on by the generous one: "Content-Length : 5" is unclear
   // and still counts as 5, since Trimmed drops the blank before the colon.
   void Take(FieldText const& field) {
      Expect(field.hasColon && !field.name.empty() &&
             std::ranges::none_of(field.name, IsWhiteSpace) &&
             field.value.find('\n') == field.value.npos);
      if (!field.hasColon) return;
      std::string_view const name = Trimmed(field.name), value = Trimmed(field.value);
      if (EqualIgnoringCase(name, kContentLength)) {
         Expect(IsDigits(WithoutBlanks(field.value)));
         if (_length && _length != value) Fail("Contradicting values of Content-Length");
         _length = value;
      } else if (EqualIgnoringCase(name, kTransferEncoding)) {
         Expect(!_codings && WithoutBlanks(field.value) == value);
         if (_codings && _codings != value) Fail("Contradicting values of Transfer-Encoding");
         _codings = value;
      } else if (EqualIgnoringCase(name, kConnection)) {
         if (ListHas(value, kClose)) _framing.closes = true;
         if (ListHas(value, kKeepAlive)) _saysKeepAlive = true;
      }
   }

   // An empty text and a lone sign are 0.
   void ParseLength(std::string_view text) {
      bool const negative = text.starts_with('-');
      if (negative || text.starts_with('+')) text.remove_prefix(1);
      // from_chars alone would take the 12 of "12x". It would also accept a second sign: "--1" has
      // lost one "-" by now, and this check stops the other.
      if (!text.empty() && !IsDigits(text)) return Fail("Error formatting number");
      int64_t length = 0;
      auto const error = std::from_chars(text.data(), text.data() + text.size(), length).ec;
      // "-0" passes as 0. Out of range, from_chars leaves length at 0, so a huge negative number
      // gets the range fault below.
      if (negative && length != 0) return Fail("Content-Length is a negative value");
      if (error == std::errc::result_out_of_range) return Fail("Number range exception");
      _framing.length = length;
   }

   void ParseCodings(std::string_view list) {
      size_t const comma = list.rfind(',');
      // Without a comma rfind gives npos, and npos + 1 is 0, so the whole list is its last item.
      // Only the last coding decides whether the body comes in chunks.
      if (EqualIgnoringCase(WithoutBlanks(list.substr(comma + 1)), kChunked))
         _framing.coding = comma == list.npos ? Coding::Chunked : Coding::ChunkedAfterOthers;
      else
         _framing.coding = EqualIgnoringCase(list, kIdentity) ? Coding::Identity : Coding::Other;
   }

   HeadFraming _framing;
   std::optional<std::string_view> _length, _codings;
   bool _saysKeepAlive = false;
};

// "HTTP/1.1 200", and perhaps a reason.
int ParseStatus(std::string_view line) {
   if (!line.starts_with("HTTP/")) return 0;
   std::string_view code = line.substr(line.find(' ') + 1);
   code = code.substr(0, code.find(' '));
   int status = 0;
   if (code.size() == 3 && IsDigits(code)) std::from_chars(code.data(), code.data() + 3, status);
   return status >= 100 ? status : 0;
}

}

HeadFraming ScanFields(std::string_view fields) {
   return FieldScanner().Scan(fields, true);
}

HeadFraming ScanRequestHead(std::string_view head) {
   std::string_view const line = TakeLine(head);
   HeadFraming framing = FieldScanner().Scan(head, Trimmed(line).ends_with(kHttp11));
   // Scan looks for bare breaks only behind the first line, so that line is checked here. A
   // request can't end its body by closing, hence any coding without final chunks is unclear.
   if (!FitsOneLine(line) || (framing.coding != Coding::None && !framing.IsChunked()))
      framing.isUnclear = true;
   return framing;
}

HeadFraming ScanResponseHead(std::string_view head) {
   std::string_view const line = TakeLine(head);
   HeadFraming framing = FieldScanner().Scan(head, line.starts_with(kHttp11));
   framing.status = ParseStatus(line);
   if (!FitsOneLine(line) || framing.status == 0) framing.isUnclear = true;
   return framing;
}

bool HasBareLineBreak(std::string_view text, size_t from) {
   for (size_t i = from; i < text.size(); i++) {
      // True when an LF has no CR before it or a CR no LF behind it; the CR is noticed at the byte
      // after it. With "A\r" seen before and `from` = 2, an LF at 2 still finds its CR at 1.
      if ((text[i] == '\n') != (i > 0 && text[i - 1] == '\r')) return true;
   }
   return false;
}

FieldText TakeField(std::string_view& fields) {
   char const* const begin = fields.data();
   std::string_view line = TakeLine(fields);
   while (fields.starts_with(' ') || fields.starts_with('\t')) line = TakeLine(fields);
   // Spans from the first line to the end of the last continued one, with the CR LF between them:
   // "X: y\r\n b" has the value " y\r\n b", whose LF tells Take of the fold.
   std::string_view const field(begin, line.data() + line.size());
   size_t const colon = field.find(':');
   if (colon == field.npos) return {field, {}, false};
   return {field.substr(0, colon), field.substr(colon + 1), true};
}

std::optional<std::string_view> FindFieldInHead(std::string_view head, std::string_view name) {
   TakeLine(head);
   while (!head.empty()) {
      FieldText const field = TakeField(head);
      if (field.hasColon && EqualIgnoringCase(field.name, name)) return Trimmed(field.value);
   }
   return {};
}

}
