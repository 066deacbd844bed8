/*
 * Writes files through a descriptor that the writer owns, opened either to append or to start
 * anew; errors of opening and writing name the path.
 */
#include <fcntl.h>

#include <cerrno>

#include "posix/descriptor.h"
#include "posix/file/fileError.h"
#include "system/factoryParts.h"

namespace Tavrik::System {

class FileWriterPosix : public ObjectImpl, public virtual Writer {
public:
   void Open(std::string const& path, int how) {
      IgnoreBrokenPipes();  // the path may name one
      _path = path;
      // The 0644 counts only for a file that this call creates, and the umask is taken off it.
      _file.Reset(open(path.c_str(), O_WRONLY | O_CREAT | O_LARGEFILE | O_CLOEXEC | how, 0644));
      if (!_file.IsOpen()) ThrowFileErrnoException(_path, errno);
   }

   void Write(char const* data, int length) override {
      if (int error = WriteAll(_file.Get(), data, length)) ThrowFileErrnoException(_path, error);
   }

   void Close() override { _file.Reset(); }

private:
   std::string _path;
   Descriptor _file;
};

void FactoryParts::OpenFileWriter(std::string const& path, bool append, Ref<Writer>& out) {
   auto writer = MakeRef<FileWriterPosix>();
   // O_APPEND puts each write at the file's current end, even if others write there too.
   writer->Open(path, append ? O_APPEND : O_TRUNC);
   out = writer;
}

}
