/*
 * A write goes to the open file while that has room. Otherwise, or when the file turns out to be
 * removed, Write() first has the roller open the next one. The old file is kept aside meanwhile
 * and comes back if that fails, so that the data still has somewhere to go. _remaining counts the
 * bytes the file may yet take, and _gap those that no file took, until Append() can note them.
 * Nothing here locks this state, so calls must not overlap.
 */
#include "system/log/rolloverLogWriterImpl.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <optional>
#include <typeinfo>
#include <utility>

#include <tavrik/exception.h>
#include <tavrik/formatter.h>
#include <tavrik/lib/productState.h>
#include <tavrik/system/clock.h>
#include <tavrik/system/file.h>

#include "lib/misc/rootRights.h"
#include "posix/user/impersonatorPosix.h"
#include "system/factoryParts.h"
#include "system/log/ownFileRoller.h"
#include "system/time/deadline.h"

namespace Tavrik::System {

namespace {

// A file that has been removed still takes room, and nobody can read it.
int64_t constexpr kLookPause = 1'000'000;

// While it lives, a thread that impersonates somebody acts as the process itself.
class OwnUser {
public:
   // The group is changed only once _root is there, and put back while it still is, since members
   // are destroyed after the destructor's body. A -1 leaves the real and the saved group alone.
   OwnUser() {
      if (!ImpersonatorPosix::IsImpersonating()) return;
      _root.emplace();
      _group = getegid();
      Id_SetRESGid(-1, 0, -1);
   }
   ~OwnUser() {
      if (_root) Id_SetRESGid(-1, _group, -1);
   }

private:
   std::optional<Lib::RootRights> _root;
   gid_t _group = 0;
};

void WriteText(Writer* writer, std::string const& text) {
   writer->Write(text.data(), int(text.size()));
}

void WriteHeader(Writer* writer) {
   WriteText(writer,
             MessageFormatter::ASPrint("Section for %1, pid=%2, version=%3, build=%4, option=%5\n",
                                       ProductState_GetName(), getpid(), ProductState_GetVersion(),
                                       ProductState_GetBuildNumberString(), "Release"));
}

void TryToWrite(Writer* writer, std::string const& note) {
   try {
      WriteText(writer, note);
   } catch (...) {
      // A note is no reason to stop.
   }
}

// Follows links, so a link to a removed file counts as absent. Errors other than ENOENT count as
// present: not being able to look is no sign of a removal.
bool IsThere(std::string const& path) {
   struct stat info;
   return stat(path.c_str(), &info) == 0 || errno != ENOENT;
}

// Also for a link that leads nowhere.
bool HasEntry(std::string const& path) {
   struct stat info;
   return lstat(path.c_str(), &info) == 0 || errno != ENOENT;
}

std::string Describe(std::exception_ptr failure) {
   try {
      std::rethrow_exception(failure);
   } catch (Exception const& error) {
      return MessageFormatter::ASPrint("Failed to roll: %1", &error);
   } catch (std::exception const& error) {
      return MessageFormatter::ASPrint("Failed to roll: %1(%2)", error.what(),
                                       typeid(error).name());
   } catch (...) {
      return "Failed to roll: unknown exception";
   }
}

}

RolloverLogWriterImpl::RolloverLogWriterImpl(int64_t maxBytes, FileRoller* roller,
                                             std::string const& directory,
                                             std::string const& newest)
   : _remaining(maxBytes),
     _capacity(maxBytes),
     _roller(roller),
     _directory(directory),
     _newest(newest) {
   // With a capacity of 0 the loop in Write() would take parts of 0 bytes and never end.
   if (maxBytes < 1) {
      throw InvalidArgumentException(MessageFormatter::ASPrint(
         "Log files of at least one byte required. %1 specified", maxBytes));
   }
   _file = OpenNextFile();
   _file.BeginLine();
}

// The position changes only after a write that succeeded. If the header fails, the file stays
// Empty and the next line tries again.
void RolloverLogWriterImpl::LogFile::BeginLine() {
   if (position == Empty) WriteHeader(writer.Get());
   if (position == MaybeWithinLine) writer->Write("\n", 1);
   position = LineStart;
}

// What keeps the files from rolling may last for years.
bool RolloverLogWriterImpl::LogFile::MayGrowFurther() const {
   // The first portion and those after nine failed rolls make ten. With 1000 bytes a file, the old
   // one takes up to 10'000 and no more lines after the tenth failure.
   int constexpr kMostPortions = 10;
   return failedRolls < kMostPortions;
}

bool RolloverLogWriterImpl::IsRemoved() {
   if (GetMonotonicTime() < _file.nextLook) return false;
   // Set before the look, so that a failed roll doesn't bring another look with the next line.
   _file.nextLook = DeadlineAfter(kLookPause);
   OwnUser const own;
   auto const* const roller = dynamic_cast<OwnFileRoller const*>(_roller.Get());
   // Another kind of roller can't tell about its file, so the link has to lead somewhere. Where
   // there was none to begin with, its absence says nothing.
   if (!roller) return _file.isLinked && !IsThere(_newest);
   // The link may lead to the file of another process, which may have another path to it.
   return roller->HasLostItsFile() || (_file.isLinked && !HasEntry(_newest));
}

RolloverLogWriterImpl::LogFile RolloverLogWriterImpl::OpenNextFile() {
   OwnUser const own;
   if (!IsThere(_directory)) {
      Ref<File> directory;
      GetSystemFactory()->GetFile(_directory, directory);
      directory->CreateDirectory(true);
   }
   LogFile next;
   _roller->Rotate(next.writer);
   next.isLinked = IsThere(_newest);
   next.nextLook = DeadlineAfter(kLookPause);
   return next;
}

void RolloverLogWriterImpl::Write(char const* data, int length) {
   if (!_file.writer || length <= 0) return;
   std::exception_ptr failure;
   auto roll = [&] {
      if (std::exception_ptr const error = RollToNextFile()) failure = error;
   };
   // With 100 bytes a file and 40 left, 40 fit as they are, 100 go whole into the next file, and
   // 250 become 100, 100 and 50 in the next three.
   if (length > _remaining || IsRemoved()) roll();
   while (length > _remaining) {
      int const part = int(_remaining);
      Append(data, part);
      data += part;
      length -= part;
      roll();
   }
   Append(data, length);
   // By now the data is written: the caller learns of the failed roll, not of a loss.
   if (failure) std::rethrow_exception(failure);
}

void RolloverLogWriterImpl::Close() {
   Ref<Writer> closed;
   closed.Swap(_file.writer);
   if (closed) closed->Close();
}

// Returns why the old file goes on. It gets another full portion: what keeps the files from rolling
// may last, and trying costs time.
std::exception_ptr RolloverLogWriterImpl::RollToNextFile() {
   LogFile old =
      std::exchange(_file, LogFile());  // the roller may log, which must not bring it here again
   _remaining = _capacity;
   // Before the roller compresses the file. Of a full disk it may free some.
   if (old.MayGrowFurther()) TryToWrite(old.writer.Get(), "Writer rotated...");
   try {
      _file = OpenNextFile();
   } catch (...) {
      std::exception_ptr const failure = std::current_exception();
      _file = std::move(old);
      if (_file.MayGrowFurther()) TryToWrite(_file.writer.Get(), Describe(failure));
      // Neither note ends with a newline, so the next line has to begin with one. An Empty file
      // still needs its header instead.
      if (_file.position == LogFile::LineStart) _file.position = LogFile::MaybeWithinLine;
      ++_file.failedRolls;
      return failure;
   }
   // Not before the next file is open, or there would be nothing to go back to.
   old.writer->Close();
   return nullptr;
}

void RolloverLogWriterImpl::Append(char const* data, int length) {
   try {
      if (!_file.MayGrowFurther()) {
         _remaining -= length;  // when it is used up, the next try is due
         throw FullException("there is no next log file");
      }
      _file.BeginLine();
      // Set before the writes, for one that fails may have left part of its text.
      _file.position = LogFile::MaybeWithinLine;
      if (_gap.bytes > 0) {
         WriteText(_file.writer.Get(), MessageFormatter::ASPrint("%1 bytes are missing here: %2\n",
                                                                 _gap.bytes, _gap.reason));
         _gap = {};
      }
      _file.writer->Write(data, length);
      _file.position = LogFile::LineStart;
      _remaining -= length;
   } catch (Exception const& error) {
      // After a failed write _remaining is unchanged, so a full disk doesn't use up the portion
      // and the same file is tried again. The bytes add up, while only the latest reason is kept.
      _gap = {_gap.bytes + length, error.what()};
      throw;
   }
}

void FactoryParts::MakeRolloverLogWriter(std::string const& directory, std::string const& name,
                                         int64_t maxBytes, int files, bool compress,
                                         Ref<Writer>& out) {
   if (files < 2 && files != -1) {
      throw InvalidArgumentException(
         MessageFormatter::ASPrint("At least two log files required. %1 specified", files));
   }
   unsigned const flags = FileRoller::Link | (compress ? FileRoller::Compress : 0u);
   OwnUser const own;
   Ref<FileRoller> roller;
   GetSystemFactory()->CreateFileRoller(directory, name, "-", sLogExtension, files, flags, roller);
   out = MakeRef<RolloverLogWriterImpl>(maxBytes, roller.Get(), directory,
                                        directory + "/" + name + sLogExtension);
}

}
