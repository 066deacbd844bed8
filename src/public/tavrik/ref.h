#pragma once

#include <compare>
#include <cstddef>
#include <deque>
#include <functional>
#include <list>
#include <map>
#include <set>
#include <type_traits>
#include <unordered_map>
#include <utility>
#include <vector>

namespace Tavrik {

// Owns one reference to an object, or is empty. Refs to one object may be used on different
// threads; one Ref may not.
template <class T>
class Ref {
public:
   Ref() noexcept = default;
   Ref(std::nullptr_t) noexcept {}
   Ref(T* object) : _ptr(object) {
      if (_ptr) _ptr->IncRef();
   }
   Ref(Ref const& other) : Ref(other._ptr) {}
   Ref(Ref&& other) noexcept : _ptr(std::exchange(other._ptr, nullptr)) {}
   template <class U>
      requires std::is_convertible_v<U*, T*>
   Ref(Ref<U> const& other) : Ref(static_cast<T*>(other.Get())) {}

   ~Ref() {
      if (T* last = std::exchange(_ptr, nullptr)) last->DecRef();
   }

   Ref& operator=(Ref other) noexcept {
      Swap(other);
      return *this;
   }

   // The new object is held before the old one is let go. The old one goes last of all: its
   // destructor may use or even end this Ref.
   void Reset(T* object = nullptr) {
      if (object == _ptr) return;
      Ref released(object);
      Swap(released);
   }

   void Swap(Ref& other) noexcept { std::swap(_ptr, other._ptr); }

   T* Get() const noexcept { return _ptr; }
   T* operator->() const noexcept { return _ptr; }
   T& operator*() const noexcept { return *_ptr; }
   explicit operator bool() const noexcept { return _ptr != nullptr; }

   template <class U>
   bool operator==(Ref<U> const& other) const noexcept {
      return _ptr == other.Get();
   }
   bool operator==(T const* other) const noexcept { return _ptr == other; }
   bool operator==(std::nullptr_t) const noexcept { return !_ptr; }
   std::strong_ordering operator<=>(Ref const& other) const noexcept {
      return std::compare_three_way()(_ptr, other._ptr);
   }

private:
   T* _ptr = nullptr;
};

// The one way to make an object: Ref<Writer> writer = MakeRef<StringWriterImpl>();
template <class T, class... Args>
Ref<T> MakeRef(Args&&... args) {
   return Ref<T>(new T(std::forward<Args>(args)...));
}

// Containers that hold a reference to each element.
template <class T>
using RefVector = std::vector<Ref<T>>;
template <class T>
using RefList = std::list<Ref<T>>;
template <class T>
using RefDeque = std::deque<Ref<T>>;
template <class T>
using RefSet = std::set<Ref<T>>;  // ordered by address
template <class K, class T>
using RefMap = std::map<K, Ref<T>>;
template <class K, class T, class Hash = std::hash<K>>
using RefHashMap = std::unordered_map<K, Ref<T>, Hash>;

}

template <class T>
struct std::hash<Tavrik::Ref<T>> {
   size_t operator()(Tavrik::Ref<T> const& ref) const noexcept {
      return std::hash<T*>()(ref.Get());
   }
};
