#include <tavrik/requestContext.h>

#include <tavrik/system/guard.h>

#include "app/session/namedObjects.h"

namespace Tavrik {

bool RequestContextMixin::LookupObject(std::string const& key, Ref<Xml::Node>& out) {
   Ref<Xml::Node> found;
   {
      System::Guard guard(*this);
      found = FindNamedObject(_objects, key);
   }
   out = std::move(found);
   return bool(out);
}

void RequestContextMixin::SetObject(std::string const& key, Xml::Node* object) {
   Ref<Xml::Node> removed;
   System::Guard guard(*this);
   removed = SetNamedObject(_objects, key, object);
}

void RequestContextMixin::GetObjectKeys(std::set<std::string>& keys) {
   System::Guard guard(*this);
   for (auto const& [key, object] : _objects) keys.insert(key);
}

void RequestContextMixin::SetUserAgent(std::string const& agent) {
   System::Guard guard(*this);
   _userAgent = agent;
}

std::string RequestContextMixin::GetUserAgent() {
   System::Guard guard(*this);
   return _userAgent;
}

void RequestContextMixin::Clear() {
   RefMap<std::string, Xml::Node> removed;
   System::Guard guard(*this);
   removed.swap(_objects);
}

}
