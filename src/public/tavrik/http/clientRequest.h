#pragma once

#include <string>

#include <tavrik/http/httpMethod.h>
#include <tavrik/reader.h>
#include <tavrik/writer.h>

namespace Tavrik::Http {

// A request to be sent, held in memory. Set its fields and write its body; a user agent then reads
// it, head first. One thread uses it at a time, and nobody while it is being sent.
//
// The head is made at the first Read: the request line, the User-Agent line, Content-Length unless
// the body is empty, and the fields in the byte order of their names. From then on Write throws
// IOException. OPTIONS, HEAD and TRACE can't be sent: Read throws NotSupportedException.
class TAVRIK_API ClientRequest : public virtual Reader, public virtual Writer {
public:
   virtual std::string const& GetPath() = 0;
   // Replaces a field of exactly this name. A line break or a zero byte in either text throws
   // InvalidArgumentException.
   virtual void SetHeader(std::string const& name, std::string const& value) = 0;
   // For sending it again, with the fields as they are then. A body that has been read is final.
   virtual void Rewind() = 0;
   // Does nothing.
   void Close() override = 0;
};

// The path is sent as it is. A line break or a zero byte in it throws InvalidArgumentException.
TAVRIK_API void CreateHttpRequest(HttpMethod method, std::string const& path,
                                  Ref<ClientRequest>& out);

// For all requests of the process. The text is not copied; null restores the default.
// A whole line: "User-Agent: Zarvel-client/4.0.0\r\n".
TAVRIK_API void SetUserAgentHeader(char const* line);
// "HTTP/1.1"
TAVRIK_API void SetHttpVersion(char const* version);

}
