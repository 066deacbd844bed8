#include <tavrik/lib/bitmap.h>

#include <bit>
#include <cstdlib>
#include <new>

#include "lib/misc/fatal.h"

// A tree of three levels with 512 slots in each node. An index has nine bits for the slot of each
// level and five for the bit within a leaf's slot.

using namespace Tavrik::Lib;

namespace {

unsigned constexpr kSlots = 512;

// What a slot holds when every bit below it has the same value.
template <class Slot>
Slot constexpr Uniform(bool value) {
   return value ? ~Slot(0) : 0;
}

template <class Slot>
struct Node {
   explicit Node(bool value) {
      uniform[value] = kSlots;
      for (Slot& slot : slots) slot = Uniform<Slot>(value);
   }

   uint16_t uniform[2] = {};  // how many slots are uniformly clear, and how many set
   Slot slots[kSlots];
};

using Leaf = Node<uint32_t>;
// Slots that are not uniform hold the address of a node of the next level.
using Inner = Node<uintptr_t>;

// The size of a node of 32-bit slots counts for all, so that sizes compare across word sizes.
uint32_t constexpr kNodeSize = sizeof(Leaf);
static_assert(kNodeSize == 2052);

struct Place {
   explicit Place(uint32_t index)
      : first(index >> 23),
        second(index >> 14 & 511),
        third(index >> 5 & 511),
        bit(1U << (index & 31)) {}

   unsigned first, second, third;
   uint32_t bit;
};

bool IsUniform(uintptr_t slot) {
   return slot == Uniform<uintptr_t>(false) || slot == Uniform<uintptr_t>(true);
}

template <class Child>
Child* ChildOf(uintptr_t slot) {
   return reinterpret_cast<Child*>(slot);
}

template <class T>
T* NewNode(bool value) {
   T* node = new (std::nothrow) T(value);
   if (!node) PanicUnrecoverableAllocation();
   return node;
}

// The node below a slot; a uniform slot gets one that holds its bits.
template <class Child>
Child* Open(Inner* node, unsigned index) {
   uintptr_t& slot = node->slots[index];
   if (IsUniform(slot)) {
      bool value = slot;
      --node->uniform[value];
      slot = reinterpret_cast<uintptr_t>(NewNode<Child>(value));
   }
   return ChildOf<Child>(slot);
}

// Counts one more uniform slot below `slot`. Once all of them are, the slot itself takes their
// place and the result is true.
template <class Child>
bool Close(uintptr_t& slot, bool value) {
   Child* child = ChildOf<Child>(slot);
   if (++child->uniform[value] < kSlots) return false;
   delete child;
   slot = Uniform<uintptr_t>(value);
   return true;
}

template <class Visit>
void ForEachChild(Inner const* node, Visit visit) {
   for (uintptr_t slot : node->slots) {
      if (!IsUniform(slot)) visit(slot);
   }
}

}

struct Bitmap : Inner {
   using Inner::Inner;
};

Bitmap* Bitmap_CreateEmpty() {
   return NewNode<Bitmap>(false);
}

void Bitmap_Free(Bitmap** bitmap) {
   ForEachChild(*bitmap, [](uintptr_t slot) {
      auto* middle = ChildOf<Inner>(slot);
      ForEachChild(middle, [](uintptr_t leaf) { delete ChildOf<Leaf>(leaf); });
      delete middle;
   });
   delete *bitmap;
   *bitmap = nullptr;
}

Bool Bitmap_Get(Bitmap const* bitmap, uint32_t index) {
   Place const at(index);
   uintptr_t slot = bitmap->slots[at.first];
   if (!IsUniform(slot)) slot = ChildOf<Inner>(slot)->slots[at.second];
   if (IsUniform(slot)) return slot;
   return ChildOf<Leaf>(slot)->slots[at.third] & at.bit;
}

Bool Bitmap_Set(Bitmap* bitmap, uint32_t index, Bool value) {
   Place const at(index);
   uintptr_t& first = bitmap->slots[at.first];
   if (first == Uniform<uintptr_t>(value)) return value;
   uintptr_t& second = Open<Inner>(bitmap, at.first)->slots[at.second];
   if (second == Uniform<uintptr_t>(value)) return value;
   Leaf* leaf = Open<Leaf>(ChildOf<Inner>(first), at.second);
   uint32_t& word = leaf->slots[at.third];
   if (bool(word & at.bit) == value) return value;

   if (word == Uniform<uint32_t>(!value)) --leaf->uniform[!value];
   word ^= at.bit;
   if (word == Uniform<uint32_t>(value) && Close<Leaf>(second, value) &&
       Close<Inner>(first, value)) {
      AssertBug(bitmap->uniform[value] < kSlots, 22264);
      ++bitmap->uniform[value];
   }
   return !value;
}

uint32_t Bitmap_Next(Bitmap const* bitmap, uint32_t index, Bool value) {
   // A uniform slot is passed in one step, whatever lies below it.
   auto const skip = [](uint64_t position, unsigned bits) {
      return ((position >> bits) + 1) << bits;
   };
   for (uint64_t position = index + 1; position <= UINT32_MAX;) {
      Place const at(position);
      unsigned bits = 23;
      uintptr_t slot = bitmap->slots[at.first];
      if (!IsUniform(slot)) {
         bits = 14;
         slot = ChildOf<Inner>(slot)->slots[at.second];
      }
      if (IsUniform(slot)) {
         if (bool(slot) == value) return position;
         position = skip(position, bits);
         continue;
      }
      uint32_t word = ChildOf<Leaf>(slot)->slots[at.third] ^ Uniform<uint32_t>(!value);
      word &= -at.bit;
      if (word) return (position & ~31ULL) | std::countr_zero(word);
      position = skip(position, 5);
   }
   return index;
}

uint32_t Bitmap_Size(Bitmap const* bitmap) {
   uint32_t nodes = 1;
   ForEachChild(bitmap, [&](uintptr_t slot) {
      ++nodes;
      ForEachChild(ChildOf<Inner>(slot), [&](uintptr_t) { ++nodes; });
   });
   return nodes * kNodeSize;
}
