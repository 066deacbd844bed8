#include "http/http/closeAfterAnswer.h"

#include <tavrik/system/threadPool.h>

#include "system/stream/streamBase.h"

namespace Tavrik::Http {

namespace {

class ClosingStream : public ObjectImpl {
public:
   ClosingStream(Ref<System::StreamBase> const& stream, System::OutstandingWork work)
      : _stream(stream), _work(std::move(work)) {}

   void StartTimers() {
      System::ThreadPool* const pool = System::GetThreadPool();
      pool->ScheduleTimer([stream = _stream] { stream->Close(); }, kPatience, _timer);
      pool->ScheduleTimer(MakeFunctor(this, &ClosingStream::ClientIsQuiet), kPause, _pause);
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

   // No reset can cut what the client's system has got already.
   void ClientIsQuiet() {
      if (_stream->CountUnsent() == 0) _work.End();
   }

   void Dropped(System::Stream*, Exception* error, int count) {
      if (error || count <= 0) return Close();
      _pause->Cancel();
      Read();
   }

   void Close() {
      _timer->Cancel();
      _pause->Cancel();
      _stream->Close();
   }

   Ref<System::StreamBase> const _stream;
   System::OutstandingWork _work;
   Ref<System::ScheduledItem> _timer, _pause;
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
         closing->StartTimers();
         return MakeFunctor(closing, &ClosingStream::Read);
      }
   } catch (Exception const&) {  // there is no pool any more to wait for the client
   }
   stream->Close();
   return [] {};
}

}
