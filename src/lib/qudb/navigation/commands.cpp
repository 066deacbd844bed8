#include <strings.h>

#include <algorithm>

#include <tavrik/lib/qudb/navigate.h>

#include "lib/misc/heapText.h"
#include "lib/qudb/context/place.h"
#include "lib/qudb/database/connection.h"

using namespace Tavrik::Qudb;
using std::string_view;

namespace {

// The path of the connection that the local-array element belongs to, followed by `below`.
int GetConnectionPath(char const* path, string_view below, char* out) {
   int const result = Qudb_GetConnectionID(path, out);
   if (result != QUDB_S_OK) return result;
   return Join(out, "/db/connection/#", out, "/") && Join(out, out, below) ? QUDB_S_OK
                                                                           : QUDB_E_BAD_PATH;
}

// Under the lock. `connection` is null when the command has none, or none any more.
int FindConnection(QudbCtx* ctx, char const* cmdPath, char* absolute, QudbCnx*& connection) {
   if (int const result = Qudb_GetAbsPath(ctx, cmdPath, absolute); result < 0) return result;
   PathBuffer path;
   int const result = GetConnectionPath(absolute, "", path);
   connection =
      result == QUDB_S_OK ? ConnectionOf(ctx->db, ConnectionsOf(ctx->db).Find(path)) : nullptr;
   return result;
}

int GetCustomChoiceText(QudbCtx* ctx, int choice, char** text) {
   PathBuffer element = "choiceType/custom/choice/#", path;
   int result;
   while ((result = Qudb_GetNextSibling(ctx, element, element)) == QUDB_S_OK &&
          IsElement(element)) {
      if (!Join(path, element, "id")) return QUDB_E_BAD_PATH;
      int id;
      if (int const failure = Qudb_GetInt(ctx, path, &id); failure < 0) return failure;
      if (id != choice) continue;
      if (!Join(path, element, "text")) return QUDB_E_BAD_PATH;
      return std::min<int>(Qudb_AllocGet(ctx, nullptr, path, text), QUDB_S_OK);
   }
   if (result < 0) return result;
   *text = Tavrik::Lib::NewText("Cancel");
   return QUDB_S_FALSE;
}

}

int Qudb_GetConnectionID(char const* path, char* out) {
   string_view const element = LocalArrayComponent(path ? path : "");
   if (element.empty()) return QUDB_E_BAD_ARG;
   size_t const end = element.find('_');
   if (!Join(out, end == element.npos ? "" : element.substr(2, end - 2))) return QUDB_E_BAD_PATH;
   return end == element.npos ? QUDB_S_FALSE : QUDB_S_OK;
}

int Qudb_HasConnection(char const* path) {
   PathBuffer id;
   return Qudb_GetConnectionID(path, id);
}

int Qudb_GetConnectionTag(QudbCtx* ctx, char const* path, char** tag) {
   *tag = nullptr;
   PathBuffer tagPath;
   int const result = GetConnectionPath(path, "tag/", tagPath);
   return result == QUDB_S_OK ? Qudb_AllocGet(ctx, nullptr, tagPath, tag) : result;
}

int Qudb_SetConnectionTag(QudbCtx* ctx, char const* path, char const* tag) {
   PathBuffer tagPath;
   int const result = GetConnectionPath(path, "tag/", tagPath);
   return result == QUDB_S_OK ? Qudb_Set(ctx, tagPath, tag) : result;
}

int Qudb_GetCmdAuthInfo(QudbCtx* ctx, MemPool* pool, char const* cmdPath, QudbCmdAuthInfo* info) {
   *info = {};
   DbLock const lock(ctx);
   if (!lock) return QUDB_E_BAD_STATE;
   PathBuffer path;
   QudbCnx* connection;
   if (int const result = FindConnection(ctx, cmdPath, path, connection); result < 0) return result;
   if (!Join(path, {path, QudbUtilFindLocalArrayPos(path)}, "/user/")) return QUDB_E_BAD_PATH;
   if (int const result = Qudb_AllocGet(ctx, pool, path, &info->user); result < 0) return result;
   if (!connection) {
      Warning("[Qudb_GetCmdAuthInfo] No connection\n");
      return QUDB_S_NO_SCHEMA;
   }
   // Only a pool can fail.
   int const result = CopyOut(pool, PoolOf(ctx->db).Text(connection->user), &info->authInfo);
   if (result < 0) QudbFreeStr(pool, std::exchange(info->user, nullptr));
   return result;
}

int Qudb_SetCmdAuthInfo(QudbCtx* ctx, char const* cmdPath, QudbCmdAuthInfo const* info) {
   DbLock const lock(ctx);
   if (!lock) return QUDB_E_BAD_STATE;
   PathBuffer path;
   QudbCnx* connection;
   if (int const result = FindConnection(ctx, cmdPath, path, connection); result < 0) return result;
   if (!connection) {
      Warning("[Qudb_SetCmdAuthInfo] No connection\n");
      return QUDB_E_NO_SCHEMA;
   }
   Pool const pool = PoolOf(ctx->db);
   QudbCtxData& served = *pool.At<QudbCtxData>(connection->ctxData);
   served.authSlot[0] = served.authSlot[1] = 0;
   if (info->authInfo && ReplaceText(pool, connection->user, info->authInfo) &&
       ReplaceText(pool, served.user, info->authInfo))
      return QUDB_S_OK;
   pool.FreeAt(std::exchange(connection->user, 0));
   pool.FreeAt(std::exchange(served.user, 0));
   return NoMemory(pool);
}

int Qudb_IsValidCommandEntity(QudbCtx* ctx, char const* path) {
   if (QudbIsStaticPath(path)) return QUDB_S_OK;
   DbLock const lock(ctx);
   if (!lock) return QUDB_E_BAD_STATE;
   Place place(ctx);
   if (int const result = place.Resolve(path); result < 0) return result;
   auto const tuples = TuplesOf(ctx->db);
   for (Tuple const* tuple : tuples.Within(place.Path())) {
      if (LocalArrayComponent(tuples.PathOf(tuple)).empty()) return QUDB_S_OK;
   }
   return QUDB_S_FALSE;
}

int QudbUtil_GetMsgChoiceText(QudbCtx* ctx, char** text) {
   static constexpr struct {
      char const* type;
      char const* texts[2];
   } kChoices[] = {{"ok", {"OK", nullptr}},
                   {"yesNo", {"Yes", "No"}},
                   {"okCancel", {"OK", "Cancel"}},
                   {"retryCancel", {"Retry", "Cancel"}},
                   {"retryAbort", {"Retry", "Abort"}}};
   *text = nullptr;
   int choice;
   PathBuffer type;
   if (int const result = Qudb_GetInt(ctx, "input/choice", &choice); result < 0) return result;
   if (int const result = Qudb_Get(ctx, "choiceType", type, sizeof type); result < 0) return result;
   if (strcasecmp(type, "custom") == 0) return GetCustomChoiceText(ctx, choice, text);
   for (auto const& row : kChoices) {
      if (strcasecmp(type, row.type) == 0 && (choice == 0 || choice == 1))
         return CopyOut(nullptr, row.texts[choice], text);
   }
   return QUDB_S_OK;
}
