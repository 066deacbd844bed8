/*
 * Reads values for the public calls and asks the security policy about requests. The getters go
 * through QudbCtxGet, whose Read holds the lock while a callable copies the text that a Place has
 * found, and which logs failures after the lock has ended. The typed getters convert such a copy.
 * QudbAuthorize judges a single request, also for the reads that Place makes, and
 * QudbAuthorizeTrans a whole list of updates.
 */
#include <cstdlib>

#include <tavrik/lib/base64.h>

#include "lib/misc/heapText.h"
#include "lib/qudb/context/place.h"
#include "lib/qudb/print/logged.h"

using namespace Tavrik::Qudb;

namespace {

// use(text) gets the value, which may be null, under the lock; its failure becomes the result.
template <class Use>
int Read(QudbCtx* ctx, Place& place, char const* path, Use use) {
   DbLock const lock(ctx);
   if (!lock) return QUDB_E_BAD_STATE;
   if (int const result = place.Reach(path); result < 0) return result;
   Value value;
   int const result = place.Read(value);
   int const used = result < 0 ? result : use(value.text);
   // Keeps the 1 that marks a default, unless use() fails.
   return used < 0 ? used : result;
}

template <class Use>
int QudbCtxGet(QudbCtx* ctx, char const* path, Use use) {
   // Lives longer than the lock in Read, so that the warning can name the path to which the
   // references led.
   Place place(ctx);
   int const result = Read(ctx, place, path, use);
   // A branch that isn't chosen is a normal thing to ask for, and gives no warning.
   if (result < 0 && result != QUDB_E_ONEOF_CONFLICT) {
      CallDebugFunction(ctx->db, 2);
      Warning("QudbCtxGet: Failed to get %s (%s)\n", *Logged(place.Path() ? place.Path() : path),
              Qudb_GetErrorText(result));
   }
   return result;
}

int Decode(char const* text, void* buffer, int* size) {
   size_t length = Base64_DecodedLength(text, std::strlen(text));
   // *size comes in as the capacity and goes out as the length, also when the buffer is too small:
   // for four bytes and a capacity of 3 it becomes 4, and a second call with that much room
   // succeeds.
   bool const fits = length <= size_t(*size);
   if (fits && !Base64_Decode(text, buffer, *size, &length)) return QUDB_E_FAIL;
   *size = int(length);
   return fits ? QUDB_S_OK : QUDB_E_BUFFER_TOO_SMALL;
}

// Null when the context's requests aren't judged.
QudbSecPolicy* PolicyFor(QudbCtx* ctx) {
   return ctx->data->noAuth ? nullptr : Qudb_GetSecPolicy(ctx->db);
}

int CheckAccess(QudbCtx* ctx, char const* path, int op) {
   PathBuffer resolved;
   // Resolved by the caller's context, as the new one has a current path of its own.
   if (int const result = Qudb_GetAbsPath(ctx, path, resolved); result < 0) return result;
   QudbCtx* reader;
   // A context of its own reads the value, so that the caller's open transaction gets no entry for
   // it. What that transaction has written but not committed isn't seen.
   if (int const result = Qudb_AllocCtx(ctx->db, &reader); result < 0) return result;
   OwnedContext const owner(reader);
   char* value;
   if (int const result = Qudb_AllocGet(reader, nullptr, resolved, &value); result < 0)
      return result;
   return QudbAuthorize(ctx, nullptr, resolved, op, Tavrik::Lib::HeapText(value).get());
}

}

int Qudb_Get(QudbCtx* ctx, char const* path, char* buffer, int size) {
   if (size < 0) return QUDB_E_BAD_ARG;
   return QudbCtxGet(ctx, path, [&](char const* text) {
      // Size 0 only asks for the result and leaves the buffer alone.
      if (size == 0) return QUDB_S_OK;
      std::string_view const value = text ? text : "";
      // Equal is too small as well, because of the terminator: "-5" needs three bytes.
      if (value.size() >= size_t(size)) return QUDB_E_BUFFER_TOO_SMALL;
      std::memcpy(buffer, value.data(), value.size() + 1);
      return QUDB_S_OK;
   });
}

int Qudb_AllocGet(QudbCtx* ctx, MemPool* pool, char const* path, char** copy) {
   *copy = nullptr;
   return QudbCtxGet(ctx, path, [&](char const* text) { return CopyOut(pool, text, copy); });
}

int Qudb_GetInt64(QudbCtx* ctx, char const* path, int64_t* value) {
   // A longer text fails as too big for the buffer.
   char text[40];
   if (int const result = Qudb_Get(ctx, path, text, sizeof text); result < 0) return result;
   char* end;
   int64_t const number = std::strtoll(text, &end, 10);
   // Only a text that doesn't begin with a number is refused; what follows the digits is ignored.
   // No value at all reads as "" and is refused too.
   if (end == text) return QUDB_E_TYPE_MISMATCH;
   *value = number;
   // Unlike Qudb_Get, doesn't tell a default from a set value.
   return QUDB_S_OK;
}

