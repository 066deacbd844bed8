#pragma once

#include <optional>
#include <string>

#include <tavrik/system/mutex.h>
#include <tavrik/system/threadPool.h>

#include "lib/qudbcnx/pipe/pipeBuf.h"
#include "qudb/tables.h"

namespace Tavrik::System {
class StreamBase;
}

namespace Tavrik::Qudb {

// One direction of a pipe over a stream. The pipe's user makes one call at a time; completions and
// the reading thread come whenever they like, and keep the direction alive beyond the pipe. The
// lock is for what the two sides share.
//
// The user's view, GetIoState, changes only within the user's own calls: whoever has looked at it
// may act on it.
class PipeDirection : public System::WaitableObjectImpl {
public:
   unsigned GetIoState() const { return _ioState; }

protected:
   PipeDirection(Service::Logger* logger, System::Stream* stream, bool isWriter);

   void KeepCallback(QudbPollFn cbFn, void* cbData);
   // On a worker, without the lock. One at a time: a callback may wait for those who use the pipe
   // meanwhile and cause more, which would take all the workers.
   void CallBack();
   // Throws WrongThreadException outside of CallBack.
   void CheckIsCallingBack() const;

   // With the lock: one more wait, which may end for any reason. Throws in place of waiting beyond
   // the deadline, or beyond the pool's shutdown.
   void WaitBefore(int64_t deadline);

   // Both return the code.
   int Break(int code);
   int BreakOnCompletion(std::string const& error);

   Ref<Service::Logger> const _logger;
   Ref<System::Stream> const _stream;
   Ref<System::ThreadPool> const _pool;
   OwnedPipeBuf const _buffer;
   unsigned _ioState = 0;

private:
   bool TakeCall();

   QudbPollFn _cbFn = nullptr;
   void* _cbData = nullptr;
   // With the lock.
   bool _isCallingBack = false;
   bool _mustCallBack = false;
};

// Once it has been asked for something, it reads ahead of its user until too much waits: two peers
// that both write a lot don't block each other.
class PipeReader : public PipeDirection {
public:
   PipeReader(Service::Logger* logger, System::Stream* stream, PipeOptions const& options);

   int ReadStr(char* buffer, size_t size);
   int AllocReadStr(MemPool* pool, char** text);
   int Recv(uint32_t timeoutMs);
   int RecvInitiate(QudbPollFn fn, void* data);
   int CheckIOCompletion();
   // No further callback begins.
   void Stop();

private:
   static constexpr int kChunkSize = 4096;

   // Why nothing more will come.
   struct End {
      int code;
      std::optional<std::string> error;  // the stream's
   };

   int AfterString(int result);
   void ReadDone(System::Stream*, Exception* error, int count);
   void RunReadingThread();

   // These with the lock.
   bool HasNews() const { return _buffer->HasMessage() || _end; }
   bool MayRead() const { return !_end && !_buffer->IsBackedUp(); }
   void KeepReading();
   void TakeInput(std::exception const* error, int count);
   int TakeNews();
   bool TakeCallback();
   void ScheduleCallback();

   // Shared, like the buffer.
   std::optional<End> _end;
   uint64_t _received = 0;       // bytes
   bool _wantsCallback = false;  // for the next news
   bool _wantsThread = false;
   bool _isReading = false;  // the chunk belongs to an asynchronous read, or to the thread
   bool _isPaused = false;   // the thread waits for the user
   char _chunk[kChunkSize];
};

class PipeWriter : public PipeDirection {
public:
   PipeWriter(Service::Logger* logger, System::Stream* stream, PipeOptions const& options);

   int WriteStr(char const* text);
   int Send(uint32_t timeoutMs);
   int SendInitiate(QudbPollFn fn, void* data);
   int CheckIOCompletion();
   int WaitSend(uint32_t timeoutMs);

private:
   int EndMessage();
   std::string_view Unsent() const;
   int BecomeIdle();
   int WarnOfFailure(char const* operation, char const* error);
   void WriteDone(System::Stream*, Exception* error);

   System::StreamBase* const _eagerStream;  // null: every initiated send is the pool's
   std::optional<uint32_t> _timeoutMs;      // as the stream has it

   // Shared: how the initiated send has ended.
   bool _isDone = false;
   std::optional<std::string> _error;
};

}
