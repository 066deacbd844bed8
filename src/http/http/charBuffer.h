#pragma once

#include <cstddef>
#include <deque>
#include <memory>

#include <tavrik/functor.h>
#include <tavrik/object.h>

namespace Tavrik::Http {

// Holds the bytes of a body between the handler that writes them and the stream that takes them.
// First it is filled, behind a reserve that has room for what is known last and sent first. Flip
// turns it round: now it is drained. Clear and Compact turn it back. It has no lock.
//
// Positions count from the start of the buffer, reserve included.
class CharBuffer : public virtual Object {
public:
   virtual size_t Capacity() const = 0;
   virtual size_t PrependReserve() const = 0;
   virtual size_t Position() const = 0;         // filling: the end of the data; draining: its start
   virtual size_t PrependPosition() const = 0;  // filling: the start of the data
   virtual size_t Limit() const = 0;            // draining: the end of the data

   // Drops all data.
   virtual void Clear() = 0;
   virtual void Flip() = 0;
   // Keeps the data that was not taken yet, to append more.
   virtual void Compact() = 0;

   // All three return how many bytes they copied.
   virtual size_t Append(char const* data, size_t size) = 0;
   // Puts the first bytes of `data` in front of what is there, as many as the reserve has room for.
   virtual size_t Prepend(char const* data, size_t size) = 0;
   virtual size_t Get(char* target, size_t size) = 0;

   // Takes all data without copying it: the sink gets it piece by piece, and may use the pieces
   // until the buffer is filled again.
   virtual void Write(Functor<void, char const*, int> const& sink) = 0;

   virtual ~CharBuffer() = default;
};

// What the buffers share: their positions.
class CharBufferBase : public CharBuffer, public virtual ObjectImpl {
public:
   size_t PrependReserve() const override { return _prependReserve; }
   size_t Position() const override { return _position; }
   size_t PrependPosition() const override { return _prependPosition; }
   size_t Limit() const override { return _limit; }
   void Flip() override;

protected:
   CharBufferBase(size_t limit, size_t prependReserve);
   void StartFilling(size_t limit);

   size_t const _prependReserve;
   size_t _position;
   size_t _prependPosition;
   size_t _limit;
};

// One array: Append takes only what fits, and Write always calls the sink, if need be with nothing.
class FixedCharBuffer : public CharBufferBase {
public:
   // Throws InvalidArgumentException when the reserve is larger than the buffer.
   FixedCharBuffer(size_t capacity, size_t prependReserve);

   size_t Capacity() const override { return _capacity; }
   void Clear() override;
   void Compact() override;
   size_t Append(char const* data, size_t size) override;
   size_t Prepend(char const* data, size_t size) override;
   size_t Get(char* target, size_t size) override;
   void Write(Functor<void, char const*, int> const& sink) override;

private:
   size_t const _capacity;
   std::unique_ptr<char[]> const _data;
};

// A chain of blocks that grows: Append takes everything.
class DynamicCharBuffer : public CharBufferBase {
public:
   // Throws InvalidArgumentException when a block is empty or smaller than the reserve.
   DynamicCharBuffer(size_t blockSize, size_t prependReserve);

   size_t Capacity() const override { return _blocks.size() * _blockSize; }
   void Clear() override;
   void Compact() override;
   size_t Append(char const* data, size_t size) override;
   size_t Prepend(char const* data, size_t size) override;
   size_t Get(char* target, size_t size) override;
   void Write(Functor<void, char const*, int> const& sink) override;

private:
   // Calls visit(piece, size) for each piece of the range that lies in one block.
   template <class Visit>
   void ForEachPiece(size_t begin, size_t end, Visit&& visit) const;
   void AddBlock();

   size_t const _blockSize;
   std::deque<std::unique_ptr<char[]>> _blocks;
};

}
