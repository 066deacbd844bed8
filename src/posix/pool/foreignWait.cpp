/*
 * Keeps a list of the streams that threads wait on, so that another thread can end those waits.
 * Each ForeignWait is in the list from its constructor to its destructor, and CloseAll closes the
 * streams of one kind.
 */
#include "posix/pool/foreignWait.h"

#include <new>
#include <vector>

#include <tavrik/system/guard.h>
#include <tavrik/system/nativeMutex.h>

#include "main/logger/defaultLogger.h"

namespace Tavrik::System {

namespace {

struct Waits {
   NativeMutex lock;
   std::vector<ForeignWait const*> all;
};

// Never destroyed: threads may outlive main. A pool that ends needs it, with or without memory.
Waits& TheWaits() {
   alignas(Waits) static char place[sizeof(Waits)];
   static Waits& waits = *new (place) Waits;
   return waits;
}

}

ForeignWait::ForeignWait(Stream& stream, Kind kind) : _stream(&stream), _kind(kind) {
   Guard guard(TheWaits().lock);
   TheWaits().all.push_back(this);
}

ForeignWait::~ForeignWait() {
   Guard guard(TheWaits().lock);
   std::erase(TheWaits().all, this);
}

void ForeignWait::CloseAll(Kind kind) {
   // References keep the streams alive once the lock is released. Closing comes after that, since
   // a wait that ends needs the lock in its destructor.
   RefVector<Stream> streams;
   {
      Guard guard(TheWaits().lock);
      for (ForeignWait const* wait : TheWaits().all)
         if (wait->_kind == kind) streams.push_back(wait->_stream);
   }
   for (Ref<Stream> const& stream : streams) {
      try {
         stream->Close();
      } catch (std::exception const& error) {
         TAVRIK_LOG(Service::HoldDefaultLogger(), warning, "Cannot close stream %1: %2", stream,
                    error.what());
      }
   }
}

}
