#include <tavrik/weakLink.h>

#include <tavrik/system/guard.h>

namespace Tavrik {

using System::Guard;

bool WeakLinkImpl::Promote(Ref<Object>& out) {
   ObjectImpl* object;
   {
      Guard guard(_mutex);
      object = _object;
      // A plain count holds the object until it has a real reference. A count of 0 means that its
      // last reference has gone and its owner waits for this lock.
      if (object && object->_refCount.Add(1) == 0) {
         object->_refCount.Add(-1);
         object = nullptr;
      }
   }
   Ref<Object> promoted(object);
   if (object) object->_refCount.Add(-1);
   out.Swap(promoted);
   return object != nullptr;
}

void WeakLinkImpl::Detach() {
   Guard guard(_mutex);
   TAVRIK_ASSERT_TEXT(_object != nullptr, "_object != __null");
   _object = nullptr;
}

WeakLinkableImplPrivate::~WeakLinkableImplPrivate() = default;

void WeakLinkableImplPrivate::Init(ObjectImpl* object) {
   TAVRIK_ASSERT_TEXT(_link == nullptr, "__null == _link");
   _link = MakeRef<WeakLinkImpl>(object);
}

bool WeakLinkableImplPrivate::WeakDecRef(Atomic<int>& count) {
   if (count.Add(-1) != 1) return false;
   _link->Detach();
   return true;
}

}
