#pragma once

#include <sys/types.h>

#include <array>

#include "posix/descriptor.h"

namespace Tavrik::System {

// What a child process runs, and with what.
struct ChildProgram {
   char const* path;
   char* const* arguments;  // the program's name first; a null ends them
   char* const* environment;
   char const* directory = nullptr;  // null: this process's own
   // Become its descriptors 0 to 2; each is above 2. kNone leaves it this process's own one.
   std::array<int, 3> descriptors = {Descriptor::kNone, Descriptor::kNone, Descriptor::kNone};
   bool ownGroup = false;
   bool searched = false;  // look for a path without a slash in PATH
   // The program runs in a child of the child, which ends at once: with 0, or 1 when it can't fork.
   bool detached = false;
   bool keepsRealUser = false;  // else the effective user and group become the real ones too
};

// For a child between fork and exec: default signal actions, an empty mask, no limit of its own on
// memory, and no descriptors but the first three and the given ones.
void ResetChild(int const* keptDescriptors, int count);

// Returns the child's id, or -1 with errno set. The child acts as the user that the calling thread
// acts as. It ends with 127 when the program can't be run.
pid_t StartChild(ChildProgram const& program);

}
