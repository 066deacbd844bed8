#pragma once

#include <optional>

#include <tavrik/authorize/authException.h>

#include "authorize/acl.h"
#include "authorize/roles.h"

namespace Tavrik::Authorize {

// All that a stored change does to memory, prepared aside: once it is committed, putting it in
// place needs nothing that could fail.
struct Change {
   ACLMap lists;   // as they are to be
   RoleMap roles;  // new or changed
   std::optional<int> removedRole;
   Principals concerned;
   bool changesPrivileges = false;
};

// Takes the answer of the storage provider.
inline void RequireStored(bool isStored) {
   if (!isStored) throw AuthStorageException();
}

}
