#include "hostProcess.h"

#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <sstream>

#include <tavrik/system/systemFactory.h>

#include "check.h"

namespace Soak {

// A client that stalls within a call uses up all the time that host.xml gives. Then the workers get
// one more second to leave.
constexpr int kShutdownSeconds = 3 + 1;

// These are made at the first use and then kept, in free lists or for each thread. Their number
// follows that of the calls at one time, whereas a leak follows that of all calls.
constexpr int kMostKept = 64;
constexpr std::string_view kKeptClasses[] = {
   "::RequestHeader",     "::ResponseHeader",  "::CookieImpl",
   "::MutexImpl",  // of idle exchanges
   "::XMLParserPoolImpl", "::XMLParserImpl",   "::XMLDocHandlerImpl",
   "::DepthLimit",                                                     // idle parsers
   "::TlsMapObj",         "::BufferedWriters", "::ThreadLocksHolder",  // of threads
   "::TimerItem"};  // the handle of the sessions' last timer

static int CountOf(std::string const& name, Resources const& resources) {
   return resources.objects.contains(name) ? resources.objects.at(name) : 0;
}

bool Resources::AreBackAt(Resources const& start) const {
   for (auto const& [name, count] : objects) {
      bool const isKept =
         std::ranges::any_of(kKeptClasses, [&](auto kept) { return name.ends_with(kept); });
      if (count > CountOf(name, start) + (isKept ? kMostKept : 0)) return false;
   }
   return descriptors == start.descriptors && threads == start.threads;
}

std::string Resources::Describe(Resources const& other) const {
   int total = 0;
   std::string differences;
   for (auto const& [name, count] : objects) {
      total += count;
      if (count != CountOf(name, other))
         differences += "\n   " + std::to_string(count) + ' ' + name;
   }
   return std::to_string(descriptors) + " descriptors, " + std::to_string(threads) + " threads, " +
          std::to_string(total) + " objects" + differences;
}

HostProcess::HostProcess() {
   System::GetSystemFactory()->CreateSysCommand(_command);
   _command->SetCommand("/bin/sh");
   _command->SetArguments({"-c", "exec ./host host.xml 2>>host.errors"});
   std::vector<std::string> environment;
   for (char** entry = environ; *entry; ++entry) environment.push_back(*entry);
   _command->SetEnvironment(environment);
   Require(_command->Invoke(/*mergeOutput*/ false), "the host can't be run");

   std::istringstream line(_command->ReadLn(System::SysCommand::SC_STDOUT));
   line >> _pid >> _ports.http >> _ports.proxy >> _ports.database;
   Require(!line.fail(), "the host has not started");
}

int HostProcess::CountDescriptors() const {
   std::filesystem::directory_iterator const first("/proc/" + std::to_string(_pid) + "/fd");
   return std::distance(first, {});
}

int HostProcess::GetResidentKb() const {
   return ReadStatus("VmRSS:");
}

Resources HostProcess::GetResources() {
   Resources resources;
   _command->Write("\n");
   // "(3,0) => Class - 7", and an empty line at the end.
   for (std::string line; (line = _command->ReadLn(System::SysCommand::SC_STDOUT)) != "\n";) {
      Require(!line.empty(), "the host has died");
      size_t const arrow = line.find(" => "), dash = line.rfind(" - ");
      if (arrow == std::string::npos) continue;
      if (int const count = std::stoi(line.substr(dash + 3)))
         resources.objects[line.substr(arrow + 4, dash - arrow - 4)] += count;
   }
   resources.descriptors = CountDescriptors();
   resources.threads = ReadStatus("Threads:");
   return resources;
}

double HostProcess::Terminate() {
   auto const start = Clock::now();
   Signal(SIGTERM);
   int status = -1;
   _command->GetStatus(status);
   Require(status == 0, "the host has ended with status " + std::to_string(status));
   return std::chrono::duration<double>(Clock::now() - start).count();
}

void HostProcess::Kill() {
   Signal(SIGKILL);
}

int HostProcess::ReadStatus(std::string const& name) const {
   std::ifstream status("/proc/" + std::to_string(_pid) + "/status");
   for (std::string word; status >> word && word != name;) continue;
   int value = 0;
   Require(bool(status >> value), "the host has died");
   return value;
}

void HostProcess::Signal(int signal) {
   Require(!_command->IsDone(), "the host has died");
   kill(_pid, signal);
   if (_command->WaitForExit(kShutdownSeconds)) return;
   kill(_pid, SIGABRT);  // the core image shows what it waits for
   Require(false, "the host has outlasted its shutdown time");
}

}
