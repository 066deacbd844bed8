#pragma once

#include <cstdint>
#include <string>

#include <tavrik/ref.h>
#include <tavrik/writer.h>

namespace Tavrik {

class Session;

}

namespace Tavrik::Http {

class Cookie;

namespace ResponseCode {
struct Info;
}

// The answer to one request. A handler sets the head, writes the body and calls Complete, or lets
// one of the Send... operations do it all; at once or later, on any thread, one thread at a time.
// Whoever drops the last reference to request and response without having completed the response
// closes the connection.
//
// Up to a block of the body is held back. An answer that fits goes out whole, with its length. A
// longer one goes out in chunks, or, to a client that knows no chunks, until the connection closes;
// unless SetContentLength has announced its length.
//
// Writing waits for slow clients. Completing doesn't, and the rest follows by itself, until the
// answers of the process keep twice "maxBufferedResponseBytes" that way: then it waits too. On a
// thread that is not enlisted in a thread pool it always does.
//
// When more than half of the pool's workers for I/O, or of those for work items and timers, would
// wait for clients, Write doesn't wait either: the rest is kept too, and follows with the next
// block. One unfinished answer may take half of that memory. When none is left and other work needs
// the workers, the slowest clients lose their connections, and the call throws a TimeoutException.
//
// FlushToStream always waits, so a handler that flushes holds its thread. Over a host program's own
// kind of stream a client loses its connection by the write timeout only.
//
// The head is out with the first block. Changing it afterwards is refused with an IOException.
// Writing to a client that has left throws, and nothing more can be sent. Catch that in timers and
// other work of the thread pool, which would log it as a panic.
class TAVRIK_API Response : public virtual Writer {
public:
   // Appends to the body. With the last byte of the announced length the response is complete.
   void Write(char const* data, int length) override = 0;
   // Ends the connection at once: what has been held back is not sent.
   void Close() override = 0;

   virtual void AddCookie(Cookie* cookie) = 0;
   // Takes the place of a field with the same name. Line breaks and NUL in name or value are an
   // InvalidArgumentException.
   virtual void SetHeader(std::string const& name, std::string const& value) = 0;

   // These are complete answers. They drop what has been written, as Reset does.
   virtual void SendError(ResponseCode::Info const& code) = 0;
   // The message is the body, as plain text.
   virtual void SendError(ResponseCode::Info const& code, std::string const& message) = 0;
   virtual void SendRedirect(std::string const& location) = 0;
   virtual void SendBasicAuthChallenge(std::string const& realm) = 0;

   // Lets a client that expects it (Request::IsContinueExpected) send the body. Waits only for one
   // that neither reads its earlier answers nor has begun to send.
   virtual void SendContinue() = 0;

   // False: the client must ask again each time.
   virtual void SetCacheResponse(bool cache) = 0;
   // The character set may be empty.
   virtual void SetContentType(std::string const& type, std::string const& charset) = 0;
   // The answer to a HEAD request announces it too, and sends nothing of what is written.
   virtual void SetContentLength(int64_t length) = 0;
   // Does nothing: the response knows what its client understands.
   virtual void SetChunkedEncodingAllowed() = 0;

   // Sends the rest. A second call does nothing.
   virtual void Complete() = 0;
   // Sends what has been held back, unless the client needs to know the length first. For a HEAD
   // request that is the head; later calls throw when the client has left.
   virtual void FlushToStream() = 0;
   virtual bool IsResponseComplete() const = 0;
   virtual bool IsHeaderSent() const = 0;
   // 200 until it is set. The reason is copied.
   virtual void SetStatusCode(ResponseCode::Info const& code) = 0;

   // The session that the request belongs to. Its timeouts apply to the connection from now on.
   virtual void SetSession(Session* session) = 0;
   // Borrowed; may be null.
   virtual Session* GetSession() const = 0;
   // Drops status and body, as long as nothing has been sent. Fields and cookies stay.
   virtual void Reset() = 0;
   // The longer write timeout, though there is no session.
   virtual void UseAuthenticatedTimeout() = 0;
};

// How much the responses of the whole process hold back from now on: 102,400 bytes at first. A size
// of 544 or less ends the process.
TAVRIK_API void SetBufferSize(unsigned int newSize);

}
