#pragma once

#include <atomic>
#include <map>
#include <string>

#include <tavrik/atomic.h>
#include <tavrik/journal/baseJournal.h>
#include <tavrik/system/nativeMutex.h>

// What the kinds of journals share.
namespace Tavrik::Service {

constexpr size_t kMaxRecordSize = 8192;

// Stores the entry behind its operation code. `textSize` is the length of all its texts.
void AppendEntry(JrnlPersistenceProvider& provider, BaseJrnlEntry& entry, size_t textSize = 0,
                 size_t limit = kMaxRecordSize);

// The journals that are open in this process. A journal enters in its constructor, before anybody
// owns it, and drops its references under the lock: while that is held, a count above 0 stays so.
struct JournalRegistry {
   struct Entry {
      BaseJournal* journal;
      Atomic<int> const* references;
   };

   // Never destroyed.
   static JournalRegistry& Get();

   std::atomic<bool> isInitialized = false;
   System::NativeMutex _jrnlMapMutex;
   std::map<std::string, Entry> _jrnlMap;
};

}
