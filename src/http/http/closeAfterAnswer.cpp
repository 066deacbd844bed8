#include "http/http/closeAfterAnswer.h"

#include <tavrik/system/threadPool.h>

#include "system/stream/streamBase.h"

namespace Tavrik::Http {

namespace {

class ClosingStream : public ObjectImpl {
public:
   explicit ClosingStream(Ref<System::Stream> const& stream) : _stream(stream) {}

   void Start() {
      System::GetThreadPool()->ScheduleTimer([stream = _stream] { stream->Close(); }, kPatience,
                                             _timer);
      try {
         Read();
      } catch (InProgressException const&) {
         // The handler still reads: that takes what comes, and the timer ends it.
      }
   }

private:
   static constexpr int64_t kPatience = 1000000;
   static constexpr int kMaxDropped = 256 * 1024;

   void Read() {
      _stream->AsyncRead(_dropped, sizeof(_dropped), MakeFunctor(this, &ClosingStream::Dropped));
   }

   void Dropped(System::Stream*, Exception* error, int count) {
      _left -= count;
      if (!error && count > 0 && _left > 0) {
         try {
            return Read();
         } catch (Exception const&) {  // the timer was faster
         }
      }
      _timer->Cancel();
      _stream->Close();
   }

   Ref<System::Stream> const _stream;
   Ref<System::ScheduledItem> _timer;
   int _left = kMaxDropped;
   char _dropped[16384];
};

}

void CloseAfterAnswer(Ref<System::Stream> const& stream) {
   try {
      if (auto* const base = dynamic_cast<System::StreamBase*>(stream.Get())) {
         base->EndOutput();
         return MakeRef<ClosingStream>(stream)->Start();
      }
   } catch (Exception const&) {  // there is no pool any more to wait for the client
   }
   stream->Close();
}

}
