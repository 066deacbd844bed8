/*
 * Makes, links and frees updates that lie in the pool. Each text and link is kept twice: as an
 * offset, which holds in any process, and as a pointer, which BindUpdate derives from it for this
 * one. A list therefore leaves a process through Release, as an offset, and the constructor that
 * takes such an offset binds it again.
 */
#include "lib/qudb/database/updateList.h"

#include "lib/qudb/database/database.h"

namespace Tavrik::Qudb {

Change* QudbAllocUpdate(Pool pool, int action, char const* path, uint64_t seq, char const* value) {
   Change* const change = PathMap<Change>::New(pool, path);
   if (!change) return nullptr;
   change->action = action;
   // Path and key are one text in the pool, so QudbFreeUpdate frees just the value by itself.
   change->pathOffset = change->key;
   change->seq = seq;
   if (ReplaceText(pool, change->valueOffset, value)) return change;
   QudbFreeUpdate(pool, change);
   return nullptr;
}

Change* CopyUpdate(Pool pool, QudbUpdateInfo const& update) {
   Change* const copy = QudbAllocUpdate(pool, update.action, update.path, update.seq, update.value);
   if (!copy) return nullptr;
   copy->isLocal = update.isLocal;
   copy->testAndSet = update.testAndSet;
   copy->skip = update.skip;
   copy->asyncResult = update.asyncResult;
   copy->asyncCookie = update.asyncCookie;
   return copy;
}

void QudbFreeUpdate(Pool pool, Change* change) {
   pool.FreeAt(change->valueOffset);
   PathMap<Change>::Delete(pool, change);
}

void EraseChanges(Pool pool, PathMap<Change> changes, char const* path) {
   for (Change* change : changes.Within(path)) {
      changes.Unlink(change);
      QudbFreeUpdate(pool, change);
   }
}

void BindUpdate(Pool pool, QudbUpdateInfo& update) {
   // Without a path offset there is nothing to derive pointers from, and the update keeps those it
   // has.
   if (!update.pathOffset) return;
   update.path = pool.Text(update.pathOffset);
   update.value = pool.Text(update.valueOffset);
   update.next = pool.At<QudbUpdateInfo>(update.nextOffset);
}

void BindUpdates(Pool pool, QudbUpdateInfo* updates) {
   // Each update is bound before the loop steps on, as its stored `next` may be another process's
   // pointer.
   for (QudbUpdateInfo* update = updates; update; update = update->next) BindUpdate(pool, *update);
}

UpdateList::UpdateList(Pool pool, PoolWord released)
   : _pool(pool), _first(pool.At<QudbUpdateInfo>(released)) {
   BindUpdates(pool, _first);
   for (QudbUpdateInfo* update = _first; update; update = update->next) _last = update;
}

UpdateList::~UpdateList() {
   while (_first) QudbFreeUpdate(_pool, static_cast<Change*>(std::exchange(_first, _first->next)));
}

void UpdateList::Append(Change* change) {
   // The change may come out of another list, whose rest would else follow it into this one.
   change->nextOffset = 0;
   BindUpdate(_pool, *change);
   Chain(change, change);
}

bool UpdateList::Append(int action, char const* path, uint64_t seq, char const* value) {
   Change* const change = QudbAllocUpdate(_pool, action, path, seq, value);
   if (change) Append(change);
   return change;
}

void UpdateList::Append(UpdateList other) {
   if (other._first) Chain(other._first, other._last);
   // Else the destructor of `other` would free what this list now owns.
   other.Release();
}

void UpdateList::OrderForCommit() {
   UpdateList plain(_pool), elements(_pool), others(_pool), local(_pool);
   // The list is empty from here on, so the groups can be appended to it below. Set a, unset b,
   // set c becomes b, a, c.
   for (auto update = _pool.At<QudbUpdateInfo>(Release()); update;) {
      UpdateList& group = update->isLocal                   ? local
                          : update->action != QUDB_OP_UNSET ? others
                          : IsElement(update->path)         ? elements
                                                            : plain;
      group.Append(static_cast<Change*>(std::exchange(update, update->next)));
   }
   for (UpdateList* group : {&plain, &elements, &others, &local}) Append(std::move(*group));
}

PoolWord UpdateList::Release() {
   _last = nullptr;
   return _pool.OffsetOf(std::exchange(_first, nullptr));
}

void UpdateList::Chain(QudbUpdateInfo* first, QudbUpdateInfo* last) {
   if (_last) {
      _last->next = first;
      // The offset must follow the pointer, or the list would break off here in the next process.
      _last->nextOffset = _pool.OffsetOf(first);
   } else {
      _first = first;
   }
   _last = last;
}

}
