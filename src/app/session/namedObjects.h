#pragma once

#include <string>

#include <tavrik/exception.h>
#include <tavrik/ref.h>

// Objects that components keep under keys of their own. A key is never taken over: its object is
// removed first.
namespace Tavrik {

template <class T>
Ref<T> FindNamedObject(RefMap<std::string, T> const& objects, std::string const& key) {
   auto const found = objects.find(key);
   return found == objects.end() ? nullptr : found->second;
}

// A null object removes. Returns what has been removed, for the caller to drop without its lock.
template <class T>
Ref<T> SetNamedObject(RefMap<std::string, T>& objects, std::string const& key, T* object) {
   auto const found = objects.find(key);
   if (found == objects.end()) {
      if (object) objects.emplace(key, object);
      return nullptr;
   }
   if (object) throw AlreadyExistsException();
   Ref<T> removed = std::move(found->second);
   objects.erase(found);
   return removed;
}

}
