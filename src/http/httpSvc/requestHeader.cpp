/*
 * Turns the text of a head into method, version, path and fields. FromString reads the first line
 * itself and leaves the rest to Header. It doesn't reset the path, method and version first:
 * RequestImpl::ResetStream calls ClearHeader between requests.
 */
#include "http/httpSvc/requestHeader.h"

#include <algorithm>
#include <utility>

#include <tavrik/http/url.h>

#include "http/http/headText.h"
#include "http/http/httpHeaderConstants.h"

namespace Tavrik::Http {

using namespace HttpHeaderConstants;

void RequestHeader::ClearHeader() {
   Header::ClearHeader();
   _path.clear();
   _method = HttpMethod::Get;
   _version = kHttp10Version;
}

void RequestHeader::FromString(std::string_view head) {
   std::string_view fields = head;
   ReadRequestLine(TakeLine(fields));
   ReadFields(fields, false, ScanRequestHead(head));
   // Has to come after ReadFields, or a length field could overwrite it.
   if (GetFraming().IsChunked()) _contentLength = -1;  // whatever a field says
}

// Clients may rely on it: what follows the letters of the method counts as the path, and the
// version may stand anywhere.
void RequestHeader::ReadRequestLine(std::string_view line) {
   static constexpr std::pair<std::string_view, HttpMethod> kMethods[] = {
      {kGet, HttpMethod::Get},   {kPut, HttpMethod::Put},       {kPost, HttpMethod::Post},
      {kHead, HttpMethod::Head}, {kDelete, HttpMethod::Delete}, {kConnect, HttpMethod::Connect}};
   auto const method = std::find_if(std::begin(kMethods), std::end(kMethods),
                                    [&](auto& known) { return line.starts_with(known.first); });
   if (method == std::end(kMethods)) throw NotSupportedException();
   _method = method->second;
   _version = line.find(kHttp11) != line.npos ? kHttp11Version : kHttp10Version;

   std::string_view path = line.substr(method->first.size());
   // With nothing but blanks the search gives npos; the minimum then leaves an empty path.
   path.remove_prefix(std::min(path.find_first_not_of(" \t\r\n"), path.size()));
   // Cut before decoding, so an encoded blank stays in the path: " /a%20b HTTP/1.1" gives "/a%20b"
   // and then "/a b".
   path = path.substr(0, path.find(' '));
   _path = URLDecode(path);
}

bool RequestHeader::GetCookie(std::string const& name, Ref<Cookie>& cookie) const {
   // Names are compared exactly, letter case included.
   auto const found = std::find_if(_cookies.begin(), _cookies.end(),
                                   [&](auto& candidate) { return candidate->GetName() == name; });
   if (found == _cookies.end()) return false;
   cookie = *found;
   return true;
}

}
