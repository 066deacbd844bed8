#include <tavrik/lib/qudb/query.h>

#include <pthread.h>

#include <gtest/gtest.h>

#include <tavrik/lib/qudb/declare.h>

#include "lib/qudb/query/deadline.h"

using namespace Tavrik::Qudb;

namespace {

std::string Repeat(std::string const& text, int times) {
   std::string repeated;
   for (int i = 0; i < times; ++i) repeated += text;
   return repeated;
}

class QueryTest : public testing::Test {
protected:
   QueryTest() {
      Qudb_AllocDb(&db);
      Qudb_AllocCtx(db, &ctx);
      QudbDeclaration schema(db);
      schema.Tuple("link", QUDB_TYPE_NODE).Xref("link/to", "/x/");
      schema.Open("x").Tuple("zone", QUDB_TYPE_STR);
      schema.Open("##").Tuple("n", QUDB_TYPE_INT, "0").Close();
      schema.Open("#").Tuple("n", QUDB_TYPE_INT, "7").Tuple("name", QUDB_TYPE_STR);
      schema.Open("disk").Open("#").Tuple("size", QUDB_TYPE_INT, "0").Close().Close();
      EXPECT_EQ(schema.Close().Close().Finish(), 0);
   }
   ~QueryTest() {
      Qudb_FreeQuery(query);
      Qudb_FreeCtx(ctx);
      Qudb_ReleaseDb(db);
   }

   void Fill(int count) {
      for (int i = 1; i <= count; ++i)
         Qudb_SetInt(ctx, ("/x/#" + std::to_string(i) + "/n").c_str(), i);
   }

   std::string Results() {
      std::string paths;
      for (char path[QUDB_MAX_PATH]; Qudb_NextResult(query, path) == 0;) paths += path;
      return paths;
   }

   // The paths in a row, or the code of the failure.
   std::string Select(std::string const& text) {
      int result = Qudb_ParseQuery(query, ("SELECT FROM " + text).c_str(), nullptr);
      if (result == 0) result = Qudb_ExecuteQuery(query, ctx, &error);
      return result == 0 ? Results() : std::to_string(result);
   }

   QudbDb* db;
   QudbCtx* ctx;
   QudbQuery* const query = Qudb_AllocQuery();
   QudbExecError error = {};
};

}

TEST_F(QueryTest, SelectsWhatTheConditionSays) {
   Fill(3);
   for (auto const& [path, value] : {std::pair("#1/name", "a b"),
                                     {"#2/name", "\"\t!"},
                                     {"#3/name", "3"},
                                     {"#2/disk/#1/size", "5"},
                                     {"#2/disk/#2/size", "5000000000"},
                                     {"#4/disk/#1/size", "10"},
                                     {"##9/n", "1"},
                                     {"zone", "a b"}}) {
      ASSERT_EQ(Qudb_Set(ctx, (std::string("/x/") + path).c_str(), value), 0);
   }
   ASSERT_EQ(Qudb_SetCurrentPath(ctx, "/x/#1/disk"), 0);
   for (auto const& [condition, elements] : std::vector<std::pair<std::string, std::string>>{
           {"$/ = $/", "1234"},
           {R"($name = "a b")", "1"},
           {R"($name = "\"\t!\qcut")", "2"},
           {R"($name = "")", "4"},
           {R"($name="$../zone")", "1"},
           {"$n=$name", "3"},
           {"$n!=2", "134"},
           {"$n = 7", "4"},
           {"$name < 1", "124"},
           {"$n = 1 AND $n = 2 OR $n = 3", ""},
           {"($n = 1 AND $n = 2) OR $n = 3", "3"},
           {"not $n > 1 and $n < 3", "134"},
           {"NOT (NOT $n = 1 OR $n = 2) AND NOT $n = 3", "123"},
           {"$n < 9 OR $missing = 1", "1234"},
           {"EXISTS $disk/# WHERE $size > 10", "2"},
           {"(NOT EXISTS $disk/# WHERE $size > 0 OR $size < 0) AND $n > 1", "3"}}) {
      std::string expected;
      for (char element : elements) expected += std::string("/x/#") + element + "/";
      EXPECT_EQ(Select("$/x/# WHERE " + condition), expected) << condition;
   }
   EXPECT_EQ(Select("$/link/to/# WHERE $n = 1"), "/x/#1/");
   EXPECT_EQ(Select("$../../## WHERE $n = 1"), "/x/##9/");
   EXPECT_EQ(Results(), "");
   EXPECT_EQ(Qudb_ExecuteQuery(query, ctx, nullptr), 0);
   EXPECT_EQ(Results(), "/x/##9/");
}

