// The caller's side of "mountState/". It only writes values and waits, so it works in any process.

#include <algorithm>
#include <chrono>

#include <tavrik/lib/qudb/connection.h>
#include <tavrik/lib/qudb/navigate.h>

#include "lib/qudb/context/context.h"
#include "lib/qudb/print/logged.h"
#include "lib/qudbcnx/connection/mountEntries.h"
#include "lib/qudbcnx/connection/record.h"

namespace Tavrik::Qudb {

namespace {

constexpr int kUnmountTimeoutMs = 10000;

// Changes `path` only when the value is a usable path; an empty one is refused.
int ReadPath(QudbCtx* ctx, std::string const& at, std::string& path) {
   PathBuffer text;
   int const result = Qudb_Get(ctx, at.c_str(), text, sizeof text);
   if (result < 0) return result;
   if (!*text || QudbUtil_GetAbsPath("/", text, text) < 0) return QUDB_E_BAD_PATH;
   path = text;
   return QUDB_S_OK;
}

// One request, for as long as its caller waits. The connection is the context's current path.
class Request {
public:
   Request(QudbCtx* ctx, int timeoutMs)
      : _ctx(ctx),
        _currentPath(ctx),
        _deadline(Clock::now() + std::chrono::milliseconds(timeoutMs)) {}

   // Withdraws the request however it has ended. `_path` is looked at first, because `_connection`
   // may be null while it is empty. `kPosted` is unset only if it still names this request, since
   // another caller's may be there by now. The relative names work because `_currentPath` restores
   // the old path only after this body.
   ~Request() {
      DbLock const lock(_ctx);
      if (!*_path || Qudb_IsSet(_ctx, _connection->path) != QUDB_S_OK) return;
      InOneTransaction(_ctx, [&] {
         if (Qudb_TestEqual(_ctx, kPosted, _path) == QUDB_S_OK) Qudb_Unset(_ctx, kPosted);
         return Qudb_Unset(_ctx, _path);
      });
   }

   // Gives the mounts that the connection has now.
   int Begin(char const* connectionPath, std::vector<MountEntry>& mounts) {
      PathBuffer path;
      if (Qudb_GetCurrentPath(_ctx, path) < 0) {
         Warning("QudbMnt_Mount: Could not get current path.\n");
         return QUDB_E_FAIL;
      }
      // From here on the connection's element is the current path, on which the relative names in
      // this class rely.
      if (Qudb_SetCurrentPath(_ctx, connectionPath) < 0) return QUDB_E_FAIL;
      // Refused before anything is posted, since Run couldn't wait for the answer.
      if (!_ctx->waitFn) return QUDB_E_NO_CALLBACK;
      // Read back in absolute form: FindConnection counts from "/", while `connectionPath` may be
      // relative to the caller's current path.
      Qudb_GetCurrentPath(_ctx, path);
      // A refusal ends the connection; the reference keeps its answer until we have read it.
      _connection = FindConnection(_ctx->db, path);
      if (!_connection) return QUDB_E_PIPE_BROKEN;
      DbLock const lock(_ctx);
      return ReadMountEntries(_ctx, "type/sub/mountState/val/", true, mounts);
   }

   // All waits share the deadline. Another caller may post between the end of a wait and the next
   // Post, so an empty place is no promise and Post is tried again. With a status other than
   // "done", the number under `error` becomes the result.
   int Run(std::vector<MountEntry> const& entries) {
      int result;
      while ((result = Post(entries)) == QUDB_S_FALSE) {
         if (int const waited = Await(kPosted, true); waited < 0) return waited;
      }
      if (result < 0) return result;

      std::string const status = std::string(_path) + "status/";
      if (int const waited = Await(status.c_str(), false); waited < 0) return waited;
      result = Qudb_TestEqual(_ctx, status.c_str(), "done");
      if (result != QUDB_S_FALSE) return result;
      int code;
      result = Qudb_GetInt(_ctx, (status + "error").c_str(), &code);
      return result < 0 ? result : code;
   }

private:
   using Clock = std::chrono::steady_clock;

   static constexpr char kPosted[] = "type/sub/mountState/new";

   // 1 while another request is posted.
   int Post(std::vector<MountEntry> const& entries) {
      // Held from the test to the commit, so that two callers can't both find the place empty.
      DbLock const lock(_ctx);
      if (int const result = Qudb_TestEqual(_ctx, kPosted, nullptr); result != QUDB_S_OK)
         return result;
      PathBuffer path;
      // One transaction, so the connection never sees `kPosted` name a request whose entries
      // aren't there yet. After a failed step the rest are skipped.
      int const result = InOneTransaction(_ctx, [&] {
         int step = Qudb_NewArrayIndex(_ctx, "type/sub/mountState/req/#", path);
         if (step >= 0) step = Qudb_GetAbsPath(_ctx, path, path);
         for (MountEntry const& entry : entries) {
            if (step >= 0) step = Write(path, entry);
         }
         return step < 0 ? step : Qudb_Set(_ctx, kPosted, path);
      });
      // Kept only after the commit, so the destructor withdraws nothing that wasn't posted.
      if (result >= 0) Join(_path, path);
      return result;
   }

