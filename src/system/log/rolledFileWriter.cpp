#include "system/log/rolledFileWriter.h"

#include <fcntl.h>

#include <utility>

#include "posix/file/fileError.h"

namespace Tavrik::System {

RolledFileWriter::RolledFileWriter(std::string const& path, LogFileLock file)
   : _path(path), _file(std::move(file)) {
   // Whoever collects the logs may copy the file and cut it to nothing.
   fcntl(_file.GetFile().Get(), F_SETFL, O_APPEND);
}

void RolledFileWriter::Write(char const* data, int length) {
   if (int error = WriteAll(_file.GetFile().Get(), data, length)) {
      ThrowFileErrnoException(_path, error);
   }
}

}
