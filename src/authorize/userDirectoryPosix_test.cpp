#include <tavrik/authorize/userDirectoryPosix.h>

#include <dlfcn.h>
#include <sys/resource.h>

#include <tavrik/finally.h>

#include "authorize/testWorld.h"

// When not empty, it stands in for the host's file of groups.
static std::string sGroups;
// When set, every look-up of a group answers so, without a row.
static std::optional<int> sAnswer;
// The next look-ups of a group find no row.
static int sMisses = 0;

extern "C" int getgrnam_r(char const* name, group* row, char* texts, size_t size, group** found) {
   *found = nullptr;
   if (sAnswer) return *sAnswer;
   if (sMisses > 0) return --sMisses, 0;
   if (sGroups.empty()) {
      auto const real = reinterpret_cast<decltype(&getgrnam_r)>(dlsym(RTLD_NEXT, "getgrnam_r"));
      return real(name, row, texts, size, found);
   }
   FILE* const file = fmemopen(sGroups.data(), sGroups.size(), "r");
   Tavrik::Finally close([&] { fclose(file); });
   for (;;) {
      if (int error = fgetgrent_r(file, row, texts, size, found)) return error;
      if (std::string_view(row->gr_name) == name) return 0;
   }
}

namespace Tavrik::Authorize {
namespace {

using Rows = std::vector<std::vector<std::string>>;

Rows Getent(std::string const& database) {
   FILE* const output = popen(("getent " + database).c_str(), "r");
   std::string text;
   for (int c; (c = fgetc(output)) != EOF;) text += c;
   pclose(output);
   Rows rows;
   std::istringstream lines(text);
   for (std::string line; std::getline(lines, line);) {
      std::istringstream fields(line + ":");
      rows.emplace_back();
      for (std::string field; std::getline(fields, field, ':');) rows.back().push_back(field);
   }
   return rows;
}

struct PosixDirectory : testing::Test, UserResultPosix {
   PosixDirectory() {
      ResetTestApp(log.logger);
      directory = MakeRef<UserDirectoryPosix>("root", false);
   }
   ~PosixDirectory() override {
      sGroups.clear();
      sAnswer.reset();
   }

   void AddResult(std::string name, std::string, bool isGroup, int id,
                  Optional<bool> shellAccess) override {
      EXPECT_NE(shellAccess.has_value(), isGroup);
      found += (isGroup ? "@" : "") + name + ":" + std::to_string(unsigned(id)) + " ";
   }
   std::string Search(std::string const& text, bool exactMatch,
                      Optional<std::string> const& group = {},
                      Optional<std::string> const& user = {}) {
      directory->SearchUsers({}, text, group, user, exactMatch, true, true, *this);
      return std::exchange(found, "");
   }
   bool IsMember(std::string const& group, std::string const& user) {
      Ref<UserInfo> info;
      directory->GetUserInfo(group, true, info);
      return directory->IsGroupMember(info.Get(), user, nullptr);
   }

   Service::CapturedLog log;
   Ref<UserDirectoryPosix> directory;
   std::string found;
};

TEST_F(PosixDirectory, KnowsWhatTheHostKnows) {
   Rows const users = Getent("passwd"), groups = Getent("group");
   std::string expected;
   for (auto const& user : users) expected += user[0] + ":" + user[2] + " ";
   for (auto const& group : groups) {
      expected += "@" + group[0] + ":" + group[2] + " ";
      for (auto const& user : users)
         EXPECT_EQ(IsMember(group[0], user[0]),
                   ("," + group[3] + ",").find("," + user[0] + ",") != std::string::npos);
   }
   EXPECT_EQ(Search("", false), expected);
   EXPECT_TRUE(Search("ROO", false).starts_with("root:0 "));
   EXPECT_EQ(Search("root", true), "root:0 @root:0 ");
   EXPECT_EQ(Search("ROOT", true), "");

   Ref<UserInfoBase> user, group;
   ASSERT_TRUE(directory->GetUserData(0, user) && directory->GetGroupData(0, group));
   EXPECT_EQ(user->GetName() + group->GetName(), "rootroot");
   EXPECT_FALSE(directory->IsGroupMember(user.Get(), "root", nullptr));
}

TEST_F(PosixDirectory, SearchesByMembership) {
   sGroups = "staff:x:50:root\nempty:x:51:\n";
   EXPECT_EQ(Search("", false, "staff"), "root:0 ");
   EXPECT_EQ(Search("", false, "empty"), "");
   EXPECT_EQ(Search("staff", true, {}, "root"), "@staff:50 ");
   EXPECT_EQ(Search("empty", true, {}, "root"), "");
   EXPECT_EQ(Search("", false, "staff", "root"), "");
   EXPECT_THROW(Search("", false, "no\nsuch"), AccountNotFoundException);
   EXPECT_EQ(log.Lines(), "warning 'UserDirectory'] Group lookup failed for 'no\\x0asuch'\n");
   EXPECT_THROW(directory->SearchUsers("domain", "", {}, {}, false, false, false, *this),
                NotSupportedException);
}

// "Not found" costs stored permissions.
TEST_F(PosixDirectory, SaysNotFoundOnlyWhenItIsSure) {
   sGroups = "large:x:1:first";
   for (int i = 0; i < 2000; ++i) sGroups += ",member" + std::to_string(i);
   sGroups += "\nnext:x:2:root\n";
   EXPECT_TRUE(IsMember("large", "member1999") && IsMember("next", "root"));
   EXPECT_THROW(IsMember("missing", "root"), AuthUserNotFoundException);
   EXPECT_THROW(IsMember(std::string("next\0one", 8), "root"), AuthUserNotFoundException);

   for (int answer : {EIO, ERANGE}) {
      sAnswer = answer;
      EXPECT_THROW(directory->NormalizeUserName("next", true), AuthUserUnresolvedException);
   }
}

// One descriptor is free at first, then none.
TEST_F(PosixDirectory, DoesNotTrustNoRowWithoutFreeDescriptors) {
   Ref<UserInfo> group;
   directory->GetUserInfo("root", true, group);
   sAnswer = 0;
   EXPECT_FALSE(directory->IsGroupMember(group.Get(), "root", nullptr));
   EXPECT_THROW(directory->NormalizeUserName("root", true), AuthUserNotFoundException);
   sAnswer = EIO;
   EXPECT_THROW(directory->NormalizeUserName("root", true), AuthUserUnresolvedException);

   sAnswer = 0;
   rlimit limit;
   getrlimit(RLIMIT_NOFILE, &limit);
   Finally restore([&] { setrlimit(RLIMIT_NOFILE, &limit); });
   int const next = dup(0);
   close(next);
   for (rlim_t count : {next + 1, 0}) {
      rlimit const few{count, limit.rlim_max};
      setrlimit(RLIMIT_NOFILE, &few);
      EXPECT_THROW(directory->IsGroupMember(group.Get(), "root", nullptr),
                   AuthUserUnresolvedException);
      EXPECT_THROW(directory->NormalizeUserName("root", true), AuthUserUnresolvedException);
   }
}

// Descriptors come and go: there may be some again when we look for them.
TEST_F(PosixDirectory, TrustsNoRowOnlyWhenItIsRepeated) {
   sMisses = 3;
   EXPECT_EQ(directory->NormalizeUserName("root", true), "root");
}

}
}
