#pragma once

#include <string>

#include <tavrik/object.h>
#include <tavrik/ref.h>
#include <tavrik/system/authToken.h>

namespace Tavrik::Authorize {

// What a directory knew of a user or a group when it was asked.
class TAVRIK_API UserInfo : public virtual Object {
public:
   virtual std::string GetName() = 0;
   virtual std::string GetFullName() = 0;
   virtual bool IsGroupData() = 0;
};

class TAVRIK_API UserInfoBase : public virtual UserInfo {};

// The users and groups that entries can name. The authorization manager asks it under its lock: a
// directory must not call the manager.
class TAVRIK_API UserDirectory : public virtual Object {
public:
   // `token` becomes the user's, or null when the login is refused.
   virtual void Authenticate(std::string& user, char const* password,
                             Ref<System::AuthTokenHelper>& token) = 0;
   // Who becomes the administrator of a system that has none.
   virtual void GetDefaultPrincipal(std::string& name, bool& isGroup) = 0;
   // The name as it is to be stored. Throws like GetUserInfo.
   virtual std::string NormalizeUserName(std::string const& name, bool isGroup) = 0;
   // Empty when there is none.
   virtual std::string GetUserFullName(std::string const& name, bool isGroup) = 0;
   virtual std::string GetUserFullName(System::AuthTokenHelper* token) = 0;
   // AuthUserNotFoundException only when it is certain that there is no such account, since stored
   // entries are deleted on that answer; AuthUserUnresolvedException when it can't be told now.
   virtual void GetUserInfo(std::string const& name, bool isGroup, Ref<UserInfo>& out) = 0;
   virtual bool IsUserEqual(std::string const& a, std::string const& b) = 0;
   // The token is null for a user who has logged in without one. AuthUserException counts as "no";
   // any other error ends the login or the check that has asked. While GetUserInfo can't tell about
   // the group, a "no" ends no membership of a user who is logged in.
   virtual bool IsGroupMember(UserInfo* group, std::string const& user,
                              System::AuthTokenHelper* token) = 0;
};

}
