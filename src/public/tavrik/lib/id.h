#pragma once

#include <sys/types.h>

#include <tavrik/lib/basicTypes.h>

// User and group ids of the calling thread alone. 0, or -1 with errno set; an id of -1 stays.
extern "C" {

TAVRIK_API int Id_SetUid(uid_t user);
TAVRIK_API int Id_SetGid(gid_t group);
TAVRIK_API int Id_SetREUid(uid_t real, uid_t effective);
TAVRIK_API int Id_SetREGid(gid_t real, gid_t effective);
TAVRIK_API int Id_SetRESUid(uid_t real, uid_t effective, uid_t saved);
TAVRIK_API int Id_SetRESGid(gid_t real, gid_t effective, gid_t saved);
}
