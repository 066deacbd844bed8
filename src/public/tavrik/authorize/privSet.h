#pragma once

#include <bitset>

namespace Tavrik::Authorize {

inline constexpr int MAX_PRIVILEGES = 1024;

// Privileges by their indexes (AuthorizeManager::PrivIdToIndex). No privilege has the index 0.
class PrivSet : public std::bitset<MAX_PRIVILEGES> {};

// The privileges that every application has. Each role that administrators create holds all three.
inline constexpr char kAnonymousPrivilege[] = "System.Anonymous";  // everybody holds it everywhere
inline constexpr char kViewPrivilege[] = "System.View";
inline constexpr char kReadPrivilege[] = "System.Read";

// The built-in roles. No entry can grant View or Anonymous.
inline constexpr int ROLE_ADMIN_ID = -1;      // every privilege
inline constexpr int ROLE_READ_ONLY_ID = -2;  // the three above
inline constexpr int ROLE_VIEW_ID = -3;       // "System.Anonymous" and "System.View"
inline constexpr int ROLE_ANONYMOUS_ID = -4;  // "System.Anonymous"
inline constexpr int ROLE_NO_ACCESS_ID = -5;  // none

// A check by this name is refused everything but "System.Anonymous".
inline constexpr char kAnonymousUser[] = "_auth_anon_";

}
