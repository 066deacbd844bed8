#pragma once

#include <set>
#include <string>

#include <tavrik/object.h>
#include <tavrik/ref.h>
#include <tavrik/system/mutex.h>
#include <tavrik/xml/node.h>

namespace Tavrik {

// What one request brings beside its body: named XML fragments and the client's user agent. Any
// thread; the fragments themselves have no lock.
class TAVRIK_API RequestContext : public virtual Object {
public:
   // False, and `out` is null, when there is nothing under that key.
   virtual bool LookupObject(std::string const& key, Ref<Xml::Node>& out) = 0;
   // Null removes. AlreadyExistsException when the key is taken: remove first.
   virtual void SetObject(std::string const& key, Xml::Node* object) = 0;
   // Adds to what `keys` holds.
   virtual void GetObjectKeys(std::set<std::string>& keys) = 0;
   virtual void SetUserAgent(std::string const& agent) = 0;
   virtual std::string GetUserAgent() = 0;
   // Removes the fragments; the user agent stays.
   virtual void Clear() = 0;
   virtual ~RequestContext() = default;
};

// All of a request context but its lock and its reference count, which System::LockableObjectImpl
// brings.
class TAVRIK_API RequestContextMixin : public virtual RequestContext,
                                       public virtual System::LockableObject {
public:
   bool LookupObject(std::string const& key, Ref<Xml::Node>& out) override;
   void SetObject(std::string const& key, Xml::Node* object) override;
   void GetObjectKeys(std::set<std::string>& keys) override;
   void SetUserAgent(std::string const& agent) override;
   std::string GetUserAgent() override;
   void Clear() override;

private:
   RefMap<std::string, Xml::Node> _objects;
   std::string _userAgent;
};

}
