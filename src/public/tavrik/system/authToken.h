#pragma once

#include <pwd.h>

#include <tavrik/object.h>

namespace Tavrik::System {

// Stands for a user of the host.
class TAVRIK_API AuthTokenHelper : public virtual Object {
public:
   // The user's entry in the user database, valid as long as the token.
   virtual passwd const* GetToken() = 0;
};

}
