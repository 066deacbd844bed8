// Two agents that share data. The publisher owns /inventory/; a subscriber mounts it at /remote/
// and counts there. Both print every change, and SIGINT or SIGTERM stops them.

#include <atomic>
#include <csignal>
#include <iostream>
#include <mutex>
#include <thread>

#include <tavrik/lib/qudb/cmdMod.h>
#include <tavrik/lib/qudb/declare.h>
#include <tavrik/qudb/bridge.h>
#include <tavrik/qudb/context.h>
#include <tavrik/qudb/qudbSvc.h>
#include <tavrik/service/app.h>
#include <tavrik/system/systemFactory.h>
#include <tavrik/system/tcpSocket.h>

using namespace Tavrik;

namespace {

void Print(std::string const& lines) {
   static std::mutex& mutex = *new std::mutex;
   std::lock_guard const guard(mutex);
   std::cout << lines << std::flush;
}

void PrintChanges(QudbUpdateInfo* updates) {
   std::string lines;
   for (QudbUpdateInfo const* update = updates; update; update = update->next) {
      lines += update->path;
      lines += update->action == QUDB_OP_SET ? " = " : " unset";
      if (update->action == QUDB_OP_SET && update->value) lines += update->value;
      lines += '\n';
   }
   Print(lines);
}

class Inventory : public ObjectImpl {
public:
   void Start() {
      Qudb::CreateQudbSvc(_app->GetAppLogger(), nullptr, _service);
      _service->Init();
      _service->CreateCallbackCtx(_callbacks);

      Ref<Service::Config::View> settings;
      _app->GetConfig()->GetMainView(settings);
      int port = 8090, increments = 0;
      settings->Get("inventory/increments", &increments);
      if (settings->Get("inventory/publisherPort", &port)) return Subscribe(port, increments);
      settings->Get("inventory/port", &port);
      Publish(port);
   }

   // The first reason counts. Any thread.
   void Stop(int status, std::string const& lastWords = "") {
      if (_isStopping.exchange(true)) return;
      Print(lastWords);
      _app->SetExitStatus(status);
      _app->Stop();
   }

   // A start that a signal has cut short is no failure.
   void Fail(std::string const& reason) {
      if (!_isStopping) std::cerr << reason << '\n';
      Stop(1);
   }

   void Exit() {
      QudbCmdMod_FreeCmdMod(_commands);
      if (_service) _service->Exit();
   }

private:
   static constexpr int kAll = QUDB_PERM_READ | QUDB_PERM_SET | QUDB_PERM_UNSET;
   static constexpr int kEveryChange = QUDB_CB_SUBTREE | QUDB_CB_WANT_UPDATES;

   void Publish(int port) {
      // The flags say what peers may do.
      QudbDeclaration schema(_service->GetQudbDb());
      schema.Flags(QUDB_PERM_READ).Open("inventory").Tuple("name", QUDB_TYPE_STR);
      schema.Open("item").Flags(kAll).Open("#").Tuple("size", QUDB_TYPE_INT, "0").Close().Close();
      schema.Flags(kAll).Tuple("counter", QUDB_TYPE_INT, "0");
      schema.Flags(0).Tuple("secret", QUDB_TYPE_STR).Close();
      CheckQudbResult(schema.Finish());

      QudbContext const context(_service->GetQudbDb());
      CheckQudbResult(Qudb_Set(context.Get(), "/inventory/name/", "example"));
      CheckQudbResult(Qudb_Set(context.Get(), "/inventory/secret/", "hidden"));
      _callbacks->RegisterCallback("/inventory/", kEveryChange, PrintChanges);

      IQudbPoll* const poll = Qudb::IQudbPoll_Alloc();
      poll->AddRef(poll);
      int const result = QudbCmdMod_AllocCmdMod(context.Get(), poll, &_commands);
      poll->Release(poll);
      CheckQudbResult(result);

      // Peers don't log in, so only this machine may reach the socket.
      Ref<System::TCPServerSocket> socket;
      System::GetSystemFactory()->CreateTCPServerSocket(socket);
      socket->BindAndListen("127.0.0.1", port);
      Ref<System::TCPBindingInfo> address;
      socket->GetTCPBindingInfo(address);
      _service->Listen(socket.Get());
      Print("listening on 127.0.0.1:" + std::to_string(address->GetPort()) + '\n');
   }

   void Subscribe(int port, int increments) {
      CheckQudbResult(QudbDeclaration(_service->GetQudbDb()).Tuple("remote").Finish());
      _callbacks->RegisterCallback("/remote/", kEveryChange, PrintChanges);
      _callbacks->RegisterCallback("/db/connection/#/lastError/", QUDB_CB_WANT_UPDATES,
                                   MakeFunctor(this, &Inventory::LastErrorChanged));

      Ref<System::TCPClientSocket> socket;
      System::GetSystemFactory()->CreateTCPClientSocket(socket);
      socket->Connect("127.0.0.1", port);
      try {
         _service->Mount(_service->Connect(socket.Get(), 0), "/inventory/", "/remote/");
         Print("mounted\n");
         QudbContext const context(_service->GetQudbDb());
         for (int count = 0; count < increments && !_isStopping; ++count) Increment(context);
         if (!_isStopping) Print("done\n");
      } catch (QudbError const& error) {
         Lost(error.GetCode());
      }
   }

   // The commit goes to the publisher, which refuses it when somebody else was faster.
   static void Increment(QudbContext const& context) {
      int result;
      do {
         CheckQudbResult(Qudb_BeginTransaction(context.Get()));
         int const counter = context["/remote/counter/"];
         CheckQudbResult(Qudb_SetInt64(context.Get(), "/remote/counter/", counter + int64_t{1}));
         result = Qudb_EndTransaction(context.Get(), true);
      } while (result == QUDB_E_STALE);
      CheckQudbResult(result);
   }

   void LastErrorChanged(QudbUpdateInfo* update) {
      if (update->value && std::stoi(update->value) < 0) Lost(std::stoi(update->value));
   }

   void Lost(int code) { Stop(1, "connection lost: " + std::to_string(code) + '\n'); }

   Service::App* const _app = Service::GetApp();
   Ref<Qudb::QudbSvc> _service;
   Ref<Qudb::CallbackCtx> _callbacks;
   QudbCmdMod* _commands = nullptr;
   std::atomic<bool> _isStopping = false;
};

}

int main(int argc, char** argv) {
   // Blocked before any thread starts, so that only the one below gets them.
   sigset_t signals;
   sigemptyset(&signals);
   for (int signal : {SIGINT, SIGTERM}) sigaddset(&signals, signal);
   pthread_sigmask(SIG_BLOCK, &signals, nullptr);

   Ref<Inventory> inventory;
   try {
      Service::InitApp(argc, argv, MakeRef<Service::AppInfo>("inventory", "1.0.0", 1));
      inventory = MakeRef<Inventory>();
      std::thread([signals, inventory] {
         int signal;
         sigwait(&signals, &signal);
         inventory->Stop(0);
      }).detach();
      inventory->Start();
   } catch (std::exception const& error) {
      if (!inventory) {
         std::cerr << error.what() << '\n';
         return 1;
      }
      inventory->Fail(error.what());
   } catch (QudbError const& error) {
      inventory->Fail(error.GetFullDescription());
   }

   Service::App* const app = Service::GetApp();
   app->Run();
   inventory->Exit();
   app->Exit();
   return app->GetExitStatus();
}
