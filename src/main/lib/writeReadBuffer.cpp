/*
 * Stores bytes in a growing list of chunks and reads them back in the order of writing. The first
 * Read ends the writing phase for good: from then on Write throws, and Rewind, which throws before
 * that, allows another pass.
 */
#include <algorithm>
#include <climits>
#include <cstring>
#include <memory>
#include <vector>

#include <tavrik/exception.h>
#include <tavrik/reader.h>

namespace Tavrik {

// Chunks of equal size: bytes never move once they are written.
class WriteReadBufferImpl : public ObjectImpl, public virtual WriteReadBuffer {
public:
   void Write(char const* data, int length) override {
      if (_reading) throw InvalidStateException();
      // A subtraction, because the sum could overflow an int.
      if (length > INT_MAX - _size) throw FullException();
      while (length > 0) {
         // True when the last chunk is full, and also at the start, when there is none.
         if (size_t(_size) == _chunks.size() * kChunkSize) {
            _chunks.push_back(std::make_unique_for_overwrite<char[]>(kChunkSize));
         }
         int piece = PieceAt(_size, length);
         std::memcpy(ByteAt(_size), data, piece);
         // Counted piece by piece: if a later chunk cannot be allocated, the earlier pieces stay
         // written.
         _size += piece;
         data += piece;
         length -= piece;
      }
   }

   int Read(char* buffer, int length) override {
      // Set even if there is nothing to read, so an empty buffer takes no more writes either.
      _reading = true;
      if (_position == _size) return -1;
      int const count = std::min(length, _size - _position);
      for (int left = count; left > 0;) {
         int piece = PieceAt(_position, left);
         std::memcpy(buffer, ByteAt(_position), piece);
         _position += piece;
         buffer += piece;
         left -= piece;
      }
      return count;
   }

   void Rewind() override {
      if (!_reading) throw InvalidStateException();
      _position = 0;
   }

   int GetSize() override { return _size; }
   void Close() override {}

private:
   static constexpr int kChunkSize = 1024;

   char* ByteAt(int position) {
      return _chunks[position / kChunkSize].get() + position % kChunkSize;
   }
   // Cuts a request at the chunk's end: at position 1000, 100 bytes become 24, and the loop copies
   // the other 76 next.
   static int PieceAt(int position, int wanted) {
      return std::min(wanted, kChunkSize - position % kChunkSize);
   }

   bool _reading = false;
   int _size = 0;
   int _position = 0;  // of the next byte to read
   std::vector<std::unique_ptr<char[]>> _chunks;
};

void CreateWriteReadBuffer(Ref<WriteReadBuffer>& out) {
   out = MakeRef<WriteReadBufferImpl>();
}

}
