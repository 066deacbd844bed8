#pragma once

#include <string>
#include <typeinfo>

#include <tavrik/api.h>
#include <tavrik/atomic.h>

namespace Tavrik {

class Scoreboard;

// What every interface of the library derives from, virtually. Objects are owned through Ref.
class TAVRIK_API Object {
public:
   virtual void IncRef() = 0;
   // May destroy the object: the caller must not touch it afterwards.
   virtual void DecRef() = 0;
   // A short text that names the object.
   virtual std::string ToString() = 0;

protected:
   ~Object() = default;
};

// The base of every implementation. An object starts with the count 0; its first reference brings
// it into the scoreboard, its last one destroys it. References may be taken and dropped on any
// thread. An object that never receives a reference may be a member or a local variable.
//
// Never make a Ref (or a functor) to `this` in a constructor: the temporary would be the only
// reference, and its end would delete the half-built object.
class TAVRIK_API ObjectImpl : public virtual Object {
public:
   ObjectImpl() = default;
   // A copy is an object of its own: the count is not copied.
   ObjectImpl(ObjectImpl const&) : Object() {}
   ObjectImpl& operator=(ObjectImpl const&) { return *this; }

   void IncRef() override;
   void DecRef() override;
   // "[type:address]"; never throws.
   std::string ToString() override;
   virtual ~ObjectImpl();

   // Hooks on the 0-to-1 and the 1-to-0 transition, with the type of the complete object. Whoever
   // overrides one calls the base version.
   virtual void FirstIncRef(std::type_info const& type);
   virtual void FinalDecRef(std::type_info const& type);

   // Appends the text dump of the live-object counts, if any object was ever referenced.
   static void GetScores(std::string& out);

protected:
   // Ends the life of an object whose last reference has gone.
   void Destroy();

   Atomic<int> _refCount;

   friend class WeakLinkImpl;
};

// Null until the first object of the process was referenced; it then lives until the process ends.
TAVRIK_API Scoreboard* GetScoreboard();

// Throws TypeMismatchException carrying the object's text.
[[noreturn]] TAVRIK_API void ThrowTypeMismatch(Object* object);

// The down-cast that is tested. Null stays null.
template <class T>
T* NarrowToType(Object* object) {
   if (!object) return nullptr;
   if (T* narrowed = dynamic_cast<T*>(object)) return narrowed;
   ThrowTypeMismatch(object);
}

}
