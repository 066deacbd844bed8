#include "http/http/closeAfterAnswer.h"

#include <atomic>

#include <tavrik/system/threadPool.h>

#include "system/stream/streamBase.h"

namespace Tavrik::Http {

namespace {

class ClosingStream : public ObjectImpl {
public:
   ClosingStream(Ref<System::StreamBase> const& stream, System::OutstandingWork work)
      : _stream(stream), _work(std::move(work)) {}

   void StartTimer() {
      System::GetThreadPool()->ScheduleTimer(MakeFunctor(this, &ClosingStream::EndPause), kPause,
                                             _pause);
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
   static constexpr int64_t kPatience = 1'000'000;
   static constexpr int64_t kPause = 250'000;  // an acknowledgement from far away takes less

   // Most clients have closed before, so that one timer does for them. The second one is never
   // cancelled: closing again is harmless.
   void EndPause() {
      // No reset can cut what the client's system has got already.
      if (!_isSending && _stream->CountUnsent() == 0) _work.End();
      try {
         Ref<System::ScheduledItem> timer;
         System::GetThreadPool()->ScheduleTimer([stream = _stream] { stream->Close(); },
                                                kPatience - kPause, timer);
      } catch (Exception const&) {  // the pool is ending
         _stream->Close();
      }
   }

   void Dropped(System::Stream*, Exception* error, int count) {
      if (error || count <= 0) return Close();
      _isSending = true;
      Read();
   }

   void Close() {
      _pause->Cancel();
      _stream->Close();
   }

   Ref<System::StreamBase> const _stream;
   System::OutstandingWork _work;
   Ref<System::ScheduledItem> _pause;
   std::atomic<bool> _isSending = false;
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
         Ref<ClosingStream> const closing = MakeRef<ClosingStream>(base, std::move(work));
         closing->StartTimer();
         return MakeFunctor(closing, &ClosingStream::Read);
      }
   } catch (Exception const&) {  // there is no pool any more to wait for the client
   }
   stream->Close();
   return [] {};
}

}
