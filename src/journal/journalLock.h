#pragma once

#include <string>

namespace Tavrik::Service {

// The file layer's lock on a journal, taken with the patience that a recovery needs.
class JournalLock {
public:
   enum Mode { kRead, kWrite };

   JournalLock(std::string path, Mode mode);
   JournalLock(JournalLock const&) = delete;
   JournalLock& operator=(JournalLock const&) = delete;
   ~JournalLock();

   // The lock is held; or it is a reader's and can't be made, which must not stop a recovery.
   bool MayProceed() const { return _result == kHeld || (_result == kFailed && _mode == kRead); }

private:
   enum Result { kFailed = -1, kBusy = 0, kHeld = 1 };

   Result TryPatiently() const;

   std::string const _path;
   Mode const _mode;
   Result _result;
};

}
