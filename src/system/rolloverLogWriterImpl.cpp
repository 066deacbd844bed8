/*
 * Spreads a log over files of limited size. Write counts down the bytes that are left in the
 * current file and calls RollToNextFile when the data doesn't fit; that gets the next file from
 * the roller or goes on with the old one. Append does the actual writing and first adds the header
 * or a line break where one is due. There is no lock here. The factory method at the end checks
 * the number of files and joins a roller to the writer.
 */
#include "system/rolloverLogWriterImpl.h"

#include <unistd.h>

#include <typeinfo>
#include <utility>

#include <tavrik/exception.h>
#include <tavrik/formatter.h>
#include <tavrik/lib/productState.h>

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

// The type of a stored exception can be told only by throwing it again.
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

RolloverLogWriterImpl::RolloverLogWriterImpl(int64_t maxBytes, FileRoller* roller)
   : _remaining(maxBytes), _capacity(maxBytes), _roller(roller) {
   if (maxBytes < 1) {
      throw InvalidArgumentException(MessageFormatter::ASPrint(
         "Log files of at least one byte required. %1 specified", maxBytes));
   }
   // A failure here goes to the caller, as there is no old file to fall back on. The first file
   // gets its header at once, later ones with their first data.
   _roller->Rotate(_writer);
   WriteHeader(_writer.Get());
   _hasHeader = true;
}

void RolloverLogWriterImpl::Write(char const* data, int length) {
   // Also drops what the roller logs through this writer while the files roll.
   if (!_writer || length <= 0) return;
   std::exception_ptr failure;
   auto roll = [&] {
      if (std::exception_ptr const error = RollToNextFile()) failure = error;
   };
   // With 100 bytes per file and 30 left, 50 bytes go whole into the next file. 250 bytes are
   // divided into 100, 100 and 50, with a roll before each part.
   if (length > _remaining) roll();
   while (length > _remaining) {
      // At least 1, since a roll has just refilled the count, and less than `length`, so it fits
      // an int.
      int const part = int(_remaining);
      Append(data, part);
      data += part;
      length -= part;
      roll();
   }
   Append(data, length);
   // Thrown only now, so that a failed roll costs no data.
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
      WriteFooter(old.Get());  // before the roller compresses the file
   } catch (...) {
      // Of a full disk the roller may free some.
   }
   try {
      _roller->Rotate(next);
   } catch (...) {
      std::exception_ptr const failure = std::current_exception();
      // The footer already stands in the old file without a line end. The reason is put behind it,
      // and the next Append starts a new line.
      _writer = old;
      _isCut = true;
      try {
         WriteText(old.Get(), Describe(failure));
      } catch (...) {
         // The caller hears of the failure anyway.
      }
      return failure;
   }
   // Closed only when its successor is there, since until then it may be needed again.
   old->Close();
   _writer = next;
   _hasHeader = _isCut = false;
   return nullptr;
}

void RolloverLogWriterImpl::Append(char const* data, int length) {
   if (!_hasHeader) WriteHeader(_writer.Get());
   // Set after the header is written, so that a failed attempt is repeated with the next data.
   _hasHeader = true;
   // The flag is set before the writes and cleared after them. If one throws, the next data begins
   // on a new line.
   if (std::exchange(_isCut, true)) _writer->Write("\n", 1);
   _writer->Write(data, length);
   _isCut = false;
   _remaining -= length;
}

void FactoryParts::MakeRolloverLogWriter(std::string const& directory, std::string const& name,
                                         int64_t maxBytes, int files, bool compress,
                                         Ref<Writer>& out) {
   // Checked before the roller is made; `maxBytes` is checked by the constructor afterwards.
   if (files < 2 && files != -1) {
      throw InvalidArgumentException(
         MessageFormatter::ASPrint("At least two log files required. %1 specified", files));
   }
   unsigned const flags = FileRoller::Link | (compress ? FileRoller::Compress : 0u);
   Ref<FileRoller> roller;
   GetSystemFactory()->CreateFileRoller(directory, name, "-", sLogExtension, files, flags, roller);
   out = MakeRef<RolloverLogWriterImpl>(maxBytes, roller.Get());
}

}
