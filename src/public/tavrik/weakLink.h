#pragma once

#include <utility>

#include <tavrik/assert.h>
#include <tavrik/object.h>
#include <tavrik/ref.h>
#include <tavrik/system/nativeMutex.h>

namespace Tavrik {

// Observes an object without keeping it alive. Any thread may promote or test at any time.
class TAVRIK_API WeakLink : public virtual Object {
public:
   // True with a new reference in `out` while the object lives; otherwise false and `out` is empty.
   virtual bool Promote(Ref<Object>& out) = 0;
   // The answer may be out of date when the caller looks at it.
   virtual bool IsDetached() const = 0;
};

class TAVRIK_API WeakLinkImpl : public ObjectImpl, public virtual WeakLink {
public:
   explicit WeakLinkImpl(ObjectImpl* object) : _object(object) {}

   bool Promote(Ref<Object>& out) override;
   bool IsDetached() const override { return !_object.load(std::memory_order_relaxed); }

private:
   friend class WeakLinkableImplPrivate;
   void Detach();

   std::atomic<ObjectImpl*> _object;  // written once, to null, under the mutex
   System::NativeMutex _mutex;
};

class TAVRIK_API WeakLinkable {
public:
   virtual void GetWeakLink(Ref<WeakLink>& out) = 0;

protected:
   ~WeakLinkable() = default;
};

class TAVRIK_API WeakLinkableImplPrivate {
public:
   WeakLinkableImplPrivate() = default;
   ~WeakLinkableImplPrivate();

   void Init(ObjectImpl* object);
   void GetLink(Ref<WeakLink>& out) { out = Ref<WeakLink>(_link); }
   // Drops one reference; true when it was the last one, and the link is then detached.
   bool WeakDecRef(Atomic<int>& count);

private:
   Ref<WeakLinkImpl> _link;
};

// The base of a weak-linkable class, over ObjectImpl or System::WaitableObjectImpl.
template <class T>
class WeakLinkableImpl : public T, public virtual WeakLinkable {
public:
   WeakLinkableImpl() { _weak.Init(this); }

   void DecRef() override {
      if (_weak.WeakDecRef(this->_refCount)) this->Destroy();
   }

   // Only for an object that somebody references.
   void GetWeakLink(Ref<WeakLink>& out) override {
      TAVRIK_ASSERT_TEXT(this->_refCount.Read() != 0, "0 != this->_refCount");
      _weak.GetLink(out);
   }

private:
   WeakLinkableImplPrivate _weak;
};

// A weak reference, held by value. Copies never reference the object.
template <class T>
class WeakRef {
public:
   WeakRef() = default;
   explicit WeakRef(T* object) { object->GetWeakLink(_link); }

   bool Promote(Ref<T>& out) const {
      Ref<Object> object;
      if (!_link || !_link->Promote(object)) {
         out.Reset();
         return false;
      }
      T* target = dynamic_cast<T*>(object.Get());
      TAVRIK_ASSERT_TEXT(target != nullptr, "out != __null");
      out.Reset(target);
      return true;
   }

   bool operator==(WeakRef const&) const = default;
   auto operator<=>(WeakRef const&) const = default;

private:
   Ref<WeakLink> _link;
};

}
