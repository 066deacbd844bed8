/*
 * Tests named pipes through the system factory, against real socket files in a temporary directory
 * that each test gets and drops. The cases cover connecting both ways, the peer's identity and
 * file permissions, who may remove the socket file, names longer than a socket address holds, a
 * full queue and reconnecting after a failure. Errors are checked by the text that Try returns,
 * where "ok" means that nothing was thrown. Gates, threads and repeated Close calls force the
 * orders of events that matter.
 */
#include <tavrik/system/namedPipe.h>

#include <sys/stat.h>
#include <sys/syscall.h>

#include <fstream>
#include <thread>

#include <tavrik/system/authToken.h>
#include <tavrik/system/systemFactory.h>

#include "posix/pool/shutdownPatience.h"
#include "posix/pool/testPool.h"
#include "posix/socket/namedPipeStreamPosix.h"
#include "posix/socket/testStream.h"

namespace Tavrik::System {

namespace {

using Server = Ref<NamedPipeServer>;
using Client = Ref<NamedPipeClientStream>;

Server Listen(std::string const& path, int flags = 0) {
   Server server;
   GetSystemFactory()->CreateNamedPipeServer(path, flags, server);
   return server;
}

Client MakeClient(std::string const& path) {
   Client client;
   GetSystemFactory()->CreateNamedPipeClientStream(path, false, client);
   return client;
}

class NamedPipe : public testing::Test {
public:
   // mkdtemp() writes the final name into the temporary string, which lives until `directory` has
   // copied it.
   NamedPipe() : directory(mkdtemp(std::string("/tmp/pipes-XXXXXX").data())) {}
   ~NamedPipe() override { std::filesystem::remove_all(directory); }

