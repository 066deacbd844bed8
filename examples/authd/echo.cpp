// A server for the connections that the authentication daemon hands over. It needs neither the
// daemon nor root: in a run directory of its own it hands a connection to itself.

#include <poll.h>

#include <filesystem>
#include <iostream>

#include <tavrik/authd/server.h>
#include <tavrik/finally.h>
#include <tavrik/lib/connectUtil.h>
#include <tavrik/service/logWriter.h>
#include <tavrik/system/systemFactory.h>
#include <tavrik/system/threadPool.h>

using namespace Tavrik;

namespace {

constexpr char kName[] = "echo";

void Introduce(System::Stream* stream) {
   Ref<System::BindingInfo> local, peer;
   stream->GetBindingInfo(typeid(Authd::AuthdBindingInfo), local, peer);
   auto const client = NarrowToType<Authd::AuthdBindingInfo>(local.Get());
   std::cout << "connection from " << client->GetAuthUserName() << " at " << client->GetIpAddress()
             << ", SSL " << (client->UseSSL() ? "yes" : "no") << ", proxy command "
             << (client->UsedProxyCommand() ? "yes" : "no") << std::endl;
}

// No thread waits for the client.
class Echo : public ObjectImpl {
public:
   void Read(System::Stream* stream, Exception* error) {
      if (!error) stream->AsyncRead(_buffer, sizeof _buffer, MakeFunctor(this, &Echo::Write));
   }

private:
   void Write(System::Stream* stream, Exception* error, int count) {
      if (!error && count > 0) stream->AsyncWrite(_buffer, count, MakeFunctor(this, &Echo::Read));
   }

   char _buffer[4096];
};

// A failed accept is one client's failure, or the probe of a second instance: the next accept
// starts in any case.
void Accepted(System::ServerSocket* server, Exception* error, System::Stream* stream) {
   server->AsyncAccept(Accepted);
   if (error) return;
   Introduce(stream);
   MakeRef<Echo>()->Read(stream, nullptr);
}

std::string Ask(std::string const& question) {
   SSLSocketRecord* connection;
   if (CnxErrorCode const code = CnxUtil_ConnectDirect(kName, &connection))
      throw AuthdException("Can't connect", code);
   Finally close([&] { SSL_Shutdown(connection); });
   SSL_Write(connection, question.data(), question.size());

   std::string answer;
   for (pollfd readable = {SSL_GetFd(connection), POLLIN}; answer.size() < question.size();) {
      char buffer[100];
      poll(&readable, 1, 20'000);
      ssize_t const count = SSL_Read(connection, buffer, sizeof buffer);
      if (count <= 0) throw IOException();
      answer.append(buffer, count);
   }
   return answer;
}

void Serve() {
   Finally release([] { Authd::ExitServer(); });  // also when InitServer throws
   Authd::InitServer("zarvel-serverd", kName);
   Ref<Authd::Server> server;
   Authd::CreateServer(nullptr, server);
   server->BindAndListen(kName);
   Finally close([&] { server->Close(); });
   server->AsyncAccept(Accepted);
   std::cout << "listening as " << kName << std::endl;

   std::string const answer = Ask("hello");
   std::cout << "echo: " << answer << std::endl;
}

void LogWarnings() {
   Ref<Writer> console;
   System::GetSystemFactory()->CreateConsoleWriter(console);
   Ref<Service::Logger> logger;
   Service::CreateLogger(console.Get(), "Echo", nullptr, logger);
   logger->SetLevel(Service::Logger::warning);
   Service::SetDefaultLogger(logger.Get());
}

}

int main() try {
   LogWarnings();
   std::string directory = std::filesystem::temp_directory_path() / "echo.XXXXXX";
   if (!mkdtemp(directory.data())) throw IOException("Can't make " + directory);
   Finally remove([&] { std::filesystem::remove_all(directory); });
   Cnx_SetRunDirectory(directory.c_str());

   Ref<System::ThreadPool> pool;
   System::GetSystemFactory()->CreateThreadPool(nullptr, pool);
   pool->EnlistThisThread();
   Finally stop([&] {
      pool->DelistThisThread();
      pool->RequestShutdown();
      pool->WaitShutdown(-1);
   });

   Serve();
   std::cout << "configuration released" << std::endl;
} catch (std::exception const& error) {
   std::cerr << error.what() << '\n';
   return 1;
}
