#pragma once

#include "lib/qudb/database/database.h"
#include "lib/qudb/paths/pathMap.h"

// The schema of a database. All under its lock.
namespace Tavrik::Qudb {

struct SchemaNode : QudbSchemaNode, Keyed {
   PoolWord parent;
   // What lies at or above the node, so that most paths need no look at their ancestors.
   PoolWord xref;  // the topmost XREF node, or 0
   bool hasOneOf;
   bool hasStaticTarget;  // an XREF node whose value has no say
   int depth;             // the number of its path's components
   int mountDepth;        // that of the mount point, if a publisher has declared the node; else 0

   bool IsPlain() const { return !xref && !hasOneOf; }
   bool IsDerived(Pool pool) const { return basePath && *pool.Text(basePath); }
};

inline PathMap<SchemaNode> SchemaOf(QudbDb* db) {
   return {PoolOf(db), db->data->schema};
}

// The node of the path's schema path, or null.
SchemaNode* FindSchema(QudbDb* db, char const* path);

void DestroySchema(QudbDb* db);

}
