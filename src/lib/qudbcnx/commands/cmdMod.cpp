#include <tavrik/lib/qudb/cmdMod.h>

#include <cinttypes>
#include <cstdio>
#include <vector>

#include <tavrik/lib/qudb/callback.h>
#include <tavrik/lib/qudb/navigate.h>

#include "lib/misc/heapText.h"
#include "lib/qudb/context/context.h"
#include "lib/qudb/print/logged.h"
#include "lib/qudb/query/deadline.h"

using namespace Tavrik::Qudb;
using Tavrik::Lib::HeapText;

struct QudbCmdMod {
   OwnedContext ctx;
};

namespace {

constexpr std::chrono::seconds kTimeLimit{10};
// Matches times tuplePaths can be far more than the database holds, and than a peer would take.
constexpr size_t kMaxAnswerBytes = 256 << 20;
// Parsed, a filter takes up to forty times its length.
constexpr size_t kMaxFilterBytes = 2 << 20;

int Read(QudbCtx* ctx, std::string const& path, std::string& value) {
   char* text = nullptr;
   int const result = Qudb_AllocGet(ctx, nullptr, path.c_str(), &text);
   value = text ? HeapText(text).get() : "";
   return result;
}

// One query, inside a transaction of the module's context.
class QueryCommand {
public:
   QueryCommand(QudbCtx* ctx, std::string const& path) : _ctx(ctx), _path(path) {}

   int Run() {
      int result = Qudb_TestEqual(_ctx, (_path + "op").c_str(), "query");
      if (result != QUDB_S_OK) return result < 0 ? result : QUDB_E_BAD_ARG;
      result = ActAsIssuer();
      if (result >= 0) result = ReadQuery();
      if (result >= 0) result = ReadTuplePaths();
      if (result >= 0) result = ExecuteQueryUntil(_query.get(), _issuer.get(), nullptr, _deadline);
      PathBuffer match;
      for (uint64_t n = 1; result >= 0 && Qudb_NextResult(_query.get(), match) == QUDB_S_OK; ++n)
         result = WriteMatch(n, match);
      return result;
   }

private:
   // A command of this database's own has no connection, no identity and no limits to its view.
   int ActAsIssuer() {
      PathBuffer connection;
      bool const isPeers = Qudb_GetConnectionID(_path.c_str(), connection) == QUDB_S_OK;
      QudbCmdAuthInfo info = {};
      int result = isPeers ? Qudb_GetCmdAuthInfo(_ctx, nullptr, _path.c_str(), &info) : QUDB_S_OK;
      HeapText const identity(info.authInfo), user(info.user);
      if (result != QUDB_S_OK) return result < 0 ? result : QUDB_E_PIPE_BROKEN;

      QudbCtx* issuer;
      result = Qudb_AllocCtx_Secure(_ctx->db, identity.get(), &issuer);
      _issuer.reset(issuer);
      if (result < 0 || !isPeers) return result;
      return LimitToPeersView(issuer, (std::string(connection) + '_').c_str());
   }

   // The search path never becomes part of a query's text, where it could change the condition.
   int ReadQuery() {
      PathBuffer searchPath;
      std::string filter;
      int result = Qudb_Get(_ctx, (_in + "searchPath").c_str(), searchPath, sizeof searchPath);
      if (result >= 0) result = Read(_ctx, _in + "filter", filter);
      if (result < 0) return result;
      if (!_query || filter.size() > kMaxFilterBytes) return QUDB_E_NO_MEMORY;
      std::string const text = "SELECT FROM $/# WHERE " + (filter.empty() ? "$/ = $/" : filter);
      if ((result = Qudb_ParseQuery(_query.get(), text.c_str(), nullptr)) < 0) return result;

      QudbIterator* const iterator = QudbNewIterator(searchPath, _query->iterator->expression);
      if (!iterator) return QUDB_E_NO_MEMORY;
      _query->iterator->expression = nullptr;
      QudbFreeIterator(std::exchange(_query->iterator, iterator));
      return QUDB_S_OK;
   }

   int ReadTuplePaths() {
      PathBuffer element;
      int result = Join(element, _in, "tuplePath/#") ? QUDB_S_OK : QUDB_E_BAD_PATH;
      while (result >= 0 && (result = Qudb_GetNextSibling(_ctx, element, element)) == QUDB_S_OK) {
         auto& [key, path] = _tuplePaths.emplace_back(LastComponent(element), "");
         result = Read(_ctx, element, path);
      }
      return result;
   }

