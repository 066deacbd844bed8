// A host that uses everything at once. SOAP calls arrive directly or through its TLS proxy; each is
// authorized, noted in a journal and committed to a database that peers mount.
//
// It prints its process id and its three ports. For each line of input it prints its live objects.
// SIGTERM stops it, and so does the end of its input.

#include <unistd.h>

#include <csignal>
#include <iostream>
#include <mutex>
#include <thread>

#include <tavrik/http/httpSvc.h>
#include <tavrik/http/proxySvc.h>
#include <tavrik/lib/qudb/declare.h>
#include <tavrik/qudb/context.h>
#include <tavrik/qudb/qudbSvc.h>
#include <tavrik/service/app.h>
#include <tavrik/soap/bodyHandler.h>
#include <tavrik/soap/soapSvc.h>

#include "agent/https.h"
#include "agent/listen.h"
#include "authorize/memory.h"
#include "calls.h"

using namespace Soak;
using Authorize::AuthorizeManager;

namespace {

// Alice may leave notes; Mallory is known, and may not.
class Rights {
public:
   Rights() {
      auto const tree = MakeRef<Example::Tree>();
      tree->privileges = {{kPrivilege, "Notes"}};
      _notes = tree->Add("notes", tree->Add("root", nullptr));
      auto const users =
         MakeRef<Example::Directory>(std::set<std::string>{"admin", "alice", "mallory"});
      Example::IgnoredReports reports;
      if (!AuthorizeManager::Init(users.Get(), MakeRef<Example::Storage>().Get(), tree.Get(),
                                  Service::GetDefaultLogger(), reports))
         throw Exception("No authorization");
      AuthorizeManager::GetInstance(_manager);

      Authorize::PrivSet privileges;
      privileges.set(_manager->PrivIdToIndex(kPrivilege));
      int writer = 0;
      _manager->CreateRole("Writer", privileges, writer);
      _manager->CreateACE(_notes.Get(), "alice", /*isGroup*/ false, writer, /*propagate*/ true);
   }

   bool MayNote(Session* session, std::string const& user) {
      // Here a real host checks a password.
      if (_manager->GetUser(session) != user)
         _manager->AddConnection(session, user, /*token*/ nullptr, /*unrestricted*/ false);
      return _manager->HasEntityPrivilege(session, _notes.Get(), kPrivilege);
   }

private:
   static constexpr char kPrivilege[] = "Notes.Add";

   Ref<Example::Entity> _notes;
   Ref<AuthorizeManager> _manager;
};

// Keeps calls until somebody has collected them: the subscriber unsets what it has seen, and
// deletes the journals that have ended.
class Store {
public:
   Store() {
      Qudb::CreateQudbSvc(Service::GetDefaultLogger(), nullptr, _database);
      _database->Init();
      QudbDeclaration schema(_database->GetQudbDb());
      schema.Flags(QUDB_PERM_READ).Open("calls").Open("call");
      schema.Flags(QUDB_PERM_READ | QUDB_PERM_UNSET).Open("#").Tuple("id", QUDB_TYPE_STR);
      CheckQudbResult(schema.Close().Close().Close().Finish());

      InitJournals();
      for (std::string const& path : ListJournals()) Recover(path);
      _journal = NewJournal();
   }

   Qudb::QudbSvc& Database() { return *_database; }

   // Any thread.
   void Note(CallId id) {
      Append(id);
      Commit(id);
   }

private:
   static constexpr int kCallsInJournal = 200;

   static Ref<Journal> NewJournal() { return MakeRef<Journal>(nullptr, 0, nullptr, 0); }

   static void End(Journal& journal) {
      journal.EndJournal(Service::GetDefaultLogger(), ProviderOf(journal).Get(), true);
   }

   // The database has ended with the last run; the journals have not.
   void Recover(std::string const& path) {
      try {
         StoredJournal const stored(path);
         for (CallId const id : stored.calls) Commit(id);
         if (!stored.hasEnded) End(*stored.journal);
      } catch (Service::JrnlException const& error) {
         // Such as one that was killed before it had its header.
         TAVRIK_LOG(Service::GetDefaultLogger(), warning, "Skipping %1: %2", path, error.what());
      }
   }

