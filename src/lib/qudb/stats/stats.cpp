/*
 * Keeps the latest samples of each counter in a ring on the process heap and publishes their
 * minimum, average, maximum and last value as database tuples. The "ptr" tuple ties the two
 * together: creating a counter stores the ring's address there as text, and sampling, publishing
 * and deleting read it back and look it up among the live rings. A counter's schema has to be
 * declared first, and the counter created before it can be sampled.
 */
#include <tavrik/lib/qudb/stats.h>

#include <algorithm>
#include <cstdio>
#include <map>
#include <memory>
#include <mutex>
#include <stdexcept>
#include <utility>
#include <vector>

#include <tavrik/lib/qudb/declare.h>
#include <tavrik/lib/qudb/path.h>

#include "lib/misc/heapText.h"

namespace {

// Marks a slot without a sample. Cast to int64_t it becomes -1, which is how it appears in the
// published tuples.
uint64_t constexpr kNone = UINT64_MAX;

struct Summary {
   uint64_t min = kNone;
   uint64_t avg = kNone;
   uint64_t max = kNone;
};

class Ring {
public:
   explicit Ring(int count) : _samples(count, kNone) {}

   // With interval 0 the value itself is the sample. Otherwise the sample is the growth per 1000
   // units of interval: from 1000 to 3000 in 2000 gives 2000 * 1000 / 2000 = 1000. A first value,
   // a falling one or an interval of kNone leaves a gap, which still takes up a slot. The value is
   // remembered in each case, as the base for the next call.
   void Add(uint64_t value, uint64_t interval) {
      uint64_t const previous = std::exchange(_lastValue, value);
      _current = (_current + 1) % _samples.size();
      if (interval == 0) {
         _samples[_current] = value;
      } else if (interval == kNone || previous == kNone || value < previous) {
         _samples[_current] = kNone;
      } else {
         _samples[_current] = (value - previous) * 1000 / interval;
      }
   }

   uint64_t Latest() const { return _samples[_current]; }

   Summary Summarize() const {
      // Gaps count neither in the sum nor in the divisor: 1000, a gap and 10 average 505. With
      // gaps alone the result is all kNone, which also avoids a division by zero.
      uint64_t min = kNone, max = 0, sum = 0, count = 0;
      for (uint64_t sample : _samples) {
         if (sample == kNone) continue;
         min = std::min(min, sample);
         max = std::max(max, sample);
         sum += sample;
         ++count;
      }
      return count ? Summary{min, sum / count, max} : Summary{};
   }

private:
   std::vector<uint64_t> _samples;
   size_t _current = 0;
   uint64_t _lastValue = kNone;
};

// The rings of the process. Anybody can write "ptr", so its address is only ever a key to this.
// They lie on the process heap: no other process has a use for them, and a map may go before them.
class Rings {
public:
   static Rings& Instance() {
      static Rings* const rings = new Rings;
      return *rings;
   }

   // Null when memory runs out.
   void* Create(int count) {
      try {
         auto const ring = std::make_shared<Ring>(count);
         std::lock_guard const guard(_lock);
         _live.emplace(ring.get(), ring);
         return ring.get();
      } catch (std::bad_alloc const&) {
      } catch (std::length_error const&) {
      }
      return nullptr;
   }
   std::shared_ptr<Ring> Find(void* address) {
      // The address is compared, not followed. The caller gets a share in the ring, so it stays
      // valid even if another thread removes it from the map meanwhile.
      std::lock_guard const guard(_lock);
      auto const found = _live.find(address);
      return found == _live.end() ? nullptr : found->second;
   }
   void Remove(void* address) {
      std::lock_guard const guard(_lock);
      _live.erase(address);
   }

private:
   std::mutex _lock;
   std::map<void*, std::shared_ptr<Ring>> _live;
};

// A counter's tuples, reached without changing the context's current path.
class Counter {
public:
   // A path that can't be resolved is no error yet; each later At returns it instead of making its
   // call.
   Counter(QudbCtx* ctx, char const* path) : _ctx(ctx), _found(Qudb_GetAbsPath(ctx, path, _path)) {}

   // Returns call(ctx, the key's path, arguments...).
   template <class Call, class... Arguments>
   int At(char const* key, Call call, Arguments... arguments) const {
      char path[QUDB_MAX_PATH];
      int const result = _found < 0 ? _found : QudbUtil_GetAbsPath(_path, key, path);
      return result < 0 ? result : call(_ctx, path, arguments...);
   }

