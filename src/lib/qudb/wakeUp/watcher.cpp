/*
 * Turns a wake-up from any thread or process into calls of the registered functions on the threads
 * of a poll object. Each watcher owns a signal, a FIFO or an eventfd, which Add has the poll
 * object watch. Wakers mark a registration as pending and raise the signal; OnReadable then finds
 * the watcher by its id, and Dispatch runs the pending functions without the lock. The table of
 * open watchers holds a reference to each until CloseIfUnused.
 */
#include "lib/qudb/wakeUp/watcher.h"

#include <sys/eventfd.h>

#include <tavrik/lib/err.h>
#include <tavrik/lib/log.h>
#include <tavrik/lib/objectTable.h>

#include "lib/sync/fifo.h"
#include "lib/sync/holder.h"

namespace Tavrik::Qudb {

using System::Descriptor;

namespace {

// The open watchers of the process, locked.
class Watchers {
public:
   Watchers() { ObjectTable_Lock(Table()); }
   ~Watchers() { ObjectTable_Unlock(Table()); }

   void Insert(std::shared_ptr<Watcher> watcher, uint32_t* id) {
      ObjectTable_Insert(Table(), new std::shared_ptr(std::move(watcher)), id);
   }
   // Returns a share, so the watcher stays alive after the table is unlocked at the end of the
   // caller's expression.
   std::shared_ptr<Watcher> Find(uint32_t id) { return Slot(id) ? *Slot(id) : nullptr; }
   void Remove(uint32_t id) {
      delete Slot(id);
      ObjectTable_Remove(Table(), id);
   }

private:
   static ObjectTable* Table() {
      static ObjectTable* const table = ObjectTable_AllocTable();
      return table;
   }
   static std::shared_ptr<Watcher>* Slot(uint32_t id) {
      return static_cast<std::shared_ptr<Watcher>*>(ObjectTable_Lookup(Table(), id));
   }
};

// Opened for writing too, a FIFO neither reports an end nor raises SIGPIPE.
Descriptor MakeSignal(char const* fifo) {
   if (!*fifo) return Descriptor(eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC));
   // A FIFO left under this name would make mkfifo fail.
   unlink(fifo);
   if (mkfifo(fifo, 0600) != 0) return Descriptor();
   Descriptor signal = Lib::OpenFifo(fifo, O_RDWR);
   if (!signal.IsOpen()) unlink(fifo);
   return signal;
}

// A full FIFO is readable already.
bool Raise(Descriptor const& signal) {
   // Eight bytes, since an eventfd takes no less.
   uint64_t const one = 1;
   return write(signal.Get(), &one, sizeof one) > 0 || errno == EAGAIN;
}

void Drain(Descriptor const& signal) {
   char buffer[512];
   // A short read means empty: 70 wake-ups leave 560 bytes in a FIFO, read as 512 and 48. An
   // eventfd gives 8 bytes and ends the loop at once.
   while (read(signal.Get(), buffer, sizeof buffer) == sizeof buffer) {
   }
}

}

std::shared_ptr<Watcher> Watcher::Create(WaitEntry* entry, IQudbPoll* poll) {
   Descriptor signal = MakeSignal(entry->fifo);
   if (!signal.IsOpen()) return nullptr;
   auto const watcher = std::make_shared<Watcher>(entry, poll, std::move(signal));
   Watchers().Insert(watcher, &watcher->_id);
   entry->watcherId = watcher->_id;
   return watcher;
}

std::shared_ptr<Watcher> Watcher::Of(WaitEntry const* entry) {
   // The process heap goes with a fork, descriptors and all: its entries name no process.
   if (entry->process != 0 && entry->process != Lib::ThisProcess()) return nullptr;
   return Watchers().Find(entry->watcherId);
}

Watcher::Watcher(WaitEntry* entry, IQudbPoll* poll, Descriptor signal)
   : _poll(poll), _signal(std::move(signal)), _entry(entry) {
   _poll->AddRef(_poll);
}

Watcher::~Watcher() {
   _poll->Release(_poll);
}

int Watcher::Add(WQPoolRegistration* registration, QudbPollFn fn, void* data) {
   std::lock_guard const guard(_lock);
   // Arming comes first, so a refusal by the poll object leaves no call behind.
   if (int const result = Arm(); result < 0) return result;
   registration->serial = ++_lastSerial;
   _calls.emplace(_lastSerial, Call{registration, fn, data});
   return 0;
}

void Watcher::Remove(WQPoolRegistration const* registration) {
   std::lock_guard const guard(_lock);
   _calls.erase(registration->serial);
}

