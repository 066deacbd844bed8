#include <tavrik/lib/qudb/memMap.h>

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <memory>
#include <mutex>

#include <tavrik/lib/err.h>
#include <tavrik/lib/log.h>

#include "lib/qudb/containers/pool.h"
#include "lib/qudb/context/tenants.h"
#include "lib/qudb/map/mapFile.h"
#include "lib/qudb/wakeUp/wakeUpFifos.h"

using namespace Tavrik::Qudb;
using Tavrik::System::Descriptor;

// Where a step gives QUDB_E_FAIL, errno says why. All steps run inside the gate.
struct QudbMemMap {
   explicit QudbMemMap(Descriptor file) : locks(std::move(file)) {}
   explicit QudbMemMap(std::string const& simplePath)
      : path(simplePath),
        locks(Descriptor(open(path.c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600))) {}
   ~QudbMemMap() {
      if (!header) return;
      ForgetTenantHere(Heap());
      munmap(header, length);
   }

   int File() const { return locks.File().Get(); }
   MemPool Heap() const {
      MemPool pool;
      MemPool_InitOnSharedHeap(&pool, header + 1, 0, &header->heapMutex);
      return pool;
   }

   int Create(unsigned size, char const* name);
   // With the size 0, as much as the header says.
   int Attach(unsigned size);
   void Leave();
   int InitDb(QudbDb* db);
   // Also clears up after those who couldn't.
   void MoveIn(QudbDb* db) const;

   std::string const path;  // of a simple map
   MapLocks const locks;
   bool locksAreOwn = true;   // no other handle has this opening of the file
   std::mutex gateOfThreads;  // the gate doesn't part those who share a handle
   Descriptor callersFile;
   MapHeader* header = nullptr;
   size_t length = 0;

private:
   int Map(unsigned size);
};

namespace {

int FailWith(int error) {
   errno = error;
   return QUDB_E_FAIL;
}

// Zeroes for a file that is too short.
MapLabel ReadLabel(int file) {
   MapLabel label;
   return pread(file, &label, sizeof label, 0) == sizeof label ? label : MapLabel{};
}

// Touching a page behind the end of the file would raise SIGBUS.
bool IsWholeMap(MapLabel const& label, off_t fileSize) {
   return label.signature == kMapSignature && label.headerSize == sizeof(MapHeader) &&
          label.length >= kSmallestMap && label.length <= fileSize;
}

// Of any format.
bool IsLeftover(MapLabel label, off_t fileSize) {
   if (label.signature == kUnfinishedSignature) return true;
   label.signature[kFormatDigit] = kMapSignature[kFormatDigit];
   return IsWholeMap(label, fileSize);
}

// A descriptor that was duplicated or inherited shares its locks with the others; one that is
// opened anew doesn't.
std::unique_ptr<QudbMemMap> HandleFor(int file) {
   Descriptor own = Tavrik::System::OpenAnew(file, O_RDWR);
   bool const reopened = own.IsOpen();
   if (!reopened) own.Reset(fcntl(file, F_DUPFD_CLOEXEC, 0));
   auto map = std::make_unique<QudbMemMap>(std::move(own));
   map->locksAreOwn = reopened;
   return map;
}

// Who can write the file decides what the others do.
int CheckOwner(int file) {
   struct stat status;
   if (fstat(file, &status) != 0) return QUDB_E_FAIL;
   if (!S_ISREG(status.st_mode)) return FailWith(EINVAL);
   return status.st_uid == geteuid() || status.st_uid == 0 ? QUDB_S_OK : FailWith(EACCES);
}

int CreateSimple(QudbMemMap& map, std::string const& directory, unsigned size) {
   MapLabel const label = {.signature = kUnfinishedSignature};
   int result = QUDB_E_BAD_ARG;
   if (size >= kSmallestMap) {
      bool const begun = fchmod(map.File(), 0600) == 0 &&
                         pwrite(map.File(), &label, sizeof label, 0) == sizeof label &&
                         ftruncate(map.File(), off_t(size) + 2) == 0;
      result = begun ? map.Create(size, directory.c_str()) : QUDB_E_FAIL;
   }
   if (result < 0) {
      int const error = errno;
      unlink(map.path.c_str());
      errno = error;
   }
   return result;
}

// Gives 1 when the path has to be opened again.
int OpenSimple(QudbMemMap& map, std::string const& directory, unsigned size) {
   if (map.File() < 0 || CheckOwner(map.File()) < 0) return QUDB_E_FAIL;
   MapLocks::Gate const gate(map.locks);
   struct stat status;
   if (!gate || fstat(map.File(), &status) != 0) return QUDB_E_FAIL;
   if (!Stands(map.path, map.locks.File())) return QUDB_S_FALSE;
   if (status.st_size == 0) return CreateSimple(map, directory, size);

   if (!IsLeftover(ReadLabel(map.File()), status.st_size) || map.locks.OthersAreAttached())
      return map.Attach(0);
   // All who had it were killed.
   RemoveWakeUpFifos(directory, status.st_ino);
   return unlink(map.path.c_str()) == 0 ? QUDB_S_FALSE : QUDB_E_FAIL;
}

}

