/*
 * Turns a path into what one context sees there, and records what the context does to it. Locate
 * finds the stored tuple, the transaction's entry and the schema node; Follow then goes through
 * cross references and checks the choices above, and reading and writing build on what these two
 * have found. In an open transaction the first read of a path and its changes go through Record
 * into the transaction's map, where an entry hides the stored tuple. Tuples themselves aren't
 * written here. What a Place points to holds only during the one hold of the lock.
 */
#include "lib/qudb/context/place.h"

#include "lib/qudb/database/connection.h"

using std::string_view;

namespace Tavrik::Qudb {

// A publisher's node leads only to what is that publisher's: else it would choose which of our own
// values are read and written in place of its own.
static bool MayLead(QudbDb* db, SchemaNode const& node, char const* from, char const* to) {
   // Depth 0 sets no bound. Otherwise the target must stay under the first mountDepth components
   // of `from`, or lie in a mount of the same connection.
   if (node.mountDepth == 0 || StartsWith(to, CutAtDepth(from, node.mountDepth))) return true;
   QudbCnx const* const owner = ConnectionOf(db, FindMount(db, from));
   return owner && owner == ConnectionOf(db, FindMount(db, to));
}

char const* BasePathOf(QudbDb* db, SchemaNode const& node, char const* path, char* out) {
   Pool const pool = PoolOf(db);
   // Built apart from `out`, since Read passes one buffer as both `path` and `out` from its second
   // hop on.
   PathBuffer base;
   bool const found =
      QudbGetBasePath(pool.Text(node.basePath), pool.Text(node.rootPath), path, base);
   return found && MayLead(db, node, path, base) ? Join(out, base) : nullptr;
}

bool HasElement(QudbCtx* ctx, char const* path) {
   auto const transaction = TransactionOf(ctx);
   // A set inside the element brings it back even if the transaction has unset the element itself:
   // after unsetting /car/#3/ and setting /car/#3/x/, it exists.
   for (Change const* entry : transaction.Within(path)) {
      if (entry->action == QUDB_OP_SET) return true;
   }
   Change const* const own = transaction.Find(path);
   return !(own && own->action == QUDB_OP_UNSET) && TuplesOf(ctx->db).FirstWithin(path);
}

int Place::Resolve(char const* path) {
   _path = QudbGetAbsPath(_ctx->data->currentPath, path, _buffer);
   if (!_path) return QUDB_E_BAD_PATH;
   FindSchemaNode();
   return _nearest->xref ? FollowXrefs() : QUDB_S_OK;
}

int Place::Locate(char const* path) {
   _path = QudbGetAbsPath(_ctx->data->currentPath, path, _buffer);
   if (!_path) return QUDB_E_BAD_PATH;
   FindRecords();
   // A tuple carries the offset of its schema node, which spares the search.
   _nearest = _schema = _tuple ? PoolOf(_ctx->db).At<SchemaNode>(_tuple->schema) : nullptr;
   if (!_schema) FindSchemaNode();
   return QUDB_S_OK;
}

int Place::Follow() {
   if (_nearest->xref) {
      if (int const result = FollowXrefs(); result < 0) return result;
      // The path has changed, and FollowXrefs has looked up only the new schema node.
      FindRecords();
   }
   // What is set needs no check, as Set unsets the old branch together with the choice.
   if (_nearest->hasOneOf && !IsSet()) {
      if (int const result = CheckOneOf(); result < 0) return result;
   }
   return _schema ? QUDB_S_OK : QUDB_E_NO_SCHEMA;
}

int Place::MoveTo(string_view path) {
   return Join(_buffer, path) ? Locate(_buffer) : QUDB_E_BAD_PATH;
}

// The nearest ancestor with a node is, or is an ancestor of, the node that sorts before the path.
void Place::FindSchemaNode() {
   auto const schema = SchemaOf(_ctx->db);
   PathBuffer buffer;
   string_view const schemaPath = QudbGetSchemaPath(_path, buffer);
   _nearest = _schema = schema.Find(schemaPath.data());
   if (_schema) return;
   _nearest = schema.AtOrBefore(schemaPath.data());
   // Take /car/#7/y/ where the schema has only /car/#/ and /car/#/x/ below /car/. The node before
   // /car/#/y/ is /car/#/x/, which is no prefix of it; its parent /car/#/ is, and becomes the
   // nearest.
   while (!schemaPath.starts_with(schema.PathOf(_nearest)))
      _nearest = PoolOf(_ctx->db).At<SchemaNode>(_nearest->parent);
}

void Place::FindRecords() {
   _tuple = TuplesOf(_ctx->db).Find(_path);
   _entry = _ctx->data->txnOpen ? TransactionOf(_ctx).Find(_path) : nullptr;
}

int Place::FollowXrefs() {
   Pool const pool = PoolOf(_ctx->db);
   // Each round replaces the part up to the reference by its target. With /favourite/ leading to
   // /car/#7/, the path /favourite/x/ splits into /favourite/ and x/, and becomes /car/#7/x/. A
   // reference that ends the path is left alone, so that it can be read and set itself, unless its
   // target is static.
   for (int hops = 0; _nearest->xref; ++hops) {
      SchemaNode const& node = *pool.At<SchemaNode>(_nearest->xref);
      string_view const own = CutAtDepth(_path, node.depth);
      string_view const rest = _path + own.size();
      if (!node.hasStaticTarget && rest.empty()) break;
      if (hops == kMaxHops) return QUDB_E_CIRCULAR_XREF;

      // In a transaction this read gets an entry too, so that the commit can notice another
      // target.
      Place xref(_ctx);
      xref.MoveTo(own);
      Value target;
      if (node.hasStaticTarget) {
         target.text = QudbGetAbsPath(xref._path, pool.Text(node.xrefTarget), target.absolute);
         if (!target.text) return QUDB_E_BAD_PATH;
      } else if (int const result = xref.Read(target); result < 0 || !target.text) {
         return result < 0 ? result : QUDB_E_NULL_XREF;
      }
      if (!Join(_buffer, target.text, rest) || !MayLead(_ctx->db, node, xref._path, _buffer))
         return QUDB_E_BAD_PATH;
      _path = _buffer;
      FindSchemaNode();
   }
   return QUDB_S_OK;
}

int Place::CheckOneOf() {
   Pool const pool = PoolOf(_ctx->db);
   // Starts above the path's own node, as a ONEOF isn't one of its own branches. For
   // /drive/fuel/litres/ the ONEOF is /drive/ and the branch /drive/fuel/, so /drive/ must read as
   // "fuel". With nothing chosen, each branch conflicts.
   for (SchemaNode const* node = _schema ? pool.At<SchemaNode>(_schema->parent) : _nearest;
        node && node->hasOneOf; node = pool.At<SchemaNode>(node->parent)) {
      if (node->type != QUDB_TYPE_ONEOF) continue;
      string_view const branch = CutAtDepth(_path, node->depth + 1);
      Place oneOf(_ctx);
      oneOf.MoveTo(Parent(branch));
      Value selected;
      if (int const result = oneOf.Read(selected); result < 0) return result;
      if (!selected.text || LastComponent(branch) != selected.text) return QUDB_E_ONEOF_CONFLICT;
   }
   return QUDB_S_OK;
}

int Place::ReadOwn(char const*& text) {
   if (!_schema) return QUDB_E_NO_SCHEMA;
   Pool const pool = PoolOf(_ctx->db);
   if (_ctx->data->hasPeersView && !IsVisibleToPeer(_schema, _path, pool.Text(_ctx->data->tag)))
      return QUDB_E_ACCESS_DENIED;
   char const* const stored = _tuple ? pool.Text(_tuple->value) : nullptr;
   // Comes before Record, so that a refused read leaves no entry.
   if (int const result = QudbAuthorize(_ctx, _tuple, _path, QUDB_OP_GET, stored); result < 0)
      return result;
   if (_ctx->data->txnOpen && !_entry) {
      if (int const result = Record(QUDB_OP_GET, stored); result < 0) return result;
   }
   // QUDB_S_FALSE makes Read go on to the source of a derived node; a QUDB_TYPE_NODE ends the
   // search here.
   if (!IsSet()) {
      text = pool.Text(_schema->defaultValue);
      return _schema->type == QUDB_TYPE_NODE ? QUDB_S_OK : QUDB_S_FALSE;
   }
   // The entry holds the text that the first read saw, so later reads in the transaction repeat
   // it, whatever others commit meanwhile.
   text = _entry ? pool.Text(_entry->valueOffset) : stored;
   return QUDB_S_OK;
}

int Place::Read(Value& value) {
   Pool const pool = PoolOf(_ctx->db);
   int const own = ReadOwn(value.text);
   Place base(_ctx);
   Place const* source = this;
   int result = own;
   for (int hops = 0; result == QUDB_S_FALSE && source->_schema->IsDerived(pool); ++hops) {
      if (hops == kMaxHops) return QUDB_E_CIRCULAR_XREF;
      if (!BasePathOf(_ctx->db, *source->_schema, source->_path, base._buffer))
         return QUDB_E_BAD_PATH;
      base.Locate(base._buffer);
      source = &base;
      result = base.ReadOwn(value.text);
   }
   if (result < 0) return result;
   if (value.text && _schema->type == QUDB_TYPE_XREF) {
      // Relative to where the value was found, which in a derived subtree is the source's path and
      // not ours.
      value.text = QudbGetAbsPath(source->_path, value.text, value.absolute);
      if (!value.text) return QUDB_E_BAD_PATH;
   }
   // Our own result, not the source's: a value that comes from the source still counts as a
   // default here.
   return own;
}

// The first touch fixes the sequence number; after it only changes come here.
int Place::Record(int action, char const* value) {
   Pool const pool = PoolOf(_ctx->db);
   bool const isSet = action == QUDB_OP_GET ? IsSet() : action == QUDB_OP_SET;
   if (_entry) {
      if (!ReplaceText(pool, _entry->valueOffset, value)) return NoMemory(pool);
      // A change after a read stays bound to what was read, while a blind write may replace an
      // element that was made anew in between.
      if (_entry->action == QUDB_OP_GET) _entry->testAndSet = true;
      _entry->action = action;
   } else {
      _entry = QudbAllocUpdate(pool, action, _path, NextSeq(_tuple), value);
      if (!_entry) return NoMemory(pool);
      // The sequence number alone can't show that a tuple was removed and made anew, since the new
      // one may reach the same number.
      if (action == QUDB_OP_GET && _tuple) _entry->readStamp = _tuple->Stamp();
      TransactionOf(_ctx).Link(_entry);
   }
   _entry->isSet = isSet;
   // Cleared by each change, so UnsetLocally must mark the entry after this, not before.
   _entry->isLocal = false;
   if (action != QUDB_OP_GET) _ctx->data->txnDirty = true;
   return QUDB_S_OK;
}

// Needs the schema node, so Reach must have succeeded.
int Place::Set(char const* value) {
   PathBuffer relative;
   if (value && _schema->type == QUDB_TYPE_XREF) {
      // Stored relative to the path itself: /car/#7/ set at /favourite/ becomes ../car/#7/.
      value = QudbGetXrefPath(value, _path, relative);
      if (!value) return QUDB_E_BAD_PATH;
   }
   // Before anything is unset, so that a value of the wrong type leaves the old branch as it was.
   int result = QudbDbCheckDataType(_ctx->db, _schema, _path, value);
   if (result >= 0 && _schema->type == QUDB_TYPE_ONEOF) {
      Value selected;
      result = Read(selected);
      // Choosing the same branch again keeps its values. Otherwise this may record an unset for
      // the ONEOF itself too, which the Record below turns into the set.
      if (result >= 0 && !QudbStrEqual(selected.text, value)) result = UnsetSubtree();
   }
   return result < 0 ? result : Record(QUDB_OP_SET, value);
}

int Place::SetAsNew(char const* value) {
   int const result = Record(QUDB_OP_SET, value);
   if (result >= 0) _entry->seq = 1;
   return result;
}

int Place::UnsetLocally() {
   int const result = Record(QUDB_OP_UNSET, nullptr);
   if (result >= 0) _entry->isLocal = true;
   return result;
}

// Unsets `path` and the elements between us and it, but not those that `previous` lies in. Elements
// on the way have no tuple: theirs would have come first.
int Place::UnsetWithElements(Place& at, char const* path, Tuple* tuple, string_view previous) {
   string_view const whole = path;
   for (size_t start = std::strlen(_path); start < whole.size();) {
      // With _path /car/, path /car/#3/wheel/#1/ and previous /car/#3/wheel/#0/, the steps end at
      // 8, 14 and 17. The first is an element that previous lies in, the second no element, so
      // only the last is unset.
      string_view const step = CutBehind(whole, start);
      bool const isLast = step.size() == whole.size();
      if (isLast || (whole[start] == '#' && !previous.starts_with(step))) {
         at._path = Join(at._buffer, step);
         if (!at._path) return QUDB_E_BAD_PATH;
         at._tuple = isLast ? tuple : nullptr;
         at._entry = TransactionOf(_ctx).Find(at._path);
         if (!at._entry || at._entry->action != QUDB_OP_UNSET) {
            if (int const result = at.Record(QUDB_OP_UNSET, nullptr); result < 0) return result;
         }
      }
      start = step.size();
   }
   return QUDB_S_OK;
}

int Place::UnsetSubtree() {
   // An element gets its unset even without a tuple, since HasElement looks for it there.
   if (_tuple || _entry || IsElement(_path)) {
      if (int const result = Record(QUDB_OP_UNSET, nullptr); result < 0) return result;
   }
   Place at(_ctx);
   auto const tuples = TuplesOf(_ctx->db);
   string_view previous;
   for (Tuple* tuple : tuples.Within(_path)) {
      char const* const path = tuples.PathOf(tuple);
      if (int const result = UnsetWithElements(at, path, tuple, previous); result < 0)
         return result;
      previous = path;
   }
   // What is still set has no tuple.
   auto const transaction = TransactionOf(_ctx);
   for (Change const* entry : transaction.Within(_path)) {
      if (!entry->isSet) continue;
      if (int const result = UnsetWithElements(at, transaction.PathOf(entry), nullptr, {});
          result < 0)
         return result;
   }
   return QUDB_S_OK;
}

}
