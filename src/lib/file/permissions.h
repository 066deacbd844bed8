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

   // For a file that belongs to somebody else than the old one: it doesn't run as that one, and
   // another group gets no more than everybody has.
   void ForOtherOwner();
   void ForOtherGroup();

   bool GiveTo(int descriptor) const;
   bool GiveTo(char const* path) const;

private:
   mode_t _mode = 0;
   std::string _list;  // as the kernel stores it; empty when there is none
};

}
