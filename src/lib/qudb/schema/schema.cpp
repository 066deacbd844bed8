#include "lib/qudb/schema/schema.h"

#include <algorithm>
#include <span>
#include <vector>

#include <tavrik/lib/base64.h>

#include "lib/qudb/database/connection.h"
#include "lib/qudb/print/logged.h"

using namespace Tavrik::Qudb;

namespace {

std::span<PoolWord> EnumValuesOf(Pool pool, QudbSchemaNode const& node) {
   return {pool.At<PoolWord>(node.enumValues), size_t(node.numEnumValues)};
}

// A node as callers know it; the texts stay the node's.
class NodeInfo : public QudbSchemaInfo {
public:
   NodeInfo(Pool pool, QudbSchemaNode const& node)
      : QudbSchemaInfo{
           node.flags, node.type,          pool.Text(node.defaultValue), pool.Text(node.xrefTarget),
           nullptr,    node.numEnumValues, pool.Text(node.basePath),     pool.Text(node.rootPath)} {
      for (PoolWord value : EnumValuesOf(pool, node)) _values.push_back(pool.Text(value));
      enumValues = _values.data();
   }
   NodeInfo(NodeInfo const&) = delete;

private:
   std::vector<char const*> _values;
};

bool IsSame(QudbSchemaInfo const& a, QudbSchemaInfo const& b) {
   return a.type == b.type && QudbStrEqual(a.defaultValue, b.defaultValue) &&
          QudbStrEqual(a.xrefTarget, b.xrefTarget) && QudbStrEqual(a.basePath, b.basePath) &&
          QudbStrEqual(a.rootPath, b.rootPath) &&
          std::equal(a.enumValues, a.enumValues + a.numEnumValues, b.enumValues,
                     b.enumValues + b.numEnumValues, QudbStrEqual);
}

bool CopyMembers(Pool pool, QudbSchemaInfo const& info, QudbSchemaNode& node) {
   node.flags = info.flags;
   node.type = info.type;
   if (info.numEnumValues > 0) {
      node.enumValues =
         pool.OffsetOf(pool.Table()->Calloc(pool.Table(), info.numEnumValues, sizeof(PoolWord)));
      if (!node.enumValues) return false;
      node.numEnumValues = info.numEnumValues;
   }
   char const* const* text = info.enumValues;
   for (PoolWord& value : EnumValuesOf(pool, node)) {
      if (!ReplaceText(pool, value, *text++)) return false;
   }
   return ReplaceText(pool, node.defaultValue, info.defaultValue) &&
          ReplaceText(pool, node.xrefTarget, info.xrefTarget) &&
          ReplaceText(pool, node.basePath, info.basePath) &&
          ReplaceText(pool, node.rootPath, info.rootPath);
}

void FreeMembers(Pool pool, QudbSchemaNode const& node) {
   for (PoolWord value : EnumValuesOf(pool, node)) pool.FreeAt(value);
   for (PoolWord member :
        {node.enumValues, node.defaultValue, node.xrefTarget, node.basePath, node.rootPath})
      pool.FreeAt(member);
}

bool Fits(QudbDb* db, QudbSchemaNode const& node, char const* path, char const* value) {
   Pool const pool = PoolOf(db);
   PathBuffer buffer;
   switch (node.type) {
      case QUDB_TYPE_NODE:
         return !value;
      case QUDB_TYPE_STR:
         return true;
      case QUDB_TYPE_INT:
         if (!value) return false;
         value += std::strspn(value, " \t\n\v\f\r");
         value += *value == '-' || *value == '+';
         return *value >= '0' && *value <= '9';
      case QUDB_TYPE_BOOL:
         return QudbStrEqual(value, "0") || QudbStrEqual(value, "1");
      case QUDB_TYPE_ENUM:
         for (PoolWord allowed : EnumValuesOf(pool, node)) {
            if (value && QudbStrEqual(value, pool.Text(allowed))) return true;
         }
         return false;
      case QUDB_TYPE_XREF:
         return node.xrefTarget && (!value || QudbIsPathEqual(QudbGetSchemaPath(value, buffer),
                                                              pool.Text(node.xrefTarget)));
      case QUDB_TYPE_ONEOF:
         return !value || !*value ||
                (!std::strchr(value, '/') && Join(buffer, path, value, "/") &&
                 FindSchema(db, buffer));
      case QUDB_TYPE_BINARY:
         return value && Base64_ValidEncoding(value, std::strlen(value));
      default:
         return false;
   }
}

int Insert(QudbDb* db, char const* path, QudbSchemaInfo const& info) {
   Pool const pool = PoolOf(db);
   PathBuffer parentPath;
   bool const isRoot = !QudbGetParentPath(path, parentPath);
   SchemaNode const* const parent = isRoot ? nullptr : SchemaOf(db).Find(parentPath);
   if (!isRoot && !parent) return QUDB_E_NO_SCHEMA;

   SchemaNode* const node = pool.HasRoomToStay() ? PathMap<SchemaNode>::New(pool, path) : nullptr;
   if (!node) return NoMemory(pool);
   int const result = CopyMembers(pool, info, *node)
                         ? QudbDbCheckDataType(db, node, path, info.defaultValue)
                         : NoMemory(pool);
   if (result < 0) {
      FreeMembers(pool, *node);
      PathMap<SchemaNode>::Delete(pool, node);
      return result;
   }

   if (parent) {
      node->parent = pool.OffsetOf(parent);
      node->xref = parent->xref;
      node->hasOneOf = parent->hasOneOf || info.type == QUDB_TYPE_ONEOF;
      node->depth = parent->depth + 1;
   }
   if (info.type == QUDB_TYPE_XREF) {
      if (!node->xref) node->xref = pool.OffsetOf(node);
      node->hasStaticTarget = QudbIsStaticPath(info.xrefTarget);
   }
   SchemaOf(db).Link(node);
   AnnounceSchema(db, path);
   return QUDB_S_OK;
}

enum class Missing { kAdd, kReport };

int Compare(QudbDb* db, char const* givenPath, QudbSchemaInfo info, Missing missing) {
   PathBuffer path, target;
   if (QudbUtil_GetSchemaPath(givenPath, path) < 0) return QUDB_E_BAD_PATH;
   if (info.numEnumValues < 0 || (info.numEnumValues > 0 && !info.enumValues))
      return QUDB_E_BAD_ARG;
   if (info.type == QUDB_TYPE_XREF) {
      if (!info.xrefTarget) return QUDB_E_BAD_ARG;
      char const* const relative = QudbGetXrefPath(info.xrefTarget, path, target);
      if (!relative || !Join(target, relative)) return QUDB_E_BAD_PATH;
      if (QudbIsSuffix("/", target)) target[std::strlen(target) - 1] = '\0';
      info.xrefTarget = target;
   }

   DbLock const lock(db);
   if (!lock) return QUDB_E_BAD_STATE;
   SchemaNode const* const node = SchemaOf(db).Find(path);
   if (!node) return missing == Missing::kAdd ? Insert(db, path, info) : QUDB_E_NO_SCHEMA;
   if (!IsSame(NodeInfo(PoolOf(db), *node), info)) return QUDB_E_SCHEMA_MISMATCH;
   return missing == Missing::kAdd ? QUDB_S_FALSE : QUDB_S_OK;
}

int QudbAddSchema(QudbDb* db, char const* path, QudbSchemaInfo const* info, Missing missing) {
   if (!info || !QudbIsPrefix("/", path) || !QudbIsSuffix("/", path)) return QUDB_E_BAD_ARG;
   int const result = Compare(db, path, *info, missing);
   if (result < 0 && result != QUDB_E_NO_SCHEMA)
      Log("QudbAddSchema failed (%d): path: %s\n", result, *Logged(path));
   return result;
}

int Derive(QudbDb* db, SchemaNode const& source, char const* srcRoot, char const* dstRoot) {
   char const* const sourcePath = SchemaOf(db).PathOf(&source);
   NodeInfo info(PoolOf(db), source);
   PathBuffer path, target, basePath, rootPath;
   if (!Join(path, dstRoot, sourcePath + std::strlen(srcRoot))) return QUDB_E_BAD_PATH;
   info.basePath = QudbGetRelPath(srcRoot, path, basePath);
   info.rootPath = QudbGetRelPath(dstRoot, path, rootPath);
   if (info.xrefTarget) info.xrefTarget = QudbGetAbsPath(sourcePath, info.xrefTarget, target);
   return info.basePath && info.rootPath ? Qudb_AddSchema(db, path, &info) : QUDB_E_BAD_PATH;
}

}

