/*
 * Checks the list, the growing buffer, the arrays and the hash tables, above all at their limits:
 * empty or full containers, sizes beyond 32 bits, keys that differ in case and tables of one
 * bucket. CountFreed stands in for a function that frees values, and its counter runs on through
 * the test, so the order of the steps matters there.
 */
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include <tavrik/lib/dblLnkLst.h>
#include <tavrik/lib/dynArray.h>
#include <tavrik/lib/hash.h>

#include "lib/misc/ownedDynBuf.h"

using Tavrik::Lib::OwnedDynBuf;

TEST(DblLnkLst, ElementsKeepTheirOrder) {
   struct Element : DblLnkLst {
      char name;
   };
   Element a{{}, 'a'}, b{{}, 'b'}, c{{}, 'c'};
   DblLnkLst head;
   // A link has to be initialized before it is put in a list; for the head that makes an empty
   // list, where it points to itself.
   for (DblLnkLst* link : {&head, static_cast<DblLnkLst*>(&a), static_cast<DblLnkLst*>(&b),
                           static_cast<DblLnkLst*>(&c)}) {
      DblLnkLst_Init(link);
   }
   auto walk = [&] {
      std::string names;
      for (auto link = head.next; link != &head; link = link->next) {
         names += static_cast<Element*>(link)->name;
      }
      return names;
   };
   DblLnkLst_LinkLast(&head, &b);
   DblLnkLst_LinkFirst(&head, &a);
   DblLnkLst_LinkLast(&head, &c);
   EXPECT_EQ(walk(), "abc");
   DblLnkLst_Unlink1(&b);
   EXPECT_EQ(walk(), "ac");
   EXPECT_FALSE(DblLnkLst_IsLinked(&b));
   EXPECT_TRUE(DblLnkLst_IsLinked(&c));
}

TEST(DynBuf, StorageAtLeastDoubles) {
   OwnedDynBuf small;
   EXPECT_TRUE(DynBuf_Append(&small, nullptr, 0));
   EXPECT_EQ(small.data, nullptr);
   EXPECT_TRUE(DynBuf_Append(&small, "x", 1));
   // The least that is allocated here; the larger first append below gets exactly its size.
   EXPECT_EQ(small.allocated, 1024u);

   OwnedDynBuf large;
   std::string text(1500, 'y');
   EXPECT_TRUE(DynBuf_Append(&large, text.data(), 1500));
   EXPECT_EQ(large.allocated, 1500u);
   EXPECT_TRUE(DynBuf_Append(&large, text.data(), 600));
   // 2100 bytes are needed, and twice 1500 is more.
   EXPECT_EQ(large.allocated, 3000u);
   EXPECT_TRUE(DynBuf_Trim(&large));
   EXPECT_EQ(large.allocated, 2100u);
   EXPECT_EQ(std::string(large.data, large.size), std::string(2100, 'y'));
}

// A sum that wraps around would allocate little and write much.
TEST(WordSizeContainers, SizesBeyond32BitsAreRefused) {
   OwnedDynBuf buffer;
   ASSERT_TRUE(DynBuf_Append(&buffer, "abc", 3));
   // 3 + 0xFFFFFFFE is 0x100000001, which would wrap to 1 in 32 bits.
   EXPECT_FALSE(DynBuf_Append(&buffer, "x", UINT32_MAX - 1));
   EXPECT_EQ(buffer.size, 3u);

   DynArray array;
   ASSERT_TRUE(DynArray_Init(&array, 2, 0x10000));
   // 0x10001 elements of 0x10000 bytes make 0x100010000, which would wrap to 0x10000.
   EXPECT_FALSE(DynArray_SetCount(&array, 0x10001));
   EXPECT_EQ(DynArray_Count(&array), 2u);
   DynArray_Destroy(&array);

   EXPECT_EQ(BitVector_Alloc(UINT32_MAX), nullptr);
}

