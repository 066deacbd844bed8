/*
 * Gives out slot keys for the process and stores one thread's objects under them. A key joins an
 * index with a version, so a released key does not fit the next use of its index. Releasing a key
 * does not reach into the threads' slots: an object left there goes when its thread uses the index
 * with a newer key, or at Cleanup.
 */
#include "posix/thread/tlsObjects.h"

#include <utility>

#include <tavrik/assert.h>
#include <tavrik/service/logger.h>
#include <tavrik/system/guard.h>

#include "main/logger/defaultLogger.h"

namespace Tavrik::System {

using Private = TlsKeyTablePrivate;

TlsKey TlsKeyTablePrivate::BuildKey(unsigned index, unsigned version) {
   TAVRIK_ASSERT(index <= MAX_INDEX);
   // Index 1 with version 2 gives 131073. The shift drops the counter's higher bits, so it may run
   // past 0xFFFF.
   return static_cast<TlsKey>(index | version << 16);
}

TlsKeyTable* TlsKeyTable::GetInstance() {
   static TlsKeyTable* const table = new TlsKeyTable;  // threads may outlive main
   return table;
}

TlsKey TlsKeyTable::Reserve() {
   Guard guard(_mutex);
   // After 0xFFFF the low bits would be 0, which marks an index not in use, so 0x10000 is passed
   // over and version 1 follows.
   if ((++_version & 0xFFFF) == 0) ++_version;

   unsigned index = _firstFreeIndex;
   if (index == Private::INVALID_INDEX) {
      TAVRIK_ASSERT_TEXT(_keys.size() < Private::MAX_INDEX, "_keys.size() < MAX_INDEX");
      index = _keys.size();
      _keys.emplace_back();
   } else {
      // A free entry holds the next free index, so the index released last is reused first.
      _firstFreeIndex = _keys[index];
      TAVRIK_ASSERT_TEXT(
         _firstFreeIndex == Private::INVALID_INDEX || _firstFreeIndex < _keys.size(),
         "_firstFreeIndex == INVALID_INDEX || _firstFreeIndex < _keys.size()");
   }
   TlsKey key = Private::BuildKey(index, _version);
   _keys[index] = key;
   _versions[index] = Private::VersionOf(key);
   return key;
}

void TlsKeyTable::Release(TlsKey key) {
   Guard guard(_mutex);
   unsigned index = Private::IndexOf(key);
   // A free entry is at most 65535 and a key at least 65536, so releasing a key twice fails here.
   TAVRIK_ASSERT_TEXT(index < _keys.size() && key == static_cast<TlsKey>(_keys[index]),
                      "key == (TlsKey)_keys[index]");
   _keys[index] = std::exchange(_firstFreeIndex, index);
   _versions[index] = 0;
}

TlsKey ReserveTlsKey() {
   return TlsKeyTable::GetInstance()->Reserve();
}

void ReleaseTlsKey(TlsKey key) {
   TlsKeyTable::GetInstance()->Release(key);
}

static void LogLeakedObject(TlsKey key, unsigned foundVersion, Object* found) {
   Ref<Service::Logger> logger = Service::HoldDefaultLogger();
   TAVRIK_LOG(logger, error,
              "Found leaked TLS object at index %1. Expected version=%2, found version=%3, found "
              "object=%4",
              Private::IndexOf(key), Private::VersionOf(key), foundVersion, found);
}

void TlsObjects::Set(TlsKey key, Object* object) {
   // The old object goes last: its destructor and the logger may store more and move the slots.
   Ref<Object> released(object);
   // If the key is not reserved, the object passed in is let go on return.
   if (!_table->IsReserved(key)) return;
   unsigned index = Private::IndexOf(key);
   if (index >= _slots.size()) {
      if (!object) return;
      _slots.resize(index + 1);
   }
   _slots[index].object.Swap(released);
   unsigned version = std::exchange(_slots[index].version, object ? Private::VersionOf(key) : 0);
   // A version of 0 means the slot was empty; another one belongs to a key released before its
   // object was.
   if (version && version != Private::VersionOf(key)) LogLeakedObject(key, version, released.Get());
}

void TlsObjects::Cleanup() {
   // Objects stored by destructors land in the new _slots, not in the vector being walked. It ends
   // once a round stores nothing.
   while (!_slots.empty()) {
      std::vector<Slot> released;
      released.swap(_slots);
      for (Slot& slot : released) slot.object.Reset();
   }
}

}
