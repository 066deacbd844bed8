#include <algorithm>
#include <cstring>
#include <memory>
#include <string_view>

#include <tavrik/reader.h>
#include <tavrik/system/mutex.h>

namespace Tavrik {

// The lock is there for users that share one reader; no operation takes it.
class BufferedReaderImpl : public System::LockableObjectImpl, public virtual BufferedReader {
public:
   BufferedReaderImpl(Reader* source, int size)
      : _source(source), _buffer(std::make_unique_for_overwrite<char[]>(size)), _size(size) {}

   int Read(char* buffer, int length) override {
      if (!RechargeBuffer()) return -1;
      int copied = 0;
      while (copied < length && RechargeBuffer()) {
         int count = std::min(int(_buffered.size()), length - copied);
         std::memcpy(buffer + copied, _buffered.data(), count);
         _buffered.remove_prefix(count);
         copied += count;
      }
      return copied;
   }

   bool ReadLine(std::string* line) override {
      line->clear();
      if (!RechargeBuffer()) return false;
      do {
         size_t end = _buffered.find_first_of("\r\n");
         line->append(_buffered.substr(0, end));
         if (end != std::string_view::npos) {
            _buffered.remove_prefix(end);
            PurgeNewLine();
            return true;
         }
         _buffered = {};
      } while (RechargeBuffer());
      return true;
   }

   void Close() override {
      if (Ref<Reader> source = std::exchange(_source, nullptr)) source->Close();
   }

private:
   // False at the end of the data; otherwise at least one byte is buffered.
   bool RechargeBuffer() {
      if (!_buffered.empty()) return true;
      int count = 0;
      while (_source && count == 0) count = _source->Read(_buffer.get(), _size);
      if (count <= 0) return false;
      _buffered = {_buffer.get(), size_t(count)};
      return true;
   }

   // "\r\n" ends one line, also when its halves come from two reads of the source.
   void PurgeNewLine() {
      bool carriageReturn = _buffered.front() == '\r';
      _buffered.remove_prefix(1);
      if (carriageReturn && RechargeBuffer() && _buffered.front() == '\n') {
         _buffered.remove_prefix(1);
      }
   }

   Ref<Reader> _source;
   std::unique_ptr<char[]> const _buffer;
   int const _size;
   std::string_view _buffered;  // the unread part of the buffer
};

void CreateBufferedReader(Reader* source, int bufferSize, Ref<BufferedReader>& out) {
   out = MakeRef<BufferedReaderImpl>(source, bufferSize < 1 ? 1024 : bufferSize);
}

}
