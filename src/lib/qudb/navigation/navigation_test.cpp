#include "lib/qudb/testDatabase.h"

using namespace Tavrik::Qudb;

namespace {

struct QudbNavigation : testing::Test, TestDatabase {
   std::string Walk(char const* root, bool postOrder) {
      std::string visited;
      auto const note = [](QudbCtx*, char const* path, void* data) {
         *static_cast<std::string*>(data) += std::string(path) + " ";
         return QudbStrEqual(path, "/a/secret/") ? -5 : 0;
      };
      int const result = Qudb_Traverse(ctx, root, note, &visited, postOrder);
      return visited + std::to_string(result);
   }
   int Size(char const* array) {
      int count = -1;
      Bool empty;
      EXPECT_EQ(Qudb_GetArraySize(ctx, array, &count), 0);
      EXPECT_TRUE(Qudb_IsEmptyArray(ctx, array, &empty) == 0 && empty == (count == 0));
      return count;
   }
};

TEST_F(QudbNavigation, ArrayCountsOnlyItsOwnElements) {
   Set({{"/car/count/", "1"}});
   EXPECT_EQ(Size("/car/#"), 0);
   Set({{"/car/#1/x/", "1"}, {"/car/#2/x/", "1"}});
   EXPECT_EQ(Size("/car/##"), 0);
   EXPECT_EQ(Siblings("/car/#"), "car/#1/ car/#2/ car/count/ ");

   // Reading an element, which has no tuple of its own, must not hide it.
   Qudb_BeginTransaction(ctx);
   Get("/car/#1/");
   EXPECT_EQ(Size("/car/#"), 2);
   EXPECT_EQ(Qudb_IsSet(ctx, "/car/#1/"), 0);
   char path[QUDB_MAX_PATH];
   for (char const* expected : {"car/#3/", "car/#4/"}) {
      ASSERT_EQ(Qudb_NewArrayIndex(ctx, "/car/#", path), 0);
      EXPECT_STREQ(path, expected);
   }
}

TEST_F(QudbNavigation, TraversalSkipsPlaceholdersAndUnselectedBranches) {
   Set({{"/car/#1/wheel/#2/", "1"}, {"/drive/", "fuel"}});
   EXPECT_EQ(Walk("/car", false),
             "/car/ /car/#1/ /car/#1/wheel/ /car/#1/wheel/#2/ /car/#1/x/ /car/#1/y/ /car/count/ 0");
   EXPECT_EQ(Walk("/drive", true), "/drive/fuel/litres/ /drive/fuel/ /drive/ 0");
   EXPECT_EQ(Walk("/a", false), "/a/ /a/bytes/ /a/secret/ -5");
   EXPECT_EQ(Walk("/b", false), "-6");
}

TEST_F(QudbNavigation, ComparisonEndsAtTheFirstDifference) {
   TestDatabase const other;
   Set({{"/car/#1/x/", "0"}, {"/drive/", "battery"}});
   other.Set({{"/car/count/", "99"}, {"/drive/", "fuel"}});
   for (char const* root : {"/car/", "/drive/"}) {
      SCOPED_TRACE(root);
      EXPECT_EQ(QudbUtil_IsCongruentSubset(ctx, other.ctx, root, root), 1);
      EXPECT_EQ(QudbUtil_ForceCopyTree(ctx, other.ctx, root, root), 0);
      EXPECT_EQ(QudbUtil_IsCongruentSubset(ctx, other.ctx, root, root), 0);
   }
}

TEST_F(QudbNavigation, CopiesKeepWhatIsUnset) {
   Set({{"/car/#1/x/", "1"}, {"/car/#1/y/", "2"}, {"/car/#2/y/", "9"}});
   Qudb_Unset(ctx, "/car/#1/y/");
   EXPECT_EQ(QudbUtil_IsCongruentSubset(ctx, ctx, "/car/#1", "/car/#2"), 1);
   EXPECT_EQ(Qudb_CopyTree(ctx, "/car/#1/", "/car/#2/"), 0);
   EXPECT_EQ(QudbUtil_IsCongruentSubset(ctx, ctx, "/car/#1", "/car/#2"), 0);
   EXPECT_EQ(QudbUtil_CopyTree(ctx, ctx, "/car/#1", "/car/#3"), 0);
   EXPECT_EQ(QudbUtil_ForceCopyTree(ctx, ctx, "/car/#1", "/car/#4"), 0);
   EXPECT_EQ(QudbUtil_CopyTuples(ctx, ctx, "/car/#1", "/car/#5"), QUDB_E_NOT_IN_TRANSACTION);
   for (int expected : {0, int(QUDB_E_STALE)}) {
      Qudb_BeginTransaction(ctx);
      EXPECT_EQ(QudbUtil_CopyTuples(ctx, ctx, "/car/#1", "/car/#5"), 0);
      EXPECT_EQ(Qudb_EndTransaction(ctx, true), expected);
   }
   Qudb_Unset(ctx, "/car/#1/");
   EXPECT_EQ(Tuples(),
             "/car/#2/x/ = 1 (1)\n/car/#2/y/ = (null) (2) not set\n/car/#3/x/ = 1 (1)\n"
             "/car/#4/x/ = 1 (1)\n/car/#4/y/ = 0 (1)\n/car/#5/x/ = 1 (1)\n");
}

TEST_F(QudbNavigation, MessageChoiceHasItsLabel) {
   QudbDeclaration schema(db);
   schema.Open("input").Tuple("choice", QUDB_TYPE_INT, "1").Close();
   schema.Open("choiceType", QUDB_TYPE_ONEOF)
      .Tuple("yesNo")
      .Open("custom")
      .Open("choice")
      .Open("#");
   schema.Tuple("id", QUDB_TYPE_INT, "0").Tuple("text", QUDB_TYPE_STR);
   auto const label = [&] {
      char* text;
      int const result = QudbUtil_GetMsgChoiceText(ctx, &text);
      return Tavrik::Lib::HeapText(text).get() + std::to_string(result);
   };
   Set({{"choiceType", "yesNo"}});
   EXPECT_EQ(label(), "No0");
   Set({{"choiceType", "custom"}, {"choiceType/custom/choice/#4/text", "Later"}});
   EXPECT_EQ(label(), "Cancel1");
   Set({{"choiceType/custom/choice/#4/id", "1"}});
   EXPECT_EQ(label(), "Later0");
}

}
