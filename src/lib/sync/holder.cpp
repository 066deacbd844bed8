/*
 * Gives the calling thread and process their marks and finds out whether a marked process has
 * ended. A mark has the start time from /proc in its upper half and the id in its lower half, so a
 * later process with the same id is told apart. Both own marks are cached, and a fork handler
 * clears them in the child.
 */
#include "lib/sync/holder.h"

#include <pthread.h>
#include <signal.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdio>

#include <tavrik/lib/util.h>

#include "lib/user/procFile.h"

namespace Tavrik::Lib {

namespace {

[[gnu::tls_model("initial-exec")]] thread_local int32_t thisThread = 0;
std::atomic<ProcessMark> thisProcess = 0;

[[gnu::constructor]] void ForgetBothAtFork() {
   pthread_atfork(nullptr, nullptr, [] {
      thisThread = 0;
      thisProcess = 0;
   });
}

struct Status {
   char state;
   int threads;
   uint32_t start;
};

std::string ProcPath(int32_t process, std::string const& file) {
   return "/proc/" + std::to_string(process) + "/" + file;
}

// From its first thread's file: an emulator makes up the process's own, with another start.
std::optional<Status> ReadStatus(int32_t process) {
   std::string const path = ProcPath(process, "task/" + std::to_string(process) + "/stat");
   auto const text = ReadProcFile(path.c_str(), 1024);
   // The program's name may itself contain spaces and parentheses, so the fields are counted from
   // the last one.
   size_t const nameEnd = text ? text->rfind(')') : std::string::npos;
   if (nameEnd == std::string::npos) return std::nullopt;
   Status status;
   unsigned long long start;
   if (std::sscanf(
          text->c_str() + nameEnd,
          ") %c %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %d %*s %llu",
          &status.state, &status.threads, &start) != 3) {
      return std::nullopt;
   }
   status.start = uint32_t(start);
   return status;
}

// Takes no descriptor: a zombie still has its directory, but no program.
bool LacksProgram(int32_t process) {
   char first;
   // One byte will do, as only success or failure matters. ENOENT also comes when the process is
   // gone altogether, hence the look at its directory.
   return readlink(ProcPath(process, "exe").c_str(), &first, 1) < 0 && errno == ENOENT &&
          access(ProcPath(process, "").c_str(), F_OK) == 0;
}

}

int32_t ThisThread() {
   if (thisThread == 0) thisThread = Util_GetCurrentThreadId();
   return thisThread;
}

ProcessMark ThisProcess() {
   ProcessMark known = thisProcess.load(std::memory_order_relaxed);
   if (known != 0) return known;
   auto const status = ReadStatus(getpid());
   ProcessMark const mark = ProcessMark(status ? status->start : 0) << 32 | uint32_t(getpid());
   // When another thread was first, the failed exchange puts its mark into known, so both return
   // the same.
   return thisProcess.compare_exchange_strong(known, mark) ? mark : known;
}

bool HasEnded(ProcessMark process) {
   if (kill(IdOf(process), 0) != 0 && errno == ESRCH) return true;
   auto const status = ReadStatus(IdOf(process));
   if (!status) return LacksProgram(IdOf(process));
   uint32_t const start = process >> 32;
   // A start of 0 means it could not be read when the mark was made; then the id alone decides.
   if (start != 0 && start != status->start) return true;
   // The first thread alone may have ended.
   return (status->state == 'Z' || status->state == 'X') && status->threads <= 1;
}

}