namespace Tavrik::Qudb {

SchemaNode* FindSchema(QudbDb* db, char const* path) {
   PathBuffer buffer;
   char const* const schemaPath = QudbGetSchemaPath(path, buffer);
   return schemaPath ? SchemaOf(db).Find(schemaPath) : nullptr;
}

void DestroySchema(QudbDb* db) {
   for (SchemaNode* node : SchemaOf(db).All()) FreeMembers(PoolOf(db), *node);
   SchemaOf(db).Destroy();
}

}

int Qudb_AddSchema(QudbDb* db, char const* path, QudbSchemaInfo const* info) {
   return QudbAddSchema(db, path, info, Missing::kAdd);
}

int Qudb_ValidateSchema(QudbDb* db, char const* path, QudbSchemaInfo const* info) {
   return QudbAddSchema(db, path, info, Missing::kReport);
}

int Qudb_DeriveSchemaTree(QudbDb* db, char const* dstPath, char const* srcPath) {
   PathBuffer dstRoot, srcRoot;
   if (QudbUtil_GetAbsPath("/", dstPath, dstRoot) < 0 ||
       QudbUtil_GetAbsPath(dstRoot, srcPath, srcRoot) < 0)
      return QUDB_E_BAD_PATH;
   DbLock const lock(db);
   if (!lock) return QUDB_E_BAD_STATE;
   // The copy may lie inside the source.
   std::vector<SchemaNode const*> sources;
   for (SchemaNode const* node : SchemaOf(db).Within(srcRoot)) sources.push_back(node);
   for (SchemaNode const* source : sources) {
      if (int const result = Derive(db, *source, srcRoot, dstRoot); result < 0) return result;
   }
   return QUDB_S_OK;
}