int QudbMemMap::Map(unsigned size) {
   void* const address = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, File(), 0);
   if (address == MAP_FAILED) return QUDB_E_FAIL;
   header = static_cast<MapHeader*>(address);
   length = size;
   return locks.Join() ? QUDB_S_OK : QUDB_E_FAIL;
}

int QudbMemMap::Create(unsigned size, char const* name) {
   struct stat status;
   if (fstat(File(), &status) != 0) return QUDB_E_FAIL;
   // A hole in the file would raise SIGBUS once the disk is full.
   if (int const error = posix_fallocate(File(), 0, size)) return FailWith(error);
   if (Map(size) < 0) return QUDB_E_FAIL;

   std::strncpy(header->name, name, sizeof header->name - 1);
   header->name[sizeof header->name - 1] = '\0';
   char mutexName[256];
   std::snprintf(mutexName, sizeof mutexName, "%s/memMx.%p", name,
                 static_cast<void*>(&header->heapMutex));
   if (!SyncMutex_Init(&header->heapMutex, mutexName)) return QUDB_E_FAIL;
   header->attachCount.Set(1);
   header->dbHandle = 0;
   MemPool pool;
   MemPool_InitOnSharedHeap(&pool, header + 1, size - sizeof(MapHeader), &header->heapMutex);
   // Two maps in one directory may lie at the same address.
   Pool(&pool).SetTag(status.st_ino);

   // In one step, which no signal cuts in two.
   MapLabel const label = {sizeof(MapHeader), size, kMapSignature};
   return pwrite(File(), &label, sizeof label, 0) == sizeof label ? QUDB_S_OK : QUDB_E_FAIL;
}

int QudbMemMap::Attach(unsigned size) {
   struct stat status;
   if (fstat(File(), &status) != 0) return QUDB_E_FAIL;
   MapLabel const label = ReadLabel(File());
   if (!IsWholeMap(label, status.st_size) || size > status.st_size) return QUDB_E_SHM_NOT_FORMATTED;
   // The mutexes name their holders by process ids.
   if (locks.OthersAreOutOfSight()) return QUDB_E_SHM_NOT_FORMATTED;
   if (Map(size ? size : label.length) < 0) return QUDB_E_FAIL;
   header->attachCount.Add(1);
   return QUDB_S_OK;
}

void QudbMemMap::Leave() {
   locks.Leave();
   if (header->label.signature != kMapSignature) return;
   bool const lastOfCount = header->attachCount.Add(-1) == 1;
   if (locksAreOwn ? locks.OthersAreAttached() : !lastOfCount) return;

   MemPool pool = Heap();
   RemoveWakeUpFifos(header->name, Pool(&pool).Tag());
   // The name goes first: a wiped file that kept it would bar the next start.
   if (!path.empty() && Stands(path, locks.File())) unlink(path.c_str());
   SyncMutex_Destroy(&header->heapMutex);
   std::memset(static_cast<void*>(header), 0, sizeof *header);
}

