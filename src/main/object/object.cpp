/*
 * Counts references to objects and reports the first and the last one to a scoreboard shared by
 * the process, which counts live objects by class. The scoreboard is made when first needed. The
 * last release runs the FinalDecRef hook while the object is still whole, then deletes it.
 */
#include <tavrik/object.h>

#include <cstdio>

#include <tavrik/assert.h>
#include <tavrik/exception.h>

#include "main/object/scoreboardHash2D.h"

bool AtomicUseFence = false;

namespace Tavrik {

static std::atomic<Scoreboard*> sScoreboard;

Scoreboard* GetScoreboard() {
   return sScoreboard.load(std::memory_order_acquire);
}

static Scoreboard* MakeScoreboard() {
   auto* made = new ScoreboardHash2D();
   Scoreboard* installed = nullptr;
   // Several threads may get here at once. The exchange lets one win; a loser finds the winner's
   // scoreboard in `installed` and deletes its own.
   if (sScoreboard.compare_exchange_strong(installed, made)) return made;
   delete made;
   return installed;
}

ObjectImpl::~ObjectImpl() {
   TAVRIK_ASSERT_TEXT(_refCount.Read() == 0, "0 == _refCount");
}

void ObjectImpl::IncRef() {
   // Add returns the value before the change, so 0 marks the first reference and, in DecRef, 1
   // marks the last.
   if (_refCount.Add(1) == 0) FirstIncRef(typeid(*this));
}

void ObjectImpl::DecRef() {
   if (_refCount.Add(-1) == 1) Destroy();
}

void ObjectImpl::Destroy() {
   // While the hook runs the object counts as referenced: a Ref that the hook makes and drops must
   // not start a second end.
   _refCount.Set(1);
   FinalDecRef(typeid(*this));
   // Back to 0 if the hook kept nothing. A Ref that it stored leaves 1, and the destructor's
   // assertion stops the process.
   _refCount.Set(_refCount.Read() - 1);
   delete this;
}

void ObjectImpl::FirstIncRef(std::type_info const& type) {
   Scoreboard* scoreboard = GetScoreboard();
   if (!scoreboard) scoreboard = MakeScoreboard();
   scoreboard->Increment(type.name());
}

void ObjectImpl::FinalDecRef(std::type_info const& type) {
   // Relies on FirstIncRef having installed the scoreboard.
   GetScoreboard()->Decrement(type.name());
}

std::string ObjectImpl::ToString() {
   try {
      char address[32];
      std::snprintf(address, sizeof address, "%p", static_cast<void*>(this));
      return std::string("[") + typeid(*this).name() + ":" + address + "]";
   } catch (...) {
      return "<Unknown Type>";
   }
}

void ObjectImpl::GetScores(std::string& out) {
   if (Scoreboard* scoreboard = GetScoreboard()) scoreboard->Serialize(out);
}

RefTracker* CreateRefTracker(std::unordered_set<std::string> const&) {
   TAVRIK_NOT_IMPLEMENTED();
}

void ThrowTypeMismatch(Object* object) {
   throw TypeMismatchException(object->ToString());
}

}
