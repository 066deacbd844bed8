#include <tavrik/lib/qudb/path.h>

#include <string>

#include <gtest/gtest.h>

namespace {

std::string Shown(char const* result) {
   return result ? result : "null";
}

TEST(QudbPaths, ConversionsFailRatherThanOverflow) {
   char out[QUDB_MAX_PATH];
   std::string const name(251, 'x');
   struct {
      char const* base;
      std::string path, expected;
   } const cases[] = {{"/a/b/", "x", "/a/b/x/"},       {"/a/b", "../x/", "/a/x/"},
                      {"/a/b/", "..", "/a/"},          {"/a/b/", "", "/a/b/"},
                      {"/a/", "../..", "null"},        {"/a/", "..x/./..", "/a/..x/./../"},
                      {"/z/", "/a/b", "/a/b/"},        {nullptr, "a", "a/"},
                      {"/", name, "/" + name + "/"},   {"/", name + "x", "null"},
                      {"/", "/" + name + "x", "null"}, {"/", "/" + name + "x/", "null"}};
   for (auto const& [base, path, expected] : cases)
      EXPECT_EQ(Shown(QudbGetAbsPath(base, path.c_str(), out)), expected) << path;

   std::string deep = "/";
   while (deep.size() < 250) deep += "a/";
   EXPECT_EQ(Shown(QudbGetRelPath("/b/", deep.c_str(), out)), "null");
   EXPECT_EQ(QudbUtil_GetSchemaPath((deep + deep).c_str(), out), QUDB_E_BAD_PATH);
   EXPECT_EQ(QudbUtil_GetParentPath((deep + deep).c_str(), out), QUDB_E_BAD_PATH);
}

TEST(QudbPaths, ComponentsAreComparedWhole) {
   char out[QUDB_MAX_PATH];
   EXPECT_EQ(Shown(QudbGetRelPath("/a/bc/d/", "/a/b/", out)), "../bc/d/");
   EXPECT_EQ(Shown(QudbGetRelPath("/a/b/", "/a/b/", out)), "");
   EXPECT_EQ(Shown(QudbGetXrefPath("/a/b/", "/a/b/", out)), "../b/");
   EXPECT_EQ(Shown(QudbGetBasePath("../../../val/", "../", "/r/#1/val/x/", out)), "/r/val/x/");
   EXPECT_EQ(Shown(QudbGetSchemaPath("/car/#1f/dev/##3_a/x/", out)), "/car/#/dev/##/x/");
   EXPECT_EQ(Shown(QudbGetPathOmega("/a/", out)), "/a0");

   EXPECT_EQ(QudbUtil_GetPrefixPath("/car/#3/cfg/x/", "/car/#/cfg/", out), 0);
   EXPECT_STREQ(out, "/car/#3/cfg/");
   EXPECT_EQ(QudbUtil_GetPrefixPath("/car/#3/cfg/x/", "/car/#/net/", out), QUDB_E_BAD_ARG);
   Bool exact;
   EXPECT_TRUE(QudbMatchSchemas("/car/#3/x/", "/car/#/", &exact) && !exact);
   EXPECT_TRUE(QudbMatchSchemas("/car/#3/x/", "/car/#/x/", &exact) && exact);
   EXPECT_FALSE(QudbIsInstancePath("/a/#/b/"));
   EXPECT_TRUE(QudbIsInstancePath("/a/#1/b/") && !QudbIsStaticPath("/a/#1/b/"));

   QudbUnparseSeq(out, 0x1f, 0xffffffff);
   EXPECT_STREQ(out, "ffffffff0000001f");
   EXPECT_EQ(QudbParseSeq(out), 0xffffffff0000001f);
}

}
