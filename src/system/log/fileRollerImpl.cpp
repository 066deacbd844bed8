#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <functional>
#include <iterator>
#include <optional>
#include <set>
#include <string_view>
#include <utility>
#include <vector>

#include <tavrik/finally.h>
#include <tavrik/formatter.h>
#include <tavrik/stringUtil.h>
#include <tavrik/system/compressFile.h>
#include <tavrik/system/file.h>

#include "posix/file/fileError.h"
#include "posix/systemFactoryImpl.h"
#include "system/factoryParts.h"
#include "system/log/ownFileRoller.h"
#include "system/log/rolledFileWriter.h"

namespace Tavrik::System {

char const* const sLogExtension = ".log";
char const* const sMetachar = "[|()^$?*+{}[\\]\\\\]";

namespace {

// What the names of a number's files end with. The last one keeps the number while the host
// program's own factory makes the log file.
char constexpr kPlain[] = "", kCompressed[] = ".gz", kClaim[] = ".new";
// Longer numbers are dates, in the names of copies that somebody has made.
size_t constexpr kMostDigits = 7;
unsigned constexpr kLastIndex = 9'999'999;

bool Remove(std::string const& path) {
   return unlink(path.c_str()) == 0 || errno == ENOENT;
}

bool IsThere(std::string const& path) {
   struct stat info;
   return lstat(path.c_str(), &info) == 0;
}

bool IsTaken(std::string const& path, std::string_view ourEnding) {
   for (char const* ending : {kPlain, kCompressed, kClaim}) {
      if (ending != ourEnding && IsThere(path + ending)) return true;
   }
   return false;
}

// None while somebody else has the file, or is about to.
std::optional<LogFileLock> TakeOver(std::string const& path) {
   std::string const claim = path + kClaim;
   if (IsThere(claim)) {
      // Of a process that was killed it is still there, but not locked any more.
      auto const left = LogFileLock::TakeOver(claim);
      if (!left || !left->GetFile().IsOpen() || !Remove(claim)) return {};
   }
   return LogFileLock::TakeOver(path);
}

bool IsEmpty(Descriptor const& file) {
   struct stat info;
   return fstat(file.Get(), &info) == 0 && info.st_size == 0;
}

void RefuseMetacharacters(std::string const& text) {
   if (text.find_first_of("|()^$?*+{}[]\\") == text.npos) return;
   throw InvalidArgumentException(MessageFormatter::ASPrint(
      "'%1' contains unexpected regex meta characters (it matches '%2')", text, sMetachar));
}

bool RemoveSuffix(std::string_view& text, std::string_view suffix) {
   if (!text.ends_with(suffix)) return false;
   text.remove_suffix(suffix.size());
   return true;
}

}

class FileRollerImpl : public ObjectImpl, public virtual OwnFileRoller {
public:
   FileRollerImpl(std::string const& directory, std::string const& prefix,
                  std::string const& separator, std::string const& suffix, int maxFiles,
                  unsigned flags);

   void Rotate(int& descriptor) override;
   void Rotate(Ref<Writer>& writer) override;
   bool HasLostItsFile() const override {
      return _last.lock.GetFile().IsOpen() && _last.lock.HasLostItsName(_last.path);
   }

private:
   struct RolledFile {
      std::string path;
      unsigned index;
      bool isCompressed;
   };
   struct NewFile {
      std::string path;
      unsigned index = 0;
      LogFileLock lock;  // of none where the host program keeps its files elsewhere
   };
   using OpenFile = std::function<void(NewFile&)>;

   std::vector<RolledFile> ListFiles() const;
   std::optional<RolledFile> Recognise(std::string const& name) const;
   NewFile CreateNextFile(unsigned newest, std::string const& ending, mode_t mode) const;
   unsigned GetOldestKept(std::set<unsigned> const& indices) const;
   void Roll(std::string const& ending, mode_t mode, OpenFile const& open);
   static void MakeHostsFile(SystemFactory& factory, NewFile& file, Ref<Writer>& writer);
   void CompressFiles(std::vector<RolledFile> const& files, unsigned oldest) const;

