#pragma once

#include <string>

#include <tavrik/exception.h>

namespace Tavrik::Authorize {

// The message is always the same: what went wrong is in the class and its fields. Every class of
// the family derives directly from this one.
class TAVRIK_API AuthException : public Exception {
public:
   TAVRIK_INLINE AuthException() : Exception("Authorize Exception") {}
   TAVRIK_EXCEPTION_MEMBERS(AuthException)
};

#define TAVRIK_AUTH_EXCEPTION(Class)               \
   class TAVRIK_API Class : public AuthException { \
   public:                                         \
      TAVRIK_INLINE Class() {}                     \
      TAVRIK_EXCEPTION_MEMBERS(Class)              \
   }

TAVRIK_AUTH_EXCEPTION(AuthAlreadyExistsException);
TAVRIK_AUTH_EXCEPTION(AuthStorageException);  // the storage provider has refused
TAVRIK_AUTH_EXCEPTION(AuthSameRoleException);
TAVRIK_AUTH_EXCEPTION(AuthRolePermissionsExistException);
TAVRIK_AUTH_EXCEPTION(AuthSystemPrivilegeException);
TAVRIK_AUTH_EXCEPTION(AuthSystemRoleException);
TAVRIK_AUTH_EXCEPTION(AuthMinimumAdminPermissionException);
TAVRIK_AUTH_EXCEPTION(AuthInvalidRoleNameException);

#undef TAVRIK_AUTH_EXCEPTION

class TAVRIK_API AuthRoleNotFoundException : public AuthException {
public:
   TAVRIK_INLINE explicit AuthRoleNotFoundException(int roleId) : _roleId(roleId) {}
   int GetRoleId() const { return _roleId; }
   TAVRIK_EXCEPTION_MEMBERS(AuthRoleNotFoundException)

private:
   int _roleId;
};

class TAVRIK_API AuthEntityNotFoundException : public AuthException {
public:
   TAVRIK_INLINE explicit AuthEntityNotFoundException(std::string const& entityId)
      : _entityId(entityId) {}
   std::string const& GetEntityId() const { return _entityId; }
   TAVRIK_EXCEPTION_MEMBERS(AuthEntityNotFoundException)

private:
   std::string _entityId;
};

class TAVRIK_API AuthPrivilegeNotFoundException : public AuthException {
public:
   TAVRIK_INLINE explicit AuthPrivilegeNotFoundException(std::string const& privilegeId)
      : _privilegeId(privilegeId) {}
   std::string const& GetPrivilegeId() const { return _privilegeId; }
   TAVRIK_EXCEPTION_MEMBERS(AuthPrivilegeNotFoundException)

private:
   std::string _privilegeId;
};

// The entity has no entry for that principal.
class TAVRIK_API AuthPermissionNotFoundException : public AuthException {
public:
   TAVRIK_INLINE AuthPermissionNotFoundException(std::string const& entityId,
                                                 std::string const& principal, bool isGroup)
      : _entityId(entityId), _principal(principal), _isGroup(isGroup) {}
   std::string const& GetEntityId() const { return _entityId; }
   std::string const& GetPrincipal() const { return _principal; }
   bool IsGroup() const { return _isGroup; }
   TAVRIK_EXCEPTION_MEMBERS(AuthPermissionNotFoundException)

private:
   std::string _entityId, _principal;
   bool _isGroup;
};

#define TAVRIK_PRINCIPAL_EXCEPTION(Class)                                              \
   class TAVRIK_API Class : public AuthException {                                     \
   public:                                                                             \
      TAVRIK_INLINE explicit Class(std::string const& principal, bool isGroup = false) \
         : _principal(principal), _isGroup(isGroup) {}                                 \
      std::string const& GetPrincipal() const { return _principal; }                   \
      bool IsGroup() const { return _isGroup; }                                        \
      TAVRIK_EXCEPTION_MEMBERS(Class)                                                  \
                                                                                       \
   private:                                                                            \
      std::string _principal;                                                          \
      bool _isGroup;                                                                   \
   }

// The user or group doesn't exist. Its stored entries are deleted on this answer.
TAVRIK_PRINCIPAL_EXCEPTION(AuthUserNotFoundException);
// The directory can't tell now whether it exists. Its entries stay.
TAVRIK_PRINCIPAL_EXCEPTION(AuthUserUnresolvedException);
// The directory can't tell whether somebody is a member. That counts as "no".
TAVRIK_PRINCIPAL_EXCEPTION(AuthUserException);

#undef TAVRIK_PRINCIPAL_EXCEPTION

// Of searches in a directory. The first is not the library's class of that name; the message of the
// second is the account's name.
TAVRIK_EXCEPTION(NotSupportedException, Exception, "not supported");
TAVRIK_EXCEPTION(AccountNotFoundException, Exception, "");

}