   int WriteMatch(uint64_t number, char const* match) {
      char name[48];
      std::snprintf(name, sizeof name, "op/query/out/match/#%" PRIx64 "/", number);
      std::string const out = _path + name;
      int result = Write(out + "path", match);
      if (result >= 0) result = Qudb_SetCurrentPath(_issuer.get(), match);
      for (auto const& [key, path] : _tuplePaths) {
         std::string value;
         if (result >= 0) result = Read(_issuer.get(), path, value);
         if (result < 0) break;
         result = Write(out + "tupleValue/" + key, value);
      }
      return result;
   }

   int Write(std::string const& path, std::string const& value) {
      if (QueryClock::now() > _deadline) return QUDB_E_TIMEOUT;
      if ((_answerBytes += path.size() + value.size()) > kMaxAnswerBytes) return QUDB_E_NO_MEMORY;
      return Qudb_Set(_ctx, path.c_str(), value.c_str());
   }

   QudbCtx* const _ctx;
   std::string const _path;
   std::string const _in = _path + "op/query/in/";
   QueryClock::time_point const _deadline = QueryClock::now() + kTimeLimit;
   OwnedContext _issuer;
   std::unique_ptr<QudbQuery, int (*)(QudbQuery*)> const _query{Qudb_AllocQuery(), Qudb_FreeQuery};
   std::vector<std::pair<std::string, std::string>> _tuplePaths;  // by the keys of their elements
   size_t _answerBytes = 0;
};

// The peer may change its command at any time, so that no commit here is sure to work.
void RunCommand(QudbCtx* ctx, std::string const& path) {
   std::string const status = path + "status/";
   int const outcome = InOneTransaction(ctx, [&] {
      int const result = QueryCommand(ctx, path).Run();
      return result < 0 ? result : Qudb_Set(ctx, status.c_str(), "done");
   });
   if (outcome < 0) {
      Log("Command %s failed: (%d) %s\n", *Logged(path.c_str()), outcome,
          Qudb_GetErrorText(outcome));
      DbLock const lock(ctx);
      InOneTransaction(ctx, [&] {
         int const result = Qudb_Set(ctx, status.c_str(), "error");
         return result < 0 ? result : Qudb_SetInt(ctx, (status + "error/errCode").c_str(), outcome);
      });
   }
   Qudb_LocalArrayUnset(ctx, path.c_str(), false);
}

// Gets the context, not the module: only the context outlasts a delivery.
void OnCommand(uintptr_t ctx, uintptr_t, QudbUpdateInfo* updates) {
   for (QudbUpdateInfo const* update = updates; update; update = update->next)
      RunCommand(reinterpret_cast<QudbCtx*>(ctx), std::string(Parent(update->path)));
}

int Enable(QudbCtx* ctx) {
   constexpr char kEnabled[] = "/db/info/cmdEnabled";
   Bool isEnabled;
   if (int const result = Qudb_GetBool(ctx, kEnabled, &isEnabled); result < 0) return result;
   return isEnabled ? QUDB_E_EXISTS : Qudb_SetBool(ctx, kEnabled, true);
}

}

int QudbCmdMod_AllocCmdMod(QudbCtx* original, IQudbPoll* poll, QudbCmdMod** module) {
   *module = nullptr;
   // No command reaches a module that then turns out to be the second.
   DbLock const lock(original);
   QudbCtx* ctx;
   if (int const result = Qudb_CloneCtx(original, QUDB_CLONE_USER, &ctx); result < 0) return result;
   OwnedContext owned(ctx);
   Qudb_SetCtxParam(ctx, QUDB_CTXPARAM_UPDATE_CB, reinterpret_cast<uintptr_t>(OnCommand));
   Qudb_SetCtxParam(ctx, QUDB_CTXPARAM_CLIENT_DATA, reinterpret_cast<uintptr_t>(ctx));
   int result = Qudb_PollRegister(ctx, poll);
   if (result >= 0)
      result = Qudb_RegisterCallback(ctx, "/db/info/cmd/##/op/", QUDB_CB_WANT_UPDATES, 0);
   if (result >= 0) result = Enable(ctx);
   if (result < 0) return result;
   *module = new QudbCmdMod{std::move(owned)};
   return QUDB_S_OK;
}

void QudbCmdMod_FreeCmdMod(QudbCmdMod* module) {
   delete module;
}
