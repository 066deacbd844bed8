/*
 * Presents a PipeReader and a PipeWriter to the database as one table of plain functions. A call
 * finds its object from the table's address, picks the direction from the method's type, and turns
 * exceptions into a result. Operations that begin I/O first enlist the calling thread in the pool.
 * The last Release stops the reader and closes the stream, while completions still under way may
 * keep the directions alive.
 */
#include <atomic>

#include <tavrik/finally.h>

#include "qudb/pipeDirection.h"

namespace Tavrik::Qudb {

namespace {

constexpr char kName[] = "IQudbPipe2Impl";

// The table in front of the two directions.
class IQudbPipe2Impl : public IQudbPipe2 {
public:
   // The entries are positional. Both directions work on the same stream, and the closer is kept
   // for Release.
   IQudbPipe2Impl(Service::Logger* logger, StreamCloser* stream, PipeOptions const& options)
      : IQudbPipe2{AddRef,
                   Release,
                   Plain<&PipeWriter::WriteStr>,
                   Plain<&PipeReader::ReadStr>,
                   Plain<&PipeReader::AllocReadStr>,
                   Enlisted<&PipeWriter::Send>,
                   Enlisted<&PipeReader::Recv>,
                   Enlisted<&PipeWriter::SendInitiate>,
                   Enlisted<&PipeReader::RecvInitiate>,
                   CheckIOCompletion,
                   Plain<&PipeWriter::WaitSend>,
                   GetIoState},
        _stream(stream),
        _reader(MakeRef<PipeReader>(logger, stream->Get(), options)),
        _writer(MakeRef<PipeWriter>(logger, stream->Get(), options)) {}

private:
   static IQudbPipe2Impl& Of(IQudbPipe2* pipe) { return *static_cast<IQudbPipe2Impl*>(pipe); }

   // Only the type of the argument counts: overload resolution picks the direction that has the
   // method.
   template <class... A>
   PipeReader& DirectionOf(int (PipeReader::*)(A...)) {
      return *_reader;
   }
   template <class... A>
   PipeWriter& DirectionOf(int (PipeWriter::*)(A...)) {
      return *_writer;
   }

   // A commit may come from any thread of the host, and streams want one that has a pool.
   auto WithPool(auto operation) {
      // A thread that is already enlisted stays so; otherwise it is delisted again even if the
      // operation throws.
      if (System::IsEnlisted()) return operation();
      _pool->EnlistThisThread();
      Finally delist([this] { _pool->DelistThisThread(); });
      return operation();
   }

   template <auto method, class... A>
   static int Plain(IQudbPipe2* pipe, A... arguments) try {
      return (Of(pipe).DirectionOf(method).*method)(arguments...);
   } catch (...) {
      return LogUnexpected(kName);
   }

   template <auto method, class... A>
   static int Enlisted(IQudbPipe2* pipe, A... arguments) try {
      // Plain already catches what the method throws, so the outer handler is for the enlisting.
      return Of(pipe).WithPool([&] { return Plain<method>(pipe, arguments...); });
   } catch (...) {
      return LogUnexpected(kName);
   }

   static IQudbPipe2* AddRef(IQudbPipe2* pipe) {
      ++Of(pipe)._refCount;
      return pipe;
   }

   static void Release(IQudbPipe2* pipe) try {
      // The count starts at 0, so a new pipe belongs to nobody until the first AddRef.
      if (--Of(pipe)._refCount > 0) return;
      std::unique_ptr<IQudbPipe2Impl> const self(&Of(pipe));
      // Stop comes before Close, so that the read which the closing ends finds no callback wanted.
      self->_reader->Stop();
      self->WithPool([&] { self->_stream->Close(); });
   } catch (...) {
      LogUnexpected(kName);
      TAVRIK_NOT_REACHED();
   }

   static int CheckIOCompletion(IQudbPipe2* pipe, QudbPipe2CompletionType type) {
      // No enlisting here: a direction accepts this call only from within its own CallBack.
      if (type == QUDB_PIPE2_RECV) return Plain<&PipeReader::CheckIOCompletion>(pipe);
      if (type == QUDB_PIPE2_SEND) return Plain<&PipeWriter::CheckIOCompletion>(pipe);
      PanicExit("Bad completionType");
   }

   static unsigned GetIoState(IQudbPipe2* pipe) {
      // The bits of both directions are joined, so QUDB_IO_BROKEN from either one shows.
      return Of(pipe)._reader->GetIoState() | Of(pipe)._writer->GetIoState();
   }

   std::atomic<int> _refCount = 0;
   Ref<System::ThreadPool> const _pool{System::GetThreadPool()};
   Ref<StreamCloser> const _stream;
   Ref<PipeReader> const _reader;
   Ref<PipeWriter> const _writer;
};

}

IQudbPipe2* NewPipe(Service::Logger* logger, StreamCloser* stream, PipeOptions const& options) {
   return new IQudbPipe2Impl(logger, stream, options);
}

IQudbPipe2* IQudbPipe2_Alloc(Service::Logger* logger, System::Stream* stream) {
   return NewPipe(logger, MakeRef<StreamCloser>(stream).Get(), {});
}

}
