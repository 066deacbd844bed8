#include "system/log/rolledFileWriter.h"

#include <utility>

#include "posix/file/fileError.h"

namespace Tavrik::System {

RolledFileWriter::RolledFileWriter(std::string const& path, LogFileLock file)
   : _path(path), _file(std::move(file)) {}

void RolledFileWriter::Write(char const* data, int length) {
   if (int error = WriteAll(_file.GetFile().Get(), data, length)) {
      ThrowFileErrnoException(_path, error);
   }
}

}
