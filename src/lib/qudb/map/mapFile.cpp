#include "lib/qudb/map/mapFile.h"

#include <fcntl.h>

#include <cerrno>

namespace Tavrik::Qudb {

namespace {

off_t constexpr kGateByte = 0;
off_t constexpr kPresenceByte = 1;

struct flock Request(short type, off_t byte) {
   return {.l_type = type, .l_whence = SEEK_SET, .l_start = byte, .l_len = 1};
}

bool SetLock(int file, short type, off_t byte) {
   struct flock request = Request(type, byte);
   return TEMP_FAILURE_RETRY(fcntl(file, F_OFD_SETLKW, &request)) == 0;
}

}

MapLocks::Gate::Gate(MapLocks const& locks)
   : _file(locks._file.Get()), _held(SetLock(_file, F_WRLCK, kGateByte)) {}

MapLocks::Gate::~Gate() {
   if (_held) SetLock(_file, F_UNLCK, kGateByte);
}

bool MapLocks::Join() const {
   return SetLock(_file.Get(), F_RDLCK, kPresenceByte);
}

// Closing isn't enough: the child of a fork may have the descriptor too.
void MapLocks::Leave() const {
   SetLock(_file.Get(), F_UNLCK, kPresenceByte);
}

bool MapLocks::OthersAreAttached() const {
   struct flock request = Request(F_WRLCK, kPresenceByte);
   return fcntl(_file.Get(), F_OFD_GETLK, &request) != 0 || request.l_type != F_UNLCK;
}

}
