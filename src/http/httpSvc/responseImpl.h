#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include <tavrik/http/response.h>
#include <tavrik/session.h>
#include <tavrik/system/mutex.h>
#include <tavrik/system/stream.h>

#include "http/http/charBuffer.h"
#include "http/httpSvc/exchange.h"
#include "http/httpSvc/outputQueue.h"
#include "http/httpSvc/responseHeader.h"

namespace Tavrik::Http {

// Writes answers to streams, one at a time. A block of the body goes out together with the head and
// the chunk line in front of it, in one write.
//
// What the client doesn't take at once stays in the output queue. Write waits until that is out
// too, unless too many workers would; nobody waits for the end of an answer. Both as long as the
// queues have room.
class ResponseImpl : public System::LockableObjectImpl, public virtual Response {
public:
   explicit ResponseImpl(Exchange* exchange) : _exchange(exchange) {}

   void IncRef() override { _exchange->IncRef(); }
   void DecRef() override { _exchange->DecRef(); }

   void Write(char const* data, int length) override;
   void Close() override;
   void AddCookie(Cookie* cookie) override;
   void SetHeader(std::string const& name, std::string const& value) override;
   void SendError(ResponseCode::Info const& code) override { SendError(code, {}); }
   void SendError(ResponseCode::Info const& code, std::string const& message) override;
   void SendRedirect(std::string const& location) override;
   void SendBasicAuthChallenge(std::string const& realm) override;
   void SendContinue() override;
   void SetCacheResponse(bool cache) override;
   void SetContentType(std::string const& type, std::string const& charset) override;
   void SetContentLength(int64_t length) override;
   void SetChunkedEncodingAllowed() override {}
   void Complete() override;
   void FlushToStream() override;
   bool IsResponseComplete() const override { return _currState >= RESPONSE_LAST_BLOCK_SENT; }
   bool IsHeaderSent() const override { return _currState != RESPONSE_ACCEPT_HEADER; }
   void SetStatusCode(ResponseCode::Info const& code) override { _header->SetResponseCode(code); }
   void SetSession(Session* session) override { _session.Reset(session); }
   Session* GetSession() const override { return _session.Get(); }
   void Reset() override;
   void UseAuthenticatedTimeout() override { _useAuthenticatedTimeout = true; }

   // Write for those who can go on later: no thread waits for the client, as long as `length` is no
   // more than a block. True: write on. False: `next` will run, on a worker, when the client has
   // taken what there is.
   bool WriteSome(char const* data, int length, Functor<void> const& next);
   // True: everything is out. False: `next` will run, on a worker, when it is.
   bool SendRest(Functor<void> const& next);

   // Begins a new answer. A null stream lets go of the last one, which stays complete.
   void ResetStream(System::Stream* stream);
   void SetKeepAlive(bool keepAlive);
   bool GetKeepAlive() const { return _header->GetKeepAlive(); }
   // Somebody has logged in to the response's session.
   bool IsAuthenticated() const;

private:
   enum State {
      RESPONSE_ACCEPT_HEADER,  // nothing is out
      RESPONSE_ACCEPT_WRITE_CHUNKED,
      RESPONSE_ACCEPT_WRITE,  // the body goes out as it is
      RESPONSE_LAST_BLOCK_SENT,
      RESPONSE_COMPLETE  // and the exchange knows
   };

   Ref<Service::Logger> const& GetLogger() const { return _exchange->GetHttpSvcConfig()._logger; }
   void VerifyHeaderUnsent() const;
   void InternalReset();
   void ApplyTimeout();
   void PrepareToWrite();

   size_t GetBuffered() const;
   void AppendToBuffer(std::string_view data);
   void Accept(char const* data, int length);
   // Sends what is buffered, and then `data`. With the last block the body ends.
   void FlushInt(bool lastBlock, std::string_view data = {});
   void AppendHead(bool lastBlock);
   void Transmit(std::string_view data, std::string_view footer);
   int64_t GetCommonLimit() const;
   bool CanSend() const { return !_isClosed && _output.IsUsable(); }
   void VerifyClientStays();
   void Finish();

   Exchange* const _exchange;
   Ref<ResponseHeader> const _header = MakeRef<ResponseHeader>();
   Ref<System::Stream> _stream;
   Ref<Session> _session;
   bool _useAuthenticatedTimeout = false;

   State _currState = RESPONSE_ACCEPT_HEADER;
   std::atomic<bool> _isClosed = false;
   int64_t _bytesProcessed = 0;

   // Known from the first output on.
   bool _isPrepared = false;
   ClientCapabilities _clientCaps;
   bool _isHead = false;        // answers a HEAD request: the body is only counted
   bool _buffersWhole = false;  // the client needs a length, and we don't know it yet
   size_t _blockSize = 0;

   // These keep some memory from one answer to the next.
   std::string _front;  // the head and the chunk line of a block
   std::unique_ptr<DynamicCharBuffer> _buffer;
   std::vector<std::string_view> _pieces;  // of a block

   OutputQueue _output;
};

// The same for any response. A host program's own kind can only wait.
bool WriteSome(Response& response, char const* data, int length, Functor<void> const& next);

}
