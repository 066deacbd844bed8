#include "lib/qudb/map/mapFile.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>

namespace Tavrik::Qudb {

namespace {

off_t constexpr kGateByte = 0;
off_t constexpr kPresenceByte = 1;
off_t constexpr kFirstTenantsByte = 2;
off_t constexpr kFirstNamespacesByte = off_t(1) << 33;  // behind all tenants
// The inodes of namespaces have numbers of 32 bits.
off_t constexpr kNamespaces = off_t(1) << 32;

struct flock Request(short type, off_t byte, off_t length = 1) {
   return {.l_type = type, .l_whence = SEEK_SET, .l_start = byte, .l_len = length};
}

// The byte of this process's PID namespace; 0 where the system doesn't tell it.
off_t NamespacesByte() {
   struct stat status;
   return stat("/proc/self/ns/pid", &status) == 0 ? kFirstNamespacesByte + off_t(status.st_ino) : 0;
}

bool SetLock(int file, short type, off_t byte, off_t length = 1) {
   struct flock request = Request(type, byte, length);
   return TEMP_FAILURE_RETRY(fcntl(file, F_OFD_SETLKW, &request)) == 0;
}

// When in doubt, others have it.
bool OthersHaveLock(int file, off_t byte) {
   struct flock request = Request(F_WRLCK, byte);
   return fcntl(file, F_OFD_GETLK, &request) != 0 || request.l_type != F_UNLCK;
}

}

MapLocks::MapLocks(System::Descriptor file) : _file(std::move(file)) {
   if (_file.IsOpen()) _view = System::OpenAnew(_file.Get(), O_RDWR);
}

MapLocks::Gate::Gate(MapLocks const& locks)
   : _file(locks._file.Get()), _held(SetLock(_file, F_WRLCK, kGateByte)) {}

MapLocks::Gate::~Gate() {
   if (_held) SetLock(_file, F_UNLCK, kGateByte);
}

bool MapLocks::Join() const {
   if (off_t const byte = NamespacesByte()) {
      // Doesn't wait: a host program may have locked all behind the end of its file.
      struct flock request = Request(F_RDLCK, byte);
      TEMP_FAILURE_RETRY(fcntl(_file.Get(), F_OFD_SETLK, &request));
   }
   return SetLock(_file.Get(), F_RDLCK, kPresenceByte);
}

// Closing isn't enough: the child of a fork may have the descriptor too.
void MapLocks::Leave() const {
   SetLock(_file.Get(), F_UNLCK, kPresenceByte);
   SetLock(_file.Get(), F_UNLCK, kFirstNamespacesByte, kNamespaces);
}

bool MapLocks::OthersAreAttached() const {
   return OthersHaveLock(_file.Get(), kPresenceByte);
}

bool MapLocks::OthersAreOutOfSight() const {
   off_t const own = NamespacesByte();
   struct flock request = Request(F_WRLCK, kFirstNamespacesByte, kNamespaces);
   return own != 0 && fcntl(_file.Get(), F_OFD_GETLK, &request) == 0 && request.l_type != F_UNLCK &&
          request.l_len == 1 && request.l_start != own;
}

bool MapLocks::JoinAs(uint32_t tenant) const {
   return SetLock(_file.Get(), F_RDLCK, kFirstTenantsByte + tenant);
}

bool MapLocks::IsThere(uint32_t tenant) const {
   return !_view.IsOpen() || OthersHaveLock(_view.Get(), kFirstTenantsByte + tenant);
}

}
