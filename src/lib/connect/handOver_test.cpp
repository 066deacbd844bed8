/*
 * Tests the hand-over of descriptors, the listeners that take them, and the run directory in which
 * they are found. Transfer plays the sender against a HandOverReceiver on a socket pair: a test
 * sends the pieces, and Finish closes the sender and puts the outcome into one string. The
 * Listening fixture starts listening before a test and stops after it, on top of a TestHost, so
 * its tests can work with real sockets, links and locks. The last test uses a TCP listener
 * instead.
 */
#include "lib/connect/handOver.h"

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include <thread>

#include <tavrik/lib/connectUnix.h>
#include <tavrik/lib/connectUtil.h>

#include "lib/connect/runDirectory.h"
#include "lib/connect/sockets.h"
#include "lib/connect/testHost.h"
#include "lib/misc/callFilter.h"
#include "lib/misc/userDatabase.h"
#include "posix/pool/testPool.h"
#include "posix/socket/testLoopback.h"

namespace Tavrik::Connect {
namespace {

namespace fs = std::filesystem;
using namespace std::string_literals;
using Progress = HandOverReceiver::Progress;
using testing::HasSubstr;

// Both ends live in one thread. That works because the socket pair buffers what is sent: the
// greeting is there before the constructor reads it, and the pieces are there before Finish
// receives them.
struct Transfer {
   Transfer() {
      Descriptor other;
      MakeSocketPair(sender, other, SOCK_NONBLOCK);
      receiver.emplace(std::move(other));
      int32_t process = 0;
      read(sender.Get(), &process, sizeof process);
      EXPECT_EQ(process, getpid());
   }
   // Takes 0, 1 or 2. Both ends are copied in any case, but the kernel goes by cmsg_len; with 0
   // the data byte travels without a control message.
   void SendDescriptors(int count) const {
      DescriptorMessage message;
      alignas(cmsghdr) char control[CMSG_LEN(sizeof handed.ends)];
      auto const header =
         new (control) cmsghdr{CMSG_LEN(count * sizeof(int)), SOL_SOCKET, SCM_RIGHTS};
      std::memcpy(CMSG_DATA(header), handed.ends, sizeof handed.ends);
      message.header.msg_control = control;
      message.header.msg_controllen = count ? header->cmsg_len : 0;
      EXPECT_EQ(sendmsg(sender.Get(), &message.header, 0), 1);
   }
   void Send(std::string const& bytes) const { write(sender.Get(), bytes.data(), bytes.size()); }

   // What the handle says, or "refused".
   std::string Finish() {
      // Without the close, ReceiveAll would wait for more texts until its deadline, unless they
      // had filled the buffer.
      sender.Reset();
      CnxConnection cnx;
      if (!receiver->ReceiveAll(cnx)) return "refused";
      return *cnx.userName + ' ' + *cnx.ipAddress + (cnx.isSslRequired ? " ssl" : "") +
             (cnx.usedProxyCommand ? " proxy" : "") + " <" + cnx.sessionId.value_or("none") + '>';
   }

