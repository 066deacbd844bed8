#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include <tavrik/object.h>
#include <tavrik/ref.h>
#include <tavrik/system/dateTime.h>

namespace Tavrik::System {

// A path, made by SystemFactory::GetFile, and what is there whenever a function is called: it holds
// nothing open. Functions follow symbolic links unless they say otherwise. Changes return false on
// failure, and throw InvalidArgumentException where they meet a directory and need none, or the
// other way round. May be shared between threads while nobody calls Rename.
class TAVRIK_API File : public virtual Object {
public:
   // For Find, combined by bitwise or.
   static constexpr int FindRecursive = 2;  // enters no symbolic links
   static constexpr int FindCaseSensitive = 4;
   static constexpr int FindSortFolders =
      8;  // directories first, also among what `out` held before
   static constexpr int FindOnlyFolders = 16;

   virtual bool Exists() = 0;
   virtual bool IsDirectory() = 0;
   virtual bool IsSymLink() = 0;
   virtual int64_t GetLength() = 0;  // -1 when unknown
   // Local time in whole seconds; a second before 1970 UTC when unknown.
   virtual DateTime GetModificationTime() = 0;
   // The user's name, or the number of one without a name. Throws when there is no file.
   virtual std::string GetOwner() = 0;
   // A symbolic link takes the file that it leads to with it.
   virtual bool Delete() = 0;

   // A relative path was completed when the object was made.
   virtual std::string GetAbsolutePath() = 0;
   // Whether the path that the object was made for was absolute.
   virtual bool IsAbsolutePath() = 0;
   // Without links, "." and "..". Throws when there is no file.
   virtual std::string GetCanonicalPath() = 0;
   // What follows the last "/".
   virtual std::string GetFileName() = 0;
   // What follows the name's last "."; empty for a directory.
   virtual std::string GetFileExtension() = 0;

   // Appends the entries, in no particular order. What can't be read has none.
   virtual void ListDirectory(RefDeque<File>& out) = 0;
   // False for an existing directory too. `recursive` makes the missing parents first.
   virtual bool CreateDirectory(bool recursive) = 0;
   virtual bool CreateSafeDirectory() = 0;  // for its owner alone
   virtual bool DeleteEmptyDirectory() = 0;
   virtual bool DeleteDirectoryTree() = 0;  // follows no links
   // What precedes the last "/": empty for "/etc".
   virtual std::string GetParentDirectory() = 0;
   virtual void GetChild(std::string const& name, Ref<File>& out) = 0;

   // A new, empty file of its owner's, named by this path and the first free number.
   virtual void MakeTemp(Ref<File>& out) = 0;
   // Moves the file, to another file system too, and goes with it.
   virtual bool Rename(std::string const& newPath) = 0;
   // Makes a link at `linkPath` that leads here; `replace` removes what is there.
   virtual bool CreateSymlink(std::string const& linkPath, bool replace) = 0;

   // Bytes of the file system that holds the path, or will hold it.
   virtual int64_t GetVolumeCapacity() = 0;
   virtual int64_t GetVolumeFreeSpace() = 0;

   // Appends the entries whose whole names match one of the shell patterns ("*", "?", "{a,b}",
   // "[a-z]"), each directory's before those of the directories in it.
   virtual void Find(std::vector<std::string> const& patterns, int flags, RefVector<File>& out) = 0;

   // Appends the names of a directory's entries; returns their number, or -1 when it can't be read.
   static int ListDirectory(std::string const& path, std::vector<std::string>& names);
};

// The path without links, "." and "..". Throws SystemException when there is no such file.
TAVRIK_API std::string GetCanonicalPath(std::string const& path);

}
