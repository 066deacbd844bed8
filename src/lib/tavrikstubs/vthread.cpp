#include <tavrik/lib/vthread.h>

#include <atomic>
#include <cstdlib>
#include <string_view>

#include "lib/misc/fatal.h"

namespace {

int constexpr kThreads = 64;
size_t constexpr kNameSize = 32;

char names[kThreads][kNameSize] = {"", "", "", "app"};
std::atomic<int> currentId = 3;

}

void VThread_Init(int id, char const* name) {
   if (id < 0 || id >= kThreads) Tavrik::Lib::NotReached();
   size_t length = std::string_view(name).copy(names[id], kNameSize - 1);
   names[id][length] = '\0';
   currentId = id;
}

int VThread_CurID() {
   return currentId;
}

char const* VThread_CurName() {
   return names[currentId];
}

void VThread_ExitThread(Bool clean) {
   exit(clean ? 0 : 1);
}
