/*
 * Reads and throws away what is left of a request's body, within limits of size and time. Reads
 * follow one another through ReadDone while a timer runs beside them. Whichever ends first sets
 * _isOver under the lock and the other then does nothing, so `done` is called at most once.
 */
#include "http/http/discardBody.h"

#include <cstddef>
#include <cstdint>
#include <utility>

#include <tavrik/http/request.h>
#include <tavrik/http/response.h>
#include <tavrik/http/responseCode.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/nativeMutex.h>
#include <tavrik/system/threadPool.h>

#include "main/logger/defaultLogger.h"

namespace Tavrik::Http {

static constexpr size_t kMostBytes = 256 * 1024;
static constexpr int64_t kMostMicroseconds = 1'000'000;

namespace {

class Discarding : public ObjectImpl {
public:
   Discarding(Response* response, Functor<void, bool> const& done)
      : _response(response), _done(done) {}

   void Start(Request* request) {
      // Held until _timer is set, so a read that completes at once on another thread can't look at
      // _timer before it is there.
      System::Guard guard(_lock);
      Read(request);
      System::GetThreadPool()->ScheduleTimer(MakeFunctor(this, &Discarding::TimeIsOver),
                                             kMostMicroseconds, _timer);
   }

private:
   void Read(Request* request) {
      request->AsyncRead(_buffer, sizeof(_buffer), MakeFunctor(this, &Discarding::ReadDone));
   }

   void ReadDone(Request* request, Exception* error, unsigned int count) {
      {
         System::Guard guard(_lock);
         if (_isOver) return;
         _size += count;
         // A count of 0 ends the body. Full buffers of 4096 bytes reach the limit with the 64th,
         // as 64 * 4096 = 262144, and then no further read begins.
         if (!error && count > 0 && _size < kMostBytes) return Read(request);
         _isOver = true;
      }
      if (_timer) _timer->Cancel();
      if (!error) return _done.Invoke(false);
      if (dynamic_cast<MalformedHeaderException*>(error))
         _response->SendError(ResponseCode::BadRequest, error->what());
      error->Throw();
   }

   void TimeIsOver() {
      {
         System::Guard guard(_lock);
         // Asks and claims in one step; a read that completes later finds _isOver set, and its
         // result, even an error, is dropped.
         if (std::exchange(_isOver, true)) return;
      }
      try {
         _done.Invoke(true);
      } catch (Exception const& failure) {  // often only a client that has left
         _response->Close();
         TAVRIK_LOG(Service::HoldDefaultLogger(), verbose,
                    "No answer to a request whose body is late: %1", &failure);
      }
   }

   Ref<Response> const _response;
   Functor<void, bool> const _done;
   Ref<System::ScheduledItem> _timer;

   System::NativeMutex _lock;  // no read begins while the timer has the request answered
   bool _isOver = false;
   size_t _size = 0;
   char _buffer[4096];
};

}

void DiscardBody(Request* request, Response* response, Functor<void, bool> const& done) {
   bool const hasBody = request->IsChunkedEncoded() || request->GetContentLength() > 0;
   if (hasBody && !request->IsContinueExpected())
      MakeRef<Discarding>(response, done)->Start(request);
   else
      done.Invoke(false);
}

}
