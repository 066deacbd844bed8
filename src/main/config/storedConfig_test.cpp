/*
 * Puts file-backed configurations through trouble with a real file system: foreign owners and
 * groups, refused system calls, planted links, other savers and kills. A test usually fills a
 * config with New, changes the world around its file, flushes, and then looks at the file's text,
 * owner and mode. Some tests change their process for good, by giving up user ids or capabilities,
 * filtering calls or entering a user namespace, so they must not share a process with later tests.
 */
#include <fcntl.h>
#include <grp.h>
#include <linux/capability.h>
#include <sched.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <random>
#include <thread>
#include <tuple>

#include <gmock/gmock.h>

#include <tavrik/exception.h>
#include <tavrik/finally.h>
#include <tavrik/system/systemException.h>

#include "lib/misc/callFilter.h"
#include "main/config/configBackend.h"
#include "main/config/storedConfigTest.h"
#include "posix/file/fileError.h"
#include "posix/systemFactoryImpl.h"

namespace Tavrik::Service {
namespace {

using testing::HasSubstr;

// Gives 0 when the file can't be examined, so a missing file fails a comparison with a real mode.
// Links are followed: the mode is that of the target.
mode_t Permissions(std::string const& path) {
   struct stat status;
   return stat(path.c_str(), &status) == 0 ? status.st_mode & 0777 : 0;
}

TEST_F(StoredConfigTest, KeepsPermissionsAndNeverShowsMore) {
   // A new file asks for 0666 at most, and this mask leaves 0640 of it.
   umask(027);
   Ref<Config> const config = New(CreateFlatFileConfig, {{"a", "1"}});
   config->Flush();
   EXPECT_EQ(Permissions(path), 0640u);
   // The umask would not let 0606 through for a new file, so the mode can only have been taken
   // from the old one.
   chmod(path.c_str(), 0606);
   config->Flush();
   EXPECT_EQ(Permissions(path), 0606u);
   EXPECT_FALSE(std::filesystem::exists(path + ".tmp"));

   directory.Write("config.tmp", "left by a crash");
   // A line break can't be stored in this format. Flush notices that after it has opened the
   // backend, so the temporary file must be cleared away on the way out.
   Set(config, {{"b", "\n"}});
   EXPECT_THROW(config->Flush(), InvalidArgumentException);
   EXPECT_FALSE(std::filesystem::exists(path + ".tmp"));
   // Stops between Open and Commit to look at the temporary file. It must be private while it is
   // written, even though the file it will replace is open to others.
   FileConfigBackend backend(path);
   Ref<Writer> writer;
   backend.Open(writer);
   EXPECT_EQ(Permissions(path + ".tmp"), 0600u);
}

// Root changes a service's settings; the service must still read them, and nobody else.
TEST_F(StoredConfigTest, StaysItsOwners) {
   if (geteuid() != 0) GTEST_SKIP() << "needs root";
   // Lets user 1000 create, rename and remove files here too, whoever owns them.
   chmod(directory.Path().c_str(), 0777);
   Store("a = \"1\"");
   chmod(path.c_str(), 0640);
   ASSERT_EQ(chown(path.c_str(), 1000, 1001), 0);
   Ref<Config> const config = New(CreateFlatFileConfig, {{"a", "2"}});
   struct stat status;
   // Changes the effective user only. The real one stays root, which is what allows the way back.
   auto flush = [&](uid_t user) {
      EXPECT_EQ(seteuid(user), 0);
      config->Flush();
      seteuid(0);
      stat(path.c_str(), &status);
      return std::pair(status.st_uid, status.st_gid);
   };
   EXPECT_EQ(flush(0), std::pair(1000u, 1001u));
   EXPECT_EQ(Permissions(path), 0640u);

   // The child leaves by _exit, so no destructor runs and root's temporary file stays behind. User
   // 1000 must then get past a file that it doesn't own.
   if (fork() == 0) {
      FileConfigBackend backend(path);
      Ref<Writer> writer;
      backend.Open(writer);
      _exit(0);  // as if it were killed
   }
   wait(nullptr);
   ASSERT_TRUE(std::filesystem::exists(path + ".tmp"));
   EXPECT_EQ(flush(1000).first, 1000u);

   // User 1000 now has group 1002 and no other, so it can't give the new file to a group it isn't
   // in. Both calls need root's rights and so come before the switch of user.
   EXPECT_EQ(setegid(1002), 0);
   setgroups(0, nullptr);
   EXPECT_EQ(flush(1000), std::pair(1000u, 1002u));
   EXPECT_EQ(Permissions(path), 0600u) << "the other group gains nothing";
}

// As root in a container may be.
TEST_F(StoredConfigTest, StaysItsOwnersWhenTheSaverMayNotChangeOthersFiles) {
   if (geteuid() != 0) GTEST_SKIP() << "needs root";
   Store("old");
   chmod(path.c_str(), 0640);
   ASSERT_EQ(chown(path.c_str(), 1000, 1001), 0);
   __user_cap_header_struct header = {_LINUX_CAPABILITY_VERSION_3, 0};
   __user_cap_data_struct rights[_LINUX_CAPABILITY_U32S_3];
   ASSERT_EQ(syscall(SYS_capget, &header, rights), 0);
   // Without this right even root may not chmod a file of user 1000, though it may still give
   // files away. The capability's number is below 32, so its bit is in the first element.
   rights[0].effective &= ~(1u << CAP_FOWNER);
   ASSERT_EQ(syscall(SYS_capset, &header, rights), 0);
   New(CreateFlatFileConfig, {{"a", "1"}})->Flush();
   struct stat status;
   ASSERT_EQ(stat(path.c_str(), &status), 0);
   EXPECT_EQ(std::pair(status.st_uid, status.st_gid), std::pair(1000u, 1001u));
   EXPECT_EQ(Permissions(path), 0640u);
}

// Services may run where such calls are refused, or end them.
TEST_F(StoredConfigTest, AnOrdinaryUserNeedsNoRightToGiveFilesAway) {
   if (geteuid() != 0) GTEST_SKIP() << "needs root";
   gid_t constexpr kGroup = 1001, kOtherGroup = 1002;
   Store("old");
   chmod(path.c_str(), 0660);
   ASSERT_EQ(chown(directory.Path().c_str(), 1000, kOtherGroup), 0);
   chmod(directory.Path().c_str(), 02755);  // new files get its group
   ASSERT_EQ(chown(path.c_str(), 0, kGroup), 0);
   // The user must change last, since after that the process may no longer set its groups. Called
   // by root, setuid also replaces the real and saved ids, so there is no way back.
   ASSERT_TRUE(setgroups(1, &kGroup) == 0 && setgid(kOtherGroup) == 0 && setuid(1000) == 0);
   Ref<Config> const config = New(CreateFlatFileConfig, {{"a", "1"}});
   struct stat status;
   auto flush = [&] {
      config->Flush();
      EXPECT_EQ(stat(path.c_str(), &status), 0);
      return std::pair(status.st_uid, status.st_gid);
   };
   EXPECT_EQ(flush(), std::pair(1000u, kGroup)) << "a member may give it to the group";
   EXPECT_EQ(Permissions(path), 0660u);

   // The file's group is now the one that new files get from the directory anyway, so there is
   // nothing to give away. The filter ends the process if fchown is called all the same.
   ASSERT_EQ(chown(path.c_str(), -1, kOtherGroup), 0);
   if (!Lib::FilterCall(SYS_fchown, SECCOMP_RET_KILL_PROCESS)) GTEST_SKIP() << "no filters";
   EXPECT_EQ(flush(), std::pair(1000u, kOtherGroup));
   EXPECT_EQ(Permissions(path), 0660u);
}

// As in a service with private users. The directory gives new files a group of its own.
TEST_F(StoredConfigTest, GivesItsRightsToNoOtherGroupThatLooksAlike) {
   if (geteuid() != 0) GTEST_SKIP() << "needs root";
   Ref<Config> const config = New(CreateFlatFileConfig, {{"a", "1"}});
   Store("old");
   chmod(path.c_str(), 0640);
   chmod(directory.Path().c_str(), 02777);
   auto giveTo = [&](gid_t group, gid_t directorysGroup) {
      ASSERT_EQ(chown(path.c_str(), 0, group), 0);
      ASSERT_EQ(chown(directory.Path().c_str(), 0, directorysGroup), 0);
   };
   giveTo(65534, 65534);
   // Root may give a file to any group, user 1000 may not. For both, the new file has the right
   // group from the start, because the directory passes its own on.
   for (uid_t user : {0, 1000}) {
      EXPECT_EQ(seteuid(user), 0);
      config->Flush();
      EXPECT_EQ(seteuid(0), 0);
      EXPECT_EQ(Permissions(path), 0640u) << "the system can tell that it is the same";
   }

   giveTo(1001, 1002);
   // Only id 0 is mapped in the new namespace, so groups 1001 and 1002 both show up as the same
   // overflow id. Whoever compares just the numbers would take them for one group and keep 0640,
   // which would open the file to group 1002.
   if (unshare(CLONE_NEWUSER) != 0) GTEST_SKIP() << "no user namespaces";
   // Linux wants "deny" here before a process without rights in the parent namespace may write
   // gid_map. Each stream is a temporary that is closed at the end of its statement, so the writes
   // happen in this order.
   std::ofstream("/proc/self/setgroups") << "deny";
   std::ofstream("/proc/self/uid_map") << "0 0 1";
   std::ofstream("/proc/self/gid_map") << "0 0 1";
   config->Flush();
   EXPECT_EQ(Permissions(path), 0600u);
}

// It would be gone for the whole host. A link is the agent's own.
TEST_F(StoredConfigTest, TakesThePlaceOfNothingButFilesAndLinks) {
   Ref<Config> const config = New(CreateFlatFileConfig, {{"a", "1"}});
   // The link itself must be replaced by a file. Had it been followed, the text would be lost in
   // the device and Permissions would show the device's mode.
   std::filesystem::create_symlink("/dev/null", path);
   config->Flush();
   EXPECT_EQ(Stored(), "/a = \"1\"\n");
   EXPECT_EQ(Permissions(path) & 0022, 0u) << "others may write to the device alone";

   std::filesystem::remove(path);
   // A pipe must be refused before it is opened for writing or renamed over: it has no reader here
   // and others may depend on it.
   ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
   EXPECT_THROW(config->Flush(), FileIOException);
   EXPECT_TRUE(std::filesystem::is_fifo(path));
   EXPECT_THROW(System::CheckReplaceable("/dev/stdout"), FileIOException) << "all share this link";
}

// Root may save into a directory of a service's.
TEST_F(StoredConfigTest, FollowsNoPlantedLink) {
   std::string const other = directory.Write("other", "kept");
   chmod(other.c_str(), 0600);
   Store("old");
   FileConfigBackend backend(path);
   Ref<Writer> writer;
   backend.Open(writer);
   // Swaps the temporary file for a link while the save is under way. Anything that Commit did to
   // the target through this name would show in the text or mode of `other`.
   std::filesystem::remove(path + ".tmp");
   std::filesystem::create_symlink(other, path + ".tmp");
   writer->Write("new", 3);
   backend.Commit();
   EXPECT_EQ(directory.Read("other"), "kept");
   EXPECT_EQ(Permissions(other), 0600u);
}

// Whose files may be encrypted, say, and made anew each time.
TEST_F(StoredConfigTest, WritesThroughAHostsOwnFactory) {
   struct OwnFactory : System::SystemFactoryImpl {
      void CreateFileWriter(std::string const& path, bool append, Ref<Writer>& out) override {
         // Removes what is at the path, so a mode given to an earlier file of that name is lost
         // with it. The saved file must end up with 0600 even so.
         std::filesystem::remove(path);
         SystemFactoryImpl::CreateFileWriter(path, append, out);
         out->Write("own ", 4);
      }
   };
   System::SetSystemFactory(MakeRef<OwnFactory>().Get());
   // The factory serves the whole process, so it is taken out again even if Flush throws.
   Finally const restore([] { System::SetSystemFactory(nullptr); });
   Store("old");
   chmod(path.c_str(), 0600);
   New(CreateFlatFileConfig, {{"a", "1"}})->Flush();
   EXPECT_EQ(Stored(), "own /a = \"1\"\n");
   EXPECT_EQ(Permissions(path), 0600u);
}

TEST_F(StoredConfigTest, LeavesAnotherSaversReadOnlyFileAlone) {
   Ref<Config> const config = New(CreateFlatFileConfig, {{"a", "1"}});
   chmod(directory.Path().c_str(), 0777);
   // Root could open the file below for writing in spite of its mode, so the test gives up that
   // right first.
   ASSERT_EQ(geteuid() == 0 ? seteuid(65534) : 0, 0);
   std::string const temporary = path + ".tmp";
   // The mode counts only for later opens: this descriptor can write although the file is created
   // read-only.
   int const other = open(temporary.c_str(), O_WRONLY | O_CREAT, 0400);
   ASSERT_EQ(flock(other, LOCK_EX), 0);
   std::thread saver([&] { config->Flush(); });
   // Gives the saver time to reach the locked file. A link count of 1 then shows that it hasn't
   // removed the file while its owner still holds the lock.
   std::this_thread::sleep_for(std::chrono::milliseconds(30));
   struct stat status;
   fstat(other, &status);
   EXPECT_EQ(status.st_nlink, 1u);
   // Closing the only descriptor releases the lock, and the saver can go on.
   close(other);  // dies before its rename
   saver.join();
   seteuid(getuid());
   EXPECT_EQ(Stored(), "/a = \"1\"\n");
}

TEST_F(StoredConfigTest, AFileThatCantBeOpenedChangesNothingAndIsReportedUnlessMissing) {
   testing::internal::CaptureStderr();
   EXPECT_EQ(Loaded(CreateFlatFileConfig), "old=setting");
   EXPECT_EQ(testing::internal::GetCapturedStderr(), "");

   Store("a = \"1\"");
   chmod(path.c_str(), 0);
   // Others may pass through the directory, so it is the file's own mode that refuses them. For a
   // missing file, as above, there must be no warning.
   chmod(directory.Path().c_str(), 0755);
   ASSERT_EQ(geteuid() == 0 ? seteuid(65534) : 0, 0);
   testing::internal::CaptureStderr();
   EXPECT_EQ(Loaded(CreateFlatFileConfig), "old=setting");
   EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr(path));
   seteuid(getuid());
}

TEST_F(StoredConfigTest, StaysInItsDirectory) {
   std::filesystem::current_path(directory.Path());
   Ref<Config> config;
   // The relative path must be resolved now, because the working directory is another one by the
   // time Flush runs.
   CreateFlatFileConfig("config", config);
   std::filesystem::current_path("/");
   Set(config, {{"a", "1"}});
   config->Flush();
   EXPECT_EQ(Stored(), "/a = \"1\"\n");
}

TEST_F(StoredConfigTest, AFailedWriteKeepsTheOldFile) {
   Ref<Config> const config = New(CreateFlatFileConfig, {{"a", "1"}});
   config->Flush();
   std::string const old = Stored();
   // By default this signal ends the process when a write goes beyond the size limit. Ignored, it
   // leaves the write to fail with an error: 2000 characters don't fit into 1000 bytes.
   signal(SIGXFSZ, SIG_IGN);
   rlimit const limit{1000, 1000};
   setrlimit(RLIMIT_FSIZE, &limit);
   Set(config, {{"a", std::string(2000, 'x')}});
   EXPECT_THROW(config->Flush(), SystemException);
   EXPECT_EQ(Stored(), old);
   EXPECT_FALSE(std::filesystem::exists(path + ".tmp"));
   // The limit still holds, but this text is short. The same config must be able to save again
   // after its failure.
   Set(config, {{"a", "2"}});
   EXPECT_TRUE(config->Flush());
   EXPECT_EQ(Loaded(CreateFlatFileConfig), "a=2");
}

TEST_F(StoredConfigTest, StaysWhenItsPermissionsCantBeRead) {
   Store("old");
   Ref<Config> const config = New(CreateFlatFileConfig, {{"a", "1"}});
   // Makes getxattr fail with EACCES. A saver that can't learn the old permissions must give up
   // and not guess them.
   if (!Lib::FilterCall(SYS_getxattr, SECCOMP_RET_ERRNO | EACCES)) GTEST_SKIP() << "no filters";
   EXPECT_THROW(config->Flush(), SystemException);
   EXPECT_EQ(Stored(), "old");
}

TEST_F(StoredConfigTest, LoadsAndSavesWhileOthersUseIt) {
   for (CreateConfig create : {CreateFlatFileConfig, CreateXmlFileConfig}) {
      Ref<Config> const config = New(create, {{"a", "1"}});
      config->Flush();
      std::vector<std::thread> threads;
      for (char name : {'l', 'f', 'x', 'y'}) {
         // `name` is copied because the loop variable is gone or changed by the time the thread
         // uses it.
         threads.emplace_back([&, name] {
            for (int round = 0; round < 20; ++round) {
               if (name == 'l') config->Load();
               if (name == 'f') config->Flush();
               Set(config, {{std::string("thread/") + name, std::to_string(round)}});
            }
         });
      }
      for (auto& thread : threads) thread.join();
      // Which rounds survive depends on timing, since a Load drops what was set after the last
      // save. So only the final state is compared with its own file.
      config->Flush();
      EXPECT_EQ(Loaded(create), SettingsText(config));
   }
}

// An agent that reads its settings again must not meet defaults on the way.
TEST_F(StoredConfigTest, OthersSeeTheOldSettingsUntilAllNewOnesAreThere) {
   // A pipe lets the test hand the text to Load piece by piece and look at the tree in between.
   ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
   for (auto const& [create, begin, end] :
        std::vector<std::tuple<CreateConfig, std::string, std::string>>{
           {CreateFlatFileConfig, "a = \"new\"\n", "b = \"new\"\n"},
           {CreateXmlFileConfig, "<c><a>new</a>", "<b>new</b></c>"}}) {
      Ref<Config> const config = New(create, {{"a", "old"}});
      std::thread loading([&] { config->Load(); });
      std::ofstream file(path);  // waits until Load reads
      EXPECT_EQ(SettingsText(config), "a=old");
      file << begin << std::flush;
      EXPECT_EQ(SettingsText(config), "a=old");
      file << end;
      // Load sees the end of its input only when the last writer has closed the pipe, so this must
      // come before the join.
      file.close();
      loading.join();
      EXPECT_EQ(SettingsText(config), "a=new b=new");
   }
}

// As an agent and a tool that changes its settings may do.
TEST_F(StoredConfigTest, SavesOfOneFileAtOnceDontMix) {
   std::vector<std::thread> threads;
   for (size_t length : {1000, 1'000'000}) {
      threads.emplace_back([&, length] {
         // Each thread has a config of its own, as two processes would, so no lock inside a config
         // keeps them apart.
         Ref<Config> const config = New(CreateFlatFileConfig, {{"a", std::string(length, 'x')}});
         for (int round = 0; round < 20; ++round) {
            EXPECT_TRUE(config->Flush());
            size_t const stored = Stored().size();
            // The line adds 8 bytes to the value: `/a = "` takes 6, the closing quote and the line
            // break 2. Another size would mean a mixed or partial file.
            EXPECT_TRUE(stored == 1008 || stored == 1'000'008) << stored;
         }
      });
   }
   for (auto& thread : threads) thread.join();
}

TEST(StringConfig, ChangesTheTextOnlyWhenItSucceeds) {
   std::string text = "a = \"1\"";
   Ref<Config> config;
   // The config keeps hold of `text` itself: a successful Flush writes the new settings into it.
   CreateFlatStringConfig(text, config);
   config->Load();
   Ref<Config::View> all;
   config->GetMainView(all);
   all->Set("b", "\n");
   EXPECT_THROW(config->Flush(), InvalidArgumentException);
   EXPECT_EQ(text, "a = \"1\"");
   all->Set("b", "2");
   config->Flush();
   EXPECT_EQ(text, "/a = \"1\"\n/b = \"2\"\n");
}

class SoakStoredConfigTest : public StoredConfigTest {};

// Whatever ends an agent while it saves, it finds one complete version again.
TEST_F(SoakStoredConfigTest, AKillLeavesOneCompleteVersion) {
   Ref<Config> configs[2];
   std::string texts[2];
   for (int i : {0, 1}) {
      configs[i] = New(CreateXmlFileConfig);
      for (int id = 0; id < 500; ++id) {
         // The values have 1 character in one version and 101 in the other, so the two texts
         // differ in length and a mixture would match neither.
         Set(configs[i], {{"s[" + std::to_string(id) + "]/v", std::string(1 + 100 * i, 'x')}});
      }
      configs[i]->Flush();
      texts[i] = Stored();
   }
   std::minstd_rand random(1);
   for (int kills = 0; kills < 100; ++kills) {
      int saved[2];
      ASSERT_EQ(pipe(saved), 0);
      pid_t const child = fork();
      // In the child this loop has no end but the kill; the parent skips it, as its `child` isn't
      // 0.
      for (int i = 0; child == 0; ++i) {
         configs[i % 2]->Flush();
         if (i == 0) close(saved[1]);
      }
      // The read below ends only when no write end is left open, so the parent must close its own
      // copy. The child closes the other after its first save.
      close(saved[1]);
      char end;
      EXPECT_EQ(read(saved[0], &end, 1), 0);  // waits for the first save
      close(saved[0]);
      // Waits for less than 10 milliseconds, a different time each round, so that the kills hit
      // different moments of a save.
      usleep(random() % 10'000);
      kill(child, SIGKILL);
      waitpid(child, nullptr, 0);
      std::string const stored = Stored();
      ASSERT_TRUE(stored == texts[0] || stored == texts[1]) << stored.size();
   }
}

}
}
