/*
 * Sends a request and reads the head of its answer, either in the caller's thread or through
 * callbacks on workers. Both ways take a connection from the pool, write the request piece by
 * piece from one buffer, then reuse that buffer for the answer until its head is complete; the
 * response then takes over the stream. If the first write fails, the request is rewound and tried
 * once more on another connection. The asynchronous send moves through its states under its lock,
 * keeps the first outcome, and calls the user's functor at most once, with the lock released.
 */
#include "http/httpClient/send.h"

#include <algorithm>
#include <thread>

#include <tavrik/finally.h>
#include <tavrik/formatter.h>
#include <tavrik/system/clock.h>
#include <tavrik/system/guard.h>

#include "http/httpClient/clientRequest.h"
#include "http/httpClient/pooledConnection.h"
#include "main/logger/defaultLogger.h"
#include "posix/pool/shutdownPatience.h"

namespace Tavrik::Http {

using Service::HoldDefaultLogger;
using System::Guard;
using Send = AsyncSendRequestHelper;

SendSteps::SendSteps(HttpConnectionPool* pool, ConnectionSpec* spec, CookieStore* cookieStore,
                     ClientRequest* request)
   : _pool(pool), _spec(spec), _cookieStore(cookieStore), _request(request) {}

// An empty request and one that has been read before both count as length 0 and are refused, so a
// retry must rewind first.
int SendSteps::BeginRequest() {
   int const length = HasBeenRead(*_request) ? 0 : BufferRequest();
   if (length == 0) throw InvalidArgumentException();
   return length;
}

// A full buffer means that more may follow: a request of exactly kMaxResponseHead bytes gives that
// length first and 0 on the next call.
int SendSteps::BufferRequest() {
   int length = 0;
   while (length < kMaxResponseHead) {
      int const count = _request->Read(_buffer + length, kMaxResponseHead - length);
      if (count < 0) break;
      length += count;
   }
   return length;
}

Ref<System::Stream> SendSteps::GetConnection(bool isRetry) {
   if (isRetry) _pool->PurgeConnections(_spec.Get());  // the others may be as stale
   Ref<System::Stream> stream;
   _pool->GetConnection(_spec.Get(), stream);
   return stream;
}

void SendSteps::Rewind(Exception const& error) {
   TAVRIK_LOG(HoldDefaultLogger(), info, "Failed to send request. Retrying. Error: %1",
              error.what());
   _request->Rewind();
}

Ref<ClientResponse> SendSteps::TakeAnswer(System::Stream* stream, int count) {
   if (count == 0)
      throw MalformedHeaderException(MessageFormatter::ASPrint(
         "Remote server closed connection after %1 response bytes read", _received));
   _received += count;
   std::string_view const received(_buffer, _received);
   // The scan comes before the size check, so a head that ends on the buffer's last byte still
   // counts. What has been received behind the head goes to the response.
   Ref<ClientResponseHeader> const header = _scanner.Scan(received);
   if (header)
      return MakeClientResponse(stream, _pool.Get(), _cookieStore.Get(), header.Get(),
                                received.substr(_scanner.GetSize()));
   if (_received == kMaxResponseHead) throw MalformedHeaderException("Header was too big");
   return nullptr;
}

std::unique_ptr<Exception> SendSteps::Explain(Exception const& error) const {
   TAVRIK_LOG(HoldDefaultLogger(), trivia, "Setting error: %1", error.what());
   // The same outcome, whether the pool's end meets a wait or refuses the next step.
   return std::unique_ptr<Exception>(_threadPool->IsShuttingDown() ? new CanceledException
                                                                   : error.Clone());
}

void SyncSend::Run(Ref<ClientResponse>& out) {
   int length = BeginRequest();
   try {
      Ref<System::Stream> const stream = SendFirst(length);
      // Any error up to Dismiss closes the stream; after that it belongs to the response.
      Finally close([&] { stream->Close(); });
      while ((length = BufferRequest())) Write(*stream, length);
      Ref<ClientResponse> response;
      while (!response) response = TakeAnswer(stream.Get(), Read(*stream));
      close.Dismiss();
      out = response;
   } catch (Exception const& error) {
      Explain(error)->Throw();
   }
}

// Makes two attempts at most. Only the first piece is covered: once it is written, a later failure
// goes straight to Run's caller.
Ref<System::Stream> SyncSend::SendFirst(int length) {
   for (bool isRetry = false;; isRetry = true) {
      Ref<System::Stream> const stream = GetConnection(isRetry);
      try {
         LetStopEnd(*stream);
         Write(*stream, length);
         return stream;
      } catch (Exception const& error) {
         stream->Close();
         if (isRetry || _threadPool->IsShuttingDown()) throw;
         Rewind(error);
      }
      length = BeginRequest();
   }
}

// The library's own streams look after themselves.
void SyncSend::LetStopEnd(System::Stream& stream) {
   auto const* const pooled = dynamic_cast<Cnx*>(&stream);
   if (pooled && !pooled->IsForeign()) return;
   _foreignWait.emplace(stream, System::ForeignWait::ForServer);
   if (_threadPool->IsShuttingDown()) throw CanceledException();
}

void SyncSend::Write(System::Stream& stream, int length) {
   System::ShutdownPatience const none(0);
   stream.Write(_buffer, length);
}

int SyncSend::Read(System::Stream& stream) {
   System::ShutdownPatience const none(0);
   return stream.Read(_buffer + _received, kMaxResponseHead - _received);
}

void Send::Start() {
   {
      Guard guard(*this);
      Try();
      if (_state != STATE_DONE) return;
   }
   // Goes through a worker, so the functor isn't called from inside Start.
   ScheduleComplete();
}

void Send::Try() {
   int const length = BeginRequest();
   // Read before the lock is let go below, since a Cancel in between may set STATE_DONE.
   bool const isRetry = _state == STATE_RETRYING;
   Ref<System::Stream> stream;
   try {
      System::Unguard unguard(*this);
      stream = GetConnection(isRetry);
   } catch (Exception const& error) {
      SetError(error);
      return;
   }
   _stream = stream;
   // The send was cancelled while the lock was open: SetError had no stream to drop then, so this
   // one is closed here.
   if (_state == STATE_DONE) return DropStream();
   auto* const pooled = dynamic_cast<Cnx*>(_stream.Get());
   if (pooled && length < kMaxResponseHead)
      WriteWhole(*pooled, length);
   else
      StartWrite(0, length);
}

// Most requests go out at once, and no worker has to be woken to learn that.
void Send::WriteWhole(Cnx& connection, int length) {
   try {
      int const written = int(connection.WriteSome({_buffer, size_t(length)}));
      // If 200 of 500 bytes went out, the other 300 follow asynchronously; a foreign stream
      // reports 0 and leaves them all.
      if (written < length) return StartWrite(written, length);
      Written();
   } catch (Exception const& error) {
      // The lock is held here and WriteCb takes it, so the failure arrives there from a worker,
      // like that of an asynchronous write.
      _threadPool->ScheduleIOCompletion(
         error.Clone(), 0, [self = Ref<Send>(this), stream = _stream](Exception* failure, int) {
            self->WriteCb(stream.Get(), failure);
         });
   }
}

void Send::StartWrite(int begin, int end) {
   _stream->AsyncWrite(_buffer + begin, end - begin, MakeFunctor(this, &Send::WriteCb));
}

void Send::StartRead() {
   _stream->AsyncRead(_buffer + _received, kMaxResponseHead - _received,
                      MakeFunctor(this, &Send::ReadHeaderCb));
}

// The frame of both callbacks: the step runs under the lock, an exception from it becomes the
// send's error, and Complete comes after the lock is released.
template <class Step>
void Send::Continue(System::Stream* stream, Exception* error, Step const& step) {
   {
      Guard guard(*this);
      if (_stream != stream) return;  // it has been given up
      try {
         if (error)
            RetryOrSetError(*error);
         else
            step();
      } catch (Exception const& thrown) {
         SetError(thrown);
      } catch (std::exception const& thrown) {
         SetError(Exception(thrown.what()));
      }
      if (_state != STATE_DONE) return;
   }
   Complete();
}

void Send::WriteCb(System::Stream* stream, Exception* error) {
   Continue(stream, error, [this] { Written(); });
}

void Send::ReadHeaderCb(System::Stream* stream, Exception* error, int count) {
   Continue(stream, error, [&] { ReadHeaderImpl(count); });
}

// Comes round after each finished piece. The first one ends the chance of a retry; when no piece
// is left, the buffer is free for the answer.
void Send::Written() {
   _state = STATE_WORKING;
   if (int const length = BufferRequest())
      StartWrite(0, length);
   else
      StartRead();
}

void Send::ReadHeaderImpl(int count) {
   _response = TakeAnswer(_stream.Get(), count);
   if (!_response) return StartRead();
   // Let go without Close, as the response uses it now.
   _stream.Reset();
   _state = STATE_DONE;
   Broadcast();
}

// Once a write has gone out, the server may have acted on the request.
void Send::RetryOrSetError(Exception const& error) {
   if (_state != STATE_TRYING) {
      SetError(error);
      return;
   }
   _state = STATE_RETRYING;
   DropStream();
   Rewind(error);
   Try();
}

// False when the send was over.
bool Send::SetError(Exception const& error) {
   if (_state == STATE_DONE) {
      TAVRIK_LOG(HoldDefaultLogger(), trivia, "Ignoring secondary error: %1", error.what());
      return false;
   }
   _error = Explain(error);
   _state = STATE_DONE;
   Broadcast();
   DropStream();
   return true;
}

void Send::DropStream() {
   // The member is emptied before Close, so that callbacks still to come for this stream fail the
   // test in Continue.
   if (Ref<System::Stream> const stream = std::move(_stream)) stream->Close();
}

void Send::ScheduleComplete() {
   _threadPool->ScheduleIOCompletion(
      nullptr, 0, [self = Ref<Send>(this)](Exception*, int) { self->Complete(); });
}

void Send::Complete() {
   UserAgent::SendFunctor done;
   {
      Guard guard(*this);
      // A Cancel while a retry is connecting can lead here twice; the swap leaves the functor to
      // whoever comes first. Error and response are read without the lock below, as they don't
      // change after STATE_DONE.
      done.Swap(_done);
   }
   if (!done.IsNull()) done.Invoke(_error.get(), _response.Get(), this);
}

bool Send::Cancel() {
   {
      Guard guard(*this);
      if (!SetError(CanceledException())) return false;
   }
   ScheduleComplete();
   return true;
}

// A server nearby answers in less time than sleeping and being woken take.
void Send::LookOutForEnd() const {
   constexpr int64_t kSleepless = 100;  // microseconds
   int64_t const end = System::GetMonotonicTime() + kSleepless;
   while (_state != STATE_DONE && System::GetMonotonicTime() < end) std::this_thread::yield();
}

// Throws when the time is over, and when the pool shuts down: it may complete nothing any more, and
// be waiting for this thread.
void Send::AwaitEnd(int64_t microseconds) {
   constexpr int64_t kLookAfter = 500000;
   int64_t const start = System::GetMonotonicTime();
   while (_state != STATE_DONE) {
      if (_threadPool->IsShuttingDown()) throw CanceledException();
      // A limit of 1200000 microseconds is waited for in pieces of about 500000, 500000 and
      // 200000, then it throws; a limit of 0 throws at once unless the send is over. The pieces
      // let a shutdown be noticed within about half a second.
      int64_t const left =
         microseconds < 0 ? kLookAfter : microseconds - (System::GetMonotonicTime() - start);
      if (left <= 0) throw TimeoutException();
      TimedWait(std::min(left, kLookAfter));
   }
}

Ref<ClientResponse> Send::WaitForResponse(int64_t microseconds) {
   if (microseconds == -1) LookOutForEnd();
   bool hasEndedIt = false;
   {
      Guard guard(*this);
      if (_state != STATE_DONE && microseconds < -1) throw InvalidArgumentException();
      try {
         AwaitEnd(microseconds);
      } catch (Exception const& error) {
         // Running out of time ends the send itself: the stream is closed, and later waits get the
         // same error.
         hasEndedIt = SetError(error);
      }
   }
   if (hasEndedIt) ScheduleComplete();
   if (_error) _error->Throw();
   return _response;
}

}
