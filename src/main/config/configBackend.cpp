#include "main/config/configBackend.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <filesystem>
#include <thread>
#include <utility>

#include <tavrik/assert.h>
#include <tavrik/exception.h>
#include <tavrik/lib/file.h>
#include <tavrik/system/file.h>
#include <tavrik/system/systemException.h>
#include <tavrik/system/systemFactory.h>

#include "posix/file/fileError.h"

namespace Tavrik::Service {

using System::Descriptor;
using System::GetSystemFactory;

namespace {

std::string AbsolutePath(std::string const& path) {
   Ref<System::File> file;
   GetSystemFactory()->GetFile(path, file);
   return file->GetAbsolutePath();
}

bool Exists(std::string const& path) {
   struct stat status;
   return stat(path.c_str(), &status) == 0;
}

// A file that a failed save left may be open elsewhere, so it isn't used again.
// A saver's file has its final mode a moment before it gets its name, and may be read-only then.
void RemoveUnlessLocked(std::string const& path) {
   int constexpr kFlags = O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
   Descriptor file(open(path.c_str(), O_WRONLY | kFlags));  // as locks on a network need it
   if (!file.IsOpen()) file.Reset(open(path.c_str(), O_RDONLY | kFlags));
   if (file.IsOpen() ? TryLock(file) && Stands(path, file) : File_IsSymLink(path.c_str()))
      unlink(path.c_str());
}

// Makes a new file and locks it. Only who holds the lock removes the file or gives it another name.
Descriptor CreateLocked(std::string const& path, mode_t mode) {
   using Clock = std::chrono::steady_clock;
   auto const patience = Clock::now() + std::chrono::seconds(30);
   for (;;) {
      RemoveUnlessLocked(path);
      Descriptor file(open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode));
      if (!file.IsOpen() && errno != EEXIST) System::ThrowFileErrnoException(path, errno);
      if (file.IsOpen() && TryLock(file) && Stands(path, file)) return file;
      if (Clock::now() > patience) throw InProgressException();
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
   }
}

}

void ConfigBackend::Open(Ref<Reader>& out) {
   if (_reader || _writer) throw InProgressException();
   CreateReader(_reader);
   out = _reader;
}

void ConfigBackend::Open(Ref<Writer>& out) {
   if (_reader || _writer) throw InProgressException();
   CreateWriter(_writer);
   out = _writer;
}

void ConfigBackend::Close() {
   _reader.Reset();
   _writer.Reset();
}

FileConfigBackend::FileConfigBackend(std::string const& path)
   : _path(AbsolutePath(path)), _temporaryPath(_path + ".tmp") {}

void FileConfigBackend::CreateReader(Ref<Reader>& out) {
   GetSystemFactory()->CreateFileReader(_path, out);
}

void FileConfigBackend::CreateWriter(Ref<Writer>& out) {
   // The text may be secret: only Commit gives it the permissions of the file that it replaces.
   Descriptor file = CreateLocked(_temporaryPath, Exists(_path) ? 0600 : 0644);
   GetSystemFactory()->CreateFileWriter(_temporaryPath, false, out);
   _temporary = std::move(file);
}

void FileConfigBackend::Commit() {
   TAVRIK_ASSERT_TEXT(_writer, "_writer != __null");
   _writer->Close();
   _writer.Reset();
   // A disk that loses its power may know the new name and not yet the text.
   if (fsync(_temporary.Get()) != 0) System::ThrowFileErrnoException(_temporaryPath, errno);
   if (!File_Replace(_path.c_str(), _temporaryPath.c_str())) {
      throw SystemException(SystemErrorCode());
   }
   // The new text is in place. Where its name can't be synced, the system does that later.
   std::string const directory = std::filesystem::path(_path).parent_path();
   fsync(Descriptor(open(directory.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)).Get());
}

void FileConfigBackend::Close() {
   ConfigBackend::Close();
   _temporary.Reset();
}

void StringConfigBackend::CreateReader(Ref<Reader>& out) {
   Ref<StringReader> reader;
   CreateStringReader(*_target, reader);
   out = reader;
}

void StringConfigBackend::CreateWriter(Ref<Writer>& out) {
   Ref<StringWriter> writer;
   CreateStringWriter(writer);
   out = writer;
}

void StringConfigBackend::Commit() {
   TAVRIK_ASSERT_TEXT(_writer, "_writer != __null");
   *_target = _writer->ToString();
}

}