   // Sets ring only when it returns QUDB_S_OK. An unset "ptr" passes on the positive result of the
   // read, so callers must not test for negative results alone. Text that is no address, or the
   // address of no live ring, gives QUDB_E_FAIL; a null address gives QUDB_E_NO_SCHEMA.
   int GetRing(std::shared_ptr<Ring>& ring) const {
      char* text = nullptr;
      int const result = At("ptr", [&](QudbCtx* ctx, char const* path) {
         return Qudb_AllocGet(ctx, nullptr, path, &text);
      });
      Tavrik::Lib::HeapText const owner(text);
      if (result != QUDB_S_OK) return result;
      void* address;
      if (!text || std::sscanf(text, "%p", &address) != 1) return QUDB_E_FAIL;
      if (!address) return QUDB_E_NO_SCHEMA;
      ring = Rings::Instance().Find(address);
      return ring ? QUDB_S_OK : QUDB_E_FAIL;
   }

private:
   QudbCtx* const _ctx;
   char _path[QUDB_MAX_PATH];
   int const _found;
};

}

int QudbStats_DeclCounter(QudbDb* db, char const* base, char const* name) {
   QudbDeclaration schema(db, base);
   schema.Open(name).Tuple("ptr", QUDB_TYPE_STR);
   for (char const* key : {"min", "avg", "max", "val"}) schema.Tuple(key, QUDB_TYPE_INT, "0");
   return schema.Close().Finish();
}

int QudbStats_CreateCounter(QudbCtx* ctx, char const* path, int sampleCount) {
   if (sampleCount < 1) return QUDB_E_BAD_ARG;
   Counter const counter(ctx, path);
   int result = counter.At("ptr", Qudb_IsSet);
   if (result != QUDB_S_FALSE) return result < 0 ? result : QUDB_E_EXISTS;

   // The ring is registered before its address is stored, so whoever reads the new "ptr" finds it.
   // If storing fails, nothing refers to the ring and it is taken out again.
   void* const ring = Rings::Instance().Create(sampleCount);
   if (!ring) return QUDB_E_NO_MEMORY;
   char address[24];
   std::snprintf(address, sizeof address, "%p", ring);
   result = counter.At("ptr", Qudb_Set, address);
   if (result < 0) Rings::Instance().Remove(ring);
   return result;
}

int QudbStats_DeleteCounter(QudbCtx* ctx, char const* path) {
   std::shared_ptr<Ring> ring;
   int result = Counter(ctx, path).GetRing(ring);
   // The tuples go first: if that fails, the ring stays registered and "ptr" remains valid. A
   // thread still sampling holds its own share of the ring.
   if (result == QUDB_S_OK) result = Qudb_Unset(ctx, path);
   if (result == QUDB_S_OK) Rings::Instance().Remove(ring.get());
   return result;
}

int QudbStats_Exists(QudbCtx* ctx, char const* path) {
   return Counter(ctx, path).At("ptr", Qudb_IsSet);
}

int QudbStats_SampleCounter(QudbCtx* ctx, char const* path, uint64_t value, uint64_t interval) {
   std::shared_ptr<Ring> ring;
   int const result = Counter(ctx, path).GetRing(ring);
   if (ring) ring->Add(value, interval);
   return result;
}

int QudbStats_PublishCounter(QudbCtx* ctx, char const* path) {
   Counter const counter(ctx, path);
   std::shared_ptr<Ring> ring;
   if (int const result = counter.GetRing(ring); !ring) return result;
   auto const [min, avg, max] = ring->Summarize();
   // The four tuples are written one by one, and the first failure ends the loop with the earlier
   // ones already changed.
   for (auto const& [key, value] :
        {std::pair("min", min), {"avg", avg}, {"max", max}, {"val", ring->Latest()}}) {
      if (int const result = counter.At(key, Qudb_SetInt64, int64_t(value)); result < 0)
         return result;
   }
   return QUDB_S_OK;
}

int QudbStats_GetLastSample(QudbCtx* ctx, char const* path, uint64_t* sample) {
   std::shared_ptr<Ring> ring;
   int const result = Counter(ctx, path).GetRing(ring);
   *sample = ring ? ring->Latest() : kNone;
   return result;
}
