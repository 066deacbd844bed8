#include "posix/process/closeDescriptors.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstdlib>

namespace Tavrik::System {

namespace {

bool CloseRange(unsigned first, unsigned last) {
   return first > last || syscall(SYS_close_range, first, last, 0) == 0;
}

// Before Linux 5.9. Reads the directory itself: readdir() would allocate.
void CloseListed(int const* kept, int count) {
   int const directory = open("/proc/self/fd", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
   alignas(dirent64) char buffer[4096];
   while (true) {
      long const length = syscall(SYS_getdents64, directory, buffer, sizeof buffer);
      if (length <= 0) break;
      for (long position = 0; position < length;) {
         auto const entry = reinterpret_cast<dirent64 const*>(buffer + position);
         int const descriptor = std::atoi(entry->d_name);
         if (descriptor > 2 && descriptor != directory &&
             std::find(kept, kept + count, descriptor) == kept + count) {
            close(descriptor);
         }
         position += entry->d_reclen;
      }
   }
   close(directory);
}

}

void CloseDescriptorsExcept(int const* kept, int count) {
   unsigned first = 3;
   while (true) {
      // The next kept one ends the range.
      unsigned next = UINT_MAX;
      for (int i = 0; i < count; ++i) {
         if (unsigned(kept[i]) >= first) next = std::min(next, unsigned(kept[i]));
      }
      unsigned const last = next == UINT_MAX ? next : next - 1;
      if (!CloseRange(first, last)) return CloseListed(kept, count);
      if (next == UINT_MAX) return;
      first = next + 1;
   }
}

}
