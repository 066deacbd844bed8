/*
 * Claims a configuration file for one process with a symlink that leads to that process's socket
 * directory, and lets others find the directory through it. Claiming and giving up both run under
 * a file lock on the link, so that the check on the old owner and the change of the link stay
 * together. A link to another directory is replaced only once its owner is found gone, first by a
 * probe of its socket and then by a probe of its lock. A back link inside the socket directory
 * leads from there to the configuration file.
 */
#include "lib/connect/configLink.h"

#include <sys/socket.h>

#include <chrono>
#include <cstdio>
#include <thread>

#include <tavrik/lib/connectUnix.h>
#include <tavrik/lib/err.h>
#include <tavrik/lib/fileLock.h>
#include <tavrik/lib/log.h>

#include "lib/connect/runDirectory.h"
#include "lib/connect/socketDirectory.h"
#include "lib/misc/heapText.h"
#include "lib/misc/rootRights.h"

using Tavrik::System::Descriptor;

namespace Tavrik::Connect {

namespace {

constexpr char kBackLink[] = "configFile";

// Only kGone lets a link be removed, so an error that proves nothing has to end as kUnknown.
enum class Owner { kAlive, kGone, kUnknown };  // the last with errno set

// Reads the number after the last underscore of the resolved path, so a link to /run/x_4321 gives
// 4321. The result is -1 if the link doesn't resolve, has no underscore or has nothing after it.
int CnxGetLinkOwnerPid(std::string const& link) {
   Lib::HeapText const target(realpath(link.c_str(), nullptr));
   char const* const mark = target ? std::strrchr(target.get(), '_') : nullptr;
   return mark && mark[1] ? int(std::strtol(mark + 1, nullptr, 10)) : -1;
}

// The connect is non-blocking because the caller holds the link's lock, and a busy owner mustn't
// keep it waiting there.
Owner ProbeListener(std::string const& path) {
   auto const address = RunDirectory::AddressOf(path);
   if (!address) return Owner::kGone;  // nobody can listen there
   Descriptor const probe(socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
   if (!probe.IsOpen()) return Owner::kUnknown;
   // A Unix socket with a full backlog answers EAGAIN, which still proves that somebody listens.
   if (connect(probe.Get(), reinterpret_cast<sockaddr const*>(&*address), sizeof *address) == 0 ||
       errno == EINPROGRESS || errno == EAGAIN)
      return Owner::kAlive;
   // A missing path or a refusal shows that nobody listens. EACCES, for one, shows nothing either
   // way.
   bool const isGone = errno == ENOENT || errno == ENOTDIR || errno == ECONNREFUSED;
   return isGone ? Owner::kGone : Owner::kUnknown;
}

// The lock finds an owner that isn't listening yet, or just now.
Owner ProbeLock(std::string const& socketDirectory) {
   Descriptor const directory = RunDirectory().Open(socketDirectory);
   if (directory.IsOpen()) return System::TryLock(directory) ? Owner::kGone : Owner::kAlive;
   bool const isGone = errno == ENOENT || errno == ENOTDIR || errno == ELOOP || errno == EXDEV;
   return isGone ? Owner::kGone : Owner::kUnknown;
}

// Being stale takes kGone from both probes. An owner that can't be judged keeps its link, so doubt
// makes a claim fail instead of taking the file from a running process.
bool IsStale(std::string const& link, std::string const& target, char const* serverName) {
   Owner owner = ProbeListener(target + '/' + SocketNameOf(serverName));
   if (owner == Owner::kGone) owner = ProbeLock(target);
   // Has to follow the probes directly, since the text comes from the errno they left.
   if (owner == Owner::kUnknown)
      Warning("Cannot tell whether %s is still in use: %s\n", target.c_str(), Err_ErrString());
   if (owner == Owner::kAlive) {
      Warning("Another process is already running for this config file : pid=%d\n",
              CnxGetLinkOwnerPid(link));
   }
   return owner == Owner::kGone;
}

bool RemoveStaleLink(std::string const& link) {
   Log("Removing stale symlink %s\n", link.c_str());
   if (unlink(link.c_str()) == 0) return true;
   Warning("Cannot remove stale symlink %s: %s\n", link.c_str(), Err_ErrString());
   return false;
}

// Returns false so that a caller can warn and fail in one expression. Call it before anything else
// can change errno.
bool FailToLink(std::string const& link) {
   Warning("Cannot make symlink %s: %s\n", link.c_str(), Err_ErrString());
   return false;
}

bool FailToUnlink(std::string const& link) {
   Warning("Cannot remove symlink %s: %s\n", link.c_str(), Err_ErrString());
   return false;
}

// Makes the link lead to this process's directory, and succeeds without a change if it already
// does. If the link can't be read there is no owner to probe, so it is removed unasked; ENOENT
// just means that there is nothing to remove.
bool Claim(std::string const& link, char const* serverName) {
   std::string const own = RunDirectory().SocketDirectory();
   if (auto const target = RunDirectory::ReadLink(link)) {
      if (*target == own) return true;
      // The link goes before the directory, so that nobody can follow it into a directory that is
      // being emptied.
      if (!IsStale(link, *target, serverName) || !RemoveStaleLink(link)) return false;
      Log("Removing stale cnx files in %s\n", target->c_str());
      // Leftover files don't stop the claim, because the new link doesn't lead to them.
      if (!CnxRemoveDirectory(*target)) Warning("Failed to remove cnx files\n");
   } else if (errno != ENOENT) {
      if (errno == ENAMETOOLONG) {
         Warning("Readlink %s too big.\n", link.c_str());
      } else {
         Warning("Readlink %s failed: %s\n", link.c_str(), Err_ErrString());
      }
      if (!RemoveStaleLink(link)) return false;
   }
   // symlink never replaces an existing entry but fails with EEXIST, so the old link must be gone
   // by now.
   if (symlink(own.c_str(), link.c_str()) != 0) return FailToLink(link);
   Log("Setup symlink %s -> %s\n", link.c_str(), own.c_str());
   return true;
}

// Compares the pid in the link's target with its own before it unlinks. A link that shows another
// pid, or none, stays in place and still counts as success.
bool GiveUp(std::string const& link) {
   return CnxGetLinkOwnerPid(link) != getpid() || unlink(link.c_str()) == 0 || FailToUnlink(link);
}

}

// Takes no lock, so the owner may drop or replace the link as soon as this has read it.
std::optional<std::string> FollowConfigLink(std::string const& link) {
   auto const target = RunDirectory::ReadLink(link);
   if (target) return target;
   if (errno == ENAMETOOLONG) {
      Log("Pathname in symlink %s too long!\n", link.c_str());
   } else {
      Log("readlink %s: %s\n", link.c_str(), Err_ErrString());
   }
   return std::nullopt;
}

}

using namespace Tavrik::Connect;
using Tavrik::Lib::RootRights;

Bool Cnx_UseConfigFile(char const* configPath, Bool use, char const* serverName) {
   std::string const link = RunDirectory().ConfigLink(configPath);
   RootRights const root;
   if (FileLock_Lock(link.c_str(), false) != 1) return false;
   bool const isDone = use ? Claim(link, serverName) : GiveUp(link);
   // The unlock stands first because && would skip it after a failed claim and leave the lock
   // held. If the unlock fails the result is false, although the link has already been changed.
   return FileLock_Unlock(link.c_str(), false) == 1 && isDone;
}

// The caller gets a heap copy and has to free it.
char* CnxUnix_HashCfg(char const* configPath) {
   return strdup(RunDirectory().ConfigLink(configPath).c_str());
}

char* QUAuthdConfigLockPath(char const* configPath) {
   return strdup(RunDirectory().ConfigLock(configPath).c_str());
}

// Tries at least once, even with zero seconds. Only the sleeps are counted, not the time spent in
// the lock call. With seconds = 2 it tries at 0, 100 and so on up to 1000 ms, sleeps a full second
// and gives up at 2000 ms without a twelfth try.
Bool CnxUnix_AcquireLock(char const* configPath, int seconds) {
   using namespace std::chrono_literals;
   std::string const lock = RunDirectory().ConfigLock(configPath);
   for (auto waited = 0ms; FileLock_Lock(lock.c_str(), false) != 1;) {
      // Fetched before Log and the sleep, which may change errno before the last message needs it.
      char const* const reason = Err_ErrString();
      Log("Failed to get lock %s for %s (reason %s), retrying.\n", lock.c_str(), configPath,
          reason);
      auto const delay = waited < 1s ? 100ms : 1000ms;
      std::this_thread::sleep_for(delay);
      waited += delay;
      if (waited >= std::chrono::seconds(seconds)) {
         Log("Unable to acquire lock for %s: %s.\n", lock.c_str(), reason);
         return false;
      }
   }
   Log("Acquired lock for %s\n", lock.c_str());
   return true;
}

Bool CnxUnix_ReleaseLock(char const* configPath) {
   std::string const lock = RunDirectory().ConfigLock(configPath);
   if (FileLock_Unlock(lock.c_str(), false) != 1) {
      Log("Unable to release lock for %s : %s.\n", lock.c_str(), Err_ErrString());
      return false;
   }
   Log("released lock for %s\n", lock.c_str());
   return true;
}

void CnxUnix_GetCfgBackLink(char const* socketDirectory, char* buffer, size_t size) {
   std::snprintf(buffer, size, "%s/%s", socketDirectory, kBackLink);
}

// Needs the link that Cnx_UseConfigFile makes, so create the back link after the claim and remove
// it before giving the claim up.
Bool CnxUnix_UseCfgBackLink(char const* configPath, Bool create) {
   RunDirectory const run;
   auto const target = FollowConfigLink(run.ConfigLink(configPath));
   if (!target) return false;
   std::string const link = *target + '/' + kBackLink;
   RootRights const root;
   // Link and unlink work relative to this descriptor, so they reach the directory that was opened
   // even if its path is renamed meanwhile.
   Descriptor const directory = run.Open(*target);
   if (!directory.IsOpen()) return create ? FailToLink(link) : FailToUnlink(link);
   if (create) return symlinkat(configPath, directory.Get(), kBackLink) == 0 || FailToLink(link);
   return unlinkat(directory.Get(), kBackLink, 0) == 0 || FailToUnlink(link);
}
