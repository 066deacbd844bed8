/*
 * Compares a bitmap with a plain set at the places where its nodes meet, and checks through the
 * node count that runs of equal bits are folded away.
 */
#include <tavrik/lib/bitmap.h>

#include <memory>
#include <random>
#include <set>

#include <gtest/gtest.h>

namespace {

struct Free {
   void operator()(Bitmap* bitmap) const { Bitmap_Free(&bitmap); }
};

struct BitmapTest : testing::Test {
   uint32_t Nodes() const { return Bitmap_Size(bitmap.get()) / 2052; }

   std::unique_ptr<Bitmap, Free> bitmap{Bitmap_CreateEmpty()};
};
using WordSizeBitmapTest = BitmapTest;

}

// Every operation beside a plain set of indices, where the nodes of each level meet.
TEST_F(WordSizeBitmapTest, AgreesWithASetOfIndices) {
   std::mt19937 random(1);
   uint32_t const borders[] = {0, 32, 1U << 14, 1U << 23, 0x80000000, 0xFFFFFFFF};
   std::set<uint32_t> expected;
   for (int i = 0; i < 100'000; ++i) {
      // Lands from 40 below to 39 above a border; below 0 it wraps to the top of the range.
      uint32_t index = borders[random() % std::size(borders)] + random() % 80 - 40;
      bool const value = random() % 2;
      ASSERT_EQ(Bitmap_Set(bitmap.get(), index, value), expected.contains(index));
      value ? void(expected.insert(index)) : void(expected.erase(index));
      ASSERT_EQ(Bitmap_Get(bitmap.get(), index), value);

      auto above = expected.upper_bound(index);
      // The search starts at index + 1, which wraps to 0 here.
      if (index == UINT32_MAX) above = expected.begin();
      ASSERT_EQ(Bitmap_Next(bitmap.get(), index, true), above == expected.end() ? index : *above);
      uint32_t clear = index + 1;
      while (expected.contains(clear)) ++clear;
      // The scan wrapped past the last index without finding a clear bit above, where Bitmap_Next
      // answers with the index itself.
      if (clear < index && index != UINT32_MAX) clear = index;
      ASSERT_EQ(Bitmap_Next(bitmap.get(), index, false), clear);
   }
   for (uint32_t index : expected) Bitmap_Set(bitmap.get(), index, false);
   EXPECT_EQ(Nodes(), 1u);
}

TEST_F(WordSizeBitmapTest, RunsOfEqualBitsTakeNoRoom) {
   Bitmap_Set(bitmap.get(), 5, true);
   // The root, one middle node and one leaf.
   EXPECT_EQ(Nodes(), 3u);
   for (uint32_t index = 0; index < 1U << 14; ++index) Bitmap_Set(bitmap.get(), index, true);
   // A leaf covers 2^14 bits and goes once all are set; a middle node covers 2^23.
   EXPECT_EQ(Nodes(), 2u);
   for (uint32_t index = 1U << 14; index < 1U << 23; ++index) Bitmap_Set(bitmap.get(), index, true);
   EXPECT_EQ(Nodes(), 1u);

   EXPECT_EQ(Bitmap_Next(bitmap.get(), 7, false), 1U << 23);
   // Splits the uniform slot again, down to a leaf.
   Bitmap_Set(bitmap.get(), 1000, false);
   EXPECT_EQ(Nodes(), 3u);
   EXPECT_EQ(Bitmap_Next(bitmap.get(), 7, false), 1000u);
}
