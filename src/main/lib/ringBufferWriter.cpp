/*
 * Copies each piece into one fixed block and starts again at the front when the next piece does
 * not fit behind the last one. A marker after the newest piece shows where writing stopped; older
 * text may still follow it.
 */
#include <cstring>
#include <memory>

#include <tavrik/exception.h>
#include <tavrik/system/mutex.h>
#include <tavrik/writer.h>

namespace Tavrik {

// The lock is there for users that share one writer; no operation takes it.
class RingBufferWriterImpl : public System::LockableObjectImpl, public virtual RingBufferWriter {
public:
   explicit RingBufferWriterImpl(int size)
      : _buffer(std::make_unique<char[]>(size_t(size) + sizeof kEndMark)), _size(size) {}

   void Write(char const* data, int length) override {
      if (length > _size) throw NotSupportedException();
      // A piece is never split: with size 10 and position 8, three bytes go to the front.
      if (length > _size - _position) _position = 0;
      std::memcpy(GetCurrentWritePointer(), data, length);
      _position += length;
      // The position does not count the mark, so the next piece overwrites it. The constructor's
      // extra bytes hold it when the block is full.
      std::memcpy(GetCurrentWritePointer(), kEndMark, sizeof kEndMark);
   }

   void Close() override { Reset(); }
   void Reset() override { _position = 0; }
   char* GetCurrentWritePointer() override { return _buffer.get() + _position; }
   char* GetBufferStart() override { return _buffer.get(); }

private:
   static constexpr char kEndMark[] = "**********";

   std::unique_ptr<char[]> const _buffer;
   int const _size;
   int _position = 0;
};

void CreateRingBufferWriter(int size, Ref<RingBufferWriter>& out) {
   out = MakeRef<RingBufferWriterImpl>(size);
}

}
