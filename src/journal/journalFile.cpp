/*
 * Reads and writes one journal file: magic bytes, then records, each with its length in 32 bits in
 * front. Create or one of the open calls must come first, as it sets _size, which bounds reading.
 * Append finds the end of the last whole record, cuts off what lies behind it and flushes the new
 * record to disk before it reports success.
 */
#include "journal/journalFile.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>

#include <tavrik/lib/err.h>

#include "journal/recordBytes.h"
#include "posix/descriptor.h"

namespace Tavrik::Service {

static constexpr int64_t kReadAhead = 64 * 1024;

char const* ErrorText(FileIOResult result) {
   // FileIOError takes its text from the last system error, so errno must still be intact here.
   return result == FileIOError ? Err_ErrString() : FileIO_ErrorEnglish(result);
}

bool FlushName(std::string const& path) {
   // Names the directory that holds path: /a/b gives /a/., and a bare b gives the current
   // directory.
   std::string const parent = path.substr(0, path.rfind('/') + 1) + ".";
   System::Descriptor const directory(open(parent.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
   // EINVAL: this file system has no way to.
   return directory.IsOpen() && (fsync(directory.Get()) == 0 || errno == EINVAL);
}

JournalFile::JournalFile(std::string const& path, Logger* logger) : _path(path), _logger(logger) {
   FileIO_Invalidate(&_file);
}

JournalFile::~JournalFile() {
   if (FileIO_IsValid(&_file)) FileIO_Close(&_file);
}

// An advisory lock needs the file.
FileIOResult JournalFile::Create() {
   if (FileIOResult const result = OpenDescriptor(FileIOWrite, FileIOCreateNew)) return result;
   if (_lock.emplace(_path, JournalLock::kWrite).MayProceed()) return FileIOSuccess;
   // A file that could not be locked must not stay behind and keep the name taken.
   unlink(_path.c_str());
   return FileIOLockFailed;
}

FileIOResult JournalFile::Open(JournalLock::Mode mode) {
   // Locks before opening, so that _size is measured with the lock held.
   if (!_lock.emplace(_path, mode).MayProceed()) return FileIOLockFailed;
   return OpenDescriptor(mode == JournalLock::kRead ? FileIORead : FileIORead | FileIOWrite,
                         FileIOOpenExisting);
}

FileIOResult JournalFile::OpenUnlocked() {
   return OpenDescriptor(FileIORead, FileIOOpenExisting);
}

// Without blocking, in case the name is a FIFO's.
FileIOResult JournalFile::OpenDescriptor(int flags, FileIOOpenAction action) {
   if (FileIOResult const result =
          FileIO_Open(&_file, _path.c_str(), flags | FileIONonBlocking, action))
      return result;
   _size = FileIO_GetSize(&_file);
   return _size < 0 ? FileIOError : FileIOSuccess;
}

FileIOResult JournalFile::CheckForIOErrors(FileIOResult result, char const* doing) const {
   if (result == FileIOEndOfFile) {
      TAVRIK_LOG(_logger, warning, "[JrnlFilePersistenceProvider] Got EOF while reading file");
   } else if (result != FileIOSuccess) {
      TAVRIK_LOG(_logger, warning, "[JrnlFilePersistenceProvider] Error %1 file.  %2.\n", doing,
                 ErrorText(result));
   }
   return result;
}

FileIOResult JournalFile::ReadBytes(char* bytes, size_t count) {
   while (count > 0) {
      if (_position >= _size) return FileIOEndOfFile;
      // Refills when the position lies outside the buffer: with 65536 bytes buffered from 0,
      // position 70000 starts a new buffer there. A request may span several refills, and after a
      // failure the bytes already copied stay consumed.
      if (_position < _bufferStart || _position - _bufferStart >= std::ssize(_buffer)) {
         _bufferStart = _position;
         _buffer.resize(std::min(kReadAhead, _size - _position));
         ssize_t const got =
            TEMP_FAILURE_RETRY(pread(_file.posix, _buffer.data(), _buffer.size(), _position));
         _buffer.resize(std::max<ssize_t>(got, 0));
         if (got <= 0) return got == 0 ? FileIOEndOfFile : FileIOError;
      }
      size_t const copied = std::string_view(_buffer.data(), _buffer.size())
                               .copy(bytes, count, _position - _bufferStart);
      bytes += copied;
      count -= copied;
      _position += copied;
   }
   return FileIOSuccess;
}

// A power cut can leave zeros where a record was to be.
FileIOResult JournalFile::ReadLength(uint32_t* length) {
   char bytes[sizeof *length];
   if (FileIOResult const result = ReadBytes(bytes, sizeof bytes)) return result;
   *length = RecordReader(bytes, sizeof bytes).Number<uint32_t>();
   // With _size 100 and _position 94 behind the length, at most 6 is accepted. Zero or a larger
   // length counts as the end, and the position goes back to 90.
   if (*length > 0 && *length <= _size - _position) return FileIOSuccess;
   _position -= sizeof bytes;
   return FileIOEndOfFile;
}

FileIOResult JournalFile::ReadMagic() {
   char bytes[kMagic.size()];
   _position = 0;
   if (FileIOResult const result = ReadBytes(bytes, sizeof bytes))
      return CheckForIOErrors(result, "reading");
   // A wrong magic is reported as end of file, without a log message.
   return kMagic == std::string_view(bytes, sizeof bytes) ? FileIOSuccess : FileIOEndOfFile;
}

FileIOResult JournalFile::Read(Record* record) {
   FileIOResult result = ReadLength(&record->length);
   if (result == FileIOSuccess) {
      // In 32 bits a large file can state more than there is memory.
      size_t const size = std::min<uint64_t>(record->length + uint64_t(1), PTRDIFF_MAX);
      // One byte more than the record is allocated, and it is not filled here. If the limit leaves
      // no room for it, nothing is allocated, and errno is set by hand for ErrorText.
      record->data.reset(size > record->length ? new (std::nothrow) char[size] : nullptr);
      if (!record->data) errno = ENOMEM;
      result = record->data ? ReadBytes(record->data.get(), record->length) : FileIOError;
   }
   return CheckForIOErrors(result, "reading");
}

bool JournalFile::SkipToEnd() {
   for (Rewind();;) {
      // ReadLength steps back over a length it refuses, but not over a fragment of one; start
      // covers both.
      int64_t const start = _position;
      uint32_t length;
      FileIOResult const result = ReadLength(&length);
      if (result == FileIOEndOfFile) {
         _position = start;
         return true;
      }
      if (CheckForIOErrors(result, "reading") != FileIOSuccess) return false;
      _position += length;
   }
}

// Flushes this file alone: FileIO_Sync would flush the whole file system.
bool JournalFile::WriteDurably(std::string_view bytes) {
   FileIOResult result = FileIO_Seek(&_file, _position, FileIOSeekBegin) < 0
                            ? FileIOError
                            : FileIO_Write(&_file, bytes.data(), bytes.size(), nullptr);
   if (result == FileIOSuccess && fdatasync(_file.posix) != 0) result = FileIOError;
   return CheckForIOErrors(result, "writing") == FileIOSuccess;
}

bool JournalFile::WriteMagic() {
   // The contents are flushed before the name.
   if (!WriteDurably(kMagic)) return false;
   return CheckForIOErrors(FlushName(_path) ? FileIOSuccess : FileIOError, "writing") ==
          FileIOSuccess;
}

bool JournalFile::Append(std::string_view record, int64_t* end) {
   _position = _size;
   // On entry *end is where the caller expects the last whole record to end; if that is the file
   // size, the walk through the records is spared.
   if (_size != *end && !SkipToEnd()) return false;
   if (_position < _size && !FileIO_Truncate(&_file, _position)) {
      CheckForIOErrors(FileIOError, "writing");
      return false;
   }
   *end = _position;

   // A record of 20 bytes becomes 24 with its length; if it is written at 100, *end moves to 124.
   std::string framed(sizeof(uint32_t) + record.size(), '\0');
   RecordWriter(framed.data(), framed.size()).Number<uint32_t>(record.size()).Bytes(record);
   if (WriteDurably(framed)) {
      *end += framed.size();
      return true;
   }
   // A step that was reported as failed must not turn up later.
   if (FileIO_Truncate(&_file, *end)) fdatasync(_file.posix);
   return false;
}

}
