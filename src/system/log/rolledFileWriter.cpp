#include "system/log/rolledFileWriter.h"

#include <fcntl.h>

#include <utility>

#include "posix/file/fileError.h"

namespace Tavrik::System {

RolledFileWriter::RolledFileWriter(std::string const& path, LogFileLock lock)
   : _path(path), _lock(std::move(lock)), _ownFile(_lock.OpenAnewOnNfs()) {
   // Whoever collects the logs may copy the file and cut it to nothing.
   if (_lock.HasReliableSize()) fcntl(GetFile(), F_SETFL, O_APPEND);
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
