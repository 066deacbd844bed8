#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include <tavrik/object.h>
#include <tavrik/ref.h>
#include <tavrik/system/nativeMutex.h>
#include <tavrik/system/tls.h>

namespace Tavrik::System {

// How a key is put together. A version is never 0, so no key is 0.
struct TlsKeyTablePrivate {
   static constexpr unsigned MAX_INDEX = 65534;
   static constexpr unsigned INVALID_INDEX = 65535;  // ends the list of free indices

   static unsigned IndexOf(TlsKey key) { return static_cast<unsigned>(key) & 0xFFFF; }
   static unsigned VersionOf(TlsKey key) { return static_cast<unsigned>(key) >> 16; }
   static TlsKey BuildKey(unsigned index, unsigned version);
};

// Hands out the process's slot keys. An index may come back at once, but with a new version.
class TlsKeyTable {
public:
   static TlsKeyTable* GetInstance();

   TlsKey Reserve();
   void Release(TlsKey key);
   // Takes no lock.
   bool IsReserved(TlsKey key) const {
      unsigned const version = TlsKeyTablePrivate::VersionOf(key);
      return version &&
             _versions[TlsKeyTablePrivate::IndexOf(key)].load(std::memory_order_relaxed) == version;
   }

private:
   NativeMutex _mutex;
   unsigned _version = 0;
   unsigned _firstFreeIndex = TlsKeyTablePrivate::INVALID_INDEX;
   std::vector<unsigned> _keys;  // the key in use at an index, or the next free index
   std::atomic<uint16_t> _versions[TlsKeyTablePrivate::INVALID_INDEX + 1];  // of the keys in use
};

// The slots of one thread, used by that thread only. Destructors of stored objects may use them.
class TlsObjects {
public:
   ~TlsObjects() { Cleanup(); }

   Object* Get(TlsKey key) {
      unsigned index = TlsKeyTablePrivate::IndexOf(key);
      if (index >= _slots.size() || !_table->IsReserved(key)) return nullptr;
      Slot const& slot = _slots[index];
      if (slot.version && slot.version != TlsKeyTablePrivate::VersionOf(key)) Set(key, nullptr);
      return _slots[index].object.Get();
   }
   void Set(TlsKey key, Object* object);
   // Releases all objects in the order of their indices, and what their destructors store.
   void Cleanup();

private:
   struct Slot {
      Ref<Object> object;
      unsigned version = 0;  // that of the object's key; 0 without an object
   };

   TlsKeyTable const* const _table = TlsKeyTable::GetInstance();
   std::vector<Slot> _slots;
};

}
