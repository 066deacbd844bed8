#pragma once

#include <string>

#include <tavrik/object.h>

namespace Tavrik::Service {

// Implemented by plug-in libraries.
class TAVRIK_API Plugin : public virtual Object {
public:
   // Read once, when the plug-in is loaded: the name it is known by.
   virtual std::string GetName() = 0;
   // These two are never called; they keep the order of the others.
   virtual void Reserved1() {}
   virtual void Reserved2() {}
   // Right after loading, before the next plug-in is loaded. They come in the order of their names
   // in the settings, wherever they stand in the file.
   virtual void Init() = 0;
   // After all plug-ins have been loaded.
   virtual void Start() = 0;
   // The first that a plug-in hears of the end. True when it has finished, waiting for that at most
   // `timeout` microseconds. Asked again and again until it says so. The thread pool is stopping by
   // then: don't wait for timers and work items that haven't begun, they may never run.
   virtual bool WaitShutdown(long long timeout) = 0;
};

// What a plug-in library exports as `extern "C" TAVRIK_API` under the name "TavrikPluginEntry", or
// under the plug-in's name from the settings: WebAccessPluginEntry for "webAccess". It creates the
// plug-in and hands it over with one reference taken; the first two arguments are always null.
//
// A plug-in may also be linked into the host program. That needs a name of its own, and a program
// that exports its symbols (ENABLE_EXPORTS in CMake).
using PluginEntry = void(void*, void*, Plugin** plugin);

}
