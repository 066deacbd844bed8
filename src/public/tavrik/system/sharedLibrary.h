#pragma once

#include <string>

#include <tavrik/object.h>

namespace Tavrik::System {

// A library that can be loaded at run time, or, made for an empty path, the running program itself.
// One thread at a time. What is loaded stays so until Unload, also when the object has gone.
class TAVRIK_API SharedLibrary : public virtual Object {
public:
   virtual std::string GetBinaryPath() = 0;  // absolute
   // Binds every symbol at once and offers them to libraries that are loaded later. Each Load needs
   // an Unload of its own.
   virtual void Load() = 0;
   // NotInitializedException when nothing is loaded.
   virtual void Unload() = 0;
   // The address of a symbol; NotFoundException when there is none of that name.
   virtual void* GetEntryPoint(std::string const& name) = 0;
};

}
