#pragma once

#include <tavrik/object.h>
#include <tavrik/ref.h>

namespace Tavrik::System {

// The handle of something that will happen later: a timer or an I/O registration. Dropping the
// handle does not cancel.
class TAVRIK_API ScheduledItem : public virtual Object {
public:
   // Withdraws the item. A timer: true when its function will never run. An I/O registration: waits
   // for the poll thread, and its completion still runs once, with "Operation was canceled"; one
   // that has completed is not affected. Any thread but the poll thread.
   virtual bool Cancel() = 0;
   // An object of the caller's, kept with the handle. Not for two threads at once.
   virtual Object* GetData() = 0;
   virtual void SetData(Object* data) = 0;
};

class TAVRIK_API ScheduledItemMixin : public virtual ScheduledItem {
public:
   Object* GetData() override { return _data.Get(); }
   void SetData(Object* data) override { _data.Reset(data); }

private:
   Ref<Object> _data;
};

}
