// The manager's logins and logouts.

#include <tavrik/assert.h>
#include <tavrik/authorize/authorizeManager.h>
#include <tavrik/finally.h>

#include "authorize/userCache.h"

namespace Tavrik::Authorize {

using System::Guard;

static Ref<SessionAuthData> GetAuthData(Session* session) {
   // The session must exist, but it may have no login, and then the result is null.
   TAVRIK_ASSERT_TEXT(session, "session != __null");
   Ref<SessionAuthData> data;
   session->GetAuthData(data);
   return data;
}

bool AuthorizeManager::AddConnection(Session* session, std::string const& user,
                                     Ref<System::AuthTokenHelper> token, bool unrestricted) {
   // Declared before the guard, so that on leaving, the lock is freed first, then the old login is
   // told, and last this reference goes.
   Ref<SessionAuthData> previous;
   // A login of another manager needs that one's lock.
   Finally releaseForeign([&] {
      if (auto* login = AuthorizeSessionObject::From(previous.Get())) login->SessionClosed();
   });
   Guard guard(*this);
   previous = GetAuthData(session);
   auto* const replaced = AuthorizeSessionObject::From(previous.Get());
   if (replaced && replaced->GetUserData(*_userCache)) replaced->Release();

   Ref<UserData> userData;
   if (!unrestricted) {
      // A user already known keeps the existing data and tree; the token passed in is used only
      // for a new one.
      userData = _userCache->Get(user);
      if (!userData) userData = MakeRef<UserData>(user, token.Get());
      if (!userData->GetTree()) ComputePermissionTree(*userData);
   }
   // Without restriction there is no user data, so the order of the two tests matters.
   bool const hasRootAccess = unrestricted || userData->GetTree()->HasRootAccess();

   auto const login = MakeRef<AuthorizeSessionObject>(user, _userCache.Get(), userData.Get());
   if (userData) _userCache->Register(*userData);
   // Undoes the login if SetAuthData throws or the session turns out to be closed.
   Finally release([&] { login->Release(); });
   session->SetAuthData(login.Get());
   // A session that has closed meanwhile will tell nobody any more.
   if (!session->IsClosed()) release.Dismiss();
   return hasRootAccess;
}

void AuthorizeManager::RemoveConnection(Session* session) {
   Ref<SessionAuthData> const data = GetAuthData(session);
   // Nothing to end for a session that never logged in.
   if (!data) return;
   data->SessionClosed();
   auto* const login = AuthorizeSessionObject::From(data.Get());
   if (login && login->IsUnrestricted()) login->Release();
}

std::string AuthorizeManager::GetUser(Session* session) {
   Ref<SessionAuthData> const data = GetAuthData(session);
   // Empty without a login, and also when the session's data is of another kind.
   return AuthorizeSessionObject::From(data.Get()) ? data->GetUser() : std::string();
}

void AuthorizeManager::GetAuthToken(std::string const& user, Ref<System::AuthTokenHelper>& out) {
   // Taken before the lock, so the old token is let go after it is freed. An unknown user leaves
   // the result null.
   Ref<System::AuthTokenHelper> const replaced = std::move(out);
   Guard guard(*this);
   if (UserData const* userData = _userCache->Get(user)) out = userData->GetToken();
}

void AuthorizeManager::ClearUserCaches() {
   Guard guard(*this);
   _userCache->ClearCaches();
}

}
