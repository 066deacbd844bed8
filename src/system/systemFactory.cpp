/*
 * Holds the process-wide SystemFactory, made on first use unless one has been set. The global owns
 * one reference, and callers get borrowed pointers.
 */
#include <tavrik/system/systemFactory.h>

#include <atomic>
#include <typeinfo>

#include "posix/systemFactoryImpl.h"

namespace Tavrik::System {

// Never released: threads may outlive `main`.
static std::atomic<SystemFactory*> sFactory;

static SystemFactory* InstallDefaultFactory() {
   Ref<SystemFactory> made = MakeRef<SystemFactoryImpl>();
   // Taken before publishing, as other threads may use the factory at once. The loser of a race
   // drops it and returns the winner's, which the failed exchange has put into `installed`.
   made->IncRef();
   SystemFactory* installed = nullptr;
   if (sFactory.compare_exchange_strong(installed, made.Get())) return made.Get();
   made->DecRef();
   return installed;
}

SystemFactory* GetSystemFactory() {
   SystemFactory* factory = sFactory.load(std::memory_order_acquire);
   return factory ? factory : InstallDefaultFactory();
}

void SetSystemFactory(SystemFactory* factory) {
   if (factory) factory->IncRef();
   if (SystemFactory* previous = sFactory.exchange(factory)) previous->DecRef();
}

SystemFactory* GetHostsFactory() {
   SystemFactory& factory = *GetSystemFactory();
   return typeid(factory) == typeid(SystemFactoryImpl) ? nullptr : &factory;
}

}
