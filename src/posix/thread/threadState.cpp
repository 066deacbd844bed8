/*
 * Keeps a thread's labels in a fixed buffer that other threads can read while it changes. The
 * buffer has one writer and no lock: a Change raises _started before the bytes are touched and
 * _ended after them, and CopyState keeps its copy only if the two agree. Labels lie one after the
 * other, each with its closing zero, and _positionPointers remembers where each began. A registry
 * of weak references finds the states of all threads; a state enters it with its first reference
 * and leaves it in its destructor.
 */
#include <tavrik/system/threadState.h>

#include <cstring>
#include <memory>

#include <tavrik/assert.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/mutex.h>
#include <tavrik/system/thread.h>

#include "system/perThread.h"

namespace Tavrik::System {

namespace {

class ThreadStateRegistry : public LockableObjectImpl {
public:
   struct Entry {
      int64_t threadId;
      WeakRef<ThreadState> state;
   };

   static ThreadStateRegistry& GetInstance() {
      static auto* const registry = new ThreadStateRegistry;  // threads may outlive main
      return *registry;
   }

   void InsertThreadState(ThreadState* state) {
      // The id is that of the thread that takes the first reference to the state.
      Entry entry = {GetThreadId(), WeakRef<ThreadState>(state)};
      Guard guard(*this);
      _states.emplace(state, entry);
   }

   void RemoveThreadState(ThreadState* state) {
      Guard guard(*this);
      _states.erase(state);
   }

   void CopyThreadStates(std::map<int64_t, std::list<std::string>>& out, unsigned tries) {
      auto buffer = std::make_unique<ThreadState::Buffer>();
      // Works on a copy, without the lock: CopyState may sleep, and if `state` turns out to be the
      // last reference, its destructor erases from the map.
      for (Entry const& entry : CopyEntries()) {
         Ref<ThreadState> state;
         if (!entry.state.Promote(state)) continue;
         // A thread without labels still gets an entry, with an empty list.
         std::list<std::string>& labels = out[entry.threadId];
         if (!state->CopyState(labels, tries, *buffer))
            labels.push_back("Failed to read thread state");
      }
   }

private:
   std::vector<Entry> CopyEntries() {
      Guard guard(*this);
      std::vector<Entry> entries;
      for (auto const& [state, entry] : _states) entries.push_back(entry);
      return entries;
   }

   std::map<ThreadState*, Entry> _states;
};

}

// A change as readers see it: whoever reads a byte of it also sees that it has started. That is why
// every byte is released and acquired; on this platform it costs nothing.
class ThreadState::Change {
public:
   // Between changes the counters are equal. From 7 and 7, _started goes to 8 here and _ended
   // follows in the destructor.
   explicit Change(ThreadState& state) : _state(state), _number(state._started + 1) {
      _state._started.store(_number, std::memory_order_relaxed);
   }
   Change(Change const&) = delete;
   Change& operator=(Change const&) = delete;
   ~Change() { _state._ended.store(_number, std::memory_order_release); }

private:
   ThreadState& _state;
   unsigned const _number;
};

ThreadState::~ThreadState() {
   ThreadStateRegistry::GetInstance().RemoveThreadState(this);
}

void ThreadState::FirstIncRef(std::type_info const& type) {
   WeakLinkableImpl::FirstIncRef(type);
   ThreadStateRegistry::GetInstance().InsertThreadState(this);
}

// CopyState skips zeros, so a cleared range shows no label.
void ThreadState::Clear(unsigned begin, unsigned end) {
   for (; begin < end; begin++) _labels[begin].store(0, std::memory_order_release);
}

unsigned ThreadState::Add(char const* label) {
   unsigned const index = _positionPointers.size();
   unsigned const used = _used;
   _positionPointers.push_back({true, used});
   // A full buffer still yields an index, so that the caller can pass it to Remove as usual.
   if (used == BufferSize) return index;

   // The cap makes an overlong label BufferSize + 1 long, which does not fit even an empty buffer.
   size_t const length = strnlen(label, BufferSize) + 1;
   Change change(*this);
   if (length <= BufferSize - used) {
      for (size_t i = 0; i < length; i++)
         _labels[used + i].store(label[i], std::memory_order_release);
      _used.store(used + length, std::memory_order_release);
   } else {
      // The rest may hold bytes of labels removed earlier, since Remove just lowers _used for the
      // last ones. They would be read again if they were not cleared.
      Clear(used, BufferSize);
      _used.store(BufferSize, std::memory_order_release);
   }
   return index;
}

void ThreadState::Remove(unsigned index) {
   TAVRIK_ASSERT(index < _positionPointers.size());
   TAVRIK_ASSERT(_positionPointers[index].live);
   _positionPointers[index].live = false;
   Change change(*this);
   // Labels behind this one stay where they are, so its space is cleared but not yet given back.
   if (index + 1 < _positionPointers.size()) {
      Clear(_positionPointers[index].offset, _positionPointers[index + 1].offset);
      return;
   }
   // Also takes back the dead entries below. With "a", "bc" and "d" at 0, 2 and 5 and the first
   // two dead, removing "d" lowers _used to 5, 2 and 0.
   while (!_positionPointers.empty() && !_positionPointers.back().live) {
      _used.store(_positionPointers.back().offset, std::memory_order_release);
      _positionPointers.pop_back();
   }
}

bool ThreadState::CopyState(std::list<std::string>& out, unsigned tries, Buffer& buffer) const {
   for (; tries > 0; tries--) {
      // _ended has to be read before the bytes and _started after them; a change that overlaps the
      // copy then leaves them unequal.
      unsigned const ended = _ended.load(std::memory_order_acquire);
      unsigned const length = _used.load(std::memory_order_acquire);
      for (unsigned i = 0; i < length; i++) buffer[i] = _labels[i].load(std::memory_order_acquire);
      if (_started.load(std::memory_order_relaxed) != ended) {
         GetThisThread()->Sleep(1);
         continue;
      }

      // `out` is touched only now, so failed tries leave nothing in it.
      for (unsigned i = 0; i < length; i++) {
         if (!buffer[i]) continue;
         out.push_back(std::string(&buffer[i], strnlen(&buffer[i], length - i)));
         // Moves to the label's closing zero, which the loop then steps over.
         i += out.back().size();
      }
      if (length == BufferSize) out.push_back("Overflow");
      return true;
   }
   return false;
}

ThreadState* GetThreadState() {
   static PerThread<ThreadState> const state;
   return &state.Get();
}

unsigned AddThreadState(char const* label) {
   return GetThreadState()->Add(label);
}

void RemoveThreadState(unsigned index) {
   GetThreadState()->Remove(index);
}

void CopyThreadStates(std::map<int64_t, std::list<std::string>>& out, unsigned tries) {
   ThreadStateRegistry::GetInstance().CopyThreadStates(out, tries);
}

}
