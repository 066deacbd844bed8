/*
 * Checks which schemas can be added, when two count as the same, which values a node takes, and
 * how reads fall back through derived trees and cross-references. The fixture is built anew for
 * each test, so they share nothing but the starting tree of TestDatabase. Effects are read back
 * through the public calls and, for some failures, from the log.
 */
#include "lib/qudb/testDatabase.h"

using namespace Tavrik::Qudb;
using testing::HasSubstr;

namespace {

struct QudbSchema : testing::Test, TestDatabase {};

TEST_F(QudbSchema, NodeIsAddedOnceAndBelowItsParent) {
   char const* const colours[] = {"red", "green"};
   QudbSchemaInfo info = {1, QUDB_TYPE_ENUM, "red", nullptr, colours, 2};
   // A path must end in a slash, and the parent must exist: /b/c/ is refused while /b/ is missing.
   // Nothing is logged for these.
   EXPECT_EQ(Qudb_AddSchema(db, "/b", &info), QUDB_E_BAD_ARG);
   EXPECT_EQ(Qudb_AddSchema(db, "/b/c/", &info), QUDB_E_NO_SCHEMA);
   EXPECT_EQ(Qudb_ValidateSchema(db, "/b/", &info), QUDB_E_NO_SCHEMA);
   EXPECT_EQ(log.Lines(), "");
   EXPECT_EQ(Qudb_AddSchema(db, "/b/", &info), 0);

   QudbSchemaInfo copy;
   ASSERT_EQ(Qudb_GetSchema(db, "/b/", &copy), 0);
   // Other flags don't make it another schema: adding it again gives 1, not a mismatch. One enum
   // value fewer does.
   copy.flags = 7;
   EXPECT_EQ(Qudb_AddSchema(db, "/b/", &copy), 1);
   EXPECT_EQ(Qudb_ValidateSchema(db, "/b/", &copy), 0);
   Qudb_FreeSchemaInfoMembers(db, &copy);
   info.numEnumValues = 1;
   EXPECT_EQ(Qudb_AddSchema(db, "/b/", &info), QUDB_E_SCHEMA_MISMATCH);
   EXPECT_THAT(log.Lines(), HasSubstr("QudbAddSchema failed (-13): path: /b/"));

   EXPECT_EQ(_QudbdeclTuple(db, "/", "c", 1, QUDB_TYPE_INT, nullptr), QUDB_E_TYPE_MISMATCH);
   EXPECT_EQ(_QudbdeclTuple(db, "/", "c", 1, 8, nullptr), QUDB_E_BAD_TYPE);
   EXPECT_FALSE(QudbDbHasSchema(db, "/c/"));
   EXPECT_EQ(QudbDeclaration(db).Open("c").Finish(), QUDB_E_FAIL);
   EXPECT_THAT(log.Lines(), HasSubstr("Schema declaration error: -1, QUDB failure"));
}

TEST_F(QudbSchema, ValueMustFitItsType) {
   char const* const colours[] = {"red", "green", nullptr};
   ASSERT_EQ(
      QudbDeclaration(db).Enum("colour", colours, "red").Tuple("on", QUDB_TYPE_BOOL, "0").Finish(),
      0);
   // An INT may have leading blanks, a sign and trailing text, but needs a digit. A BOOL is
   // exactly 0 or 1. An XREF must fit its target schema, whether absolute or relative, and a ONEOF
   // names a direct child; these two also take null.
   struct {
      char const* path;
      std::vector<char const*> good, bad;
   } const cases[] = {{"/a/", {nullptr}, {"x"}},
                      {"/a/x/", {" -12abc", "+1"}, {"abc", "-", "", nullptr}},
                      {"/on/", {"0", "1"}, {"true", "01", nullptr}},
                      {"/colour/", {"green"}, {"blue", nullptr}},
                      {"/favourite/", {"/car/#7/", "../car/#7", nullptr}, {"/a/", "/car/#7/x/"}},
                      {"/drive/", {"fuel", nullptr}, {"fuel/litres", "wind"}},
                      {"/a/bytes/", {"QQ==", ""}, {"Q Q", nullptr}}};
   for (auto const& [path, good, bad] : cases) {
      for (char const* value : good) EXPECT_EQ(Qudb_Set(ctx, path, value), 0) << path;
      for (char const* value : bad)
         EXPECT_EQ(Qudb_Set(ctx, path, value), QUDB_E_TYPE_MISMATCH) << path;
   }
}

TEST_F(QudbSchema, BuiltInTreeServesConnectionsAndCommands) {
   EXPECT_EQ(Qudb_GetDbNodeCount(db, "/db/", true), 73);
   EXPECT_EQ(Qudb_GetDbNodeCount(db, "/rmtDb/", true), 27);
   EXPECT_EQ(
      QudbValidateFieldProtection(db, "/db/info/cmd/##1_2/op/query/in/filter/", QUDB_PERM_SET), 0);
   EXPECT_EQ(QudbValidateFieldProtection(db, "/db/info/cmd/##1_2/user/", QUDB_PERM_SET),
             QUDB_E_ACCESS_DENIED);

   Set({{"/db/connection/#1/type/", "sub"}});
   ASSERT_EQ(Qudb_SetCurrentPath(ctx, "/db/connection/#1/type/sub/mountState"), 0);
   // Both paths are relative to the current path set above. "new" refers to the request, so reads
   // through it must give the request's value or the schema's default.
   Set({{"req/#5/val/path/#6/local", "/here/"},
        {"new", "/db/connection/#1/type/sub/mountState/req/#5/"}});
   EXPECT_EQ(Get("new/val/path/#6/local"), "/here/");
   EXPECT_EQ(Get("new/val/path/#6/doUnset"), "default 1");
}

TEST_F(QudbSchema, DerivedSubtreeFallsBackOnItsSource) {
   ASSERT_EQ(Qudb_DeriveSchemaTree(db, "/van/", "../car"), 0);
   ASSERT_EQ(Qudb_DeriveSchemaTree(db, "/bus/", "../van"), 0);
   // The nearest source wins: /bus/#3/ gets 33 from /van/ before 3 from /car/, while /bus/#1/
   // finds its value only in /car/. The sibling walk merges the indices of the three trees.
   Set({{"/car/#1/x/", "1"}, {"/car/#3/x/", "3"}, {"/van/#3/x/", "33"}, {"/bus/#2/x/", "2"}});
   EXPECT_EQ(Get("/bus/#1/x/"), "default 1");
   EXPECT_EQ(Get("/bus/#3/x/"), "default 33");
   EXPECT_EQ(Siblings("/bus/#/"), "bus/#1/ bus/#2/ bus/#3/ ");
   // A copy inside its source isn't copied again.
   EXPECT_EQ(Qudb_DeriveSchemaTree(db, "/a/z/", ".."), 0);
   EXPECT_FALSE(QudbDbHasSchema(db, "/a/z/z/"));
}

// A peer can send such a schema.
TEST_F(QudbSchema, RingsEndOnASmallStack) {
   ASSERT_EQ(QudbDeclaration(db).Xref("p", "/q/").Xref("q", "/p/").Tuple("own").Finish(), 0);
   QudbSchemaInfo const own = {1, QUDB_TYPE_INT, "0", nullptr, nullptr, 0, "../", "../"};
   ASSERT_EQ(Qudb_AddSchema(db, "/own/#/", &own), 0);
   // Without captures it converts to the plain function pointer that pthread_create takes.
   auto const run = [](void* data) -> void* {
      auto const& self = *static_cast<TestDatabase*>(data);
      char out[QUDB_MAX_PATH];
      EXPECT_EQ(self.Get("/p/x/"), "error -22");
      EXPECT_EQ(self.Get("/own/#1/"), "error -22");
      EXPECT_EQ(Qudb_GetNextSibling(self.ctx, "/own/#/", out), QUDB_E_CIRCULAR_XREF);
      return nullptr;
   };
   pthread_attr_t attributes;
   pthread_attr_init(&attributes);
   pthread_attr_setstacksize(&attributes, 256 * 1024);
   pthread_t thread;
   // The cast is needed: the fixture has two bases, and run turns the void pointer back into a
   // TestDatabase, so it must be made from one.
   ASSERT_EQ(pthread_create(&thread, &attributes, run, static_cast<TestDatabase*>(this)), 0);
   pthread_join(thread, nullptr);
}

}
