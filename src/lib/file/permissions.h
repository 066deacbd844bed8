#pragma once

#include <sys/types.h>

#include <string>

namespace Tavrik::Lib {

// Who may do what with a file, for the file that replaces it. The mode alone won't do: where there
// is an access control list, the group's bits show the most that anybody in the list may do.
//
// Functions return false with errno set.
class Permissions {
public:
   // Of the file behind the path's links.
   bool Read(char const* path);

   // The file will not run as its owner or group.
   void DropSetIds();

   // Gives the file the old one's owner and group too, as far as the caller may. Another group gets
   // no more than everybody has.
   bool HandOver(int descriptor);
   // Owner and group stay. Neither call lets a file run as somebody else than the old one did.
   bool GiveTo(char const* path);

private:
   void ForOtherGroup();

   uid_t _owner = 0;
   gid_t _group = 0;
   mode_t _mode = 0;
   std::string _list;  // as the kernel stores it; empty when there is none
};

}