// The caller must hold a share in the watcher: the table's reference goes while _lock is still
// held. A null _entry marks the watcher as closed, for a second call here and for a Dispatch that
// comes late.
bool Watcher::CloseIfUnused() {
   std::lock_guard const guard(_lock);
   if (!_calls.empty() || !_entry) return false;
   if (_entry->armed) _poll->Unregister(_poll, QUDB_POLL_READ, OnReadable, PollData());
   if (*_entry->fifo) unlink(_entry->fifo);
   _entry = nullptr;
   Watchers().Remove(_id);
   return true;
}

// False means that no callback is running and the caller has to free the pool itself. Otherwise
// the last Dispatch to end does it from this copy.
bool Watcher::FreePoolAfterCallbacks(WQPool const& wqp) {
   std::lock_guard const guard(_lock);
   if (_dispatching == 0) return false;
   _poolToFree = wqp;
   _poolToFree->ownsDescriptor = false;
   return true;
}

bool Watcher::WakeUp() {
   // Raised before the entry is armed, so that a poll object registered only now finds the signal
   // readable.
   if (!Raise(_signal)) return false;
   if (_entry->armed) return true;
   std::lock_guard const guard(_lock);
   return Arm() >= 0;
}

bool Watcher::WakeUpOtherProcess(WaitEntry* entry) {
   Descriptor const signal = Lib::OpenFifo(entry->fifo, O_RDWR);
   // Only the other process can register with its poll object, so an entry that isn't armed counts
   // as a failure here.
   if (signal.IsOpen() && Raise(signal)) return entry->armed;
   int const error = errno;
   if (!entry->isFailureLogged.exchange(1)) {
      Warning("WQPool: can't wake process %d through %s: %s (%d)\n", Lib::IdOf(entry->process),
              entry->fifo, Err_ErrString(), error);
   }
   return false;
}

int Watcher::Arm() {
   if (_entry->armed) return 0;
   int const result = _poll->Register(_poll, QUDB_POLL_READ, OnReadable, PollData(), _signal.Get());
   _entry->armed = result >= 0;
   return result;
}

// Some poll objects call only once for each registration. A waker who still sees the entry armed
// when this fails has set its mark before the walk that follows.
void Watcher::Renew() {
   // Drained before the walk over the calls: a signal raised during the walk stays readable and
   // brings another Dispatch.
   Drain(_signal);
   if (!_entry->armed) return;
   _poll->Unregister(_poll, QUDB_POLL_READ, OnReadable, PollData());
   int const result = _poll->Register(_poll, QUDB_POLL_READ, OnReadable, PollData(), _signal.Get());
   if (result >= 0) return;
   _entry->armed = false;
   Warning("WQPool: the poll object refuses to watch for wake-ups (%d)\n", result);
}

// Newest first.
Watcher::Call const* Watcher::TakePending(uint64_t& before) {
   // Steps back from the first serial not below before: with serials 2, 5 and 7 and before at 5,
   // it starts at 2. Searching by serial lets the map change between calls, and registrations
   // added during the walk are left to the next signal.
   for (auto at = std::reverse_iterator(_calls.lower_bound(before)); at != _calls.rend(); ++at) {
      std::atomic<uint32_t>& pending = at->second.registration->pending;
      // The exchange lets only one of several dispatching threads take the mark.
      if (pending && pending.exchange(0)) {
         before = at->first;
         return &at->second;
      }
   }
   return nullptr;
}

void Watcher::OnReadable(void* id) {
   // The poll object holds an id, not a pointer, so a late call for a closed watcher finds
   // nothing. The table is unlocked before Dispatch takes _lock; CloseIfUnused locks them in the
   // opposite order.
   auto const watcher = Watchers().Find(uint32_t(reinterpret_cast<uintptr_t>(id)));
   if (watcher) watcher->Dispatch();
}

void Watcher::Dispatch() {
   std::unique_lock guard(_lock);
   if (!_entry) return;
   ++_dispatching;
   Renew();
   for (uint64_t before = UINT64_MAX; Call const* pending = TakePending(before);) {
      // Copied, because the function may remove its own registration and with it the map's
      // element.
      Call const call = *pending;
      guard.unlock();
      call.fn(call.data);
      guard.lock();
   }
   // Dispatches can overlap, so only the last one out frees the pool, after giving up the lock.
   if (--_dispatching > 0 || !_poolToFree) return;
   WQPool wqp = *_poolToFree;
   guard.unlock();
   FinishFreeing(&wqp);
}

}
