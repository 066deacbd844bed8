#pragma once

#include "lib/qudb/containers/tree.h"
#include "lib/qudb/paths/paths.h"

namespace Tavrik::Qudb {

// The base of a PathMap's records.
struct Keyed {
   PoolWord key;  // the path
};

// Records by their canonical paths; a record, its path and its tree node are one block of the pool.
// A view that owns nothing. What isn't there is null.
template <class T>
class PathMap {
public:
   PathMap(Pool pool, PoolWord data) : _pool(pool), _tree(pool, data) {}

   // A zeroed record that is in no map yet; null when the pool is full.
   static T* New(Pool pool, char const* path) {
      RBTNode* const node = TextTree::NewNodeWith<T>(pool, path);
      if (!node) return nullptr;
      T* const record = pool.NonNullAt<T>(node->value);
      record->key = node->key;
      return record;
   }
   static void Delete(Pool pool, T* record) { pool.Free(NodeOf(pool, record)); }

   void Link(T* record) { _tree.Link(NodeOf(_pool, record)); }
   void Unlink(T* record) { _tree.Unlink(NodeOf(_pool, record)); }
   // Frees the records that are left, but nothing that they refer to, and the map.
   void Destroy() { _tree.Destroy(); }

   size_t Size() const { return _tree.Size(); }
   char const* PathOf(T const* record) const { return _pool.NonNullAt<char>(record->key); }

   T* Find(char const* path) const { return Record(_tree.Find(path)); }
   T* First() const { return Record(_tree.First()); }
   T* Next(T const* record) const { return Record(_tree.Next(NodeOf(_pool, record))); }
   // The last record that doesn't sort behind `path`.
   T* AtOrBefore(char const* path) const {
      RBTNode* const behind = _tree.UpperBound(path);
      return Record(behind ? _tree.Prev(behind) : _tree.Last());
   }
   // The first record behind the subtree of `path`.
   T* Behind(std::string_view path) const {
      PathBuffer omega;
      path.remove_suffix(1);
      return Join(omega, path, "0") ? Record(_tree.LowerBound(omega)) : nullptr;
   }
   // `record`, if it lies at or below `path`.
   T* IfWithin(T* record, std::string_view path) const {
      return record && StartsWith(PathOf(record), path) ? record : nullptr;
   }
   T* FirstWithin(char const* path) const { return IfWithin(Record(_tree.LowerBound(path)), path); }

   // For a loop over the records at and below a path, whose body may take out the current one.
   class Subtree {
   public:
      Subtree(PathMap map, char const* path)
         : _map(map), _path(path), _next(map.FirstWithin(path)) {
         ++*this;
      }
      Subtree begin() const { return *this; }
      std::nullptr_t end() const { return nullptr; }
      bool operator==(std::nullptr_t) const { return !_current; }
      T* operator*() const { return _current; }
      void operator++() {
         _current = _next;
         if (_current) _next = _map.IfWithin(_map.Next(_current), _path);
      }

   private:
      PathMap _map;
      std::string_view _path;
      T* _next;
      T* _current = nullptr;
   };
   Subtree Within(char const* path) const { return {*this, path}; }
   Subtree All() const { return Within(""); }

private:
   static RBTNode* NodeOf(Pool pool, T const* record) {
      return pool.NonNullAt<RBTNode>(record->key - sizeof(RBTNode));
   }
   T* Record(RBTNode const* node) const { return _tree.Record<T>(node); }

   Pool _pool;
   TextTree _tree;
};

}
