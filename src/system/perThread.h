#pragma once

#include <tavrik/system/thread.h>
#include <tavrik/system/tls.h>

namespace Tavrik::System {

// A component's own object in every thread that asks for one. It ends with its thread. Declare it
// static: the slot is never given back.
template <class T>
class PerThread {
public:
   // Null when the calling thread has none.
   T* Find() const { return dynamic_cast<T*>(GetThisThread()->GetTls(_key)); }
   // Null lets the object go.
   void Set(T* object) const { GetThisThread()->SetTls(_key, object); }

   T& Get() const {
      if (T* found = Find()) return *found;
      T* made = new T;
      Set(made);
      return *made;
   }

private:
   TlsKey const _key = ReserveTlsKey();
};

}
