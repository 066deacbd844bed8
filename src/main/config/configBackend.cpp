#include "main/config/configBackend.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <filesystem>
#include <thread>
#include <utility>

#include <tavrik/assert.h>
#include <tavrik/exception.h>
#include <tavrik/lib/err.h>
#include <tavrik/lib/file.h>
#include <tavrik/lib/msg.h>
#include <tavrik/system/file.h>
#include <tavrik/system/systemException.h>
#include <tavrik/system/systemFactory.h>

#include "posix/file/fileError.h"
#include "posix/file/permissions.h"
#include "posix/systemFactoryImpl.h"

namespace Tavrik::Service {

using System::Descriptor;
using System::GetSystemFactory;

namespace {

std::string AbsolutePath(std::string const& path) {
   Ref<System::File> file;
   GetSystemFactory()->GetFile(path, file);
   return file->GetAbsolutePath();
}

// A file that a killed saver left may be open elsewhere, so it isn't used again.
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

void CollectText(Ref<Writer>& out) {
   Ref<StringWriter> writer;
   CreateStringWriter(writer);
   out = writer;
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
   System::CheckReplaceable(_path);
   Ref<Writer> writer;
   CollectText(writer);
   System::Permissions old;
   bool const replaces = old.ReadFile(_path.c_str());
   // The text may be secret: only Commit gives it the permissions of the file that it replaces.
   _temporary = CreateLocked(_temporaryPath, replaces || errno != ENOENT ? 0600 : 0644);
   // Already now, so that the owner can remove what we leave if we are killed.
   if (replaces) old.GiveOwner(_temporary.Get());
   out = writer;
}

// Whoever may write to the directory can put a link in a file's place at any time: what it leads to
// must be neither written nor opened to others.
void FileConfigBackend::Commit() {
   TAVRIK_ASSERT_TEXT(_writer, "_writer != __null");
   std::string const text = _writer->ToString();
   _writer.Reset();
   WriteTemporary(text);
   // A disk that loses its power may know the new name and not yet the text.
   if (fsync(_temporary.Get()) != 0) System::ThrowFileErrnoException(_temporaryPath, errno);
   System::Permissions old;
   bool const isReady =
      old.ReadFile(_path.c_str()) ? old.HandOver(_temporary.Get()) : errno == ENOENT;
   if (!isReady || rename(_temporaryPath.c_str(), _path.c_str()) != 0) {
      int const error = errno;
      Msg_Append(
         "@&!*@*@(msg.filePosix.replaceRenameFailed)Failed to rename \"%s\" to \"%s\": %s\n",
         _temporaryPath.c_str(), _path.c_str(), Err_Errno2String(error));
      throw SystemException(error);
   }
   _temporary.Reset();
   // The new text is in place. Where its name can't be synced, the system does that later.
   std::string const directory = std::filesystem::path(_path).parent_path();
   fsync(Descriptor(open(directory.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)).Get());
}

void FileConfigBackend::WriteTemporary(std::string const& text) {
   if (System::SystemFactory* const factory = System::GetHostsFactory()) {
      Ref<Writer> writer;
      factory->CreateFileWriter(_temporaryPath, false, writer);
      writer->Write(text.data(), int(text.size()));
      writer->Close();
      // It may have put a file of its own in the place of ours.
      if (!Stands(_temporaryPath, _temporary))
         _temporary.Reset(open(_temporaryPath.c_str(), O_RDONLY | O_NOFOLLOW | O_CLOEXEC));
   } else if (int const error = System::WriteAll(_temporary.Get(), text.data(), int(text.size()))) {
      System::ThrowFileErrnoException(_temporaryPath, error);
   }
}

void FileConfigBackend::Close() {
   ConfigBackend::Close();
   DiscardTemporary();
}

void FileConfigBackend::DiscardTemporary() {
   if (_temporary.IsOpen() && Stands(_temporaryPath, _temporary)) unlink(_temporaryPath.c_str());
   _temporary.Reset();
}

void StringConfigBackend::CreateReader(Ref<Reader>& out) {
   Ref<StringReader> reader;
   CreateStringReader(*_target, reader);
   out = reader;
}

void StringConfigBackend::CreateWriter(Ref<Writer>& out) {
   CollectText(out);
}

void StringConfigBackend::Commit() {
   TAVRIK_ASSERT_TEXT(_writer, "_writer != __null");
   *_target = _writer->ToString();
}

}