TEST_F(QueryTest, SaysWhereTheTextIsWrong) {
   uint32_t constexpr kUntouched = 99;
   // '^' marks the position.
   for (auto [text, code] :
        std::vector<std::pair<std::string, uint32_t>>{{"^", 4},
                                                      {"^FROM $/x/#", 8},
                                                      {"SELECT ^$a FROM", 4},
                                                      {"SELECT FROM ^/x/# WHERE $a = 1", 6},
                                                      {"SELECT FROM", kUntouched},
                                                      {"*$a = ^\"b\\\"", 0},
                                                      {"*($a = 1^", 2},
                                                      {"*$a ^~ 1", 4},
                                                      {"*$a =", kUntouched},
                                                      {"*$a = 1 ^$b = 2", 4},
                                                      {"*$a = 1 ^($b = 2)", 4},
                                                      {"*$a = 1) ^AND $b = 2", 4},
                                                      {"*EXISTS ^d/# WHERE $a = 1", 6},
                                                      {"*^WHERE $a = 1", 8},
                                                      {"*^a = 1", 9},
                                                      {"*$a = 1 AND^", 9},
                                                      {"*(^)", 9},
                                                      {"*^AND $a = 1", 11},
                                                      {"*$a = 1 ^NOT $b = 2", 11}}) {
      SCOPED_TRACE(text);
      if (text[0] == '*') text.replace(0, 1, "SELECT FROM $/x/# WHERE ");
      size_t const mark = text.find('^');
      if (mark != text.npos) text.erase(mark, 1);
      QudbParseError parseError = {kUntouched, kUntouched};
      EXPECT_EQ(Qudb_ParseQuery(query, text.c_str(), &parseError), QUDB_E_FAIL);
      EXPECT_EQ(parseError.code, code);
      EXPECT_EQ(parseError.position, mark == text.npos ? kUntouched : mark);
   }
   EXPECT_EQ(Qudb_ExecuteQuery(query, ctx, &error), QUDB_E_BAD_ARG);
}

TEST_F(QueryTest, AFailureKeepsThePathAndWhatWasFound) {
   Fill(2);
   EXPECT_EQ(Select("$/y/# WHERE $n = 1"), "-2");
   EXPECT_EQ(error.code, QUDB_EXEC_BAD_ITERATOR);
   EXPECT_STREQ(error.text, "/y/#");
   EXPECT_EQ(Select("$/x/# WHERE $" + Repeat("k", 10'000) + " = 1"), "-16");
   EXPECT_EQ(Select("$/x/# WHERE $n = 1 OR $missing = 1"), "-2");
   EXPECT_EQ(error.code, QUDB_EXEC_BAD_KEY);
   EXPECT_STREQ(error.text, "missing");
   EXPECT_EQ(Results(), "/x/#1/");
   char path[QUDB_MAX_PATH];
   Qudb_GetCurrentPath(ctx, path);
   EXPECT_STREQ(path, "/");
}

TEST_F(QueryTest, ScansAThousandElements) {
   Fill(1000);
   EXPECT_EQ(Select("$/x/# WHERE $n > 990 AND NOT $n = 995"),
             "/x/#1000//x/#991//x/#992//x/#993//x/#994//x/#996//x/#997//x/#998//x/#999/");
}

// Peers supply the texts.
TEST_F(QueryTest, NoTextOverflowsASmallStack) {
   Fill(2);
   auto body = [&] {
      std::string const head = "$/x/# WHERE ";
      for (char const* opening : {"(", "NOT ", "EXISTS $/x/# WHERE "}) {
         EXPECT_EQ(Select(head + Repeat(opening, 100'000) + "$n = 1"), "-1");
      }
      EXPECT_EQ(Select(head + Repeat("(", 100) + "$n = 1" + Repeat(")", 100)), "/x/#1/");
      EXPECT_EQ(Select(head + Repeat("EXISTS $/x/# WHERE ", 100) + "$n = 1"), "/x/#1//x/#2/");
      EXPECT_EQ(Select(head + Repeat("$n = 0 OR ", 99'999) + "$n = 2"), "/x/#2/");
      EXPECT_EQ(Select(head + "(" + Repeat("$n = 1 AND ", 99'999) + "$n = 1) OR $n = 0"), "/x/#1/");
      EXPECT_EQ(Select(head + "$n = 0"), "");
   };
   pthread_attr_t attributes;
   pthread_attr_init(&attributes);
   pthread_attr_setstacksize(&attributes, 256 * 1024);
   pthread_t thread;
   auto const run = [](void* call) -> void* {
      return (*static_cast<decltype(body)*>(call))(), nullptr;
   };
   ASSERT_EQ(pthread_create(&thread, &attributes, run, &body), 0);
   pthread_join(thread, nullptr);
   pthread_attr_destroy(&attributes);
}

TEST_F(QueryTest, ADeadlineEndsWhatWouldTakeYears) {
   Fill(10);
   std::string const text =
      "SELECT FROM $/x/# WHERE " + Repeat("EXISTS $/x/# WHERE ", 30) + "$n = 0";
   ASSERT_EQ(Qudb_ParseQuery(query, text.c_str(), nullptr), 0);
   EXPECT_EQ(
      ExecuteQueryUntil(query, ctx, nullptr, QueryClock::now() + std::chrono::milliseconds(20)),
      QUDB_E_TIMEOUT);
}
