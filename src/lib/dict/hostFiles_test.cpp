#include <gtest/gtest.h>

#include "lib/dict/dictionary.h"
#include "lib/dict/hostDef.h"
#include "lib/misc/heapText.h"
#include "lib/misc/scratchDirectory.h"
#include "lib/user/msg/testUser.h"

using namespace Tavrik::Lib;

TEST(InterpreterLine, IsReplacedOnlyWhenBrokenAndTheUserAgrees) {
   struct Case {
      std::string line;
      int answer;
      bool result;
      size_t messages;
      std::string written;
   };
   std::string const tooLong = "#!/missing " + std::string(99, 'x');
   for (auto const& [line, answer, result, messages, written] :
        std::vector<Case>{{"#! /bin/sh -e", 0, false, 0, "#! /bin/sh -e"},
                          {"#!relative", 0, false, 0, "#!relative"},
                          {"#!/missing -x", 1, false, 1, "#!/missing -x"},
                          {"#!/tmp\t-x y", 0, true, 1, "#!/new\t-x y\n"},
                          {tooLong, 0, true, 1, tooLong},
                          {"a = 1", 0, false, 0, "#!/new\na = 1"}}) {
      SCOPED_TRACE(line);
      TestUser user;
      user.answer = answer;
      ScratchDirectory directory;
      std::string const path = directory.Write("file", line);
      Dictionary dict;
      ASSERT_TRUE(Dictionary_Load(&dict, path.c_str(), 0));
      EXPECT_EQ(Dictionary_PatchPathName(&dict, "file"), result);
      EXPECT_EQ(user.seen.size(), messages);
      EXPECT_EQ(Dictionary_SetExecPath(&dict, "/new"), written != line);
      ASSERT_TRUE(Dictionary_Write(&dict, path.c_str()));
      EXPECT_EQ(directory.Read("file"), written + "\n");
   }
}

TEST(InterpreterLine, WhoMayReadMayExecute) {
   using std::filesystem::perms;
   ScratchDirectory directory;
   std::string const path = directory.Write("file", "");
   std::filesystem::permissions(path, perms(0640));
   EXPECT_TRUE(Dictionary_MakeExecutable(path.c_str()));
   EXPECT_EQ(std::filesystem::status(path).permissions(), perms(0750));
   EXPECT_FALSE(Dictionary_MakeExecutable((directory / "missing").c_str()));
}

TEST(HostDefaults, AMissingFileIsCreatedAndABrokenOneLeftAlone) {
   TestUser user;
   ScratchDirectory directory;
   std::string const path = directory / "config";
   char const* const realPath = std::exchange(hostDefaultsPath, path.c_str());
   EXPECT_TRUE(HostDef_GetBool(true, "flag"));
   EXPECT_EQ(HostDef_GetString(nullptr, "name"), nullptr);
   EXPECT_TRUE(HostDef_SetString("name", "x"));
   EXPECT_EQ(directory.Read("config"), "name = \"x\"\n");

   directory.Write("config", "name=y # kept\nflag=on\n");
   EXPECT_TRUE(HostDef_SetBool("flag", false));
   EXPECT_EQ(directory.Read("config"), "name=y # kept\nflag = \"FALSE\"\n");
   EXPECT_FALSE(HostDef_GetBool(true, "flag"));

   directory.Write("config", "name=y\nbroken\n");
   EXPECT_STREQ(HeapText(HostDef_GetString("default", "name")).get(), "default");
   EXPECT_FALSE(HostDef_SetBool("flag", true));
   EXPECT_EQ(directory.Read("config"), "name=y\nbroken\n");
   EXPECT_FALSE(Msg_Present());
   hostDefaultsPath = realPath;
}
