#pragma once

#include <tavrik/lib/memPool.h>
#include <tavrik/lib/qudb/result.h>
#include <tavrik/lib/rbt.h>

// The names of a database's values.
//
//    /car/#1f/speed/   canonical: begins and ends with '/'. "#1f" is an element of an array.
//    /cmd/##3_a/       an element of a local array; this one belongs to the connection 3.
//    /car/#/speed/     a schema path: the placeholders "#" and "##" stand for any element.
//    ../wheel          relative: only leading ".." have a meaning.
//
// Every `out` has room for QUDB_MAX_PATH bytes and may be one of the inputs. The QudbUtil_
// functions return 0 or QUDB_E_BAD_PATH and always write to `out`; the other conversions return
// their result, or null when it would be too long or climb above the root. Any thread.

inline constexpr int QUDB_MAX_PATH = 254;  // with the NUL
inline constexpr int QUDB_MAX_SEQ_TEXT = 17;

extern "C" {

// Returns `path` itself when that is canonical. A null path names the base.
TAVRIK_API char const* QudbGetAbsPath(char const* base, char const* path, char* out);
TAVRIK_API int QudbUtil_GetAbsPath(char const* base, char const* path, char* out);

// "/a/b/" gives "/a/" and "b". False for the root. Both outputs may be null.
TAVRIK_API Bool QudbSplitPath(char const* path, char* parent, char* name);
TAVRIK_API char const* QudbGetParentPath(char const* path, char* out);
TAVRIK_API int QudbUtil_GetParentPath(char const* path, char* out);
// The last component.
TAVRIK_API int QudbUtil_GetTupleKey(char const* path, char* out);

// The way from `base` to `target`, or `target` itself when that isn't absolute or the base is null.
// In the form of a cross reference the way always ends with the target's last component.
TAVRIK_API char const* QudbGetRelPathEx(char const* target, char const* base, char* out,
                                        Bool xrefMode);
TAVRIK_API char const* QudbGetRelPath(char const* target, char const* base, char* out);
TAVRIK_API char const* QudbGetXrefPath(char const* target, char const* base, char* out);
TAVRIK_API int QudbUtil_GetRelPath(char const* target, char const* base, char* out);

// What lies below `basePath` where `path` lies below `rootPath`; both are relative to `path`.
TAVRIK_API char const* QudbGetBasePath(char const* basePath, char const* rootPath, char const* path,
                                       char* out);

// Puts placeholders for the elements. Returns `path` itself when it has no '#'.
TAVRIK_API char const* QudbGetSchemaPath(char const* path, char* out);
TAVRIK_API int QudbUtil_GetSchemaPath(char const* path, char* out);

// "/a/" gives "/a0", which sorts directly behind all that begins with "/a/".
TAVRIK_API char const* QudbGetPathOmega(char const* path, char* out);

// The beginning of `path` that the schema path `pattern` covers; QUDB_E_BAD_ARG when they differ.
TAVRIK_API int QudbUtil_GetPrefixPath(char const* path, char const* pattern, char* out);
// Whether `pattern` matches a beginning of `path`; `exact`, which may be null: all of it.
TAVRIK_API Bool QudbMatchSchemas(char const* path, char const* pattern, Bool* exact);

// False when either is null.
TAVRIK_API Bool QudbIsPrefix(char const* prefix, char const* text);
TAVRIK_API Bool QudbIsSuffix(char const* suffix, char const* text);
// A final '/' makes no difference.
TAVRIK_API Bool QudbIsPathEqual(char const* a, char const* b);
// Null equals the empty text.
TAVRIK_API Bool QudbStrEqual(char const* a, char const* b);

// Whether the last component begins with "#", or with "##".
TAVRIK_API Bool QudbIsPathArrayIndex(char const* path);
TAVRIK_API Bool QudbIsPathLocalArrayIndex(char const* path);
TAVRIK_API Bool QudbUtil_IsPathArrayIndex(char const* path);
TAVRIK_API Bool QudbUtil_IsPathLocalArrayIndex(char const* path);
// Where the first component that begins with "##" ends (at its '/'), or null.
TAVRIK_API char const* QudbUtilFindLocalArrayPos(char const* path);
// No component begins with '#'.
TAVRIK_API Bool QudbIsStaticPath(char const* path);
// No component is a placeholder.
TAVRIK_API Bool QudbIsInstancePath(char const* path);

// The entry whose key is `path` or lies above it, or null.
TAVRIK_API RBTNode* QudbFindPrefixPath(RBTPFP* tree, char const* path);

// Sequence numbers as lowercase hexadecimal; `text` has room for QUDB_MAX_SEQ_TEXT bytes.
TAVRIK_API void QudbUnparseSeq(char* text, uint32_t low, uint32_t high);
TAVRIK_API uint64_t QudbParseSeq(char const* text);

// A copy in the pool; null for a null text and when the pool is full.
TAVRIK_API char* QudbAllocStr(MemPool* pool, char const* text);
TAVRIK_API void QudbFreeStr(MemPool* pool, char const* text);
TAVRIK_API void QudbFreeStrH(MemPool* pool, PoolWord offset);
}
