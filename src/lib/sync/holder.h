#pragma once

#include <cstdint>

// Who holds a lock. Asking for one's own numbers costs no system call, and they are right in the
// child of a fork too.
namespace Tavrik::Lib {

int32_t ThisThread();

// The id and the time of the start: ids come again. Never 0.
using ProcessMark = uint64_t;
ProcessMark ThisProcess();
inline int32_t IdOf(ProcessMark process) {
   return int32_t(process);
}
// Also true for a zombie.
bool HasEnded(ProcessMark process);

}
