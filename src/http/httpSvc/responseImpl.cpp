/*
 * Collects what handlers say about an answer, and builds errors, redirects and login challenges
 * from the same calls. The setters here throw once the head is out. ResetStream begins the next
 * answer on the same object, while Reset starts the current one over.
 */
#include "http/httpSvc/responseImpl.h"

#include <tavrik/assert.h>

#include "http/http/httpHeaderConstants.h"

// The head: what handlers say about the answer. How it goes out is in responseOutput.cpp.
namespace Tavrik::Http {

void ResponseImpl::ResetStream(System::Stream* stream) {
   _stream.Reset(stream);
   if (_buffer) _buffer->Clear();
   _output.ResetStream(stream);
   _session.Reset();
   _useAuthenticatedTimeout = false;
   // Without a new stream the state stays as it is, so a late Write to a completed answer still
   // throws.
   if (!stream) return;
   _isClosed = false;
   _header->ClearHeader();
   InternalReset();
}

// Cookies and fields set earlier survive this; only ResetStream clears them. As _isPrepared is
// false again, the next output asks for the client's capabilities and the block size anew.
void ResponseImpl::InternalReset() {
   _header->SetResponseCode(ResponseCode::Ok);
   _header->SetContentLength(-1);
   if (_buffer) _buffer->Clear();
   _bytesProcessed = 0;
   _isPrepared = false;
   _currState = RESPONSE_ACCEPT_HEADER;
}

void ResponseImpl::Reset() {
   if (IsHeaderSent()) throw IOException("IO error: Data already transmitted; cannot reset.");
   InternalReset();
}

void ResponseImpl::VerifyHeaderUnsent() const {
   if (IsHeaderSent()) throw IOException("IO error: Header already sent to client.");
}

void ResponseImpl::AddCookie(Cookie* cookie) {
   VerifyHeaderUnsent();
   _header->AddCookie(cookie);
}

void ResponseImpl::SetHeader(std::string const& name, std::string const& value) {
   VerifyHeaderUnsent();
   _header->SetField(name, value);
}

void ResponseImpl::SetCacheResponse(bool cache) {
   VerifyHeaderUnsent();
   _header->SetCacheResponse(cache);
}

void ResponseImpl::SetContentType(std::string const& type, std::string const& charset) {
   VerifyHeaderUnsent();
   _header->SetContentType(type, charset);
}

void ResponseImpl::SetContentLength(int64_t length) {
   VerifyHeaderUnsent();
   TAVRIK_LOG(GetLogger(), trivia, "HTTP Response: Setting Content-Length: %1", length);
   _header->SetContentLength(length);
}

void ResponseImpl::SetKeepAlive(bool keepAlive) {
   TAVRIK_LOG(GetLogger(), trivia, "HTTP Response: SetKeepAlive(%1)", keepAlive);
   VerifyHeaderUnsent();
   _header->SetKeepAlive(keepAlive);
}

bool ResponseImpl::IsAuthenticated() const {
   Ref<SessionAuthData> authData;
   if (_session) _session->GetAuthData(authData);
   return !!authData;
}

// The complete answers.

void ResponseImpl::SendError(ResponseCode::Info const& code, std::string const& message) {
   // With the length announced, Write completes the answer itself when the last byte of the
   // message is in, and Complete then returns at once. For an empty message Write does nothing,
   // and Complete sends the head alone.
   VerifyHeaderUnsent();
   Reset();
   SetKeepAlive(false);
   SetStatusCode(code);
   SetContentType("text/plain", {});
   SetContentLength(message.size());
   Write(message.data(), int(message.size()));
   Complete();
}

void ResponseImpl::SendRedirect(std::string const& location) {
   VerifyHeaderUnsent();
   Reset();
   SetKeepAlive(false);
   SetStatusCode(ResponseCode::SeeOther);
   SetHeader(HttpHeaderConstants::kLocation, location);
   SetContentLength(0);
   Complete();
}

// Keep-alive stays as it is, unlike in the two above, so the client can repeat its request with a
// login on the same connection.
void ResponseImpl::SendBasicAuthChallenge(std::string const& realm) {
   Reset();
   SetStatusCode(ResponseCode::Unauthorized);
   SetHeader("WWW-Authenticate", "Basic realm=\"" + realm + '"');
   SetContentLength(0);
   Complete();
}

}
