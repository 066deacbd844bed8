#include "http/http/charBuffer.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include <tavrik/exception.h>

namespace Tavrik::Http {

namespace {

size_t CheckedReserve(size_t reserve, size_t size, char const* complaint) {
   if (reserve > size) throw InvalidArgumentException(complaint);
   return reserve;
}

// The sink counts in int.
void HandOver(Functor<void, char const*, int> const& sink, char const* data, size_t size) {
   do {
      size_t const piece = std::min<size_t>(size, std::numeric_limits<int>::max());
      sink.Invoke(data, int(piece));
      data += piece;
      size -= piece;
   } while (size > 0);
}

}

CharBufferBase::CharBufferBase(size_t limit, size_t prependReserve)
   : _prependReserve(prependReserve) {
   StartFilling(limit);
}

void CharBufferBase::StartFilling(size_t limit) {
   _position = _prependPosition = _prependReserve;
   _limit = limit;
}

void CharBufferBase::Flip() {
   _limit = _position;
   _position = _prependPosition;
}

FixedCharBuffer::FixedCharBuffer(size_t capacity, size_t prependReserve)
   : CharBufferBase(capacity,
                    CheckedReserve(prependReserve, capacity, "Prepend reserve exceeds capacity")),
     _capacity(capacity),
     _data(new char[capacity]) {}

void FixedCharBuffer::Clear() {
   StartFilling(_capacity);
}

void FixedCharBuffer::Compact() {
   size_t const begin = std::min(_position, _prependReserve);
   size_t const size = _limit - _position;
   std::memmove(_data.get() + begin, _data.get() + _position, size);
   _prependPosition = begin;
   _position = begin + size;
   _limit = _capacity;
}

size_t FixedCharBuffer::Append(char const* data, size_t size) {
   size = std::min(size, _capacity - _position);
   std::copy_n(data, size, _data.get() + _position);
   _position += size;
   return size;
}

size_t FixedCharBuffer::Prepend(char const* data, size_t size) {
   size = std::min(size, _prependPosition);
   _prependPosition -= size;
   std::copy_n(data, size, _data.get() + _prependPosition);
   return size;
}

size_t FixedCharBuffer::Get(char* target, size_t size) {
   size = std::min(size, _limit - _position);
   std::copy_n(_data.get() + _position, size, target);
   _prependPosition = _position += size;
   return size;
}

void FixedCharBuffer::Write(Functor<void, char const*, int> const& sink) {
   HandOver(sink, _data.get() + _position, _limit - _position);
   _position = _prependPosition = _limit;
}

DynamicCharBuffer::DynamicCharBuffer(size_t blockSize, size_t prependReserve)
   : CharBufferBase(blockSize, CheckedReserve(prependReserve, blockSize,
                                              "Prepend reserve exceeds allocation size")),
     _blockSize(blockSize) {
   if (blockSize == 0) throw InvalidArgumentException("Allocation size must be non-zero");
   AddBlock();
}

void DynamicCharBuffer::AddBlock() {
   _blocks.emplace_back(new char[_blockSize]);
}

template <class Visit>
void DynamicCharBuffer::ForEachPiece(size_t begin, size_t end, Visit&& visit) const {
   while (begin < end) {
      size_t const offset = begin % _blockSize;
      size_t const size = std::min(end - begin, _blockSize - offset);
      visit(&_blocks[begin / _blockSize][offset], size);
      begin += size;
   }
}

void DynamicCharBuffer::Clear() {
   _blocks.resize(1);
   StartFilling(_blockSize);
}

// Lets go of the blocks that were taken whole, as long as the reserve stays free.
void DynamicCharBuffer::Compact() {
   while (_position > _blockSize && _position - _blockSize >= _prependReserve) {
      _blocks.pop_front();
      _position -= _blockSize;
      _limit -= _blockSize;
   }
   _prependPosition = _position;
   _position = _limit;
   _limit = Capacity();
}

size_t DynamicCharBuffer::Append(char const* data, size_t size) {
   while (_limit - _position < size) {
      AddBlock();
      _limit = Capacity();
   }
   ForEachPiece(_position, _position + size, [&](char* piece, size_t pieceSize) {
      std::copy_n(data, pieceSize, piece);
      data += pieceSize;
   });
   _position += size;
   return size;
}

size_t DynamicCharBuffer::Prepend(char const* data, size_t size) {
   size = std::min(size, _prependPosition);
   _prependPosition -= size;
   ForEachPiece(_prependPosition, _prependPosition + size, [&](char* piece, size_t pieceSize) {
      std::copy_n(data, pieceSize, piece);
      data += pieceSize;
   });
   return size;
}

size_t DynamicCharBuffer::Get(char* target, size_t size) {
   size = std::min(size, _limit - _position);
   ForEachPiece(_position, _position + size, [&](char const* piece, size_t pieceSize) {
      target = std::copy_n(piece, pieceSize, target);
   });
   _prependPosition = _position += size;
   return size;
}

void DynamicCharBuffer::Write(Functor<void, char const*, int> const& sink) {
   ForEachPiece(_position, _limit,
                [&](char const* piece, size_t size) { HandOver(sink, piece, size); });
   _position = _prependPosition = _limit;
}

}
