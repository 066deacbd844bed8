#include "http/http/discardBody.h"

#include <cstddef>
#include <cstdint>

#include <tavrik/http/request.h>
#include <tavrik/system/clock.h>

namespace Tavrik::Http {

static constexpr size_t kMostBytes = 256 * 1024;
static constexpr int64_t kMostMicroseconds = 1'000'000;

namespace {

class Discarding : public ObjectImpl {
public:
   explicit Discarding(Functor<void> const& done) : _done(done) {}

   void Read(Request* request) {
      request->AsyncRead(_buffer, sizeof(_buffer), MakeFunctor(this, &Discarding::ReadDone));
   }

private:
   void ReadDone(Request* request, Exception* error, unsigned int count) {
      if (error) return;
      _size += count;
      if (count > 0 && _size < kMostBytes && System::GetMonotonicTime() < _deadline)
         Read(request);
      else
         _done.Invoke();
   }

   Functor<void> const _done;
   int64_t const _deadline = System::GetMonotonicTime() + kMostMicroseconds;
   size_t _size = 0;
   char _buffer[4096];
};

}

void DiscardBody(Request* request, Functor<void> const& done) {
   bool const hasBody = request->IsChunkedEncoded() || request->GetContentLength() > 0;
   if (hasBody && !request->IsContinueExpected())
      MakeRef<Discarding>(done)->Read(request);
   else
      done.Invoke();
}

}