TEST(DimArray, FreeEntriesAreFoundAndAdded) {
   DimArray array;
   ASSERT_TRUE(DimArray_Init(&array, 3, sizeof(int)));
   for (unsigned i = 0; i < 3; ++i) {
      EXPECT_EQ(DimArray_AddressOf(&array, i), nullptr);
      // The entry offered is not yet valid; SetValid claims it, and without that the next call
      // would offer it again.
      EXPECT_EQ(DimArray_GetAvailableEntry(&array, 0), i);
      DimArray_SetValid(&array, i, true);
      *static_cast<int*>(DimArray_AddressOf(&array, i)) = i;
   }
   // All three are in use, so the array grows by one entry, which stays invalid.
   EXPECT_EQ(DimArray_GetAvailableEntry(&array, 0), 3u);
   EXPECT_EQ(DimArray_Count(&array), 4u);
   EXPECT_EQ(DimArray_GetAvailableEntry(&array, 9), 9u);
   DimArray_SetValid(&array, 1, false);
   // May drop free entries at the end, but not entry 1, which has a valid one behind it.
   EXPECT_TRUE(DimArray_Trim(&array));
   EXPECT_EQ(DimArray_GetAvailableEntry(&array, 0), 1u);
   EXPECT_EQ(*static_cast<int*>(DimArray_AddressOf(&array, 2)), 2);
   DimArray_Destroy(&array);
}

namespace {

int freed;

void CountFreed(void*) {
   ++freed;
}

}

TEST(Hash, NamesIgnoreCase) {
   Hash* table = Hash_Alloc(4, CountFreed);
   int values[20];
   std::vector<std::string> names;
   for (int i = 0; i < 20; ++i) names.push_back("Key" + std::to_string(i));
   for (int i = 0; i < 20; ++i) EXPECT_TRUE(Hash_Insert(table, names[i].c_str(), &values[i]));
   // The same name in other case; the value stored first stays, as the lookup shows.
   EXPECT_FALSE(Hash_Insert(table, "KEY7", nullptr));

   void* found;
   EXPECT_TRUE(Hash_Lookup(table, "kEY7", &found));
   EXPECT_EQ(found, &values[7]);
   EXPECT_TRUE(Hash_Delete(table, "key7"));
   EXPECT_FALSE(Hash_Lookup(table, "Key7", nullptr));
   EXPECT_EQ(freed, 1);

   void** all;
   size_t count;
   Hash_ToArray(table, &all, &count);
   EXPECT_EQ(count, 19u);
   // The array is the caller's to free; for an empty table it is null.
   free(all);
   Hash_Clear(table);
   EXPECT_EQ(freed, 20);
   Hash_ToArray(table, &all, &count);
   EXPECT_EQ(count, 0u);
   EXPECT_EQ(all, nullptr);
   Hash_Free(table);
}

// Folding a hash into one bucket must end.
TEST(Hash, OneBucketHoldsEverything) {
   Hash* names = Hash_Alloc(1, nullptr);
   EXPECT_TRUE(Hash_Insert(names, "a", nullptr));
   EXPECT_TRUE(Hash_Insert(names, "b", nullptr));
   EXPECT_TRUE(Hash_Lookup(names, "A", nullptr));
   Hash_Free(names);

   Hash* numbers = Hash_AllocIntKey(1, nullptr);
   EXPECT_TRUE(Hash_Insert(numbers, reinterpret_cast<void*>(5), nullptr));
   EXPECT_FALSE(Hash_Insert(numbers, reinterpret_cast<void*>(5), nullptr));
   // A null pointer is the number 0 here, a key like the others.
   EXPECT_TRUE(Hash_Insert(numbers, nullptr, nullptr));
   Hash_Free(numbers);
}

TEST(WordSizeContainers, KeysHaveTheSameBucketsEverywhere) {
   // "ab": ('a' << 5 ^ 'b') << 5 = 0x18840, folded to 8 bits: 0x188 ^ 0x40 = 0x1c8, 0x1 ^ 0xc8.
   EXPECT_EQ(HashHashString("ab", 8), 0xc9u);
   EXPECT_EQ(HashHashString("AB", 8), 0xc9u);
   EXPECT_EQ(HashHashString("", 8), 0u);
   // Just the lowest two bytes enter: 0x21 ^ 0x43 = 0x62, without 0x65 and 0x07.
   EXPECT_EQ(HashHashNumber(reinterpret_cast<void*>(0x7654321), 8), 0x21u ^ 0x43u);
}

TEST(HashDeathTest, BucketsArePowersOfTwo) {
   EXPECT_DEATH(Hash_Alloc(0, nullptr), "Hash_Alloc only takes powers of 2 ");
   EXPECT_DEATH(Hash_AllocIntKey(12, nullptr), "Hash_Alloc only takes powers of 2 ");
}
