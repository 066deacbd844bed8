#include <tavrik/lib/filePoll.h>

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <list>
#include <string>
#include <vector>

#include <tavrik/lib/log.h>

namespace {

// What was last seen at a path.
class Snapshot {
public:
   explicit Snapshot(std::string path) : _path(std::move(path)) { Take(); }

   int Error() const { return _error; }

   // Takes a new one; whether it differs. A directory's time changes with every file in it.
   bool Renew(bool compareTime) {
      struct stat const old = _status;
      int const oldError = _error;
      Take();
      if (_error != oldError) return true;
      if (_error != 0) return false;
      bool const sameTime = _status.st_mtim.tv_sec == old.st_mtim.tv_sec &&
                            _status.st_mtim.tv_nsec == old.st_mtim.tv_nsec;
      return (compareTime && !sameTime) || _status.st_mode != old.st_mode ||
             _status.st_uid != old.st_uid || _status.st_gid != old.st_gid;
   }

private:
   void Take() {
      auto status = [this] { return stat(_path.c_str(), &_status) == 0 ? 0 : errno; };
      _error = status();
      if (_error == EACCES) _error = status();
   }

   std::string _path;
   struct stat _status = {};
   int _error;
};

struct Watch {
   std::string path;
   uint32_t period;
   File_PollCallback callback;
   void* clientData;
   bool keepPolling;
   std::vector<Snapshot> directories;
   Snapshot file{path};
   uint32_t remaining = period;
   bool removed = false;

   void Check() {
      bool changed = file.Renew(true);
      int error = file.Error();
      for (Snapshot& directory : directories) {
         if (!directory.Renew(false) || changed) continue;
         changed = true;
         error = directory.Error();
      }
      if (!changed) return;
      if (!keepPolling) removed = true;
      callback(path.c_str(), error, clientData);
   }
};

// One thread at a time, but callbacks may add and remove files.
class Poller {
public:
   static Poller& Get() {
      static Poller& poller = *new Poller;
      return poller;
   }

   void Init(File_PollSetTimer setTimer, File_PollRemoveTimer removeTimer) {
      _setTimer = setTimer;
      _removeTimer = removeTimer;
      _inCallback = false;
   }

   void Add(Watch watch) {
      _watches.push_front(std::move(watch));
      Watch const& added = _watches.front();
      if (!_armed || added.remaining < _armed->remaining) Arm(&added);
   }

   // The first that matches.
   template <class Predicate>
   bool Remove(Predicate matches) {
      auto const watch = std::find_if(_watches.begin(), _watches.end(), [&](Watch const& watch) {
         return !watch.removed && matches(watch);
      });
      if (watch == _watches.end()) return false;
      watch->removed = true;
      if (!_inCallback) FreeRemoved();
      return true;
   }

   void Elapse(uint32_t elapsed) {
      _inCallback = true;
      for (Watch& watch : _watches) {
         watch.remaining -= std::min(watch.remaining, elapsed);
         if (watch.removed || watch.remaining > 0) continue;
         watch.Check();
         watch.remaining = watch.period;
      }
      _inCallback = false;
      Disarm();
      FreeRemoved();
   }

private:
   static void OnTimer(unsigned elapsed) { Get().Elapse(elapsed); }

   void FreeRemoved() {
      if (_armed && _armed->removed) Disarm();
      _watches.remove_if([](Watch const& watch) { return watch.removed; });
      if (!_armed) ArmNext();
   }

   void ArmNext() {
      auto const next =
         std::min_element(_watches.begin(), _watches.end(),
                          [](Watch const& a, Watch const& b) { return a.remaining < b.remaining; });
      Arm(next == _watches.end() ? nullptr : &*next);
   }

   void Arm(Watch const* watch) {
      Disarm();
      if (!watch || watch->remaining == 0) return;
      _armed = watch;
      _delay = watch->remaining;
      _setTimer(OnTimer, _delay, _delay);
   }

   void Disarm() {
      if (_armed) _removeTimer(OnTimer, _delay);
      _armed = nullptr;
   }

   std::list<Watch> _watches;
   Watch const* _armed = nullptr;  // whose turn the timer waits for
   uint32_t _delay = 0;            // as the timer was told
   bool _inCallback = false;
   File_PollSetTimer _setTimer = nullptr;
   File_PollRemoveTimer _removeTimer = nullptr;
};

// From the file's own up to the root, each with its final slash.
std::vector<Snapshot> DirectoriesAbove(std::string path) {
   std::vector<Snapshot> directories;
   for (size_t slash; (slash = path.rfind('/')) != path.npos; path.resize(slash)) {
      path.resize(slash + 1);
      directories.emplace_back(path);
   }
   return directories;
}

}

void File_PollInit(File_PollSetTimer setTimer, File_PollRemoveTimer removeTimer) {
   Poller::Get().Init(setTimer, removeTimer);
   Log("File poll module initialized\n");
}

void File_PollExit() {
   while (Poller::Get().Remove([](Watch const&) { return true; })) {
   }
}

Bool File_PollAddFile(char const* path, uint32_t period, File_PollCallback callback,
                      void* clientData, Bool keepPolling) {
   Poller::Get().Add({path, period, callback, clientData, keepPolling, {}});
   return true;
}

Bool File_PollAddDirFile(char const* path, uint32_t period, File_PollCallback callback,
                         void* clientData, Bool keepPolling) {
   if (!path) return false;
   Poller::Get().Add({path, period, callback, clientData, keepPolling, DirectoriesAbove(path)});
   return true;
}

Bool File_PollRemoveFile(char const* path, uint32_t period, File_PollCallback callback) {
   return Poller::Get().Remove([=](Watch const& watch) {
      return watch.period == period && watch.callback == callback && watch.path == path;
   });
}

// Checks always run with the rights of the host program's timer.
void File_PollImpersonateOnCheck(Bool) {}