   std::string const directory;
   std::string const path = directory + "/pipe";
};

std::string Read(Ref<Stream> const& stream) {
   char buffer[10];
   return std::string(buffer, stream->Read(buffer, sizeof(buffer)));
}

uid_t GetPeer(Ref<Stream> const& stream) {
   Ref<BindingInfo> local, peer;
   stream->GetBindingInfo(typeid(NamedPipeBindingInfo), local, peer);
   Ref<AuthTokenHelper> user;
   NarrowToType<NamedPipeBindingInfo>(peer.Get())->GetAuthToken(user);
   return user->GetToken()->pw_uid;
}

// The permission bits without the file type. A missing file gives 0, because stat() then leaves
// the zeroed structure alone.
int GetMode(std::string const& path) {
   struct stat info = {};
   stat(path.c_str(), &info);
   return info.st_mode & 07777;
}

}

TEST_F(NamedPipe, ConnectsTwoStreamsThatKnowTheirUser) {
   ScopedPool pool;
   Server const server = Listen(path);
   EXPECT_EQ(server->ToString(), "Server UNIX(" + path + ")");
   for (bool async : {false, true}) {
      Client const client = MakeClient(path);
      Ref<Stream> accepted;
      if (async) {
         EndpointResult accept, connect;
         server->AsyncAccept(accept.Accept());
         client->AsyncConnect(connect.Connect<NamedPipeClientStream>());
         EXPECT_EQ(accept.Get(), "ok");
         EXPECT_EQ(connect.Get(), "ok");
         EXPECT_EQ(connect.stream, client);
         accepted = accept.stream;
      } else {
         // One thread can do both: the kernel completes connect() once the connection is in the
         // listener's queue, before anybody accepts it.
         client->Connect();
         server->Accept(accepted);
      }
      client->Write("ping", 4);
      EXPECT_EQ(Read(accepted), "ping");
      accepted->Write("pong", 4);
      EXPECT_EQ(Read(client), "pong");

      for (Ref<Stream> const& stream : {Ref<Stream>(client), accepted}) {
         EXPECT_EQ(stream->ToString(), "UNIX(" + path + ")");
         Ref<BindingInfo> local, peer;
         stream->GetBindingInfo(typeid(NamedPipeBindingInfo), local, peer);
         EXPECT_FALSE(local == peer);
         for (Ref<BindingInfo> const& info : {local, peer}) {
            auto* const end = NarrowToType<NamedPipeBindingInfo>(info.Get());
            EXPECT_EQ(end->GetUserName(), getpwuid(geteuid())->pw_name);
            EXPECT_EQ(end->ToString(), "PIPE:" + path);
         }
         stream->GetBindingInfo(typeid(TCPBindingInfo), local, peer);
         EXPECT_EQ(local, nullptr);
         stream->Close();
         EXPECT_EQ(Try([&] { stream->GetBindingInfo(typeid(NamedPipeBindingInfo), local, peer); }),
                   GetErrorMessage(EBADF));
      }
   }
   EndpointResult canceled;
   server->AsyncAccept(canceled.Accept());
   server->Close();
   EXPECT_EQ(canceled.Get(), "Operation was canceled");
}

// Servers grant rights by this.
TEST_F(NamedPipe, TellsWhoThePeerIsAndKeepsOthersOut) {
   if (geteuid() != 0) GTEST_SKIP() << "only root can be somebody else";
   constexpr uid_t kDaemon = 1;
   // mkdtemp() makes the directory 0700; without this the other user would be stopped there, and
   // the AllowEveryone case would fail too.
   std::filesystem::permissions(directory, std::filesystem::perms(0755));
   for (int flags : {0, NamedPipeServer::AllowEveryone}) {
      Server const server = Listen(path, flags);
      Client const client = MakeClient(path);
      std::string result;
      std::thread([&] {
         // The raw call bypasses the C library's wrapper, which would change all threads. Only the
         // effective user changes, as -1 keeps the real and the saved one.
         syscall(SYS_setresuid, -1, kDaemon, -1);  // this thread only
         result = Try([&] { client->Connect(); });
      }).join();
      // Connecting needs write permission on the socket file: 0700 keeps user 1 out, 0777 lets it
      // in.
      EXPECT_EQ(result, flags ? "ok" : GetErrorMessage(EACCES));
      if (result == "ok") {
         Ref<Stream> accepted;
         server->Accept(accepted);
         EXPECT_EQ(GetPeer(accepted), kDaemon);
         EXPECT_EQ(GetPeer(client), 0u);
      }
      server->Close();
   }
}

TEST_F(NamedPipe, ServerOwnsTheFileThatItHasMade) {
   std::string const inUse = "Resource is already in use: Server UNIX(" + path + ")";
   for (auto [flags, mode] : {std::pair(0, 0700), {1, 0700}, {8, 0777}, {9, 0777}}) {
      Server const server = Listen(path, flags);
      EXPECT_EQ(GetMode(path), mode) << flags;
      EXPECT_EQ(Try([&] { Listen(path); }), inUse);
      server->Close();
      EXPECT_FALSE(std::filesystem::exists(path));
      // With the name free again, a plain file takes it, and the second Close must leave that
      // alone. remove() returns true only if it was still there.
      std::ofstream(path) << "somebody else's";
      server->Close();
      EXPECT_TRUE(std::filesystem::remove(path));
   }
   Listen(path);
   EXPECT_EQ(Try([&] { Listen(path); }), inUse) << "only Close removes it";
   int const before = CountDescriptors();
   EXPECT_EQ(Try([&] { Listen(directory + "/none/pipe"); }), GetErrorMessage(ENOENT));
   EXPECT_EQ(CountDescriptors(), before);
}

// The kernel takes only so much of a name. The file with the whole name is not ours.
TEST_F(NamedPipe, NameThatIsTooLongIsCutEverywhere) {
   // Fills the name to 107 characters: a directory of 17, the slash and 89 times x. Adding yz
   // gives 109, which is cut back to this same name.
   std::string const bound = directory + "/" + std::string(106 - directory.size(), 'x');
   for (std::string const& name : {bound, bound + "yz"}) {
      if (name != bound) std::ofstream(name) << "somebody else's";
      // 0 for the first name, whose file doesn't exist yet, and the plain file's own mode for the
      // second; both must be found unchanged after Close.
      int const mode = GetMode(name);
      Server const server = Listen(name, NamedPipeServer::AllowEveryone);
      EXPECT_EQ(GetMode(bound), 0777);
      MakeClient(name)->Connect();
      server->Close();
      EXPECT_FALSE(std::filesystem::exists(bound));
      EXPECT_EQ(GetMode(name), mode);
   }
}

TEST_F(NamedPipe, ClientWaitsForABusyServer) {
   ScopedPool pool;
   sockaddr_un const address = MakePipeAddress(path);
   Descriptor const listener(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
   ASSERT_EQ(bind(listener.Get(), reinterpret_cast<sockaddr const*>(&address), sizeof(address)), 0);
   // A queue length of 0 still lets one connection wait on Linux, so the next connect takes the
   // only place.
   ASSERT_EQ(listen(listener.Get(), 0), 0);
   MakeClient(path)->Connect();  // fills the queue

   EndpointResult refused;
   EXPECT_EQ(Try([&] { MakeClient(path)->AsyncConnect(refused.Connect<NamedPipeClientStream>()); }),
             GetErrorMessage(EAGAIN));
   Client const client = MakeClient(path);
   std::atomic<bool> ended = false;
   std::string result;
   // A Close that comes before Connect has begun to wait may cancel nothing, so it is repeated
   // until the thread has its result.
   std::thread waiting([&] {
      result = Try([&] { client->Connect(); });
      ended = true;
   });
   while (!ended) client->Close();
   waiting.join();
   EXPECT_EQ(result, "Operation was canceled");

   std::thread patient([&] { result = Try([&] { client->Connect(); }); });
   // Takes the connection that filled the queue, which makes room for the patient client; the
   // second accept() then gets that one.
   Descriptor const first(accept(listener.Get(), nullptr, nullptr));
   patient.join();
   EXPECT_EQ(result, "ok");
   Descriptor const second(accept(listener.Get(), nullptr, nullptr));
   EXPECT_EQ(write(second.Get(), "hello", 5), 5);
   EXPECT_EQ(Read(client), "hello");

   MakeClient(path)->Connect();
   pool->RequestShutdown();
   // With no patience left for the shutdown, a Connect that would wait on the full queue ends at
   // once.
   ShutdownPatience const none(0);
   EXPECT_EQ(Try([&] { MakeClient(path)->Connect(); }), "Operation was canceled");
}

TEST_F(NamedPipe, ConnectsAfterAFailureButNotTwice) {
   Gate work;  // which blocks must keep nobody from connecting
   // One thread of each kind, so that a blocked item holds up what is queued behind it. Declared
   // after `work`, the pool is destroyed before the gate that its item uses.
   ScopedPool pool(Settings{{"IoMin", "1"}, {"IoMax", "1"}, {"TaskMin", "1"}, {"TaskMax", "1"}});
   pool->ScheduleWorkItem([&] { work.Pass(); });
   Client const client = MakeClient(path);
   EndpointResult refused;
   auto connect = [&] { return Try([&] { client->Connect(); }); };
   auto asyncConnect = [&](EndpointResult& completion) {
      return Try([&] { client->AsyncConnect(completion.Connect<NamedPipeClientStream>()); });
   };
   EXPECT_EQ(connect(), GetErrorMessage(ENOENT));
   EXPECT_EQ(asyncConnect(refused), GetErrorMessage(ENOENT));
   Server const server = Listen(path);

   // The functor has still to run when the stream is closed.
   Gate gate;
   // Occupies the only I/O thread, so the connect's completion stays queued while the next lines
   // see a stream that is neither connected nor free.
   pool->ScheduleIOCompletion(nullptr, 0, [&](auto...) { gate.Pass(); });
   EndpointResult closed, connected;
   EXPECT_EQ(asyncConnect(closed), "ok");
   EXPECT_EQ(asyncConnect(refused), "Operation is already in progress");
   EXPECT_EQ(Try([&] { client->Write("x", 1); }), "Not initialized");
   client->Close();
   gate.Open();
   EXPECT_EQ(closed.Get(), "Operation was canceled");

   EXPECT_EQ(asyncConnect(connected), "ok");
   EXPECT_EQ(connected.Get(), "ok");
   EXPECT_EQ(connect(), "Already initialized");
   EXPECT_EQ(Try([&] { client->Write("x", 1); }), "ok");
   work.Open();
}

}
