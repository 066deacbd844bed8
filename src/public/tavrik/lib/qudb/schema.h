#pragma once

#include <tavrik/lib/qudb/path.h>

// A database's schema says which paths exist and what they hold. It only grows. The functions take
// the database's lock themselves. Any thread.

struct QudbDb;

// What peers may do with a value. Contexts never look at these. No flag hides a default, which is
// sent with the schema, and who may unset an element of an array unsets all that it holds.
enum : uint32_t { QUDB_PERM_READ = 1, QUDB_PERM_SET = 2, QUDB_PERM_UNSET = 4 };

enum : uint32_t {
   QUDB_TYPE_NODE = 0,   // holds no value
   QUDB_TYPE_STR = 1,    // any text, or none
   QUDB_TYPE_INT = 2,    // a text that begins with a decimal number
   QUDB_TYPE_BOOL = 3,   // "0" or "1"
   QUDB_TYPE_ENUM = 4,   // one of enumValues
   QUDB_TYPE_XREF = 5,   // a path that fits xrefTarget; paths that run through the node go on there
   QUDB_TYPE_ONEOF = 6,  // the name of the one child that may be used
   QUDB_TYPE_BINARY = 7,  // Base64
};

struct QudbSchemaInfo {
   uint32_t flags;
   uint32_t type;
   char const* defaultValue;  // what a path reads as while it isn't set
   char const* xrefTarget;    // a schema path, absolute or relative to the node
   char const* const* enumValues;
   int32_t numEnumValues;
   // In a derived subtree, relative to the node: the root of the source, and that of the copy.
   char const* basePath;
   char const* rootPath;
};

// The same inside the database, with offsets into its pool.
struct QudbSchemaNode {
   uint32_t flags;
   uint32_t type;
   PoolWord defaultValue;
   PoolWord xrefTarget;  // relative, without a final '/'
   PoolWord enumValues;  // of an array of offsets
   int32_t numEnumValues;
   PoolWord basePath;
   PoolWord rootPath;
};

extern "C" {

// `path` is a canonical schema path whose parent has a node. 1 when the same node is there already
// (flags aren't compared), QUDB_E_SCHEMA_MISMATCH when another is. The default must fit the type.
TAVRIK_API int Qudb_AddSchema(QudbDb* db, char const* path, QudbSchemaInfo const* info);
// 0 when the same node is there, else QUDB_E_NO_SCHEMA or QUDB_E_SCHEMA_MISMATCH.
TAVRIK_API int Qudb_ValidateSchema(QudbDb* db, char const* path, QudbSchemaInfo const* info);

// Copies the schema at `srcPath`, which is relative to `dstRoot`, to `dstRoot`. What isn't set in
// the copy reads as in the source, and the copy's arrays have the source's elements too.
TAVRIK_API int Qudb_DeriveSchemaTree(QudbDb* db, char const* dstRoot, char const* srcPath);

// For every node at or below the schema path.
TAVRIK_API int Qudb_SetSchemaFlags(QudbDb* db, char const* schemaPath, uint32_t flags);

// Fills `info` with copies from the database's pool, which Qudb_FreeSchemaInfoMembers releases.
TAVRIK_API int Qudb_GetSchema(QudbDb* db, char const* path, QudbSchemaInfo* info);
TAVRIK_API void Qudb_FreeSchemaInfoMembers(QudbDb* db, QudbSchemaInfo* info);
// Makes `copy` such a record; it is zeroed on failure.
TAVRIK_API int QudbAllocSchemaInfoMembers(MemPool* pool, QudbSchemaInfo const* info,
                                          QudbSchemaInfo* copy);
TAVRIK_API void QudbFreeSchemaInfoMembers(MemPool* pool, QudbSchemaInfo* info);

TAVRIK_API Bool QudbDbHasSchema(QudbDb* db, char const* path);
// 0 when the node has one of the flags in `mask`, else QUDB_E_ACCESS_DENIED.
TAVRIK_API int QudbValidateFieldProtection(QudbDb* db, char const* path, uint32_t mask);

// For callers that hold the lock. A node lives as long as its database.
TAVRIK_API int QudbDbGetSchema(QudbDb* db, char const* path, QudbSchemaNode** node);
// 0, QUDB_E_TYPE_MISMATCH or QUDB_E_BAD_TYPE.
TAVRIK_API int QudbDbCheckDataType(QudbDb* db, QudbSchemaNode const* node, char const* path,
                                   char const* value);

// Calls `fn` under the lock for the keys at and below `path`, in their order, until it returns a
// negative number. `record` is a QudbSchemaNode or a QudbTuple. `fn` must not change any value.
typedef int (*QudbEnumFn)(void* data, char const* path, char const* key, void* record);
TAVRIK_API int QudbDbEnumSubtree(QudbDb* db, char const* path, Bool schemaTree, QudbEnumFn fn,
                                 void* data);
}