   std::string const _directory;
   std::string const _start;  // of the names, up to the index
   std::string const _suffix;
   std::string const _link;
   int const _maxFiles;
   unsigned const _flags;
   NewFile _last;  // of index 0 when there is none
};

FileRollerImpl::FileRollerImpl(std::string const& directory, std::string const& prefix,
                               std::string const& separator, std::string const& suffix,
                               int maxFiles, unsigned flags)
   : _directory(directory),
     _start(prefix + separator),
     _suffix(suffix),
     _link(directory + "/" + prefix + suffix),
     _maxFiles(maxFiles),
     _flags(flags) {
   if (maxFiles < 1 && maxFiles != -1) {
      throw InvalidArgumentException(
         MessageFormatter::ASPrint("Invalid value for the maximum number of files: %1", maxFiles));
   }
   for (std::string const* part : {&prefix, &separator, &suffix}) RefuseMetacharacters(*part);
   ListFiles();  // throws when it can't
}

void FileRollerImpl::Rotate(int& descriptor) {
   LogFileLock next;
   Roll(kPlain, 0600, [&](NewFile& file) { next = file.lock.Share(); });
   descriptor = next.ReleaseFile();
}

void FileRollerImpl::Rotate(Ref<Writer>& writer) {
   Ref<Writer> next;
   Finally close([&] {
      if (next) next->Close();
   });
   if (SystemFactory* const factory = GetHostsFactory()) {
      Roll(kClaim, 0600, [&](NewFile& file) { MakeHostsFile(*factory, file, next); });
   } else {
      Roll(kPlain, 0644,
           [&](NewFile& file) { next = MakeRef<RolledFileWriter>(file.path, file.lock.Share()); });
   }
   close.Dismiss();
   writer = next;
}

std::vector<FileRollerImpl::RolledFile> FileRollerImpl::ListFiles() const {
   std::vector<std::string> names;
   if (File::ListDirectory(_directory, names) == -1) {
      throw InvalidArgumentException("'" + _directory + "' is not a directory");
   }
   std::vector<RolledFile> files;
   for (std::string const& name : names) {
      if (auto file = Recognise(name)) files.push_back(*file);
   }
   return files;
}

// None for a name that this roller does not give.
std::optional<FileRollerImpl::RolledFile> FileRollerImpl::Recognise(std::string const& name) const {
   std::string_view index = name;
   if (!index.starts_with(_start)) return {};
   index.remove_prefix(_start.size());
   bool const isCompressed = RemoveSuffix(index, _suffix + kCompressed);
   if (!isCompressed && !RemoveSuffix(index, _suffix)) return {};
   bool const isNumber = !index.empty() && index.find_first_not_of("0123456789") == index.npos;
   if (!isNumber || index[0] == '0' || index.size() > kMostDigits) return {};
   return RolledFile{_directory + "/" + name, StringUtil::ParseUInt(std::string(index)),
                     isCompressed};
}

// The host program's file may have other rights, or lie elsewhere. We keep it open even when its
// writer has locked it: a process loses such a lock with the first descriptor that it closes.
void FileRollerImpl::MakeHostsFile(SystemFactory& factory, NewFile& file, Ref<Writer>& writer) {
   Finally const removeClaim([&] { Remove(file.path + kClaim); });
   factory.CreateFileWriter(file.path, false, writer);
   int constexpr kFlags = O_WRONLY | O_NONBLOCK | O_LARGEFILE | O_CLOEXEC;
   LogFileLock lock(Descriptor(open(file.path.c_str(), kFlags)));
   lock.Take();
   file.lock = std::move(lock);  // only now, since this gives up the claim
}

// The names are easy to guess. Where others may write to the directory, a link planted there could
// lead the log to any file: only a file that is new is safe to write to. Nor do two processes get
// the same number.
FileRollerImpl::NewFile FileRollerImpl::CreateNextFile(unsigned newest, std::string const& ending,
                                                       mode_t mode) const {
   for (unsigned index = newest + 1; index <= kLastIndex; ++index) {
      std::string const path = _directory + "/" + _start + std::to_string(index) + _suffix;
      std::string const made = path + ending;
      int constexpr kFlags = O_WRONLY | O_CREAT | O_EXCL | O_LARGEFILE | O_CLOEXEC;
      Descriptor file(open(made.c_str(), kFlags, mode));
      if (!file.IsOpen() && errno == EEXIST) continue;
      if (!file.IsOpen()) ThrowFileErrnoException(made, errno);
      // Until it is locked, another process may take it for an old one.
      LogFileLock lock(std::move(file));
      Finally withdraw([&] { Remove(made); });
      bool const isOurs = lock.Take() && !lock.HasLostItsName(made);
      if (isOurs && IsTaken(path, ending)) continue;
      withdraw.Dismiss();
      if (isOurs) return {path, index, std::move(lock)};
   }
   throw FullException(MessageFormatter::ASPrint("Reached maximum index: %1", kLastIndex));
}

// Counts the numbers that there are: a copy with a date in its name may have left a gap.
unsigned FileRollerImpl::GetOldestKept(std::set<unsigned> const& indices) const {
   size_t const kept = _maxFiles;
   return _maxFiles == -1 || indices.size() <= kept ? 0 : *std::next(indices.rbegin(), kept - 1);
}

// What can fail comes first: the previous file is still whole then, and can be written on.
void FileRollerImpl::Roll(std::string const& ending, mode_t mode, OpenFile const& open) {
   std::vector<RolledFile> const files = ListFiles();
   std::set<unsigned> indices = {_last.index};
   for (RolledFile const& file : files) indices.insert(file.index);
   NewFile next = CreateNextFile(*indices.rbegin(), ending, mode);
   Finally withdraw([&] { Remove(next.path); });
   open(next);

   indices.insert(next.index);
   unsigned const oldest = GetOldestKept(indices);
   for (RolledFile const& file : files) {
      if (file.index < oldest && TakeOver(file.path) && !Remove(file.path)) {
         throw FileIOException("Failed to delete file", file.path);
      }
   }
   if (_flags & Link) {
      Ref<File> file;
      GetSystemFactory()->GetFile(next.path, file);
      file->CreateSymlink(_link, true);
   }
   withdraw.Dismiss();

   _last.lock.Release();
   _last = std::move(next);
   try {
      CompressFiles(files, oldest);
   } catch (std::exception const&) {
      // Nor do other failures to compress matter: the files are left for the next time.
   }
}

// Also deletes the previous file when that was outdated already.
void FileRollerImpl::CompressFiles(std::vector<RolledFile> const& files, unsigned oldest) const {
   for (RolledFile const& file : files) {
      bool const isOutdated = file.index < oldest;
      if (file.isCompressed || !(isOutdated || _flags & Compress)) continue;
      auto lock = TakeOver(file.path);
      if (!lock) continue;
      std::string const compressed = file.path + kCompressed;
      // Of a number that is taken, a process may just have made an empty file, and not locked it.
      if (isOutdated || (IsEmpty(lock->GetFile()) && IsThere(compressed)))
         Remove(file.path);
      else
         CompressFile(file.path, compressed);
      lock->Release();
   }
}

void FactoryParts::MakeFileRoller(std::string const& directory, std::string const& prefix,
                                  std::string const& separator, std::string const& suffix,
                                  int maxFiles, unsigned flags, Ref<FileRoller>& out) {
   out = MakeRef<FileRollerImpl>(directory, prefix, separator, suffix, maxFiles, flags);
}

}
