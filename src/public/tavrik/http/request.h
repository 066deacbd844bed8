#pragma once

#include <cstdint>
#include <string>
#include <typeinfo>

#include <tavrik/exception.h>
#include <tavrik/functor.h>
#include <tavrik/reader.h>
#include <tavrik/system/bindingInfo.h>

namespace Tavrik::Http {

class Cookie;

// A message that can't be understood. The server answers 400 with the text.
TAVRIK_EXCEPTION(MalformedHeaderException, Exception, "");

// One HTTP request, as its handler sees it: the head, and the body as a source of bytes. It lives
// as long as somebody holds a reference to it or to its response. One thread uses it at a time.
//
// Who doesn't read the body to its end costs the client its connection, nothing else.
class TAVRIK_API Request : public virtual Reader {
public:
   using ReadFunctor = Functor<void, Request*, Exception*, unsigned int>;

   // Waits for the next bytes of the body; -1 at its end. Throws when the client closes the
   // connection before that, a CanceledException when the thread pool shuts down meanwhile, and a
   // MalformedHeaderException when the body's chunks make no sense.
   int Read(char* buffer, int length) override = 0;
   // Does nothing.
   void Close() override = 0;

   // The length that the client has announced; -1 or false (and `length` stays) when there is none,
   // as for a body in chunks.
   virtual int64_t GetContentLength() = 0;
   virtual bool GetContentLength(int64_t& length) = 0;
   // Decoded, with the query.
   virtual std::string GetPath() = 0;
   // The first cookie of this name.
   virtual bool GetCookie(std::string name, Ref<Cookie>& cookie) = 0;
   // The client waits for Response::SendContinue, or for an answer, before it sends the body.
   virtual bool IsContinueExpected() = 0;
   virtual bool IsChunkedEncoded() = 0;
   // 0x100 or 0x110, for HTTP/1.0 and HTTP/1.1.
   virtual int GetHttpVersion() = 0;
   // Any letter case. False, and `value` stays, when the client has not sent the field.
   virtual bool GetHeader(std::string const& name, std::string& value) = 0;
   // What the client asks for, whatever its version.
   virtual bool GetKeepAlive() = 0;
   // The user and password of a Basic authorization. False, and both stay, when there is none.
   virtual bool GetAuthorization(std::string& user, std::string& password) = 0;
   // Of the client's connection; see Stream::GetBindingInfo.
   virtual void GetBindingInfo(std::type_info const& type, Ref<System::BindingInfo>& local,
                               Ref<System::BindingInfo>& peer) = 0;

   // Like Read, but holds no thread while the client is slow. Call it on a thread that is enlisted
   // in a thread pool. The functor runs once, on a worker: with the number of bytes, 0 at the end
   // of the body, or an exception that is borrowed for the call. It may read on. One read at a
   // time.
   virtual void AsyncRead(char* buffer, unsigned int length, ReadFunctor const& done) = 0;
};

}
