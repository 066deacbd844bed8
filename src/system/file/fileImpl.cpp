/*
 * Implements File as an object that holds a path and asks the file system anew at each call, so
 * its answers follow what is on the disk. The constructor makes the path full, and after that only
 * a successful Rename changes it. GetChild, ListDirectory, MakeTemp and Find hand out further File
 * objects, and Find searches a tree by listing one directory after another. Some methods report
 * failure as false or -1 and others throw, so callers have to know which they use.
 */
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <memory>

#include <tavrik/lib/file.h>
#include <tavrik/lib/util.h>
#include <tavrik/system/file.h>
#include <tavrik/system/systemException.h>

#include "lib/misc/heapText.h"
#include "lib/misc/userDatabase.h"
#include "posix/descriptor.h"
#include "posix/file/fileError.h"
#include "system/factoryParts.h"
#include "system/file/namePatterns.h"

using Tavrik::Lib::HeapText;

namespace Tavrik::System {

namespace {

// The path as it is when the working directory has gone.
std::string FullPath(std::string const& path) {
   HeapText const full(File_FullPath(path.c_str()));
   return full ? full.get() : path;
}

// Turns the -1 of the volume calls into an exception. GetLength, in contrast, passes its -1 on.
int64_t ThrowIfUnknown(int64_t size) {
   if (size == -1) throw SystemException(SystemErrorCode());
   return size;
}

// What has gone since it was found is dropped.
void SortFolders(RefVector<File>& files) {
   RefVector<File> folders, others;
   // Folders and others each keep their order among themselves. From gone, c.txt, logs comes logs,
   // c.txt.
   for (Ref<File> const& file : files) {
      if (file->IsDirectory()) {
         folders.push_back(file);
      } else if (file->Exists()) {
         others.push_back(file);
      }
   }
   folders.insert(folders.end(), others.begin(), others.end());
   files.swap(folders);
}

}

class FileImpl : public ObjectImpl, public virtual File {
public:
   // Whether the path was absolute is taken from the argument, since the full path no longer
   // tells.
   explicit FileImpl(std::string const& path)
      : _path(FullPath(path)), _wasAbsolute(Util_IsAbsolutePath(path.c_str())) {}

   bool Exists() override { return File_Exists(_path.c_str()); }
   bool IsDirectory() override { return File_IsDirectory(_path.c_str()); }
   bool IsSymLink() override { return File_IsSymLink(_path.c_str()); }
   int64_t GetLength() override { return File_GetSizeByPath(_path.c_str()); }
   DateTime GetModificationTime() override {
      // File_GetModTime gives seconds and DateTime wants microseconds. A missing file gives -1,
      // which becomes a time one second before the epoch.
      return DateTimeFromUtc(File_GetModTime(_path.c_str()) * 1'000'000, true);
   }
   std::string GetOwner() override;
   bool Delete() override;

   std::string GetAbsolutePath() override { return _path; }
   bool IsAbsolutePath() override { return _wasAbsolute; }
   std::string GetCanonicalPath() override { return System::GetCanonicalPath(_path); }
   // Without a slash rfind gives npos, and npos + 1 is 0, so the whole path is the name.
   std::string GetFileName() override { return _path.substr(_path.rfind('/') + 1); }
   std::string GetFileExtension() override;

   void ListDirectory(RefDeque<File>& out) override;
   bool CreateDirectory(bool recursive) override;
   bool CreateSafeDirectory() override { return mkdir(_path.c_str(), 0700) == 0; }
   bool DeleteEmptyDirectory() override;
   bool DeleteDirectoryTree() override;
   std::string GetParentDirectory() override;
   void GetChild(std::string const& name, Ref<File>& out) override {
      out = MakeRef<FileImpl>(_path + "/" + name);
   }

   void MakeTemp(Ref<File>& out) override;
   bool Rename(std::string const& newPath) override;
   bool CreateSymlink(std::string const& linkPath, bool replace) override;

   int64_t GetVolumeCapacity() override { return ThrowIfUnknown(File_GetCapacity(_path.c_str())); }
   int64_t GetVolumeFreeSpace() override {
      return ThrowIfUnknown(File_GetFreeSpace(_path.c_str()));
   }

   void Find(std::vector<std::string> const& patterns, int flags, RefVector<File>& out) override;

private:
   void CreateParents();

