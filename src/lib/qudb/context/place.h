#pragma once

#include "lib/qudb/context/context.h"
#include "lib/qudb/database/tuples.h"

namespace Tavrik::Qudb {

// What a path reads as; good while the lock is held and nothing is written.
struct Value {
   char const* text = nullptr;
   PathBuffer absolute;  // for a cross reference
};

// A path as one context sees it during one hold of the lock, with all that has been looked up for
// it. Every read and write of a value goes through one.
class Place {
public:
   explicit Place(QudbCtx* ctx) : _ctx(ctx) {}
   Place(Place const&) = delete;
   Place& operator=(Place const&) = delete;

   // Makes the path absolute, follows cross references and finds the schema node, if there is one.
   // A canonical `path` isn't copied.
   int Resolve(char const* path);
   // The same for reading and writing: the node must exist, and no ONEOF node above must object.
   int Reach(char const* path) {
      int const result = Locate(path);
      return result < 0 ? result : Follow();
   }
   // The halves of Reach. The first reads no value.
   int Locate(char const* path);
   int Follow();
   // Goes to a canonical path as it stands.
   int MoveTo(std::string_view path);

   char const* Path() const { return _path; }
   SchemaNode* Schema() const { return _schema; }
   Tuple* StoredTuple() const { return _tuple; }
   bool IsSet() const { return _entry ? _entry->isSet : _tuple && _tuple->isSet; }

   // 1 for a default.
   int Read(Value& value);

   // These need an open transaction.
   int Set(char const* value);
   int UnsetSubtree();
   int UnsetLocally();
   // Unchecked; the commit will expect that the path has no tuple.
   int SetAsNew(char const* value);

private:
   void FindSchemaNode();
   void FindRecords();
   int FollowXrefs();
   int CheckOneOf();
   int ReadOwn(char const*& text);
   int Record(int action, char const* value);
   int UnsetWithElements(Place& at, char const* path, Tuple* tuple, std::string_view previous);

   QudbCtx* const _ctx;
   char const* _path = nullptr;
   SchemaNode* _schema = nullptr;
   SchemaNode* _nearest = nullptr;  // the schema node, else that of the nearest ancestor with one
   Tuple* _tuple = nullptr;
   Change* _entry = nullptr;  // in the transaction
   PathBuffer _buffer;
};

// What corresponds to `path`, whose node is derived, in the source subtree; null when too long,
// or when a publisher's node leads out of its mounts.
char const* BasePathOf(QudbDb* db, SchemaNode const& node, char const* path, char* out);

// Whether the element exists for the context.
bool HasElement(QudbCtx* ctx, char const* path);

// For cross references and derived subtrees, which can form rings.
inline constexpr int kMaxHops = 1000;

}
