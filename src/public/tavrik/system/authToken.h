#pragma once

#include <pwd.h>

#include <string>

#include <tavrik/object.h>
#include <tavrik/ref.h>

namespace Tavrik::System {

// Stands for a user of the host.
class TAVRIK_API AuthTokenHelper : public virtual Object {
public:
   // The user's entry in the user database, valid as long as the token.
   virtual passwd const* GetToken() = 0;
};

// Asks the host whether the password is the user's, and may take seconds over it. `token` becomes
// the user's, or empty when the host refuses or can't tell. Throws NotInitializedException without
// a configured application. Any thread; one check runs at a time.
//
// So logins take turns, and PAM pauses for about 2 s after each refusal. One that peers can start
// belongs on a dedicated thread, which replies later: work items that wait for their logins soon
// hold up all others, and all timers.
TAVRIK_API void AuthenticateUser(std::string const& userName, char const* password,
                                 Ref<AuthTokenHelper>& token);

}