   System::SocketPair handed;
   Descriptor sender;
   std::optional<HandOverReceiver> receiver;
};

TEST(WordSizeHandOver, TakesOneDescriptorAndItsTextsOrNothing) {
   TestHost const host;
   struct Case {
      int descriptors;
      std::string texts, outcome;
   };
   // In the second case "SSLv3" and "proxy" don't count, since the comparison is exact, and the
   // session is empty but present. The third has no session at all, hence "none". In the fourth, 6
   // bytes precede the long session, so 1023 - 6 = 1017 of its 2000 characters fit.
   for (auto const& [descriptors, texts, outcome] : std::vector<Case>{
           {1, "bob\0local\0SSL\0PROXY\0s1\0"s, "bob local ssl proxy <s1>"},
           {1, "bob\0local\0SSLv3\0proxy\0\0"s, "bob local <>"},
           {1, "bob\0local"s, "bob local <none>"},
           {1, "b\0l\0\0\0"s + std::string(2000, 's'), "b l <" + std::string(1017, 's') + '>'},
           {1, "bob\0"s, "refused"},
           {0, "bob\0local\0"s, "refused"}}) {
      // Counted outside the block that holds the Transfer. The same count after it shows that the
      // receiver has closed what it was given, refused or not.
      int const open = System::CountDescriptors();
      {
         Transfer transfer;
         transfer.SendDescriptors(descriptors);
         transfer.Send(texts);
         EXPECT_EQ(transfer.Finish(), outcome);
      }
      EXPECT_EQ(System::CountDescriptors(), open) << outcome;
   }
}

// The emulator gives the kernel a larger buffer than ours, and hides the second descriptor.
TEST(NativeHandOver, RefusesASecondDescriptorAndKeepsNeither) {
   TestHost const host;
   int const open = System::CountDescriptors();
   {
      Transfer transfer;
      // The receiver's control buffer is declared with room for one descriptor, so the kernel
      // drops the second and sets MSG_CTRUNC. The first has arrived by then and must be closed.
      transfer.SendDescriptors(2);
      transfer.Send("bob\0local\0"s);
      EXPECT_EQ(transfer.Finish(), "refused");
   }
   EXPECT_EQ(System::CountDescriptors(), open);
}

// Its third text could have been "SSL".
TEST(HandOver, IsNeverTakenInPart) {
   Transfer transfer;
   transfer.SendDescriptors(1);
   transfer.Send("bob\0local\0"s);
   CnxConnection cnx;
   // The descriptor and two texts would be enough for Fill, but the sender hasn't closed yet.
   EXPECT_EQ(transfer.receiver->Receive(cnx), Progress::kNeedsMore);
   transfer.receiver->Abandon();
   // Abandon has made the end of the stream look like the sender's close. Only the flag tells them
   // apart.
   EXPECT_EQ(transfer.Finish(), "refused");
}

TEST(WordSizeHandOver, SenderNamesTheRealUserAndSendsNothingThatIsTooLong) {
   TestHost const host;
   Transfer transfer;
   int const socket = transfer.sender.Get(), handed = transfer.handed.ends[0];
   // The session alone takes 1021 bytes with its NUL, and "local" and "SSL" add 10, which is over
   // 1023. The second call uses the same socket, so anything left over from the first would spoil
   // the outcome.
   EXPECT_EQ(CnxUnix_PassFD(socket, handed, nullptr, true, false, std::string(1020, 's').c_str()),
             -1);
   EXPECT_EQ(CnxUnix_PassFD(socket, handed, nullptr, true, false, nullptr), 0);
   EXPECT_EQ(transfer.Finish(), *Lib::UserName(getuid()) + " local ssl <>");
}

// As for many an ordinary user's service.
TEST(NativeHandOver, ListensWhereNoOwnerMayBeChanged) {
   TestHost const host;
   // From here on lchown() fails with EPERM, and listening has to start all the same.
   if (!Lib::FilterCall(SYS_lchown, SECCOMP_RET_ERRNO | EPERM))
      GTEST_SKIP() << "needs filters of system calls";
   EXPECT_TRUE(Cnx_ListenInit(0));
   Cnx_ListenExit();
}

// TestHost is a base, so it is set up before Cnx_ListenInit runs and torn down after
// Cnx_ListenExit.
class Listening : public testing::Test, public TestHost {
protected:
   Listening() { EXPECT_TRUE(Cnx_ListenInit(0)); }
   ~Listening() override { Cnx_ListenExit(); }

   static bool Listen(std::string const& name, CnxConnection& listener) {
      ConnectParams params;
      Cnx_SetLocalConnectionParams(&params, name.c_str(), nullptr, nullptr, 1);
      return Cnx_PrepareToListen(&params, &listener);
   }
   // As if another process had claimed "config".
   void LinkTo(std::string const& target) {
      fs::remove(link);
      fs::create_symlink(target, link);
   }

