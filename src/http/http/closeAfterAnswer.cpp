#include "http/http/closeAfterAnswer.h"

#include <tavrik/system/threadPool.h>

#include "system/stream/streamBase.h"

namespace Tavrik::Http {

namespace {

class ClosingStream : public ObjectImpl {
public:
   ClosingStream(Ref<System::Stream> const& stream, System::OutstandingWork work)
      : _stream(stream), _work(std::move(work)) {}

   void StartTimer() {
      System::GetThreadPool()->ScheduleTimer([stream = _stream] { stream->Close(); }, kPatience,
                                             _timer);
   }

   void Read() {
      try {
         _stream->AsyncRead(_dropped, sizeof(_dropped), MakeFunctor(this, &ClosingStream::Dropped));
      } catch (InProgressException const&) {
         // The handler still reads: that takes what comes, and the timer ends it.
      } catch (Exception const&) {  // the timer was faster
         Close();
      }
   }

private:
   static constexpr int64_t kPatience = 1000000;

   void Dropped(System::Stream*, Exception* error, int count) {
      if (!error && count > 0) return Read();
      Close();
   }

   void Close() {
      _timer->Cancel();
      _stream->Close();
   }

   Ref<System::Stream> const _stream;
   System::OutstandingWork const _work;
   Ref<System::ScheduledItem> _timer;
   char _dropped[16384];
};

}

void CloseAfterAnswer(Ref<System::Stream> const& stream, System::OutstandingWork work) {
   CloseAfterAnswerAndRead(stream, std::move(work)).Invoke();
}

Functor<void> CloseAfterAnswerAndRead(Ref<System::Stream> const& stream,
                                      System::OutstandingWork work) {
   try {
      if (auto* const base = dynamic_cast<System::StreamBase*>(stream.Get())) {
         base->EndOutput();
         Ref<ClosingStream> const closing = MakeRef<ClosingStream>(stream, std::move(work));
         closing->StartTimer();
         return MakeFunctor(closing, &ClosingStream::Read);
      }
   } catch (Exception const&) {  // there is no pool any more to wait for the client
   }
   stream->Close();
   return [] {};
}

}