   int Write(std::string const& request, MountEntry const& entry) {
      PathBuffer element;
      int result = Qudb_NewArrayIndex(_ctx, (request + "val/path/#").c_str(), element);
      // Does nothing after a failure, so that Write returns the first error.
      auto const set = [&](char const* name, char const* value) {
         if (result >= 0) result = Qudb_Set(_ctx, (std::string(element) + name).c_str(), value);
      };
      set("local", entry.local.c_str());
      set("remote", entry.remote.c_str());
      if (!entry.present) {
         set("present", "0");
         set("doUnset", entry.doUnset ? "1" : "0");
      }
      return result;
   }

   int Await(char const* path, bool untilEmpty) {
      // With 1000 ms given and 300.4 gone, the 699.6 left are rounded up to 700, so that a last
      // fraction still counts as a wait. Past the deadline this gives 0, not a negative time.
      auto const left = std::chrono::ceil<std::chrono::milliseconds>(_deadline - Clock::now());
      int const result =
         Qudb_WaitForChange(_ctx, path, nullptr, untilEmpty, std::max<int64_t>(left.count(), 0));
      // Somebody has unset the connection's element.
      if (result == QUDB_E_ONEOF_CONFLICT) return QUDB_E_PIPE_BROKEN;
      if (result != QUDB_S_FALSE) return result;
      // The last wait may have brought it.
      return Qudb_TestEqual(_ctx, path, nullptr) == (untilEmpty ? QUDB_S_OK : QUDB_S_FALSE)
                ? QUDB_S_OK
                : QUDB_E_TIMEOUT;
   }

   QudbCtx* const _ctx;
   CurrentPathGuard const _currentPath;
   Clock::time_point const _deadline;
   ConnectionRef _connection;
   PathBuffer _path = "";  // once posted
};

}

// Walks the siblings that follow "path/#". `continue` leads to the loop's condition, so a failed
// entry ends the walk and a good one leads to the next. After a failure `entries` keeps what was
// read, the last entry perhaps half filled.
int ReadMountEntries(QudbCtx* ctx, std::string const& val, bool isSubscriber,
                     std::vector<MountEntry>& entries) {
   PathBuffer element;
   int result = Join(element, val, "path/#") ? QUDB_S_OK : QUDB_E_BAD_PATH;
   while (result >= 0 && (result = Qudb_GetNextSibling(ctx, element, element)) == QUDB_S_OK) {
      std::string const at = element;
      MountEntry& entry = entries.emplace_back();
      result = ReadPath(ctx, at + "local", entry.local);
      if (result >= 0) result = Qudb_GetBool(ctx, (at + "present").c_str(), &entry.present);
      if (result < 0 || !isSubscriber) continue;
      result = entry.present ? ReadPath(ctx, at + "remote", entry.remote)
                             : Qudb_GetBool(ctx, (at + "doUnset").c_str(), &entry.doUnset);
   }
   // The walk's normal end is QUDB_S_FALSE, which is above QUDB_S_OK and becomes it; errors are
   // negative and stay.
   return std::min<int>(result, QUDB_S_OK);
}

}

using namespace Tavrik::Qudb;

int Qudb_Mount(QudbCtx* ctx, char const* connectionPath, char const* remotePath,
               char const* localPath, int timeoutMs) {
   if (!connectionPath || !remotePath || !localPath) return QUDB_E_BAD_ARG;
   PathBuffer local, remote;
   if (QudbUtil_GetAbsPath("/", localPath, local) < 0 ||
       QudbUtil_GetAbsPath("/", remotePath, remote) < 0)
      return QUDB_E_BAD_PATH;

   Request request(ctx, timeoutMs);
   std::vector<MountEntry> mounts;
   if (int const result = request.Begin(connectionPath, mounts); result < 0) return result;
   for (MountEntry const& mount : mounts) {
      // Both texts have been through QudbUtil_GetAbsPath, here and in ReadPath, so they can be
      // compared directly.
      if (mount.local == local) {
         Warning("The local path %s is busy. Remote path %s is already mounted there.\n",
                 *Logged(localPath), *Logged(mount.remote.c_str()));
         return QUDB_E_FAIL;
      }
      if (mount.remote == remote) {
         Warning("Remote path %s is already mounted at %s. Multiple mounts not supported.\n",
                 *Logged(remotePath), *Logged(mount.local.c_str()));
         return QUDB_E_FAIL;
      }
   }
   return request.Run({{local, remote}});
}

int Qudb_Unmount(QudbCtx* ctx, char const* connectionPath, char const* localPath, Bool doUnset) {
   if (!connectionPath) return QUDB_E_BAD_ARG;
   PathBuffer local;
   // Resolved before Begin changes the current path, since `localPath` counts from the caller's. A
   // null `localPath` means all mounts of the connection, and `local` is then never read.
   if (int const result = localPath ? Qudb_GetAbsPath(ctx, localPath, local) : 0; result < 0)
      return result;

   Request request(ctx, kUnmountTimeoutMs);
   std::vector<MountEntry> mounts;
   if (int const result = request.Begin(connectionPath, mounts); result < 0) return result;
   // If nothing matches, Run posts a request without entries.
   std::erase_if(mounts,
                 [&](MountEntry const& mount) { return localPath && mount.local != local; });
   for (MountEntry& mount : mounts) {
      mount.present = false;
      mount.doUnset = doUnset;
   }
   return request.Run(mounts);
}
