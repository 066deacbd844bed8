// Tries the host of host.cpp as years of service would. This process is its clients, the subscriber
// of its database and the reader of its journals. `stage` prepares the working directory.
//
//    soak steady|sigterm|sigkill|descriptors|disk SECONDS

#include <algorithm>
#include <fstream>
#include <functional>
#include <list>
#include <optional>
#include <sstream>

#include <tavrik/service/app.h>
#include <tavrik/ssl/sslContext.h>

#include "clients.h"

using namespace Soak;
namespace fs = std::filesystem;

namespace {

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool kIsSanitized = true;
#else
constexpr bool kIsSanitized = false;
#endif

constexpr auto kSessionLifetime = 60s;  // these two as host.xml says
constexpr int kMostDescriptors = 256;

bool LogHas(std::string const& text) {
   for (auto const& file : fs::directory_iterator("data/log")) {
      std::ostringstream content;
      content << std::ifstream(file.path()).rdbuf();
      if (content.str().find(text) != std::string::npos) return true;
   }
   return false;
}

// A host under load.
struct Trial {
   explicit Trial(Ledger& ledger) : ledger(ledger) {}

   void Run(Clock::duration time) {
      for (auto const end = Clock::now() + time; Clock::now() < end;) {
         ledger.Audit(*subscriber);
         std::this_thread::sleep_until(std::min(end, Clock::now() + 500ms));
      }
   }

   void RequireNoFailures() {
      Require(load.CountFailures() == 0, std::to_string(load.CountFailures()) +
                                            " calls have failed: " + load.GetLastFailure());
   }

   // Ends the load. Every port takes a new client, the log is written, and no call has been lost.
   void RequireService() {
      load.Stop();
      ledger.Settle(*subscriber);  // a new mount would make up for the changes that this one missed
      subscriber.emplace(ports.database);
      Client(ports, Client::kDirect, ledger).CallAsAlice();
      auto const isLogged = [&] {
         CallId const id = Client(ports, Client::kThroughProxy, ledger).CallAsAlice();
         return LogHas("Noted call " + std::to_string(id) + ' ');
      };
      Require(Eventually(isLogged), "the log is not written");
      std::cout << ledger.Settle(*subscriber) << " answered calls are in journal and copy\n";
   }

