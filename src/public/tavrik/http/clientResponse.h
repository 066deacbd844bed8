#pragma once

#include <string>

#include <tavrik/exception.h>
#include <tavrik/http/responseCode.h>
#include <tavrik/reader.h>

namespace Tavrik::Http {

// The server has closed the connection before the end of the body that it had announced.
TAVRIK_EXCEPTION(TruncatedResponseException, Exception, "");

// A server's answer, with any status: its head, and the body as a source of bytes. One thread uses
// it at a time.
//
// Read waits for the server, without a timeout: a body that trickles for ever holds its thread.
// When the thread pool shuts down, a wait ends after a second; only one on a host program's own
// kind of stream goes on. Read gives -1 at the end of the body; an empty body, and one that ends
// with the connection, give 0 once before. It throws TruncatedResponseException,
// InvalidStateException for broken chunks and for a trailer of 10 KB or more, and what the
// connection throws; after that, and after a Close in the middle of the body, always
// InvalidStateException.
//
// Close, or the end of the response, hands the connection back to its pool when the thread is
// enlisted and the answer is known to be over: chunks or a length above 0 were read to their end,
// nothing came behind them, the head left no doubt, and the server doesn't mean to close. Every
// other connection is closed.
class TAVRIK_API ClientResponse : public virtual Reader {
public:
   // The reason is the library's own, not the one that was received.
   virtual ResponseCode::Info const& GetResponseCode() const = 0;
   // The first field of this name, in any letter case. Set-Cookie fields have gone into the cookie
   // store. False, and `value` stays, when there is none.
   virtual bool GetHeader(std::string const& name, std::string& value) const = 0;
};

}
