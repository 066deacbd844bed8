#include <tavrik/lib/id.h>

#include <sys/syscall.h>
#include <unistd.h>
#include <atomic>
#include <cerrno>

// Direct calls change the calling thread alone; the C library's functions change every thread.

namespace {

#ifdef SYS_setuid32
// 32-bit x86 has these calls twice: the old ones are from before ids had 32 bits.
std::atomic<bool> hasNewCalls = true;

template <class... Ids>
int SetIds(long newCall, long oldCall, Ids... ids) {
   if (hasNewCalls) {
      int result = syscall(newCall, ids...);
      if (result == 0 || errno != ENOSYS) return result;
      hasNewCalls = false;
   }
   return syscall(oldCall, ids...);
}
#define SET_IDS(call, ...) SetIds(SYS_##call##32, SYS_##call, __VA_ARGS__)
#else
#define SET_IDS(call, ...) syscall(SYS_##call, __VA_ARGS__)
#endif

}

int Id_SetUid(uid_t user) {
   return SET_IDS(setuid, user);
}

int Id_SetGid(gid_t group) {
   return SET_IDS(setgid, group);
}

int Id_SetREUid(uid_t real, uid_t effective) {
   return SET_IDS(setreuid, real, effective);
}

int Id_SetREGid(gid_t real, gid_t effective) {
   return SET_IDS(setregid, real, effective);
}

int Id_SetRESUid(uid_t real, uid_t effective, uid_t saved) {
   return SET_IDS(setresuid, real, effective, saved);
}

int Id_SetRESGid(gid_t real, gid_t effective, gid_t saved) {
   return SET_IDS(setresgid, real, effective, saved);
}
