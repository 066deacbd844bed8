#pragma once

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>
#include <span>
#include <string_view>
#include <utility>

// Memory for keys, passwords and plain texts: nothing of them is left behind when it is given back.
namespace Tavrik::Lib {

// Unlike memset(), never optimized away. Null is fine.
inline void Wipe(void* memory, size_t size) {
   if (memory) explicit_bzero(memory, size);
}

struct WipeAndFree {
   void operator()(char* text) const {
      if (text) Wipe(text, std::strlen(text));
      std::free(text);
   }
};

// A HeapText that is wiped, up to its first NUL.
using SecretText = std::unique_ptr<char, WipeAndFree>;

// Bytes that are wiped when they go, shrink or move to a larger block. A NUL that doesn't count
// follows them, so they serve as a text too. Throws std::bad_alloc, as a std::string does.
class Secret {
public:
   Secret() = default;
   explicit Secret(size_t size) { Resize(size); }
   explicit Secret(std::string_view text) { Append(text); }
   Secret(void const* bytes, size_t size) { Append(bytes, size); }
   Secret(Secret const& other) { Append(other.View()); }
   Secret(Secret&& other) noexcept
      : _bytes(std::exchange(other._bytes, nullptr)),
        _size(std::exchange(other._size, 0)),
        _capacity(std::exchange(other._capacity, 0)) {}
   Secret& operator=(Secret other) noexcept {
      Swap(other);
      return *this;
   }
   ~Secret() {
      Wipe(_bytes, _size);
      std::free(_bytes);
   }

   // Takes over a block from malloc(), or null.
   static Secret Adopt(void* bytes, size_t size) {
      Secret copy(bytes, bytes ? size : 0);
      Wipe(bytes, size);
      std::free(bytes);
      return copy;
   }

   // Null while there never was anything.
   uint8_t* data() { return _bytes; }
   uint8_t const* data() const { return _bytes; }
   size_t size() const { return _size; }
   bool empty() const { return _size == 0; }
   char const* c_str() const { return _bytes ? reinterpret_cast<char const*>(_bytes) : ""; }
   std::string_view View() const { return {c_str(), _size}; }
   std::span<uint8_t const> Bytes() const { return {_bytes, _size}; }

   // What is added must not lie in this buffer.
   void Append(void const* bytes, size_t size) {
      uint8_t* added = Extend(size);
      if (size != 0) std::memcpy(added, bytes, size);
   }
   void Append(std::string_view text) { Append(text.data(), text.size()); }
   void Append(char c) { *Extend(1) = uint8_t(c); }

   // Adds `size` bytes for the caller to fill, and returns the first.
   uint8_t* Extend(size_t size) {
      if (size >= kMaxSize - _size) throw std::bad_alloc();
      if (_size + size >= _capacity) MoveTo(_size + (size > _size ? size : _size) + 1);
      _size += size;
      _bytes[_size] = 0;
      return _bytes + _size - size;
   }

   // New bytes are zero.
   void Resize(size_t size) {
      if (size < _size) {
         Wipe(_bytes + size, _size - size);
         _size = size;
      } else {
         size_t added = size - _size;
         std::memset(Extend(added), 0, added);
      }
   }
   void Clear() { *this = Secret(); }

   // For the exported edge: the bytes and their NUL, never null, to be released with free().
   [[nodiscard]] uint8_t* Release() {
      Extend(0);
      _size = _capacity = 0;
      return std::exchange(_bytes, nullptr);
   }
   [[nodiscard]] char* ReleaseText() { return reinterpret_cast<char*>(Release()); }

private:
   static constexpr size_t kMaxSize = SIZE_MAX / 2;

   void Swap(Secret& other) {
      std::swap(_bytes, other._bytes);
      std::swap(_size, other._size);
      std::swap(_capacity, other._capacity);
   }

   // realloc() would leave the old bytes behind.
   void MoveTo(size_t capacity) {
      auto larger = static_cast<uint8_t*>(std::malloc(capacity));
      if (!larger) throw std::bad_alloc();
      if (_size != 0) std::memcpy(larger, _bytes, _size);
      Wipe(_bytes, _size);
      std::free(std::exchange(_bytes, larger));
      _capacity = capacity;
   }

   uint8_t* _bytes = nullptr;
   size_t _size = 0;
   size_t _capacity = 0;
};

}
