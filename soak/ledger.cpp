#include "ledger.h"

#include <algorithm>

#include <tavrik/lib/qudb.h>
#include <tavrik/qudb/context.h>
#include <tavrik/system/systemFactory.h>
#include <tavrik/system/tcpSocket.h>

#include "check.h"

namespace Soak {

Subscriber::Subscriber(int port) {
   Qudb::CreateQudbSvc(Service::GetDefaultLogger(), nullptr, _service);
   _service->Init();
   CheckQudbResult(QudbDeclaration(_service->GetQudbDb()).Tuple("calls").Finish());
   Ref<System::TCPClientSocket> socket;
   System::GetSystemFactory()->CreateTCPClientSocket(socket);
   socket->Connect("127.0.0.1", port);
   _connection = _service->Connect(socket.Get(), 0);
   _service->Mount(_connection, "/calls/", "/calls/");
}

Subscriber::~Subscriber() {
   _service->RemoveConnection(_connection);
   _service->Exit();
}

std::vector<CallId> Subscriber::Collect() {
   QudbContext const context(_service->GetQudbDb());
   std::vector<CallId> calls;
   auto const visit = [](QudbCtx* ctx, char const* path, void* found) {
      if (CallId id;
          std::string_view(path).ends_with("/id/") && Qudb_GetInt64(ctx, path, &id) == 0) {
         Require(path == ElementOf(id) + "id/", std::string("a wrong value at ") + path);
         static_cast<std::vector<CallId>*>(found)->push_back(id);
      }
      return 0;
   };
   Qudb_Traverse(context.Get(), "/calls/", visit, &calls, /*postOrder*/ false);

   Qudb_BeginTransaction(context.Get());
   for (CallId const id : calls) Qudb_Unset(context.Get(), ElementOf(id).c_str());
   Qudb_EndTransaction(context.Get(), true);
   return calls;
}

void Ledger::Answered(CallId id) {
   std::lock_guard const guard(_mutex);
   _answered.insert(id);
}

void Ledger::Audit(Subscriber& subscriber) {
   for (CallId const id : subscriber.Collect()) _copied.insert(id);
   for (std::string const& path : ListJournals()) AuditJournal(path);
}

void Ledger::AuditJournal(std::string const& path) try {
   StoredJournal const stored(path);
   _journaled.insert(stored.calls.begin(), stored.calls.end());
   if (stored.hasEnded &&
       std::ranges::all_of(stored.calls, [&](CallId id) { return _copied.contains(id); }))
      stored.journal->DelJournal(ProviderOf(*stored.journal).Get());
} catch (Service::JrnlException const&) {
   // The host is just making it. One that stays unreadable shows as calls that are missing.
}

size_t Ledger::Settle(Subscriber& subscriber) {
   std::set<CallId> answered;
   {
      std::lock_guard const guard(_mutex);
      answered = _answered;
   }
   Eventually([&] {
      Audit(subscriber);
      return std::ranges::includes(_journaled, answered) &&
             std::ranges::includes(_copied, answered);
   });
   for (CallId const id : answered) {
      Require(_journaled.contains(id), "call " + std::to_string(id) + " is in no journal");
      Require(_copied.contains(id), "call " + std::to_string(id) + " never reached the subscriber");
   }
   Require(Eventually([&] { return subscriber.Collect().empty(); }), "calls can't be unset");
   return answered.size();
}

}
