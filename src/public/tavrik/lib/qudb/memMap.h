#pragma once

#include <tavrik/lib/qudb/db.h>

// A database in a file that processes of one user and one word size map. It lives while one of
// them is attached: the file keeps nothing for later. When a process dies while it holds a lock of
// the map, all calls give QUDB_E_BAD_STATE until everybody has left.
//
// Its size is fixed, and a sixteenth of it is kept for making room. A commit that sets anything
// gives QUDB_E_NO_MEMORY when the rest has no place for it; values can still be unset, mounts be
// ended, and some contexts be made. A large subtree may have to be unset piece by piece then. In a
// map below 70032 bytes such a commit is refused when less than a sixteenth is free. Unsetting may
// fail too there, when that lies in small pieces or contexts have taken it.
//
// Each process makes its own handle: the child of a fork leaves its parent's alone. The contexts
// that a process has left behind go when the next one attaches, but its connections stay.
struct QudbMemMap;

extern "C" {

// Attaches to the map at `path`. Where there is no file, an empty one, or one that killed processes
// have left, it makes a new map of `size` bytes with mode 0600. The last to leave removes the file.
// The directory also takes the FIFOs through which the processes wake each other.
//
// QUDB_E_BAD_ARG: no '/' in the path, a directory above 200 characters, a new map below 5520 bytes.
// QUDB_E_SHM_NOT_FORMATTED: the file holds something else, is cut short, or is in use by processes
// with another version of this library or in another PID namespace, as each container has one; it
// stays as it is.
// QUDB_E_FAIL: the system refuses, the path is a symbolic link, or the file belongs to neither the
// effective user nor root.
TAVRIK_API int Qudb_AllocSimpleMemMap(char const* path, unsigned size, QudbMemMap** map);

// The same for an open file, which on success belongs to the handle, and whose header the last to
// leave wipes. `name` is the directory for the FIFOs, and counts only with `create`.
TAVRIK_API int Qudb_AllocMemMap(int fd, Bool create, unsigned length, char const* name,
                                QudbMemMap** map);

// After the contexts and database handles on it. Null is allowed.
TAVRIK_API void Qudb_FreeMemMap(QudbMemMap* map);

TAVRIK_API unsigned Qudb_MemMapGetSize(QudbMemMap* map);
// The file's descriptor.
TAVRIK_API int Qudb_MemMapGetHandle(QudbMemMap* map);

// Fills the caller's handle; Qudb_DestroyDbInterface lets go of it. 0 for the first, who creates
// the database, and 1 for the others. QUDB_E_BAD_ARG when only a part of the map is mapped.
TAVRIK_API int Qudb_InitDbInterfaceFromMemMap(QudbDb* db, QudbMemMap* map);
}