int Qudb_GetInt(QudbCtx* ctx, char const* path, int* value) {
   int64_t number;
   if (int const result = Qudb_GetInt64(ctx, path, &number); result < 0) return result;
   // Lets both signed and unsigned 32-bit numbers through: 4294967295 arrives as -1, while
   // 4294967296 is refused rather than cut to 0, which Qudb_GetBool would take for false.
   if (number < INT32_MIN || number > int64_t{UINT32_MAX}) return QUDB_E_TYPE_MISMATCH;
   *value = int(number);
   return QUDB_S_OK;
}

int Qudb_GetBool(QudbCtx* ctx, char const* path, Bool* value) {
   int number;
   int const result = Qudb_GetInt(ctx, path, &number);
   if (result >= 0) *value = number != 0;
   return result;
}

int Qudb_GetBinary(QudbCtx* ctx, char const* path, void* buffer, int* size) {
   char* text = nullptr;
   int result = *size < 0 ? QUDB_E_BAD_ARG : Qudb_AllocGet(ctx, nullptr, path, &text);
   Tavrik::Lib::HeapText const owner(text);
   // A default isn't decoded but counts as no bytes.
   if (result >= 0) result = Decode(result == QUDB_S_OK && text ? text : "", buffer, size);
   // Too small a buffer is how a caller learns the length, so it gives no warning.
   if (result < 0 && result != QUDB_E_BUFFER_TOO_SMALL)
      Warning("Qudb_GetBinary: Failed to get %s (%s)\n", *Logged(path), Qudb_GetErrorText(result));
   return result;
}

int Qudb_IsSet(QudbCtx* ctx, char const* path) {
   DbLock const lock(ctx);
   if (!lock) return QUDB_E_BAD_STATE;
   Place place(ctx);
   if (int const result = place.Reach(path); result < 0) return result;
   // An element has no value to ask for; it counts as set as long as it exists for the context.
   bool const isSet = IsElement(place.Path()) ? HasElement(ctx, place.Path()) : place.IsSet();
   return isSet ? QUDB_S_OK : QUDB_S_FALSE;
}

int Qudb_TestEqual(QudbCtx* ctx, char const* path, char const* value) {
   Place place(ctx);
   bool isEqual = false;
   int const result = Read(ctx, place, path, [&](char const* text) {
      // Compared under the lock, without a copy. A default that equals the value counts as equal.
      isEqual = QudbStrEqual(text, value);
      return QUDB_S_OK;
   });
   if (result >= 0) return isEqual ? QUDB_S_OK : QUDB_S_FALSE;
   Warning("Qudb_TestEqual failed: %s (%s)\n", *Logged(path), Qudb_GetErrorText(result));
   return result;
}

int QudbAuthorize(QudbCtx* ctx, QudbTuple* tuple, char const* path, int op, char const* value) {
   // Without a policy this avoids the lock. Contexts with QUDB_CTX_NOLOCK aren't judged.
   if (!Qudb_GetSecPolicy(ctx->db) || HoldsLock(ctx)) return QUDB_S_OK;
   DbLock const lock(ctx);
   if (!lock) return QUDB_E_BAD_STATE;
   QudbSecPolicy* const policy = PolicyFor(ctx);
   if (!policy) return QUDB_S_OK;
   // Callers without a tuple at hand pass null; the policy still gets the path's security slot if
   // there is a tuple.
   if (!tuple) tuple = TuplesOf(ctx->db).Find(path);
   return policy->Authorize(policy, PoolOf(ctx->db).Text(ctx->data->user), path, op, value,
                            ctx->data->authSlot, tuple ? tuple->securitySlot : nullptr);
}

int QudbAuthorizeTrans(QudbCtx* ctx, QudbUpdateInfo* updates) {
   if (!Qudb_GetSecPolicy(ctx->db) || !updates) return QUDB_S_OK;
   DbLock const lock(ctx);
   if (!lock) return QUDB_E_BAD_STATE;
   QudbSecPolicy* const policy = PolicyFor(ctx);
   if (!policy) return QUDB_S_OK;
   // Tells the caller that the list hasn't been judged as a whole, which QUDB_S_OK would hide.
   if (!policy->AuthorizeTrans) return QUDB_S_FALSE;
   BindUpdates(PoolOf(ctx->db), updates);
   return policy->AuthorizeTrans(policy, PoolOf(ctx->db).Text(ctx->data->user), ctx->data->authSlot,
                                 updates);
}

int Qudb_CheckAccess(QudbCtx* ctx, char const* path, int op) {
   int const result = CheckAccess(ctx, path, op);
   // A denial is an answer here, not a failure.
   if (result < 0 && result != QUDB_E_ACCESS_DENIED)
      Warning("Unexpected error while checking access: %d\n", result);
   return result;
}
