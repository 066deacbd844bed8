#pragma once

#include <string>
#include <string_view>

#include <tavrik/http/httpMethod.h>

#include "http/http/header.h"

namespace Tavrik::Http {

// The head of a request: its first line, and the fields.
class RequestHeader : public Header {
public:
   static constexpr int kHttp10Version = 0x100;
   static constexpr int kHttp11Version = 0x110;

   // Nothing of the last request remains.
   void ClearHeader();
   // Lines end with CR LF. Throws NotSupportedException for an unknown method, and what
   // Header::FromString throws.
   void FromString(std::string_view head);

   HttpMethod GetMethod() const { return _method; }
   int GetVersion() const { return _version; }
   // Decoded, with the query.
   std::string const& GetPath() const { return _path; }
   // The first cookie of this name. False, and `cookie` stays, when there is none.
   bool GetCookie(std::string const& name, Ref<Cookie>& cookie) const;

private:
   void ReadRequestLine(std::string_view line);

   std::string _path;
   HttpMethod _method = HttpMethod::Get;
   int _version = kHttp10Version;
};

}