   Ledger& ledger;
   HostProcess host;
   Ports const ports = host.GetPorts();
   Resources const atStart = host.GetResources();
   std::optional<Subscriber> subscriber{ports.database};
   Load load{ports, ledger};
};

// With the clients that stall still connected: it is for the host to get rid of them.
void RequireResourcesBack(Trial& trial) {
   trial.subscriber.reset();
   Resources now;
   bool const areBack =
      Eventually([&] { return (now = trial.host.GetResources()).AreBackAt(trial.atStart); },
                 kSessionLifetime + 30s);
   std::cout << "at the start: " << trial.atStart.Describe(now) << '\n'
             << "at the end:   " << now.Describe(trial.atStart) << '\n';
   Require(areBack, "the host has not given back all that it took");
}

void Steady(Ledger& ledger, std::chrono::seconds time) {
   Trial trial(ledger);
   trial.Run(time / 2);
   int const halfWay = trial.host.GetResidentKb();
   trial.Run(time / 2);
   int const atEnd = trial.host.GetResidentKb();
   std::cout << trial.load.CountRudeClients() << " rude clients; resident: " << halfWay
             << " KB half-way, " << atEnd << " KB at the end\n";

   trial.RequireService();
   trial.RequireNoFailures();
   Require(std::ranges::any_of(fs::directory_iterator("data/log"),
                               [](auto const& file) { return file.path().extension() == ".gz"; }),
           "the log has not rolled");
   // Sessions pile up until the first ones end, and sanitizers keep what is freed.
   if (time / 2 > kSessionLifetime && !kIsSanitized)
      Require(atEnd - halfWay < halfWay / 10, "the host grows");
   RequireResourcesBack(trial);
   trial.host.Terminate();
}

// Ends the host at a random moment, again and again. Its next life has all that was answered.
void Interrupt(Ledger& ledger, int rounds, std::function<void(HostProcess&)> const& end) {
   for (int round = 0; round < rounds; ++round) {
      Trial trial(ledger);
      trial.Run(Random(1'000'000) * 1us);
      trial.RequireNoFailures();
      end(trial.host);
   }
   Trial last(ledger);
   last.RequireService();
   last.host.Terminate();
}

void Sigterm(Ledger& ledger) {
   double longest = 0;
   Interrupt(ledger, 100, [&](HostProcess& host) {
      longest = std::max(longest, host.Terminate());
      Require(!LogHas("Work is still running"), "the host has ended over the heads of its workers");
   });
   std::cout << "the longest end took " << longest << " s\n";
}

// `begin` brings about a shortage, which `end` ends. Calls may fail meanwhile.
void Shortage(Ledger& ledger, std::function<void(Trial&)> const& begin,
              std::function<void()> const& end) {
   Trial trial(ledger);
   for (int round = 0; round < 3; ++round) {
      trial.Run(2s);
      begin(trial);
      std::this_thread::sleep_for(3s);
      end();
      trial.Run(2s);
   }
   std::cout << trial.load.CountFailures() << " calls have failed\n";
   trial.RequireService();
   RequireResourcesBack(trial);
   trial.host.Terminate();
}

void Descriptors(Ledger& ledger) {
#ifdef __SANITIZE_ADDRESS__
   std::cout << "Skipped: this build's check of an object's type needs descriptors itself\n";
   return;
#endif
   std::list<RawConnection> crowd;
   auto const gather = [&](Trial& trial) {
      while (crowd.size() < 2 * kMostDescriptors)
         for (int port : {trial.ports.http, trial.ports.proxy, trial.ports.database})
            crowd.emplace_back(port);
      Require(Eventually([&] { return trial.host.CountDescriptors() == kMostDescriptors; }),
              "the host has descriptors left");
   };
   Shortage(ledger, gather, [&] { crowd.clear(); });
}

void Disk(Ledger& ledger) {
   Require(fs::space("data").capacity < 100'000'000, "this disk is not one to fill");
   auto const fill = [](Trial& trial) {
      int const failures = trial.load.CountFailures();
      auto const isFelt = [&] {
         std::ofstream filler("data/filler", std::ios::app);
         while (filler << std::string(4096, 'x')) continue;
         return trial.load.CountFailures() > failures;
      };
      Require(Eventually(isFelt), "no call has felt the full disk");
   };
   Shortage(ledger, fill, [] { fs::remove("data/filler"); });
}

void StartApplication() {
   Ref<Service::Config> config;
   Service::CreateScratchConfig(config);
   Ref<Service::Config::View> settings;
   config->GetMainView(settings);
   settings->Set("log/outputToConsole", false);
   settings->Set("log/directory", std::string("."));
   settings->Set("log/name", std::string("soak"));
   Service::InitApp(config, nullptr, MakeRef<Service::AppInfo>("soak", "1.0.0", 1));
   Ssl::InitSSL("");
   InitJournals();
}

}

int main(int argc, char** argv) try {
   Require(argc == 3, "usage: soak steady|sigterm|sigkill|descriptors|disk SECONDS");
   std::string const scenario = argv[1];
   std::cout << std::unitbuf;
   StartApplication();

   Ledger ledger;
   if (scenario == "steady")
      Steady(ledger, std::stoi(argv[2]) * 1s);
   else if (scenario == "sigterm")
      Sigterm(ledger);
   else if (scenario == "sigkill")
      Interrupt(ledger, 20, &HostProcess::Kill);
   else if (scenario == "descriptors")
      Descriptors(ledger);
   else if (scenario == "disk")
      Disk(ledger);
   else
      Require(false, "no such scenario");
   Service::GetApp()->Stop();
   Service::GetApp()->Exit();
} catch (std::exception const& error) {
   Require(false, error.what());
} catch (QudbError const& error) {
   Require(false, error.GetFullDescription());
}
