/*
 * Reads files through a descriptor that the reader owns; the factory function hands the reader out
 * only after it has opened.
 */
#include <fcntl.h>

#include <cerrno>

#include <tavrik/system/mutex.h>

#include "posix/descriptor.h"
#include "posix/file/fileError.h"
#include "system/factoryParts.h"

namespace Tavrik::System {

// The lock is there for users that share one reader; no operation takes it.
class FileReaderPosix : public LockableObjectImpl, public virtual Reader {
public:
   void Open(std::string const& path) {
      // Closed first, so that the Reset() below has no old descriptor to close, which could
      // overwrite the errno of open().
      _file.Reset();
      _path = path;
      _file.Reset(open(path.c_str(), O_RDONLY | O_LARGEFILE | O_CLOEXEC));
      if (!_file.IsOpen()) ThrowFileErrnoException(_path, errno);
   }

   int Read(char* buffer, int length) override {
      ssize_t const count = read(_file.Get(), buffer, length);
      if (count > 0) return int(count);
      // The end of the file is -1, because 0 tells the caller that a signal came and he may try
      // again.
      if (count == 0) return -1;
      if (errno == EINTR) return 0;
      ThrowFileErrnoException(_path, errno);
   }

   void Close() override { _file.Reset(); }

private:
   std::string _path;
   Descriptor _file;
};

void FactoryParts::OpenFileReader(std::string const& path, Ref<Reader>& out) {
   auto reader = MakeRef<FileReaderPosix>();
   reader->Open(path);
   out = reader;
}

}
