#include <tavrik/authorize/userDirectoryPosix.h>

#include <algorithm>

#include <tavrik/finally.h>
#include <tavrik/service/app.h>
#include <tavrik/stringUtil.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/nativeMutex.h>

#include "main/logger/loggedText.h"
#include "posix/user/accountLookUp.h"

namespace Tavrik::Authorize {

using System::Guard;

namespace {

std::string TextOf(char const* field) {
   return field ? field : "";
}

bool IsLoginShell(std::string_view shell) {
   return shell != "/bin/false" && shell != "/sbin/nologin";
}

template <class Record, class Key, class Row>
int ReadRecord(int (*query)(Key, Row*, char*, size_t, Row**), std::type_identity_t<Key> key,
               Ref<UserInfoBase>& out) {
   Row row;
   std::unique_ptr<char[]> texts;
   int const error = System::LookUpAccount(query, key, row, texts);
   if (!error) out = MakeRef<Record>(row);
   return error;
}

bool IsWorthLogging(int error) {
   return error != 0 && error != ERANGE;
}

bool MeansNoRow(int error) {
   return error == ENOENT || error == ESRCH;
}

// A listing has one position for the whole process, and there may be several directories.
System::NativeMutex& GetListingLock() {
   static auto* const lock = new System::NativeMutex;
   return *lock;
}

bool Contains(char const* field, std::string const& lowerCase) {
   return StringUtil::ToLower(TextOf(field)).find(lowerCase) != std::string::npos;
}

bool Lists(UserInfoBase& group, std::string const& user) {
   auto const& members = dynamic_cast<GroupDataInfoPosix&>(group).GetMembers();
   return std::ranges::find(members, user) != members.end();
}

}

UserDataInfoPosix::UserDataInfoPosix(passwd const& row)
   : _uid(row.pw_uid),
     _gid(row.pw_gid),
     _name(TextOf(row.pw_name)),
     _fullName(TextOf(row.pw_gecos)),
     _homeDirectory(TextOf(row.pw_dir)),
     _shellAccess(row.pw_shell && IsLoginShell(row.pw_shell)) {}

GroupDataInfoPosix::GroupDataInfoPosix(group const& row)
   : _gid(row.gr_gid), _name(TextOf(row.gr_name)) {
   for (char** member = row.gr_mem; member && *member; ++member) _members.emplace_back(*member);
}

UserDirectoryPosix::UserDirectoryPosix(std::string const& defaultPrincipal, bool isGroup)
   : _defaultPrincipal(defaultPrincipal), _defaultPrincipalIsGroup(isGroup) {
   if (Service::Logger* const logger = Service::GetApp()->GetAppLogger())
      logger->CreateLogger("UserDirectory", _logger);
}

void UserDirectoryPosix::Authenticate(std::string& user, char const* password,
                                      Ref<System::AuthTokenHelper>& token) {
   token.Reset();
   if (!user.empty() && password) System::AuthenticateUser(user, password, token);
}

void UserDirectoryPosix::GetDefaultPrincipal(std::string& name, bool& isGroup) {
   name = _defaultPrincipal;
   isGroup = _defaultPrincipalIsGroup;
}

std::string UserDirectoryPosix::NormalizeUserName(std::string const& name, bool isGroup) {
   Ref<UserInfo> info;
   GetUserInfo(name, isGroup, info);
   return name;
}

std::string UserDirectoryPosix::GetUserFullName(std::string const& name, bool isGroup) {
   Ref<UserInfoBase> user;
   return !isGroup && GetUserData(name, user) ? user->GetFullName() : "";
}

std::string UserDirectoryPosix::GetUserFullName(System::AuthTokenHelper* token) {
   passwd const* const row = token ? token->GetToken() : nullptr;
   return row ? TextOf(row->pw_gecos) : "";
}

void UserDirectoryPosix::GetUserInfo(std::string const& name, bool isGroup, Ref<UserInfo>& out) {
   if (name.empty()) throw AuthUserNotFoundException(name, isGroup);
   Ref<UserInfoBase> record;
   int const error = LookUpWarily(name, isGroup, record);
   if (MeansNoRow(error)) throw AuthUserNotFoundException(name, isGroup);
   if (error) throw AuthUserUnresolvedException(name, isGroup);
   out = record;
}

bool UserDirectoryPosix::IsGroupMember(UserInfo* group, std::string const& user,
                                       System::AuthTokenHelper*) {
   if (!dynamic_cast<GroupDataInfoPosix*>(group)) return false;
   Ref<UserInfoBase> current;
   int const error = LookUpWarily(group->GetName(), true, current);
   // Any client can use up the descriptors, and "no" would free the user of the group's NoAccess.
   if (System::IsShortage(error)) throw AuthUserUnresolvedException(group->GetName(), true);
   return !error && Lists(*current, user);
}

int UserDirectoryPosix::LookUpWarily(std::string const& name, bool isGroup,
                                     Ref<UserInfoBase>& out) {
   int error = LookUp(name, isGroup, out);
   for (int repetitions = 3; MeansNoRow(error); --repetitions) {
      if (!System::HasRoomForLookUp())
         error = EMFILE;
      else if (repetitions > 0)
         error = LookUp(name, isGroup, out);
      else
         break;
   }
   LogFailure(name, isGroup, error);
   return error;
}

int UserDirectoryPosix::LookUp(std::string const& name, bool isGroup, Ref<UserInfoBase>& out) {
   if (name.find('\0') != std::string::npos) return ENOENT;  // the system would read another name
   Guard guard(*this);
   return isGroup ? ReadRecord<GroupDataInfoPosix>(getgrnam_r, name.c_str(), out)
                  : ReadRecord<UserDataInfoPosix>(getpwnam_r, name.c_str(), out);
}

void UserDirectoryPosix::LogFailure(std::string const& name, bool isGroup, int error) {
   if (!IsWorthLogging(error)) return;
   TAVRIK_LOG(_logger, warning,
              isGroup ? "Group lookup failed for '%1'" : "User lookup failed for '%1'",
              LoggedText(name));
}

bool UserDirectoryPosix::GetData(std::string const& name, bool isGroup, Ref<UserInfoBase>& out) {
   if (name.empty()) return false;
   int const error = LookUp(name, isGroup, out);
   LogFailure(name, isGroup, error);
   return !error;
}

bool UserDirectoryPosix::GetUserData(std::string const& name, Ref<UserInfoBase>& out) {
   return GetData(name, false, out);
}

bool UserDirectoryPosix::GetGroupData(std::string const& name, Ref<UserInfoBase>& out) {
   return GetData(name, true, out);
}

bool UserDirectoryPosix::GetUserData(int uid, Ref<UserInfoBase>& out) {
   Guard guard(*this);
   int const error = ReadRecord<UserDataInfoPosix>(getpwuid_r, uid, out);
   if (IsWorthLogging(error)) TAVRIK_LOG(_logger, warning, "User lookup failed for uid '%1'", uid);
   return !error;
}

bool UserDirectoryPosix::GetGroupData(int gid, Ref<UserInfoBase>& out) {
   Guard guard(*this);
   int const error = ReadRecord<GroupDataInfoPosix>(getgrgid_r, gid, out);
   if (IsWorthLogging(error)) TAVRIK_LOG(_logger, warning, "Group lookup failed for gid '%1'", gid);
   return !error;
}

void UserDirectoryPosix::SearchUserData(std::string const& filter, RefList<UserInfoBase>& out) {
   std::string const wanted = StringUtil::ToLower(filter);
   Guard guard(*this);
   Guard listing(GetListingLock());
   setpwent();
   Finally end([] { endpwent(); });
   while (passwd const* row = getpwent())
      if (Contains(row->pw_name, wanted) || Contains(row->pw_gecos, wanted))
         out.push_back(MakeRef<UserDataInfoPosix>(*row));
}

void UserDirectoryPosix::SearchGroupData(std::string const& filter, RefList<UserInfoBase>& out) {
   std::string const wanted = StringUtil::ToLower(filter);
   Guard guard(*this);
   Guard listing(GetListingLock());
   setgrent();
   Finally end([] { endgrent(); });
   while (group const* row = getgrent())
      if (Contains(row->gr_name, wanted)) out.push_back(MakeRef<GroupDataInfoPosix>(*row));
}

RefList<UserInfoBase> UserDirectoryPosix::Search(std::string const& text, bool exactMatch,
                                                 bool isGroup) {
   RefList<UserInfoBase> found;
   if (exactMatch) {
      if (Ref<UserInfoBase> record; GetData(text, isGroup, record)) found.push_back(record);
   } else if (isGroup) {
      SearchGroupData(text, found);
   } else {
      SearchUserData(text, found);
   }
   return found;
}

void UserDirectoryPosix::SearchUsers(Optional<std::string> const& domain,
                                     std::string const& searchText,
                                     Optional<std::string> const& belongsToGroup,
                                     Optional<std::string> const& belongsToUser, bool exactMatch,
                                     bool findUsers, bool findGroups, UserResultPosix& result) {
   if (domain) throw NotSupportedException();
   Ref<UserInfoBase> owningGroup, member;
   if (belongsToGroup && !GetGroupData(*belongsToGroup, owningGroup))
      throw AccountNotFoundException(*belongsToGroup);
   if (belongsToUser && !GetUserData(*belongsToUser, member))
      throw AccountNotFoundException(*belongsToUser);

   RefList<UserInfoBase> users, groups;
   if (findUsers && !belongsToUser) users = Search(searchText, exactMatch, false);
   if (findGroups && !belongsToGroup) groups = Search(searchText, exactMatch, true);

   for (auto const& record : users) {
      auto& user = dynamic_cast<UserDataInfoPosix&>(*record);
      if (!owningGroup || Lists(*owningGroup, user.GetName()))
         result.AddResult(user.GetName(), user.GetFullName(), false, user.GetUID(),
                          user.HasShellAccess());
   }
   for (auto const& record : groups) {
      auto& group = dynamic_cast<GroupDataInfoPosix&>(*record);
      if (!belongsToUser || Lists(group, *belongsToUser))
         result.AddResult(group.GetName(), "", true, group.GetGID(), std::nullopt);
   }
}

}
