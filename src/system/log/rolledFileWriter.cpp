#include "system/log/rolledFileWriter.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/vfs.h>

#include <cstdint>
#include <utility>

#include "posix/file/fileError.h"

namespace Tavrik::System {

namespace {

// Some servers, and mounted storage, tell an open file's size late. Who appends there writes over
// what he wrote before.
bool HasReliableSize(int file) {
   struct statfs system;
   if (fstatfs(file, &system) != 0) return false;
   uint32_t const type = uint32_t(system.f_type);
   return type != FUSE_SUPER_MAGIC && type != CIFS_SUPER_MAGIC && type != SMB2_SUPER_MAGIC;
}

}

RolledFileWriter::RolledFileWriter(std::string const& path, LogFileLock lock)
   : _path(path), _lock(std::move(lock)), _ownFile(_lock.OpenAnewOnNfs()) {
   // Whoever collects the logs may copy the file and cut it to nothing.
   if (HasReliableSize(GetFile())) fcntl(GetFile(), F_SETFL, O_APPEND);
}

void RolledFileWriter::Write(char const* data, int length) {
   if (int error = WriteAll(GetFile(), data, length)) {
      ThrowFileErrnoException(_path, error);
   }
}

void RolledFileWriter::Close() {
   _ownFile.Reset();
   _lock.Release();
}

}
