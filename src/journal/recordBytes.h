#pragma once

#include <concepts>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>
#include <type_traits>

#include <tavrik/journal/entries.h>

// The stored form of numbers and texts: little-endian and without padding; a text has its length
// before it and a NUL behind it, which the length counts. Whatever doesn't fit is a JrnlException.
namespace Tavrik::Service {

[[noreturn]] inline void ThrowCorruptRecord() {
   throw JrnlException("Record is corrupt -- journal might be corrupt");
}

class RecordWriter {
public:
   // The first `used` bytes are written already.
   RecordWriter(char* buffer, size_t size, size_t used = 0)
      : _buffer(buffer), _size(size), _used(used) {}

   RecordWriter& Bytes(std::string_view bytes) {
      if (bytes.size() > _size - _used)
         throw JrnlException("Buffer is too small for serialization");
      _used += bytes.copy(_buffer + _used, bytes.size());
      return *this;
   }
   template <std::integral T>
   RecordWriter& Number(T number) {
      char bytes[sizeof(T)];
      for (size_t i = 0; i < sizeof(T); ++i) bytes[i] = char(uint64_t(number) >> 8 * i);
      return Bytes({bytes, sizeof(T)});
   }
   RecordWriter& Flag(bool flag) { return Number<uint8_t>(flag); }
   RecordWriter& Text(std::string const& text) {
      return Number<uint32_t>(text.size() + 1).Bytes({text.c_str(), text.size() + 1});
   }

   unsigned Used() const { return _used; }

private:
   char* const _buffer;
   size_t const _size;
   size_t _used;
};

class RecordReader {
public:
   // The first `used` bytes are read already.
   RecordReader(char const* buffer, size_t size, size_t used = 0)
      : _bytes(buffer, size), _used(used) {}

   std::string_view Bytes(size_t count) {
      if (count > Left()) throw JrnlException("Buffer is too small for deserialization");
      _used += count;
      return _bytes.substr(_used - count, count);
   }
   template <std::integral T>
   T Number() {
      std::string_view const bytes = Bytes(sizeof(T));
      uint64_t number = 0;
      for (size_t i = 0; i < sizeof(T); ++i) number |= uint64_t(uint8_t(bytes[i])) << 8 * i;
      return T(number);
   }
   bool Flag() { return Number<uint8_t>() != 0; }
   // Up to its first NUL.
   std::string Text() {
      auto const length = Number<uint32_t>();
      if (length > Left()) throw JrnlException("Buffer is too small for string deserialization");
      std::string_view const text = Bytes(length);
      if (!text.ends_with('\0')) ThrowCorruptRecord();
      return text.data();
   }
   void ExpectEnd() const {
      if (Left() > 0) ThrowCorruptRecord();
   }

   unsigned Used() const { return _used; }
   size_t Left() const { return _bytes.size() - _used; }

private:
   std::string_view const _bytes;
   size_t _used;
};

}
