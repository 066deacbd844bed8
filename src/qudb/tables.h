#pragma once

#include <atomic>
#include <memory>

#include <tavrik/qudb/bridge.h>

// What the implementations of the procedural tables, and their users, have in common.
namespace Tavrik::Qudb {

struct ReleaseTable {
   void operator()(auto* table) const { table->Release(table); }
};

// One reference to a poll object or a pipe.
template <class Table>
using TableRef = std::unique_ptr<Table, ReleaseTable>;

template <class Table>
TableRef<Table> Hold(Table* table) {
   table->AddRef(table);
   return TableRef<Table>(table);
}

// For a catch block: no exception may reach the database. Returns QUDB_E_FAIL.
int LogUnexpected(char const* who) noexcept;

struct PipeOptions {
   size_t maxMessage = 0;     // 0 leaves the framing's own limit
   bool sendsAtOnce = false;  // SendInitiate gives 0 when the stream takes everything
};

// A pipe's stream, which is also closed to end the waits in the pipe. Once only: the Close of a
// host program's own kind of stream may be a bare close().
class StreamCloser : public ObjectImpl {
public:
   explicit StreamCloser(System::Stream* stream) : _stream(stream) {}

   System::Stream* Get() const { return _stream.Get(); }
   void Close() {
      if (!_isClosed.exchange(true)) _stream->Close();
   }

private:
   Ref<System::Stream> const _stream;
   std::atomic<bool> _isClosed = false;
};

IQudbPipe2* NewPipe(Service::Logger* logger, StreamCloser* stream, PipeOptions const& options);

}
