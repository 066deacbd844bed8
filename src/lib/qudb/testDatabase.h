/*
 * Gives tests a database with a known schema, short helpers to read and write it, and a listener
 * that records update callbacks as text. Tests change values through Set, then compare strings
 * from Get, Tuples or Siblings, or call Deliver on a listener whose Watch came before the change.
 * Contexts made from a database, those of listeners included, should go before it does.
 */
#pragma once

#include <cstdio>
#include <functional>
#include <string>
#include <vector>

#include <gmock/gmock.h>

#include <tavrik/lib/qudb.h>

#include "lib/misc/heapText.h"
#include "lib/qudb/context/context.h"
#include "main/logger/capturedLog.h"

namespace Tavrik::Qudb {

// What `print` writes to the stream that it is given.
template <class Print>
std::string Captured(Print print) {
   char* text;
   size_t size;
   FILE* const stream = open_memstream(&text, &size);
   print(stream);
   // Closing the stream completes the buffer and sets text, so it must come before text is read.
   // The string is copied out before the temporary owner goes.
   std::fclose(stream);
   return Lib::HeapText(text).get();
}

// For tests: a database with one context and this schema. Warnings go to `log`.
//
//    /a/x/ /a/y/ INT 0    /a/text/ STR    /a/secret/ INT 0, not for peers    /a/bytes/ BINARY
//    /car/#/ and /car/##/, each with x/ y/ INT 0 and wheel/#/ INT 0; /car/count/ INT 0
//    /favourite/ XREF to /car/#/    /drive/ ONEOF of fuel/litres/ and battery/ INT 0
class TestDatabase {
public:
   explicit TestDatabase(MemPool* pool = nullptr, char const* name = nullptr) {
      // The logger comes first, so that warnings from creating the database are caught too. As a
      // member, log also outlives the release in the destructor.
      Service::SetDefaultLogger(log.logger.Get());
      EXPECT_EQ(pool ? Qudb_AllocDbEx(pool, name, &db) : Qudb_AllocDb(&db), 0);
      EXPECT_EQ(Qudb_AllocCtx(db, &ctx), 0);
      QudbDeclaration schema(db);
      schema.Flags(7).Open("a").Tuple("x", QUDB_TYPE_INT, "0").Tuple("y", QUDB_TYPE_INT, "0");
      schema.Tuple("text", QUDB_TYPE_STR).Tuple("bytes", QUDB_TYPE_BINARY, "");
      schema.Flags(0).Tuple("secret", QUDB_TYPE_INT, "0").Close().Open("car");
      // Both kinds of index get the same subtree. The two Close calls at the end leave wheel and
      // then the index, so that count lands directly in car.
      for (char const* array : {"#", "##"}) {
         schema.Open(array).Tuple("x", QUDB_TYPE_INT, "0").Tuple("y", QUDB_TYPE_INT, "0");
         schema.Open("wheel").Tuple("#", QUDB_TYPE_INT, "0").Close().Close();
      }
      schema.Tuple("count", QUDB_TYPE_INT, "0").Close().Xref("favourite", "/car/#/");
      schema.Open("drive", QUDB_TYPE_ONEOF).Tuple("battery", QUDB_TYPE_INT, "0");
      schema.Open("fuel").Tuple("litres", QUDB_TYPE_INT, "0").Close().Close();
      EXPECT_EQ(schema.Finish(), 0);
   }
   ~TestDatabase() {
      Qudb_FreeCtx(ctx);
      EXPECT_EQ(Qudb_ReleaseDb(db), 0);
   }
   TestDatabase(TestDatabase const&) = delete;

   OwnedContext NewContext(char const* user = nullptr) const {
      QudbCtx* made;
      EXPECT_EQ(Qudb_AllocCtx_Secure(db, user, &made), 0);
      return OwnedContext(made);
   }

   // "5", "default 0" or "error -2".
   std::string Get(std::string const& path, QudbCtx* reader = nullptr) const {
      // The call gives 0 for a value that is set, more for a default and less for an error; text
      // is used only in the first two cases.
      char text[QUDB_MAX_PATH];
      int const result = Qudb_Get(reader ? reader : ctx, path.c_str(), text, sizeof text);
      return result < 0 ? "error " + std::to_string(result)
                        : (result ? "default " : "") + std::string(text);
   }
   void Set(std::initializer_list<std::pair<char const*, char const*>> values) const {
      for (auto const& [path, value] : values) EXPECT_EQ(Qudb_Set(ctx, path, value), 0) << path;
   }
   std::string Tuples(char const* path = "/") const {
      return Captured([&](FILE* stream) { Qudb_PrintDbTuples(stream, path, db); });
   }
   std::string Siblings(char const* from) const {
      std::string all;
      char path[QUDB_MAX_PATH];
      // From the second step on, path is both the starting point and the output of the call. Any
      // result but 0 ends the walk, so an error shows as a shorter list.
      for (; Qudb_GetNextSibling(ctx, from, path) == 0; from = path) all += std::string(path) + " ";
      return all;
   }

   Service::CapturedLog log;
   QudbDb* db;
   QudbCtx* ctx;
};

// For tests: a context that notes its callbacks, each as "data: path=value path-".
class TestListener {
public:
   explicit TestListener(TestDatabase const& database) : ctx(database.NewContext().release()) {
      // A lambda without captures, as the context takes a plain function pointer. The listener
      // comes back as self, the client data set below, while data is the number given to Watch.
      // The call is recorded before then runs, so then can look at it.
      QudbUpdateFn const note = [](uintptr_t self, uintptr_t data, QudbUpdateInfo* updates) {
         std::string call = std::to_string(data) + ":";
         for (auto update = updates; update; update = update->next) {
            call += std::string(" ") + update->path + (update->action == QUDB_OP_SET ? "=" : "-");
            call += update->value ? update->value : "";
         }
         auto const listener = reinterpret_cast<TestListener*>(self);
         listener->calls.push_back(call);
         if (listener->then) listener->then();
      };
      Qudb_SetCtxParam(ctx, QUDB_CTXPARAM_UPDATE_CB, uintptr_t(note));
      // The context now holds this object's address, so the listener must stay where it is; the
      // deleted copy constructor rules out moves as well.
      Qudb_SetCtxParam(ctx, QUDB_CTXPARAM_CLIENT_DATA, uintptr_t(this));
   }
   ~TestListener() { Qudb_FreeCtx(ctx); }
   TestListener(TestListener const&) = delete;

   void Watch(char const* path, uintptr_t data = 0,
              uint32_t flags = QUDB_CB_SUBTREE | QUDB_CB_WANT_UPDATES) {
      EXPECT_EQ(Qudb_RegisterCallback(ctx, path, flags, data), 0);
   }
   std::vector<std::string> Deliver() {
      EXPECT_EQ(Qudb_ProcessCallbacks(ctx), 1);
      // Leaves calls empty, so the next Deliver returns only what came after this one.
      return std::exchange(calls, {});
   }

   QudbCtx* ctx;
   std::vector<std::string> calls;
   std::function<void()> then;  // runs in each callback
};

}
