/*
 * Counts in memory the records this process has put into lock files, and gives threads their turns
 * at a file's locks. Both are keyed by LockFilePlace and share one mutex.
 */
#include "lib/file/lock/ownRecords.h"

#include <sys/stat.h>
#include <unistd.h>

#include <condition_variable>
#include <mutex>
#include <set>

namespace Tavrik::Lib {

namespace {

struct State {
   std::mutex mutex;
   std::multiset<LockFilePlace> records;
   std::set<LockFilePlace> turns;
   std::condition_variable turnEnded;
};

// Never deleted, so threads still running at exit can go on using it.
State& GetState() {
   static State& state = *new State;
   return state;
}

}

// Paths that reach one directory through different links give equal places, but a link in the last
// part isn't followed. If stat fails, device and directory stay 0.
LockFilePlace::LockFilePlace(std::string const& path) : process(getpid()) {
   size_t const base = path.rfind('/') + 1;
   std::string const parent = base == 0 ? "." : path.substr(0, base);
   struct stat status;
   if (stat(parent.c_str(), &status) == 0) {
      device = status.st_dev;
      directory = status.st_ino;
   }
   name = path.substr(base);
}

int CountOwnRecords(std::string const& lockFile) {
   LockFilePlace const place(lockFile);
   State& state = GetState();
   std::lock_guard const guard(state.mutex);
   return int(state.records.count(place));
}

void AddOwnRecord(std::string const& lockFile) {
   LockFilePlace place(lockFile);
   State& state = GetState();
   std::lock_guard const guard(state.mutex);
   state.records.insert(std::move(place));
}

void RemoveOwnRecord(std::string const& lockFile) {
   LockFilePlace const place(lockFile);
   State& state = GetState();
   std::lock_guard const guard(state.mutex);
   // Erasing by value would drop all equal records, not one.
   auto const record = state.records.find(place);
   if (record != state.records.end()) state.records.erase(record);
}

// The insertion is the test: it fails while another turn holds the place. A thread that asks twice
// for the same file waits for itself.
LockFileTurn::LockFileTurn(std::string const& path) : _place(path) {
   State& state = GetState();
   std::unique_lock lock(state.mutex);
   state.turnEnded.wait(lock, [&] { return state.turns.insert(_place).second; });
}

LockFileTurn::~LockFileTurn() {
   State& state = GetState();
   {
      std::lock_guard const guard(state.mutex);
      state.turns.erase(_place);
   }
   // Waiters may want different files, so waking just one could miss the right one.
   state.turnEnded.notify_all();
}

}
