#pragma once

#include <grp.h>
#include <pwd.h>

#include <string>
#include <vector>

#include <tavrik/authorize/authException.h>
#include <tavrik/authorize/userDirectory.h>
#include <tavrik/optional.h>
#include <tavrik/service/logger.h>
#include <tavrik/system/mutex.h>

namespace Tavrik::Authorize {

// Records never change; any thread may read them.
class TAVRIK_API UserInfoPosix : public UserInfoBase {
public:
   virtual int GetUID() = 0;  // -1 for a group
   virtual int GetGID() = 0;
};

class TAVRIK_API UserDataInfoPosix : public ObjectImpl, public virtual UserInfoPosix {
public:
   explicit UserDataInfoPosix(passwd const& row);

   std::string GetName() override { return _name; }
   // The whole comment field.
   std::string GetFullName() override { return _fullName; }
   bool IsGroupData() override { return false; }
   int GetUID() override { return _uid; }
   int GetGID() override { return _gid; }
   std::string const& GetHomeDirectory() const { return _homeDirectory; }
   // Whether the user has a shell other than "/bin/false" and "/sbin/nologin".
   bool HasShellAccess() const { return _shellAccess; }

private:
   int const _uid;
   int const _gid;
   std::string const _name;
   std::string const _fullName;
   std::string const _homeDirectory;
   bool const _shellAccess;
};

class TAVRIK_API GroupDataInfoPosix : public ObjectImpl, public virtual UserInfoPosix {
public:
   explicit GroupDataInfoPosix(group const& row);

   std::string GetName() override { return _name; }
   std::string GetFullName() override { return _name; }
   bool IsGroupData() override { return true; }
   int GetUID() override { return -1; }
   int GetGID() override { return _gid; }
   // Those that the group lists: having it as the primary group is no membership.
   std::vector<std::string> const& GetMembers() const { return _members; }

private:
   int const _gid;
   std::string const _name;
   std::vector<std::string> _members;
};

// Receives the results of a search, with no lock held. A group has an empty full name and no
// `shellAccess`.
class TAVRIK_API UserResultPosix {
public:
   virtual void AddResult(std::string name, std::string fullName, bool isGroup, int id,
                          Optional<bool> shellAccess) = 0;

protected:
   ~UserResultPosix() = default;
};

// The host's accounts, and PAM for passwords. Names are compared exactly. Nothing is cached. A row
// of more than 1 MiB counts as a look-up that has failed. Any thread.
//
// A process that runs out of descriptors is told "no such account" of accounts that exist. An
// account counts as gone only after several such answers with descriptors to spare: that makes the
// loss of its entries very unlikely, not impossible.
class TAVRIK_API UserDirectoryPosix : public System::LockableObjectImpl,
                                      public virtual UserDirectory {
public:
   // Logs to "UserDirectory"; NotInitializedException before the application is started.
   UserDirectoryPosix(std::string const& defaultPrincipal, bool isGroup);

   void Authenticate(std::string& user, char const* password,
                     Ref<System::AuthTokenHelper>& token) override;
   void GetDefaultPrincipal(std::string& name, bool& isGroup) override;
   std::string NormalizeUserName(std::string const& name, bool isGroup) override;
   std::string GetUserFullName(std::string const& name, bool isGroup) override;
   std::string GetUserFullName(System::AuthTokenHelper* token) override;
   void GetUserInfo(std::string const& name, bool isGroup, Ref<UserInfo>& out) override;
   bool IsUserEqual(std::string const& a, std::string const& b) override { return a == b; }
   // Reads the group again; false when that fails. But while the process is short of descriptors or
   // memory: AuthUserUnresolvedException. The token is not used.
   bool IsGroupMember(UserInfo* group, std::string const& user,
                      System::AuthTokenHelper* token) override;

   // False, with `out` as it was, when there is no such account or the look-up fails.
   bool GetUserData(std::string const& name, Ref<UserInfoBase>& out);
   bool GetUserData(int uid, Ref<UserInfoBase>& out);
   bool GetGroupData(std::string const& name, Ref<UserInfoBase>& out);
   bool GetGroupData(int gid, Ref<UserInfoBase>& out);

   // Append, in the database's order, the accounts whose name (or a user's full name) contains the
   // filter in any ASCII case. The position of getpwent() and getgrent() is the process's: the host
   // program must not use them meanwhile.
   void SearchUserData(std::string const& filter, RefList<UserInfoBase>& out);
   void SearchGroupData(std::string const& filter, RefList<UserInfoBase>& out);

   // Reports the users, then the groups, that are named `searchText` or, without `exactMatch`,
   // contain it. With `belongsToGroup` only members of that group, with `belongsToUser` only groups
   // of that user; AccountNotFoundException when either doesn't exist. NotSupportedException for
   // any domain. Without a free descriptor it finds nobody.
   void SearchUsers(Optional<std::string> const& domain, std::string const& searchText,
                    Optional<std::string> const& belongsToGroup,
                    Optional<std::string> const& belongsToUser, bool exactMatch, bool findUsers,
                    bool findGroups, UserResultPosix& result);

private:
   // 0, or the number of the error. The first makes sure of "no row", and logs a failure.
   int LookUpWarily(std::string const& name, bool isGroup, Ref<UserInfoBase>& out);
   int LookUp(std::string const& name, bool isGroup, Ref<UserInfoBase>& out);
   bool GetData(std::string const& name, bool isGroup, Ref<UserInfoBase>& out);
   void LogFailure(std::string const& name, bool isGroup, int error);
   RefList<UserInfoBase> Search(std::string const& text, bool exactMatch, bool isGroup);

   Ref<Service::Logger> _logger;
   std::string const _defaultPrincipal;
   bool const _defaultPrincipalIsGroup;
};

}
