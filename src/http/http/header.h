#pragma once

#include <cstdint>
#include <optional>
#include <ranges>
#include <string>
#include <string_view>
#include <vector>

#include <tavrik/http/cookie.h>
#include <tavrik/http/request.h>
#include <tavrik/http/responseCode.h>
#include <tavrik/object.h>
#include <tavrik/ref.h>

#include "http/http/headFraming.h"

namespace Tavrik::Http {

// The fields of one message's head, with the length and the cookies that they announce. Names of
// fields are compared without regard to case. A block has no lock, and keeps its memory when it is
// cleared for the next message.
class Header : public ObjectImpl {
public:
   // The order of names: that of their lower-case forms.
   struct CaseInsensitiveStringCmp {
      bool operator()(std::string_view a, std::string_view b) const;
   };

   // The value of a field, valid until the block changes.
   std::optional<std::string_view> FindField(std::string_view name) const;
   // False, and `value` stays as it is, when there is no such field.
   bool GetField(std::string_view name, std::string& value) const;
   // Replaces a field of the same name. A line break or a zero byte in either text throws
   // InvalidArgumentException.
   void SetField(std::string_view name, std::string const& value);
   void RemoveField(std::string_view name);
   // Removes fields, length and cookies.
   void ClearHeader();
   // Appends "Name: value\r\n" for each field, in the order of the names.
   void AppendFields(std::string& head) const;

   // False, and `length` stays as it is, when the head announces none.
   bool GetContentLength(int64_t& length) const;
   int64_t GetContentLength() const;  // -1 when the head announces none
   // True for every transfer coding but "identity".
   bool IsChunkedTransferEncoding() const;
   // False only for "Connection: close", exactly so. The protocol's version is not considered.
   bool GetKeepAlive() const;

   // Of the text that was read last.
   HeadFraming const& GetFraming() const { return _framing; }

   void AddCookie(Cookie* cookie);

   // Adds the fields of a head without its first line and without the empty line at its end. Lines
   // end with CR LF; one that starts with a blank or tab continues the line before it. The first of
   // equal names counts. The cookies of `response`'s Set-Cookie fields, or else of the first Cookie
   // field, go from the fields into the list of cookies.
   //
   // Throws MalformedHeaderException when it isn't certain where the body ends: for a length that
   // is no number, negative or beyond 64 bits, and for fields that contradict each other.
   void FromString(std::string_view text, bool response);

protected:
   void ReadFields(std::string_view text, bool response, HeadFraming const& framing);

   int64_t _contentLength = 0;  // negative when the head announces none
   RefDeque<Cookie> _cookies;

private:
   // A piece of _text.
   struct Piece {
      size_t begin, size;
   };
   struct Field {
      Piece name, value;
   };
   using Fields = std::vector<Field>;

   std::string_view Text(Piece piece) const { return {_text.data() + piece.begin, piece.size}; }
   std::ranges::subrange<Fields::const_iterator> Find(std::string_view name) const;
   void ReadLines(std::string_view text);
   void TakeCookies(bool response);

   HeadFraming _framing;
   std::string _text;
   Fields _fields;  // ordered by name
};

// The head of a response as a client reads it.
class ClientResponseHeader : public Header {
public:
   // The status line and the fields. Throws MalformedHeaderException without a status line,
   // NumberFormatException or NotFoundException for a status that is no number or unknown.
   void FromString(std::string const& text);
   // The reason is our own, not the one that was received.
   ResponseCode::Info const& GetResponseCode() const { return _responseCode; }
   // Replaces `cookies`.
   void GetCookies(RefDeque<Cookie>& cookies) const { cookies = _cookies; }

private:
   ResponseCode::Info _responseCode{};
};

}
