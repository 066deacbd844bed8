#include <tavrik/lib/qudb/declare.h>

#include <tavrik/lib/log.h>

#include "lib/qudb/paths/paths.h"

using Tavrik::Qudb::PathBuffer;

namespace {

template <class Action>
int AtKey(char const* curPath, char const* key, Action action) {
   PathBuffer path;
   return QudbUtil_GetAbsPath(curPath, key, path) < 0 ? QUDB_E_BAD_PATH : action(path);
}

int Declare(QudbDb* db, char const* curPath, char const* key, QudbSchemaInfo const& info) {
   return AtKey(curPath, key, [&](char const* path) { return Qudb_AddSchema(db, path, &info); });
}

}

int _QudbdeclTuple(QudbDb* db, char const* curPath, char const* key, int flags, int type,
                   char const* defaultValue) {
   return Declare(db, curPath, key, {uint32_t(flags), uint32_t(type), defaultValue});
}

int _QudbdeclTuple(QudbDb* db, char const* curPath, char const* key, int flags,
                   char const* const* values, char const* defaultValue) {
   QudbSchemaInfo info = {uint32_t(flags), QUDB_TYPE_ENUM, defaultValue, nullptr, values};
   while (values[info.numEnumValues]) ++info.numEnumValues;
   return Declare(db, curPath, key, info);
}

int _QudbdeclXref(QudbDb* db, char const* curPath, char const* key, int flags, char const* target) {
   return Declare(db, curPath, key, {uint32_t(flags), QUDB_TYPE_XREF, nullptr, target});
}

int _QudbdeclDerive(QudbDb* db, char const* curPath, char const* key, char const* sourcePath) {
   return AtKey(curPath, key,
                [&](char const* path) { return Qudb_DeriveSchemaTree(db, path, sourcePath); });
}

int _QudbdeclSetSchemaFlags(QudbDb* db, char const* curPath, char const* key, int flags) {
   return AtKey(curPath, key,
                [&](char const* path) { return Qudb_SetSchemaFlags(db, path, flags); });
}

int _QudbdeclSetCurPath(char* curPath, char const* path) {
   return QudbUtil_GetAbsPath(curPath, path, curPath);
}

int _QudbdeclPushKey(char* curPath, char const* key) {
   return _QudbdeclSetCurPath(curPath, key);
}

int _QudbdeclPopKey(char* curPath) {
   return _QudbdeclSetCurPath(curPath, "../");
}

int _QudbdeclError(char const* file, int line, int code) {
   if (code < 0)
      Warning("%s:%d: Schema declaration error: %d, %s\n", file, line, code,
              Qudb_GetErrorText(code));
   return code;
}

template <class Step>
QudbDeclaration& QudbDeclaration::Run(Here here, Step step) {
   if (_result >= 0) _result = _QudbdeclError(here.file_name(), here.line(), step());
   return *this;
}

QudbDeclaration::QudbDeclaration(QudbDb* db, char const* base, Here here) : _db(db) {
   Run(here, [&] { return _QudbdeclSetCurPath(_path, base); });
}

QudbDeclaration& QudbDeclaration::Flags(int flags) {
   _flags.back() = flags;
   return *this;
}

QudbDeclaration& QudbDeclaration::Tuple(char const* key, int type, char const* defaultValue,
                                        Here here) {
   return Run(here,
              [&] { return _QudbdeclTuple(_db, _path, key, _flags.back(), type, defaultValue); });
}

QudbDeclaration& QudbDeclaration::Enum(char const* key, char const* const* values,
                                       char const* defaultValue, Here here) {
   return Run(here,
              [&] { return _QudbdeclTuple(_db, _path, key, _flags.back(), values, defaultValue); });
}

QudbDeclaration& QudbDeclaration::Xref(char const* key, char const* target, Here here) {
   return Run(here, [&] { return _QudbdeclXref(_db, _path, key, _flags.back(), target); });
}

QudbDeclaration& QudbDeclaration::Derive(char const* key, char const* sourcePath, Here here) {
   return Run(here, [&] { return _QudbdeclDerive(_db, _path, key, sourcePath); });
}

QudbDeclaration& QudbDeclaration::Open(char const* key, int type, Here here) {
   return Tuple(key, type, nullptr, here).Run(here, [&] {
      _flags.push_back(_flags.back());
      return _QudbdeclPushKey(_path, key);
   });
}

QudbDeclaration& QudbDeclaration::Close(Here here) {
   return Run(here, [&]() -> int {
      if (_flags.size() == 1) return QUDB_E_FAIL;
      _flags.pop_back();
      return _QudbdeclPopKey(_path);
   });
}

int QudbDeclaration::Finish(Here here) {
   return Run(here, [&] { return _flags.size() == 1 ? QUDB_S_OK : QUDB_E_FAIL; })._result;
}