int Qudb_SetSchemaFlags(QudbDb* db, char const* schemaPath, uint32_t flags) {
   auto const store = [](void* data, char const*, char const*, void* node) {
      static_cast<QudbSchemaNode*>(node)->flags = *static_cast<uint32_t*>(data);
      return 0;
   };
   return QudbDbEnumSubtree(db, schemaPath, true, store, &flags);
}

int QudbDbGetSchema(QudbDb* db, char const* path, QudbSchemaNode** node) {
   PathBuffer schemaPath;
   *node = nullptr;
   if (!path || QudbUtil_GetAbsPath("/", path, schemaPath) < 0) return QUDB_E_BAD_PATH;
   *node = FindSchema(db, schemaPath);
   return *node ? QUDB_S_OK : QUDB_E_NO_SCHEMA;
}

int Qudb_GetSchema(QudbDb* db, char const* path, QudbSchemaInfo* info) {
   DbLock const lock(db);
   if (!lock) return QUDB_E_BAD_STATE;
   QudbSchemaNode* node;
   if (int const result = QudbDbGetSchema(db, path, &node); result < 0) return result;
   NodeInfo const own(PoolOf(db), *node);
   return QudbAllocSchemaInfoMembers(&db->pool, &own, info);
}

void Qudb_FreeSchemaInfoMembers(QudbDb* db, QudbSchemaInfo* info) {
   QudbFreeSchemaInfoMembers(&db->pool, info);
}

int QudbAllocSchemaInfoMembers(MemPool* pool, QudbSchemaInfo const* info, QudbSchemaInfo* result) {
   bool complete = true;
   auto const copyOf = [&](char const* text) {
      char const* const copy = QudbAllocStr(pool, text);
      complete = complete && (copy || !text);
      return copy;
   };
   QudbSchemaInfo copy = {
      info->flags, info->type, copyOf(info->defaultValue), copyOf(info->xrefTarget),
      nullptr,     0,          copyOf(info->basePath),     copyOf(info->rootPath)};
   if (info->numEnumValues > 0) {
      auto const values =
         static_cast<char const**>(pool->Calloc(pool, info->numEnumValues, sizeof(char*)));
      copy.enumValues = values;
      copy.numEnumValues = values ? info->numEnumValues : 0;
      complete = complete && values;
      std::transform(info->enumValues, info->enumValues + copy.numEnumValues, values, copyOf);
   }
   if (!complete) QudbFreeSchemaInfoMembers(pool, &copy);
   *result = copy;
   return complete ? QUDB_S_OK : NoMemory(pool);
}

void QudbFreeSchemaInfoMembers(MemPool* pool, QudbSchemaInfo* info) {
   for (int i = 0; i < info->numEnumValues; ++i) QudbFreeStr(pool, info->enumValues[i]);
   Pool(pool).Free(info->enumValues);
   for (char const* text : {info->defaultValue, info->xrefTarget, info->basePath, info->rootPath})
      QudbFreeStr(pool, text);
   *info = {};
}

Bool QudbDbHasSchema(QudbDb* db, char const* path) {
   DbLock const lock(db);
   QudbSchemaNode* node;
   return lock && QudbDbGetSchema(db, path, &node) == QUDB_S_OK;
}

int QudbValidateFieldProtection(QudbDb* db, char const* path, uint32_t mask) {
   DbLock const lock(db);
   if (!lock) return QUDB_E_BAD_STATE;
   QudbSchemaNode* node;
   if (int const result = QudbDbGetSchema(db, path, &node); result < 0) return result;
   return node->flags & mask ? QUDB_S_OK : QUDB_E_ACCESS_DENIED;
}

int QudbDbCheckDataType(QudbDb* db, QudbSchemaNode const* node, char const* path,
                        char const* value) {
   if (Fits(db, *node, path, value)) return QUDB_S_OK;
   int const result = node->type > QUDB_TYPE_BINARY ? QUDB_E_BAD_TYPE : QUDB_E_TYPE_MISMATCH;
   Warning("QudbDbCheckDataType failed for path=%s and value=%s: (%d) %s\n", *Logged(path),
           *Logged(value, node), result, Qudb_GetErrorText(result));
   return result;
}
