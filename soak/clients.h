#pragma once

#include <atomic>
#include <deque>
#include <thread>
#include <vector>

#include <tavrik/http/userAgent.h>

#include "check.h"
#include "hostProcess.h"
#include "ledger.h"

namespace Soak {

// One connection and one session. The thread is enlisted.
class Client {
public:
   enum Way { kThroughProxy, kDirect };

   Client(Ports const& ports, Way way, Ledger& ledger);
   ~Client() { _agent->Close(); }

   // Both throw unless they get the answer that is due: Alice's call is noted, Mallory's refused.
   CallId CallAsAlice();
   void CallAsMallory();

private:
   std::string Call(std::string const& user, CallId id);

   Ledger& _ledger;
   Ref<Http::UserAgent> _agent;
};

// A plain TCP connection. It comes from an address of its own, since the proxy shuns one that
// stalls.
class RawConnection {
public:
   explicit RawConnection(int port);
   RawConnection(RawConnection const&) = delete;
   ~RawConnection();

   void Send(std::string const& bytes);
   void ResetAtEnd();

private:
   int const _fd;
};

// Clients that come and go, on several threads. One in ten resets, stalls or sends rubbish.
class Load {
public:
   Load(Ports const& ports, Ledger& ledger);
   ~Load() { Stop(); }

   // Those that stall stay connected.
   void Stop();
   // Of clients that behave.
   int CountFailures() const { return _failures; }
   std::string GetLastFailure();
   int CountRudeClients() const { return _rudeClients; }

private:
   void Run();
   void Behave();
   void Misbehave();
   void MisbehaveInsideTls(std::string const& bytes, bool stalls);
   void Stall(std::shared_ptr<void> connection);

   Ports const _ports;
   Ledger& _ledger;
   std::atomic<bool> _isStopping = false;
   std::atomic<int> _failures = 0, _rudeClients = 0;

   std::mutex _mutex;
   std::string _lastFailure;
   std::deque<std::pair<Clock::time_point, std::shared_ptr<void>>> _stalling;

   std::vector<std::thread> _threads;
};

}
