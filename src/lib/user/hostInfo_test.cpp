#include <tavrik/lib/hostInfo.h>

#include <fcntl.h>
#include <sys/utsname.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <thread>

#include <gtest/gtest.h>

#include <tavrik/lib/id.h>

#include "lib/misc/heapText.h"
#include "lib/user/cpuTopology.h"
#include "lib/user/memorySize.h"
#include "lib/user/messageLocale.h"
#include "posix/process/closeDescriptors.h"

using namespace Tavrik::Lib;

// Virtual machines report fewer threads than cores: the process start must survive the division.
TEST(HostCpu, TopologyNeverHasACountOfZero) {
   auto intel = [](bool hasThreads, uint32_t logical, uint32_t cores) {
      auto const topology = CpuTopology::OfIntel(
         {.ebx = logical << 16, .edx = uint32_t(hasThreads) << 28}, {.eax = (cores - 1) << 26});
      return std::pair(topology.coresPerCpu, topology.threadsPerCore);
   };
   EXPECT_EQ(intel(true, 16, 8), std::pair(8u, 2u));
   EXPECT_EQ(intel(true, 2, 8), std::pair(8u, 1u));
   EXPECT_EQ(intel(true, 0, 1), std::pair(1u, 1u));
   EXPECT_EQ(intel(false, 16, 8), std::pair(1u, 1u));

   CpuidRegisters const fourCores = {.ecx = 3};
   EXPECT_EQ(CpuTopology::OfAmd({.eax = 0x00000F00}, fourCores).coresPerCpu, 4u);
   EXPECT_EQ(CpuTopology::OfAmd({.eax = 0x00100F00}, fourCores).coresPerCpu, 1u);
}

TEST(HostCpu, CountsAgree) {
   HostinfoCpuIdInfo info;
   ASSERT_TRUE(Hostinfo_GetCpuid(&info));
   EXPECT_EQ(Hostinfo_NumCPUs(), sysconf(_SC_NPROCESSORS_ONLN));
   EXPECT_EQ(info.numLogCPUs, uint32_t(Hostinfo_NumCPUs()));
   EXPECT_GE(info.numLogCPUs, info.numCores);
   EXPECT_GE(info.numCores, info.numPhysCPUs);
   EXPECT_GE(info.numPhysCPUs, 1u);
}

TEST(WordSizeHostMemory, IsRoundedUpToWhatIsSold) {
   uint64_t constexpr kMiB = 1 << 20;
   EXPECT_EQ(FittedPages(2048 * kMiB), 524288u);
   EXPECT_EQ(FittedPages(2040 * kMiB), 524288u);
   EXPECT_EQ(FittedPages(100 * kMiB), 26624u);
   EXPECT_EQ(FittedPages(uint64_t(1) << 45), UINT32_MAX);
}

TEST(HostIdentity, ComesFromTheKernel) {
   utsname names;
   uname(&names);
   EXPECT_STREQ(Hostinfo_OSVersionString(), names.release);
   EXPECT_EQ(Hostinfo_OSVersion(0), std::atoi(names.release));
   EXPECT_EQ(Hostinfo_OSVersion(3), 0);

   std::vector<char const*> found(4);
   std::vector<std::thread> threads;
   for (char const*& name : found) threads.emplace_back([&] { name = Hostinfo_NameGet(); });
   for (std::thread& thread : threads) thread.join();
   ASSERT_NE(found[0], nullptr);
   EXPECT_EQ(found, std::vector<char const*>(4, Hostinfo_NameGet()));
}

TEST(HostProcess, ModulePathIsTheRunningProgram) {
   EXPECT_EQ(std::filesystem::read_symlink("/proc/self/exe"),
             HeapText(Hostinfo_GetModulePath()).get());
}

TEST(HostProcess, ProgramsStartWithAFreshState) {
   signal(SIGTERM, SIG_IGN);
   sigset_t blocked;
   sigemptyset(&blocked);
   sigaddset(&blocked, SIGTERM);
   sigprocmask(SIG_BLOCK, &blocked, nullptr);
   dup2(1, 77);
   auto run = [](char const* program, char const* script) {
      char* const arguments[] = {const_cast<char*>(program), const_cast<char*>("-c"),
                                 const_cast<char*>(script), nullptr};
      return Hostinfo_Execute(program, arguments, true);
   };
   EXPECT_EQ(WEXITSTATUS(run("sh", "test ! -e /proc/self/fd/77 && exit 3")), 3);
   EXPECT_EQ(WTERMSIG(run("sh", "kill -TERM $$")), SIGTERM);
   EXPECT_EQ(WEXITSTATUS(run("no-such-program", "")), 127);
   EXPECT_EQ(Hostinfo_Execute(nullptr, nullptr, true), 1);
}

// Else the program could go back to the real user, which is root.
TEST(HostProcess, ProgramsRunAsTheUserThatTheThreadActsAs) {
   if (geteuid() != 0) GTEST_SKIP() << "needs root";
   std::thread([] {
      ASSERT_EQ(Id_SetRESGid(-1, 1001, -1), 0);
      ASSERT_EQ(Id_SetRESUid(-1, 1000, -1), 0);
      char program[] = "grep", quiet[] = "-Pzq", status[] = "/proc/self/status";
      char ids[] = "Uid:(\\t1000){4}\\nGid:(\\t1001){4}";
      char* const arguments[] = {program, quiet, ids, status, nullptr};
      EXPECT_EQ(Hostinfo_Execute(program, arguments, true), 0);
   }).join();
}

TEST(HostProcess, KeptDescriptorsStayOpen) {
   pid_t const child = fork();
   if (child == 0) {
      for (int descriptor : {3, 4, 5, 6, 199, 200, 201}) dup2(1, descriptor);
      int const kept[] = {5, 200, 4};
      Tavrik::System::CloseDescriptorsExcept(kept, 3);
      std::vector<int> open;
      for (int descriptor = 0; descriptor < 1000; ++descriptor) {
         if (fcntl(descriptor, F_GETFD) != -1) open.push_back(descriptor);
      }
      _exit(open == std::vector{0, 1, 2, 4, 5, 200} ? 0 : 1);
   }
   int status;
   waitpid(child, &status, 0);
   EXPECT_EQ(status, 0);
}

TEST(MessageLocale, OnlyExactNamesHaveACatalogue) {
   EXPECT_STREQ(CatalogueLanguage("ja"), "ja");
   EXPECT_STREQ(CatalogueLanguage("JA_jp"), "ja");
   EXPECT_EQ(CatalogueLanguage("ja_JP.UTF-8"), nullptr);
   EXPECT_EQ(CatalogueLanguage("en_US"), nullptr);
}