int QudbMemMap::InitDb(QudbDb* db) {
   std::lock_guard const guard(gateOfThreads);
   MapLocks::Gate const gate(locks);
   if (!gate) return QUDB_E_FAIL;
   MemPool pool = Heap();
   if (Pool(&pool).IsBroken()) return QUDB_E_BAD_STATE;

   Qudb_InitDbInterface(db, &pool, nullptr, header->dbHandle, false);
   if (header->dbHandle != 0) return QUDB_S_FALSE;
   int const result = Qudb_CreateDbData(db, header->name);
   if (result < 0) return result;
   // One for the handle, one for the header.
   Qudb_AddRefDb(db);
   Qudb_AddRefDb(db);
   header->dbHandle = Qudb_GetDbDataHandle(db);
   return result;
}

// Holds the database's lock for as short as it can: who is killed with it breaks the map. The first
// touch of a page takes longest, so the own record, which mostly lies beside what shall go, is
// written before.
void QudbMemMap::MoveIn(QudbDb* db) const {
   auto const number = uint32_t(db->addrSpaceId);
   bool const isNew = TenantHere(db->pool) == 0 && locks.JoinAs(number);
   Tenant* const self = isNew ? NewTenant(db, number) : nullptr;
   std::vector<uint32_t> gone = ListTenants(db);
   std::erase_if(gone, [&](uint32_t tenant) { return locks.IsThere(tenant); });
   if (DbLock const lock(db); lock) {
      RemoveTenants(db, lock, gone);
      if (self) AddTenant(db, self);
   }
   if (self) SetTenantHere(db->pool, PoolOf(db).OffsetOf(self));
}

int Qudb_AllocSimpleMemMap(char const* path, unsigned size, QudbMemMap** out) {
   *out = nullptr;
   if (!path) return QUDB_E_BAD_ARG;
   if (!std::strchr(path, '/')) {
      Warning("Qudb_AllocSimpleMemMap: memMapName is not a file path\n");
      return QUDB_E_BAD_ARG;
   }
   // The other processes have other working directories.
   std::error_code ignored;
   std::filesystem::path const absolute = std::filesystem::absolute(path, ignored);
   std::string const directory = absolute.parent_path();
   if (directory.size() > kMaxPoolName) return QUDB_E_BAD_ARG;

   while (true) {
      auto map = std::make_unique<QudbMemMap>(absolute);
      int const result = OpenSimple(*map, directory, size);
      if (result == QUDB_E_FAIL) {
         int const error = errno;
         Warning("Qudb_AllocSimpleMemMap: Couldn't create the memory mapping: %s (%d)\n",
                 Err_ErrString(), error);
      }
      if (result == QUDB_S_OK) *out = map.release();
      if (result != QUDB_S_FALSE) return result;
   }
}

int Qudb_AllocMemMap(int fd, Bool create, unsigned length, char const* name, QudbMemMap** out) {
   *out = nullptr;
   if (length < kSmallestMap) return QUDB_E_BAD_ARG;
   if (create && (!name || std::strlen(name) > kMaxPoolName)) return QUDB_E_BAD_ARG;
   auto map = HandleFor(fd);
   MapLocks::Gate const gate(map->locks);
   if (!gate) return QUDB_E_FAIL;
   if (int const result = create ? map->Create(length, name) : map->Attach(length)) return result;
   map->callersFile.Reset(fd);
   *out = map.release();
   return QUDB_S_OK;
}

void Qudb_FreeMemMap(QudbMemMap* map) {
   if (!map) return;
   std::unique_ptr<QudbMemMap> const owner(map);
   MapLocks::Gate const gate(map->locks);
   map->Leave();
}

unsigned Qudb_MemMapGetSize(QudbMemMap* map) {
   return map ? map->header->label.length : 0;
}

int Qudb_MemMapGetHandle(QudbMemMap* map) {
   return map->callersFile.IsOpen() ? map->callersFile.Get() : map->File();
}

int Qudb_InitDbInterfaceFromMemMap(QudbDb* db, QudbMemMap* map) {
   *db = {};
   if (!map || map->length < map->header->label.length) return QUDB_E_BAD_ARG;
   int const result = map->InitDb(db);
   // Outside the gate: whoever has the database's lock may come to it.
   if (result >= 0) map->MoveIn(db);
   return result;
}
