#pragma once

#include <string>

#include <tavrik/object.h>
#include <tavrik/ref.h>

namespace Tavrik::System {

class AuthTokenHelper;

// What is known of one end of a stream. The type that a caller asks for selects the kind.
class TAVRIK_API BindingInfo : public virtual Object {};

class TAVRIK_API TCPBindingInfo : public virtual BindingInfo {
public:
   virtual std::string GetAddress() = 0;
   virtual int GetPort() = 0;
};

// The user is the peer process's, as the kernel tells it.
class TAVRIK_API NamedPipeBindingInfo : public virtual BindingInfo {
public:
   virtual std::string GetPipeName() = 0;
   virtual std::string GetUserName() = 0;
   virtual void GetAuthToken(Ref<AuthTokenHelper>& out) = 0;
};

}
