#include "posix/user/impersonatorPosix.h"

#include <grp.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <vector>

#include <tavrik/lib/id.h>
#include <tavrik/system/systemException.h>

#include "posix/user/accountLookUp.h"
#include "posix/user/authTokenHelperPosix.h"
#include "system/factoryParts.h"

namespace Tavrik::System {

namespace {

// The C library's function changes every thread, and ends the process when they don't all agree.
int SetGroupsOfThisThread(std::vector<gid_t> const& groups) {
#ifdef SYS_setgroups32
   return syscall(SYS_setgroups32, groups.size(), groups.data());
#else
   return syscall(SYS_setgroups, groups.size(), groups.data());
#endif
}

// Throws when some may be missing: the thread could then do what those groups are denied.
std::vector<gid_t> GroupsOf(passwd const& user) {
   if (!HasRoomForLookUp()) throw SystemException(EMFILE);
   std::vector<gid_t> groups;
   int count = 32;
   do {
      if (size_t(count) <= groups.size()) throw SystemException(ENOMEM);
      groups.resize(count);
      errno = 0;
   } while (getgrouplist(user.pw_name, user.pw_gid, groups.data(), &count) < 0);
   if (IsShortage(errno)) throw SystemException(errno);
   if (!HasRoomForLookUp()) throw SystemException(EMFILE);
   groups.resize(count);
   return groups;
}

// What a thread takes over from a user: looked up in full before the thread changes at all.
class Identity {
public:
   explicit Identity(Ref<AuthTokenHelper> const& token)
      : _token(token), _user(*token->GetToken()), _groups(GroupsOf(_user)) {
      // To the system this id means "no change": the thread would stay the superuser.
      if (_user.pw_uid == uid_t(-1)) throw SystemException(EINVAL);
   }

   // These two return false with errno set.
   bool TakeGroups() const {
      return Id_SetGid(_user.pw_gid) == 0 && SetGroupsOfThisThread(_groups) == 0;
   }
   bool TakeUser() const { return Id_SetRESUid(-1, _user.pw_uid, -1) == 0; }

   void SetVariables(bool replace) const {
      setenv("USER", _user.pw_name, replace);
      setenv("HOME", _user.pw_dir, replace);
      setenv("SHELL", _user.pw_shell, replace);
   }

private:
   Ref<AuthTokenHelper> const _token;
   passwd const& _user;
   std::vector<gid_t> const _groups;
};

// Looked up once: a thread must be able to come back when look-ups fail, for instance for want of
// descriptors.
Identity const& Superuser() {
   static auto& superuser = *new Identity(MakeRef<AuthTokenHelperPosix>(uint32_t(0)));
   return superuser;
}

thread_local constinit bool sImpersonating = false;

}

bool ImpersonatorPosix::Impersonate(std::string const& userName, AuthTokenHelper* token) {
   Identity const user(token ? Ref<AuthTokenHelper>(token)
                             : Ref<AuthTokenHelper>(MakeRef<AuthTokenHelperPosix>(userName)));
   Identity const& self = Superuser();
   // The user comes last: only the superuser may change groups.
   if (!user.TakeGroups() || !user.TakeUser()) {
      SystemErrorCode const error;
      if (geteuid() == 0) self.TakeGroups();
      throw SystemException(error);
   }
   sImpersonating = true;
   user.SetVariables(true);
   return true;
}

bool ImpersonatorPosix::RevertToSelf() {
   LeaveUser();
   Superuser().SetVariables(true);
   return true;
}

void ImpersonatorPosix::LeaveUser() {
   Identity const& self = Superuser();
   if (!self.TakeUser() || !self.TakeGroups()) throw SystemException(SystemErrorCode());
   sImpersonating = false;
}

void ImpersonatorPosix::LeaveForgottenUser(Ref<Service::Logger> const& logger,
                                           std::string const& work) noexcept {
   uid_t const user = geteuid();
   ImpersonatorPosix().RevertToSelf();
   TAVRIK_LOG(logger, error, "%1 ended while it was acting as user %2", work, user);
}

bool ImpersonatorPosix::IsImpersonating() {
   return sImpersonating;
}

std::string ImpersonatorPosix::GetCurrentUserName() {
   return AuthTokenHelperPosix(geteuid()).GetToken()->pw_name;
}

void ImpersonatorPosix::PrepareEnvironment() {
   if (geteuid() != 0) return;
   try {
      Superuser().SetVariables(false);
   } catch (SystemException const&) {
      // Without a superuser in the database nobody can be impersonated either.
   }
}

void FactoryParts::MakeImpersonator(Ref<Impersonator>& out) {
   out = MakeRef<ImpersonatorPosix>();
}

}