   void Append(CallId id) {
      std::lock_guard const guard(_mutex);
      if (_journal->AddLongFieldEntry("call", id).index + 1 >= kCallsInJournal)
         End(*std::exchange(_journal, NewJournal()));
   }

   void Commit(CallId id) {
      QudbContext const context(_database->GetQudbDb());
      CheckQudbResult(Qudb_SetInt64(context.Get(), (ElementOf(id) + "id/").c_str(), id));
   }

   Ref<Qudb::QudbSvc> _database;
   std::mutex _mutex;
   Ref<Journal> _journal;
};

class Host : public ObjectImpl, public virtual Soap::BodyHandler {
public:
   void Start() {
      Listener const http(0), https(0), peers(0);
      Ref<Http::HttpSvc> server;
      Http::CreateHttpSvc(http.socket.Get(), nullptr, server);
      Soap::CreateSoapSvcOnHttp(nullptr, server.Get(), _soap);
      _soap->AddBodyHandler(this);

      Ref<Service::Config::View> settings;
      Service::GetApp()->GetConfig()->GetView("host", settings);
      Http::CreateReverseHttpProxy(Service::GetDefaultLogger(), https.socket.Get(),
                                   MakeHttpsContext(*settings).Get(), https.port, _proxy);
      _proxy->AddEndpoint(MakeRef<Http::LocalServiceSpec>("/soap", http.port).Get());

      _store.Database().Listen(peers.socket.Get());
      _soap->Start();
      _proxy->Start();
      std::cout << getpid() << ' ' << http.port << ' ' << https.port << ' ' << peers.port
                << std::endl;
   }

   void StopListening() {
      _proxy->Stop();
      _soap->Stop();
      _store.Database().Exit();
   }

   bool GetNamespace(std::string& out) override {
      out = kNamespace;
      return true;
   }
   bool GetVersionUri(std::string&) override { return false; }

   // What this throws, as on a full disk, is answered with 500.
   void HandleBody(Xml::ElementNode* call, Soap::Reply* reply, Session* session,
                   RequestContext*) override {
      std::string user, id;
      if (!call->GetAttribute("user", user) || !call->GetAttribute("id", id))
         return reply->WriteFault(Soap::FaultCode::Client, "Incomplete call", "", nullptr);
      if (!_rights.MayNote(session, user))
         return reply->WriteFault(Soap::FaultCode::Client, "No permission", "", nullptr);

      _store.Note(std::stoll(id));
      TAVRIK_LOG(Service::GetDefaultLogger(), info, "Noted call %1 of %2", id, user);
      Ref<Xml::ElementNode> answer;
      Xml::CreateElementNode("", "Noted", answer);
      answer->DefineAttribute("id", id);
      reply->WriteReply(answer.Get());
   }

private:
   Rights _rights;
   Store _store;
   Ref<Soap::SoapSvc> _soap;
   Ref<Http::ProxySvc> _proxy;
};

void ReportObjects() {
   for (char input; read(STDIN_FILENO, &input, 1) == 1;) {
      std::string scores;
      ObjectImpl::GetScores(scores);
      std::cout << scores << std::endl;
   }
   kill(getpid(), SIGTERM);
}

}

int main(int argc, char** argv) {
   // Blocked before any thread starts, so that only the one below gets it.
   sigset_t signals;
   sigemptyset(&signals);
   sigaddset(&signals, SIGTERM);
   pthread_sigmask(SIG_BLOCK, &signals, nullptr);

   Service::InitApp(argc, argv, MakeRef<Service::AppInfo>("host", "1.0.0", 1));
   Service::App* const app = Service::GetApp();
   static Host& host = *new Host;  // for good: work that outlasts Exit may use it
   host.IncRef();
   host.Start();

   std::thread stopper([&] {
      int signal;
      sigwait(&signals, &signal);
      host.StopListening();
      app->Stop();
   });
   std::thread(ReportObjects).detach();
   app->Run();
   stopper.join();
   app->Exit();
   return app->GetExitStatus();
}
