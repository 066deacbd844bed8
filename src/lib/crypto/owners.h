#pragma once

#include <memory>
#include <new>

#include <tavrik/lib/cryptoKey.h>

#include "lib/misc/secret.h"

// Between the exported functions and the owning types inside. Inside, lack of memory is a
// std::bad_alloc; each exported function turns it into its own code.
namespace Tavrik::Lib {

struct FreeKey {
   void operator()(CryptoKey* key) const { CryptoKey_Free(key); }
};
using KeyRef = std::unique_ptr<CryptoKey, FreeKey>;

inline KeyRef Share(CryptoKey* key) {
   return KeyRef(CryptoKey_Clone(key));
}

// Lets a unique_ptr receive a function's result: CryptoKey_Generate(cipher, Out(key)). It has it
// at the end of the full expression.
template <class Owner>
class Out {
public:
   explicit Out(Owner& owner) : _owner(owner) {}
   ~Out() { _owner.reset(_result); }
   operator typename Owner::pointer *() { return &_result; }

private:
   Owner& _owner;
   typename Owner::pointer _result = nullptr;
};

// Receives a new buffer and its size from a function; wipes and frees it.
template <class Byte = void>
struct Received {
   Received() = default;
   Received(Byte* bytes, size_t count) : data(bytes), size(count) {}
   Received(Received const&) = delete;
   Received& operator=(Received const&) = delete;
   ~Received() {
      Wipe(data, size);
      std::free(data);
   }

   std::string_view View() const { return {static_cast<char const*>(data), size}; }

   Byte* data = nullptr;
   size_t size = 0;
};

template <class Byte>
void HandOutNothing(Byte** data, size_t* size) {
   *data = nullptr;
   *size = 0;
}

template <class Byte>
void HandOut(Secret bytes, Byte** data, size_t* size) {
   size_t const count = bytes.size();
   *data = static_cast<Byte*>(static_cast<void*>(bytes.Release()));
   *size = count;
}

inline std::string_view ViewOf(void const* data, size_t size) {
   return {static_cast<char const*>(data), size};
}

inline std::string_view KeyData(CryptoKey const* key) {
   return ViewOf(key->keyData, key->keyDataSize);
}

}
