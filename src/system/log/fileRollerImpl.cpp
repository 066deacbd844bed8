#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <limits>
#include <optional>
#include <string_view>
#include <typeinfo>
#include <vector>

#include <tavrik/finally.h>
#include <tavrik/formatter.h>
#include <tavrik/lib/file.h>
#include <tavrik/stringUtil.h>
#include <tavrik/system/compressFile.h>
#include <tavrik/system/file.h>
#include <tavrik/system/fileRoller.h>

#include "posix/descriptor.h"
#include "posix/file/fileError.h"
#include "posix/systemFactoryImpl.h"
#include "system/factoryParts.h"

namespace Tavrik::System {

char const* const sLogExtension = ".log";
char const* const sMetachar = "[|()^$?*+{}[\\]\\\\]";

namespace {

char constexpr kCompressed[] = ".gz";

// Not File::IsSymLink: a relative path has been followed by then.
bool IsLink(std::string const& path) {
   return File_IsSymLink(path.c_str());
}

bool Remove(std::string const& path) {
   return unlink(path.c_str()) == 0 || errno == ENOENT;
}

// A host program's own factory may make another kind of writer, which opens the file itself.
void OpenNewFile(std::string const& path, Ref<Writer>& writer) {
   SystemFactory& factory = *GetSystemFactory();
   if (typeid(factory) == typeid(SystemFactoryImpl))
      FactoryParts::CreateNewFile(path, writer);
   else
      factory.CreateFileWriter(path, false, writer);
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

class FileRollerImpl : public ObjectImpl, public virtual FileRoller {
public:
   FileRollerImpl(std::string const& directory, std::string const& prefix,
                  std::string const& separator, std::string const& suffix, int maxFiles,
                  unsigned flags);

   void Rotate(int& descriptor) override;
   void Rotate(Ref<Writer>& writer) override;

private:
   struct RolledFile {
      std::string name;
      unsigned index;
      bool isCompressed;
   };

   std::vector<RolledFile> ListFiles() const;
   std::optional<RolledFile> Recognise(std::string const& name) const;
   std::string GetFileName(unsigned index) const;
   unsigned GetNextIndex() const;
   void RollFiles(unsigned current) const;
   bool IsOutOfRange(unsigned index, unsigned current) const;

   std::string const _directory;
   std::string const _start;  // of the names, up to the index
   std::string const _suffix;
   std::string const _link;
   int const _maxFiles;
   unsigned const _flags;
   unsigned _current = 0;  // the newest file's index; 0 when there is none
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
   for (RolledFile const& file : ListFiles()) _current = std::max(_current, file.index);
}

// The names are easy to guess. Where others may write to the directory, a link planted there could
// lead the log to any file: only a file that is new is safe to write to.
void FileRollerImpl::Rotate(int& descriptor) {
   unsigned const next = GetNextIndex();
   std::string const name = GetFileName(next);
   Remove(name);
   int constexpr kFlags = O_WRONLY | O_CREAT | O_EXCL | O_LARGEFILE | O_CLOEXEC;
   Descriptor file(open(name.c_str(), kFlags, 0600));
   if (!file.IsOpen()) ThrowFileErrnoException(name, errno);
   RollFiles(next);
   descriptor = file.Release();
   _current = next;
}

void FileRollerImpl::Rotate(Ref<Writer>& writer) {
   unsigned const next = GetNextIndex();
   std::string const name = GetFileName(next);
   Remove(name);
   OpenNewFile(name, writer);
   Finally close([&] { writer->Close(); });
   RollFiles(next);
   close.Dismiss();
   _current = next;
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
   if (!isNumber || index[0] == '0') return {};
   return RolledFile{name, StringUtil::ParseUInt(std::string(index)), isCompressed};
}

std::string FileRollerImpl::GetFileName(unsigned index) const {
   return _directory + "/" + _start + std::to_string(index) + _suffix;
}

unsigned FileRollerImpl::GetNextIndex() const {
   unsigned constexpr kLast = std::numeric_limits<unsigned>::max();
   if (_current < kLast) return _current + 1;
   throw FullException(MessageFormatter::ASPrint("Reached maximum index: %1", kLast));
}

// Deletes first: when that fails, the previous file is still whole and can be written on.
void FileRollerImpl::RollFiles(unsigned current) const {
   std::string const currentPath = GetFileName(current);
   Remove(currentPath + kCompressed);  // left by an earlier file of this number

   std::vector<std::string> plain;
   for (RolledFile const& file : ListFiles()) {
      std::string const path = _directory + "/" + file.name;
      bool const isOutdated = IsOutOfRange(file.index, current);
      if (!isOutdated && (file.isCompressed || file.index == current)) continue;
      if (IsLink(path) || File_IsDirectory(path.c_str())) continue;
      if (!isOutdated) {
         plain.push_back(path);
      } else if (!Remove(path)) {
         throw FileIOException("Failed to delete file", path);
      }
   }
   if (_flags & Compress) {
      // A failure leaves the file for the next time.
      for (std::string const& path : plain) CompressFile(path, path + kCompressed);
   }
   if (_flags & Link) {
      Ref<File> file;
      GetSystemFactory()->GetFile(currentPath, file);
      file->CreateSymlink(_link, true);
   }
}

bool FileRollerImpl::IsOutOfRange(unsigned index, unsigned current) const {
   if (_maxFiles == -1) return false;
   unsigned const kept = _maxFiles;
   return index > current || current - index >= kept;
}

void FactoryParts::MakeFileRoller(std::string const& directory, std::string const& prefix,
                                  std::string const& separator, std::string const& suffix,
                                  int maxFiles, unsigned flags, Ref<FileRoller>& out) {
   out = MakeRef<FileRollerImpl>(directory, prefix, separator, suffix, maxFiles, flags);
}

}
