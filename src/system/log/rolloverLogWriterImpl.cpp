#include "system/log/rolloverLogWriterImpl.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <typeinfo>
#include <utility>

#include <tavrik/exception.h>
#include <tavrik/formatter.h>
#include <tavrik/lib/productState.h>
#include <tavrik/system/clock.h>
#include <tavrik/system/file.h>

#include "system/factoryParts.h"

namespace Tavrik::System {

namespace {

void WriteText(Writer* writer, std::string const& text) {
   writer->Write(text.data(), int(text.size()));
}

void WriteHeader(Writer* writer) {
   WriteText(writer,
             MessageFormatter::ASPrint("Section for %1, pid=%2, version=%3, build=%4, option=%5\n",
                                       ProductState_GetName(), getpid(), ProductState_GetVersion(),
                                       ProductState_GetBuildNumberString(), "Release"));
}

void WriteFooter(Writer* writer) {
   WriteText(writer, "Writer rotated...");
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
   if (maxBytes < 1) {
      throw InvalidArgumentException(MessageFormatter::ASPrint(
         "Log files of at least one byte required. %1 specified", maxBytes));
   }
   OpenNextFile(_writer);
   WriteHeader(_writer.Get());
   _hasHeader = true;
}

static bool IsThere(std::string const& path) {
   struct stat info;
   return stat(path.c_str(), &info) == 0 || errno != ENOENT;
}

// A file that has been removed still takes room, and nobody can read it.
bool RolloverLogWriterImpl::IsRemoved() {
   int64_t constexpr kSecond = 1'000'000;
   int64_t const now = GetMonotonicTime();
   if (!_hasLink || now < _nextLook) return false;
   _nextLook = now + kSecond;
   return !IsThere(_newest);
}

// What keeps the files from rolling may last for years.
bool RolloverLogWriterImpl::MayGrowFurther() const {
   int constexpr kMostPortions = 10;
   return _failedRolls < kMostPortions;
}

void RolloverLogWriterImpl::OpenNextFile(Ref<Writer>& next) {
   _roller->Rotate(next);
   _hasLink = IsThere(_newest);  // not every file system has links
}

void RolloverLogWriterImpl::Write(char const* data, int length) {
   if (!_writer || length <= 0) return;
   std::exception_ptr failure;
   auto roll = [&] {
      if (std::exception_ptr const error = RollToNextFile()) failure = error;
   };
   if (length > _remaining || IsRemoved()) roll();
   while (length > _remaining) {
      int const part = int(_remaining);
      Append(data, part);
      data += part;
      length -= part;
      roll();
   }
   Append(data, length);
   if (failure) std::rethrow_exception(failure);
}

void RolloverLogWriterImpl::Close() {
   Ref<Writer> closed;
   closed.Swap(_writer);
   if (closed) closed->Close();
}

// Returns why the old file goes on. It gets another full portion: what keeps the files from rolling
// may last, and trying costs time.
std::exception_ptr RolloverLogWriterImpl::RollToNextFile() {
   Ref<Writer> old, next;
   old.Swap(_writer);  // the roller may log, which must not bring it here again
   _remaining = _capacity;
   try {
      if (MayGrowFurther()) WriteFooter(old.Get());  // before the roller compresses the file
   } catch (...) {
      // Of a full disk the roller may free some.
   }
   try {
      if (!IsThere(_directory)) {
         Ref<File> directory;
         GetSystemFactory()->GetFile(_directory, directory);
         directory->CreateDirectory(true);
      }
      OpenNextFile(next);
   } catch (...) {
      std::exception_ptr const failure = std::current_exception();
      _writer = old;
      _isCut = true;
      try {
         if (MayGrowFurther()) WriteText(old.Get(), Describe(failure));
      } catch (...) {
         // The caller hears of the failure anyway.
      }
      ++_failedRolls;
      return failure;
   }
   old->Close();
   _writer = next;
   _hasHeader = _isCut = false;
   _failedRolls = 0;
   return nullptr;
}

void RolloverLogWriterImpl::Append(char const* data, int length) {
   try {
      if (!MayGrowFurther()) {
         _remaining -= length;  // when it is used up, the next try is due
         throw FullException("there is no next log file");
      }
      BeginLine();
      _writer->Write(data, length);
      _isCut = false;
      _remaining -= length;
   } catch (Exception const& error) {
      _lostBytes += length;
      _lossReason = error.what();
      throw;
   }
}

void RolloverLogWriterImpl::BeginLine() {
   if (!_hasHeader) WriteHeader(_writer.Get());
   _hasHeader = true;
   if (std::exchange(_isCut, true)) _writer->Write("\n", 1);
   if (_lostBytes == 0) return;
   WriteText(_writer.Get(),
             MessageFormatter::ASPrint("%1 bytes are missing here: %2\n", _lostBytes, _lossReason));
   _lostBytes = 0;
}

void FactoryParts::MakeRolloverLogWriter(std::string const& directory, std::string const& name,
                                         int64_t maxBytes, int files, bool compress,
                                         Ref<Writer>& out) {
   if (files < 2 && files != -1) {
      throw InvalidArgumentException(
         MessageFormatter::ASPrint("At least two log files required. %1 specified", files));
   }
   unsigned const flags = FileRoller::Link | (compress ? FileRoller::Compress : 0u);
   Ref<FileRoller> roller;
   GetSystemFactory()->CreateFileRoller(directory, name, "-", sLogExtension, files, flags, roller);
   out = MakeRef<RolloverLogWriterImpl>(maxBytes, roller.Get(), directory,
                                        directory + "/" + name + sLogExtension);
}

}