   std::string const link = RunDirectory().ConfigLink("config");
};

// The fixture's start counts 1. The first exit brings it to 0, the second is ignored, and the next
// start makes it 1 again. Another start and exit go to 2 and back, which leaves the socket in
// place; the exit after that removes the directory. The destructor's exit is one more that doesn't
// count.
TEST_F(Listening, LastExitRemovesTheDirectoryAndFurtherOnesDontCount) {
   Cnx_ListenExit();
   Cnx_ListenExit();
   ASSERT_TRUE(Cnx_ListenInit(0));
   CnxConnection listener, second;
   ASSERT_TRUE(Listen("a", listener));
   EXPECT_FALSE(Listen("a", second));
   EXPECT_FALSE(Listen(std::string(96, 'a'), second));
   EXPECT_THAT(Logged(), HasSubstr("is too long."));

   std::string const directory = RunDirectory().SocketDirectory();
   ASSERT_TRUE(Cnx_ListenInit(0));
   Cnx_ListenExit();
   EXPECT_TRUE(fs::exists(directory + "/a-fd"));
   Cnx_ListenExit();
   EXPECT_FALSE(fs::exists(directory));
}

TEST_F(Listening, RefusesAUserDirectoryThatOthersMayEnter) {
   // 0750 lets the group in.
   chmod(RunDirectory().UserDirectory().c_str(), 0750);
   EXPECT_EQ(Cnx_CreateSocketDir("p"), nullptr);
   EXPECT_THAT(Logged(), HasSubstr("incompatible"));
}

TEST_F(Listening, OwnerIsAliveAsLongAsItsDirectoryIsLocked) {
   std::string const other = RunDirectory().UserDirectory() + "/1_4711";
   fs::create_directory(other);
   // With a file in it, the directory can't be removed by a mere rmdir().
   std::ofstream(other + "/server-fd");
   LinkTo(other);
   {
      // The lock lasts as long as this descriptor is open, so the end of the block stands for the
      // owner's death.
      Descriptor const owner(open(other.c_str(), O_RDONLY));
      System::TryLock(owner);
      EXPECT_FALSE(Cnx_UseConfigFile("config", true, "server"));
      EXPECT_THAT(Logged(), HasSubstr("already running for this config file : pid=4711"));
      // Giving up a configuration succeeds, but leaves a living owner's link alone.
      EXPECT_TRUE(Cnx_UseConfigFile("config", false, "server"));
      EXPECT_EQ(fs::read_symlink(link), other);
   }
   // With the lock gone, the same claim succeeds and clears away the dead owner's directory.
   EXPECT_TRUE(Cnx_UseConfigFile("config", true, "server"));
   EXPECT_FALSE(fs::exists(other));
   EXPECT_TRUE(CnxUnix_UseCfgBackLink("config", true));
   EXPECT_EQ(fs::read_symlink(link + "/configFile"), "config");
   EXPECT_TRUE(Cnx_UseConfigFile("config", false, "server"));
   EXPECT_FALSE(fs::is_symlink(link));
}

TEST_F(Listening, NoLinkLeadsItsWorkOutOfTheRunDirectory) {
   std::string const user = RunDirectory().UserDirectory(), victim = scratch / "victim";
   fs::create_directory(victim);
   scratch.Write("victim/configFile", "precious");
   fs::create_symlink(victim, user + "/1_1");
   fs::create_symlink(scratch.Path(), user + "/2_2");
   // The targets reach the victim directly, by a link inside the user directory, by the same link
   // with a slash that makes the system follow it, by a linked parent, and by "..". None may cost
   // the victim its file.
   for (std::string const& target :
        {victim, user + "/1_1", user + "/1_1/", user + "/2_2/victim", user + "/../../victim"}) {
      LinkTo(target);
      EXPECT_FALSE(CnxUnix_UseCfgBackLink("config", false));
      EXPECT_TRUE(Cnx_UseConfigFile("config", true, "server"));
      ASSERT_EQ(scratch.Read("victim/configFile"), "precious") << target;
   }
}

TEST_F(Listening, SenderWaitsForRoomInTheQueue) {
   CnxConnection listener;
   ASSERT_TRUE(Listen("a", listener));
   fs::create_symlink(RunDirectory().SocketDirectory(), run + "/a%2fb");
   // Each connection is closed at once but keeps its place in the queue until it is accepted. The
   // first failure therefore means a full queue, and the 100 guards against a loop without end.
   int queued = 0;
   while (queued < 100 && Descriptor(CnxUnix_ConnectToSocket("a/b", "a-fd")).IsOpen()) ++queued;
   ASSERT_TRUE(queued > 0 && queued < 100);

   auto found = std::async([] { return CnxUnix_FindSocket("a/b", "a-fd", 60); });
   EXPECT_EQ(found.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
   // Takes exactly the `queued` dead connections, which yield no handle. The waiting sender comes
   // behind them and is left for Accept.
   CnxConnection accepted;
   while (queued--) EXPECT_FALSE(Cnx_CompleteAsyncOperation(&listener, &accepted));
   ASSERT_TRUE(Await(listener.control.Get(), POLLIN, System::DeadlineAfter(60'000'000)));
   // Accept sends the process id for which CnxUnix_FindSocket is still waiting.
   auto const greeted = HandOverReceiver::Accept(listener.control.Get());
   EXPECT_GE(Descriptor(found.get()).Get(), 0);
}

TEST_F(Listening, ConfigurationLockIsFoundByAnyNameOfItsFile) {
   std::string const file = scratch.Write("config", "");
   ASSERT_TRUE(CnxUnix_AcquireLock(file.c_str(), 0));
   // The other path leads to the same file through "..", so the lock counts as taken, even within
   // one process.
   EXPECT_FALSE(CnxUnix_AcquireLock((run + "/../config").c_str(), 0));
   EXPECT_TRUE(CnxUnix_ReleaseLock(file.c_str()));
   EXPECT_EQ(RunDirectory().ConfigLock("abc"), run + "/authd_900150983cd24fb0d6963f7d28e17f72");
}

TEST(TcpListener, TellsThePeersAddress) {
   ConnectParams params;
   Cnx_SetRemoteConnectionParams(&params, nullptr, 0, nullptr, nullptr);
   CnxConnection listener, accepted;
   ASSERT_TRUE(Cnx_PrepareToListen(&params, &listener));
   sockaddr_in address;
   socklen_t size = sizeof address;
   // The test names no port, so it has to ask which one the listener got.
   getsockname(Cnx_GetWaitFD(&listener, false), reinterpret_cast<sockaddr*>(&address), &size);
   Descriptor const client = System::NewTcpSocket();
   ASSERT_TRUE(System::ConnectToLoopback(client.Get(), ntohs(address.sin_port)));
   // No wait is needed: once connect() has succeeded, the connection is in the listener's queue.
   ASSERT_TRUE(Cnx_CompleteAsyncOperation(&listener, &accepted));
   EXPECT_STREQ(Cnx_GetIPAddress(&accepted), "127.0.0.1");
   EXPECT_EQ(Cnx_GetUsername(&accepted), nullptr);
   EXPECT_TRUE(System::NoticesVanishedPeer(accepted.connection.Get()));
}

}
}
