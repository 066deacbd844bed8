#pragma once

#include <array>
#include <cstddef>

#include <tavrik/lib/memPool.h>
#include <tavrik/lib/sync.h>

#include "posix/descriptor.h"

namespace Tavrik::Qudb {

using MapSignature = std::array<char, 64>;

// Links in the heap are as wide as an address. The format's number grows when any record there
// changes: processes with different libraries may meet at a map.
MapSignature constexpr kMapSignature =
   sizeof(void*) == 8 ? MapSignature{"Tavrik database map, format 5, 64-bit words"}
                      : MapSignature{"Tavrik database map, format 5, 32-bit words"};
size_t constexpr kFormatDigit = 28;
static_assert(kMapSignature[kFormatDigit] == '5');
// Until the file has its size and its header: tells an interrupted start from a stranger's file.
MapSignature constexpr kUnfinishedSignature = {"Tavrik database map, unfinished"};

struct MapLabel {
   uint32_t headerSize;
   uint32_t length;
   MapSignature signature;
};

// The shared heap follows.
struct MapHeader {
   MapLabel label;
   char name[4096];
   SyncMutex heapMutex;
   Atomic<uint32_t> attachCount;  // with those who were killed
   uint32_t dbHandle;             // 0 until there is a database; holds a reference
};

static_assert(sizeof(MapHeader) == 4496 && offsetof(MapHeader, name) == 72 &&
              offsetof(MapHeader, heapMutex) == 4168 && offsetof(MapHeader, dbHandle) == 4492);

unsigned constexpr kSmallestMap = sizeof(MapHeader) + 1024;

// Locks on bytes of a map's file. They belong to one opening of it, and end when nobody has that
// any more: neither the process, nor a child that it has forked.
class MapLocks {
public:
   explicit MapLocks(System::Descriptor file);

   System::Descriptor const& File() const { return _file; }

   // Held around creating, attaching and leaving.
   class Gate {
   public:
      explicit Gate(MapLocks const& locks);
      ~Gate();
      Gate(Gate const&) = delete;
      Gate& operator=(Gate const&) = delete;

      explicit operator bool() const { return _held; }

   private:
      int const _file;
      bool const _held;
   };

   // Shared by all who are attached.
   bool Join() const;
   void Leave() const;
   bool OthersAreAttached() const;
   // In another PID namespace. False when in doubt.
   bool OthersAreOutOfSight() const;

   // See Tenant.
   bool JoinAs(uint32_t tenant) const;
   bool IsThere(uint32_t tenant) const;

private:
   System::Descriptor _file;
   System::Descriptor _view;  // an opening doesn't see its own locks
};

}
