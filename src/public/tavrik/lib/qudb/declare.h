#pragma once

#include <source_location>
#include <vector>

#include <tavrik/lib/qudb/schema.h>

// Declaring a schema by program. `curPath` is a buffer of QUDB_MAX_PATH bytes that the keys are
// relative to. The results are those of the schema's functions.

TAVRIK_API int _QudbdeclTuple(QudbDb* db, char const* curPath, char const* key, int flags, int type,
                              char const* defaultValue);
// An ENUM node; `values` ends with a null.
TAVRIK_API int _QudbdeclTuple(QudbDb* db, char const* curPath, char const* key, int flags,
                              char const* const* values, char const* defaultValue);
TAVRIK_API int _QudbdeclXref(QudbDb* db, char const* curPath, char const* key, int flags,
                             char const* target);
TAVRIK_API int _QudbdeclDerive(QudbDb* db, char const* curPath, char const* key,
                               char const* sourcePath);
TAVRIK_API int _QudbdeclSetSchemaFlags(QudbDb* db, char const* curPath, char const* key, int flags);

// QUDB_E_BAD_PATH leaves the path as it was.
TAVRIK_API int _QudbdeclSetCurPath(char* curPath, char const* path);
TAVRIK_API int _QudbdeclPushKey(char* curPath, char const* key);
TAVRIK_API int _QudbdeclPopKey(char* curPath);

// Returns `code`, after a warning when it is negative.
TAVRIK_API int _QudbdeclError(char const* file, int line, int code);

// Declares /db/ and /rmtDb/, which every new database gets.
extern "C" TAVRIK_API int QudbDbDeclSchema(QudbDb* db);

// One declaration made of those steps. The first that fails is reported with its line, and the rest
// do nothing.
//
//    QudbDeclaration schema(db);
//    schema.Open("car").Open("#").Tuple("speed", QUDB_TYPE_INT, "0").Close().Close();
//    return schema.Finish();
class TAVRIK_API QudbDeclaration {
public:
   using Here = std::source_location;

   // `base` has a node already.
   explicit QudbDeclaration(QudbDb* db, char const* base = "/", Here here = Here::current());

   // For what follows on this level and below it; at first QUDB_PERM_READ.
   QudbDeclaration& Flags(int flags);

   QudbDeclaration& Tuple(char const* key, int type = QUDB_TYPE_NODE,
                          char const* defaultValue = nullptr, Here here = Here::current());
   QudbDeclaration& Enum(char const* key, char const* const* values, char const* defaultValue,
                         Here here = Here::current());
   QudbDeclaration& Xref(char const* key, char const* target, Here here = Here::current());
   QudbDeclaration& Derive(char const* key, char const* sourcePath, Here here = Here::current());

   // Declares a node without a default and descends into it; Close ascends.
   QudbDeclaration& Open(char const* key, int type = QUDB_TYPE_NODE, Here here = Here::current());
   QudbDeclaration& Close(Here here = Here::current());

   // 0 or the first failure; QUDB_E_FAIL when a level is still open.
   int Finish(Here here = Here::current());

private:
   template <class Step>
   QudbDeclaration& Run(Here here, Step step);

   QudbDb* const _db;
   char _path[QUDB_MAX_PATH] = "/";
   std::vector<int> _flags{QUDB_PERM_READ};  // for each open level
   int _result = QUDB_S_OK;
};
