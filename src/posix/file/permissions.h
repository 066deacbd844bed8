#pragma once

#include <sys/stat.h>

#include <string>

namespace Tavrik::System {

// Whose a file is and who may do what with it, for the file that replaces it. The mode alone won't
// do: where there is an access control list, the group's bits show the most that anybody in the
// list may do.
//
// Functions return false with errno set.
class Permissions {
public:
   // Of the file behind the path's links, or of an open one.
   bool Read(char const* path);
   bool Read(int descriptor);
   // ENOENT where the path's links lead to something else than a file: what all may do with
   // /dev/null, they may not do with a file.
   bool ReadFile(char const* path);

   // The file will not run as its owner or group.
   void DropSetIds();

   // Gives the file the old one's owner and group, as far as the caller may.
   void GiveOwner(int descriptor);
   // The rights too. Another group gets no more than everybody has.
   bool HandOver(int descriptor);
   // The rights alone: owner and group stay. Neither call lets a file run as somebody else than the
   // old one did.
   bool GiveTo(char const* path);

private:
   bool Take(struct stat const& status, ssize_t listSize);
   bool GiveRights(int descriptor);
   void ForOtherGroup();

   uid_t _owner = 0;
   gid_t _group = 0;
   mode_t _mode = 0;
   bool _isFile = false;
   std::string _list;  // as the kernel stores it; empty when there is none
};

// Gives a copy the owner, group and rights of its original, as far as the caller and the file
// system can. It gets no set-id bits, and nothing where the path was a link: what that leads to may
// lie where few can reach it.
void CopyPermissions(std::string const& path, int original, int copy);

}