   std::string _path;
   bool const _wasAbsolute;
};

std::string FileImpl::GetOwner() {
   struct stat status;
   // stat follows links, so this is the owner of a link's target. An id without a user name is
   // given as its number.
   if (stat(_path.c_str(), &status) != 0) ThrowFileErrnoException(_path, errno);
   return Lib::UserName(status.st_uid).value_or(std::to_string(status.st_uid));
}

bool FileImpl::Delete() {
   if (IsDirectory()) throw InvalidArgumentException();
   return File_Unlink(_path.c_str()) == 0;
}

std::string FileImpl::GetFileExtension() {
   // A directory such as "old.d" has no extension. For other names the text after the last dot
   // counts: "a.tar.gz" gives "gz", ".rc" gives "rc" and "end." gives nothing.
   if (IsDirectory()) return {};
   std::string const name = GetFileName();
   size_t const dot = name.rfind('.');
   return dot == name.npos ? std::string() : name.substr(dot + 1);
}

void FileImpl::ListDirectory(RefDeque<File>& out) {
   std::vector<std::string> names;
   // The result is ignored: a directory that can't be listed leaves `names` empty, and `out` keeps
   // what it had.
   File::ListDirectory(_path, names);
   std::string const start = _path.ends_with('/') ? _path : _path + "/";
   for (std::string const& name : names) out.push_back(MakeRef<FileImpl>(start + name));
}

bool FileImpl::CreateDirectory(bool recursive) {
   if (recursive) CreateParents();
   // This last step alone decides the answer, so it is false for a directory that already exists.
   return File_CreateDirectory(_path.c_str());
}

// Failures don't matter: most parents exist, and without one the directory itself can't be made.
void FileImpl::CreateParents() {
   size_t const end = _path.find_last_not_of('/');  // a final slash has no parent of its own
   // Starts at 1 to pass over the root's slash. For "/a/b/c" the slashes at 2 and 4 make "/a" and
   // then "/a/b", the outer one first because the inner one needs it.
   for (size_t slash = _path.find('/', 1); slash < end; slash = _path.find('/', slash + 1)) {
      File_CreateDirectory(_path.substr(0, slash).c_str());
   }
}

bool FileImpl::DeleteEmptyDirectory() {
   if (!IsDirectory()) throw InvalidArgumentException();
   return File_DeleteEmptyDirectory(_path.c_str());
}

bool FileImpl::DeleteDirectoryTree() {
   if (!IsDirectory()) throw InvalidArgumentException();
   return File_DeleteDirectoryTree(_path.c_str());
}

std::string FileImpl::GetParentDirectory() {
   size_t const slash = _path.rfind('/');
   return slash == _path.npos ? std::string() : _path.substr(0, slash);
}

void FileImpl::MakeTemp(Ref<File>& out) {
   char* path = nullptr;
   Descriptor const created(File_MakeTemp(_path.c_str(), &path));
   if (!created.IsOpen()) throw SystemException(SystemErrorCode());
   HeapText const name(path);
   GetSystemFactory()->GetFile(name.get(), out);
}

bool FileImpl::Rename(std::string const& newPath) {
   // After a failure the object keeps its old path. After success it follows the file, but
   // `_wasAbsolute` still tells about the path that it was made from.
   if (!File_Rename(_path.c_str(), newPath.c_str())) return false;
   _path = FullPath(newPath);
   return true;
}

bool FileImpl::CreateSymlink(std::string const& linkPath, bool replace) {
   auto link = [&] { return symlink(_path.c_str(), linkPath.c_str()) == 0; };
   if (link()) return true;
   // errno is read straight after the failed link, before unlink can change it. Only a name that
   // is already taken leads to a second try.
   return replace && errno == EEXIST && unlink(linkPath.c_str()) == 0 && link();
}

void FileImpl::Find(std::vector<std::string> const& patterns, int flags, RefVector<File>& out) {
   if (!IsDirectory()) throw InvalidArgumentException();
   NamePatterns const wanted(patterns, flags & FindCaseSensitive);

   // Matches are gathered apart from `out`, which stays untouched if the search throws.
   RefVector<File> found;
   RefVector<File> directories(1, MakeRef<FileImpl>(_path));  // to be searched, the last one first
   while (!directories.empty()) {
      RefDeque<File> entries;
      directories.back()->ListDirectory(entries);
      directories.pop_back();
      size_t const others = directories.size();
      for (Ref<File> const& entry : entries) {
         bool const isDirectory = entry->IsDirectory();
         if ((isDirectory || !(flags & FindOnlyFolders)) && wanted.Match(entry->GetFileName())) {
            found.push_back(entry);
         }
         // Links to directories can be found but aren't entered, so a link back up the tree can't
         // make the search endless. A directory is entered even if its own name doesn't match.
         if (isDirectory && (flags & FindRecursive) && !entry->IsSymLink()) {
            directories.push_back(entry);
         }
      }
      // Turns round only the subdirectories just added, so that the first one listed is on top.
      // With x waiting and a, b added, the order x, a, b becomes x, b, a, and a is searched next.
      std::reverse(directories.begin() + others, directories.end());
   }
   out.insert(out.end(), found.begin(), found.end());
   // This covers all of `out`, including what the caller had put into it.
   if (flags & FindSortFolders) SortFolders(out);
}

int File::ListDirectory(std::string const& path, std::vector<std::string>& names) {
   char** found = nullptr;
   int const count = File_ListDirectory(path.c_str(), &found);
   if (count == -1) return -1;
   // The array and each name in it are separate heap blocks: `array` holds the one, and a HeapText
   // takes each name while it is copied.
   std::unique_ptr<char*, Lib::Free> const array(found);
   for (int i = 0; i < count; ++i) names.emplace_back(HeapText(found[i]).get());
   return count;
}

std::string GetCanonicalPath(std::string const& path) {
   HeapText const canonical(Util_GetCanonicalPath(path.c_str()));
   if (!canonical) throw SystemException(SystemErrorCode());
   return canonical.get();
}

void FactoryParts::MakeFile(std::string const& path, Ref<File>& out) {
   out = MakeRef<FileImpl>(path);
}

void FactoryParts::MakeTempDir(Ref<File>& out) {
   HeapText const path(Util_GetSafeTmpDir(false));
   if (!path) throw FileIOException("No temp directory is accessible");
   MakeFile(path.get(), out);
}

}
