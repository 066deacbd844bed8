/*
 * Checks the printing functions through the text they give: listings on stdout, state in the log,
 * and the trace in a file. The fixture is a test and a database at once, so its cases set values
 * and then compare whole listings or look for single lines. The trace needs no database; its cases
 * run in child processes, whose exit code tells whether the file holds what it should.
 */
#include <unistd.h>

#include "lib/misc/scratchDirectory.h"
#include "lib/qudb/testDatabase.h"

using namespace Tavrik::Qudb;
using testing::HasSubstr;

namespace {

struct QudbPrint : testing::Test, TestDatabase {
   std::string Listing(char const* path, bool schemaMode) {
      testing::internal::CaptureStdout();
      Qudb_Print(ctx, path, schemaMode);
      std::string const text = testing::internal::GetCapturedStdout();
      // Drops the first and the last line. The search for the last one starts at size - 2 to step
      // over the final newline: in "a\nb\nc\n" it starts at 4, finds 3, and "b\n" is left.
      return text.substr(0, text.rfind('\n', text.size() - 2) + 1).substr(text.find('\n') + 1);
   }
};

TEST_F(QudbPrint, ListingsShowSchemaOrValues) {
   Set({{"/car/#1/wheel/#2/", "7"}, {"/drive/", "battery"}});
   EXPECT_EQ(Listing("/db/info/cmd/##/op/query/out/match", true),
             "(00/00)[match/#] {\n"
             "(02/01)  [path, STR];\n"
             "(02/01)  [tupleValue/#] {\n"
             "(02/01)  }\n"
             "(00/00)}\n");
   EXPECT_EQ(Listing("/car/#1/wheel", false),
             "(00/00)[wheel/#] {\n(01/01)  [#2, INT, 7];\n(00/00)}\n");
   EXPECT_THAT(Listing("/car", false), HasSubstr("(01/01)  [count, INT@@, 0];\n"));
   EXPECT_EQ(Listing("/drive", false),
             "(00/00)[drive, ONEOF, battery] {\n(01/01)  [battery, INT@@, 0];\n(00/00)}\n");
   EXPECT_THAT(Listing("/", true), HasSubstr("(01/01)  [favourite, XREF:../car/#];\n"));
}

TEST_F(QudbPrint, StateIsLogged) {
   TestListener listener(*this);
   listener.Watch("/a/");
   Set({{"/a/x/", "1"}});
   Qudb_PrintTuples(ctx, "a");
   Qudb_PrintDbCallbacks(db);
   HSTAA tree;
   QudbDbGetCbTree(db, &tree);
   QudbCbPrintTree(&tree);
   Qudb_PrintDbStats(db, false);
   for (char const* line : {"  SET(/a/x/, 1)\n", "CB 0 : /a/ (3) \n", "  a(1)  [ /a/,0x",
                            " xrefs=4 subs=0 cnxs=0\n", "   updates=1        path=/a/\n"})
      EXPECT_THAT(log.Lines(), HasSubstr(line));
}

// The trace is opened once in a process: each case has a child of its own.
TEST(QudbTrace, LinkAtItsNameEmptiesNothing) {
   Tavrik::Lib::ScratchDirectory const directory;
   std::string const victim = directory.Write("victim", "precious");
   for (bool isLink : {false, true}) {
      auto const trace = [&] {
         setenv("TMPDIR", directory.Path().c_str(), 1);
         // Made in the child, because the name has to carry the child's own number and not the
         // parent's.
         std::string const name = "qudb-" + std::to_string(getpid()) + ".log";
         if (isLink) std::filesystem::create_symlink(victim, directory / name);
         QudbTraceLog("line %d\n", 1);
         _exit(directory.Read(name) == (isLink ? "precious" : "line 1\n") ? 0 : 1);
      };
      // Behind a link the trace goes to stderr, where the pattern looks for it.
      EXPECT_EXIT(trace(), testing::ExitedWithCode(0), isLink ? "line 1" : "");
   }
}

}
