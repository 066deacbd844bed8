/*
 * Checks the shared heap, the pool and the containers built on it. Trees are compared step by step
 * with simple models from the standard library, while heaps are filled, emptied and asked for one
 * large block at the end. The random generators keep their default seed, so a failing step comes
 * again in the next run. BlackHeight, MakeBitTree and ItemsAt serve the tree tests.
 */
#include <tavrik/lib/esa.h>
#include <tavrik/lib/hst.h>
#include <tavrik/lib/objectTable.h>
#include <tavrik/lib/rbt.h>

#include <algorithm>
#include <map>
#include <random>

#include <gtest/gtest.h>

#include "lib/qudb/containers/pool.h"
#include "lib/qudb/containers/testPool.h"

using namespace Tavrik::Qudb;

namespace {

// The number of black nodes on every way down.
int BlackHeight(RBT* tree, PoolWord at, PoolWord parent) {
   // The tree ends in a node of its own, `nil`, not in offset 0.
   if (at == tree->data->nil) return 0;
   Pool const pool(&tree->pool);
   RBTNode const* const node = pool.At<RBTNode>(at);
   EXPECT_EQ(node->parent, parent);
   // A red node, whose color isn't 0, must not have a red parent.
   EXPECT_FALSE(node->color && pool.At<RBTNode>(parent)->color);
   int const height = BlackHeight(tree, node->left, at);
   EXPECT_EQ(BlackHeight(tree, node->right, at), height);
   // A black root with two red children has height 1: each child gives 0, and the root adds one.
   return height + !node->color;
}

// Items are bits.
HSTAA MakeBitTree(MemPool const& pool) {
   // The value of a node is a set of bits, so adding is an OR and needs no memory. What such a
   // tree allocates is therefore its own structure.
   HSTAA tree{};
   tree.pool = pool;
   tree.cloneValFn = [](HST*, PoolWord value, PoolWord* copy) { return *copy = value, true; };
   tree.addValFn = [](HST*, PoolWord value, PoolWord bit, PoolWord* sum) {
      return *sum = value | bit, true;
   };
   // Tells whether the bit was there, as the tree's removal function has to.
   tree.removeValFn = [](HST*, PoolWord value, PoolWord bit, PoolWord* rest) {
      return *rest = value & ~bit, (value & bit) != 0;
   };
   EXPECT_TRUE(HST_CreateTreeData(&tree, '/', 0, 2, 2));
   return tree;
}

// A node found for a mere prefix of the path counts as no items.
PoolWord ItemsAt(HSTAA* tree, std::string const& path) {
   Bool exact;
   HSTNode const* const node = HSTAA_FindPrefix(tree, path.c_str(), &exact);
   return exact ? node->value : 0;
}

}

// The expected places fit 16 bytes ahead of each block's data and sizes in steps of 4: the first
// data start at 32, the second at 32 + 4 + 16 = 52. With 52 bytes in all, nothing is left for a
// second block; with 56 there are just 4. The huge request must not wrap round to a small one.
TEST(WordSizeSharedHeap, SplitsOnlyWhatLeavesAUsableRest) {
   alignas(16) char heap[128];
   EXPECT_EQ(SH_Reset(heap, 32), -1);
   for (auto const& [size, request, first, second] :
        std::vector<std::tuple<int, uint32_t, bool, bool>>{{33, 1, false, false},
                                                           {36, 1, true, false},
                                                           {52, 4, true, false},
                                                           {56, 4, true, true},
                                                           {128, UINT32_MAX - 1, false, false}}) {
      SCOPED_TRACE(size);
      ASSERT_EQ(SH_Reset(heap, size), 0);
      EXPECT_EQ(SH_Alloc(heap, request), first ? heap + 32 : nullptr);
      EXPECT_EQ(SH_Alloc(heap, request), second ? heap + 52 : nullptr);
   }
}

TEST(WordSizeSharedHeap, TakesTheLowerOfTwoHolesAndMergesThem) {
   // Room for exactly six blocks of 16 bytes, each with 16 more of its own.
   alignas(16) char heap[16 + 6 * 32];
   int order[] = {0, 1, 2, 3, 4, 5};
   do {
      SH_Reset(heap, sizeof heap);
      void* blocks[6];
      for (void*& block : blocks) block = SH_Alloc(heap, 16);
      for (int i : {0, 2, 4}) SH_Free(heap, blocks[i]);
      // With 0, 2 and 4 free, the first request gets 2, so the search doesn't simply start at the
      // lowest hole.
      for (int i : {2, 0, 4}) ASSERT_EQ(SH_Alloc(heap, 16), blocks[i]);
      ASSERT_EQ(SH_Realloc(heap, blocks[0], 16), blocks[0]);
      // The null leaves the block as it was: it is freed below like the others.
      ASSERT_EQ(SH_Realloc(heap, blocks[0], 8), nullptr);
      for (int i : order) SH_Free(heap, blocks[i]);
      // Fits only if all six have merged, whichever of the 720 orders they were freed in.
      ASSERT_EQ(SH_Alloc(heap, sizeof heap - 32), blocks[0]);
   } while (std::ranges::next_permutation(order).found);
}

// Small blocks that were freed must add up to a large one again.
TEST(WordSizeMemPool, AFullSharedHeapRecovers) {
   // Neither size is a multiple of 4, so the heap has to cope with an odd end.
   for (uint32_t size : {20'002u, 200'002u}) {
      TestHeap heap(size);
      Pool const pool(&heap);
      ASSERT_TRUE(pool.MakeReserve());
      std::mt19937 random;
      std::vector<std::pair<char*, size_t>> blocks;
      // The product doesn't fit into size_t.
      EXPECT_EQ(heap.Calloc(&heap, SIZE_MAX / 2, 4), nullptr);
      for (int round = 0; round < 3; ++round) {
         EXPECT_FALSE(pool.IsNearlyFull());
         uint32_t const overdrafts = pool.Overdrafts();
         while (auto block = static_cast<char*>(pool.Allocate(1))) {
            size_t length = 1 + random() % 1200;
            auto const grown = static_cast<char*>(heap.Realloc(&heap, block, length));
            // If growing fails, the old block is still valid and counts with its single byte.
            blocks.push_back(grown ? std::pair(grown, length) : std::pair(block, size_t(1)));
            ASSERT_EQ(uintptr_t(blocks.back().first) % 16, 0u);
            // Each block is filled with its own length, cut to a char: 300 gives 44. The count
            // before freeing thus shows whether a neighbour has written into it.
            std::fill_n(blocks.back().first, blocks.back().second, char(blocks.back().second));
         }
         EXPECT_TRUE(pool.IsNearlyFull() || pool.Overdrafts() > overdrafts);
         std::ranges::shuffle(blocks, random);
         // Two rounds free a random half, so that the next one fills a heap full of holes; the
         // last frees everything.
         for (size_t keep = round < 2 ? blocks.size() / 2 : 0; blocks.size() > keep;
              blocks.pop_back()) {
            auto const [block, length] = blocks.back();
            ASSERT_EQ(size_t(std::count(block, block + length, char(length))), length);
            pool.Free(block);
         }
      }
      // For 20'002 bytes this asks for 18'352 in one piece, which scattered free blocks couldn't
      // give.
      EXPECT_NE(pool.Allocate(size - size / 16 - 400), nullptr);
   }
}

TEST(WordSizeRbt, AgreesWithAMultimap) {
   TestHeap heap(1 << 20);
   for (RBT* tree : {RBT_AllocTree(), RBT_AllocTreeEx(&heap)}) {
      // Static because a lambda without captures is needed for a function pointer; hence also the
      // reset for each tree.
      static size_t released;
      released = 0;
      RBT_SetMpFreeValFn(tree, [](MemPool*, PoolWord) { ++released; });
      std::multimap<std::string, RBTNode*> model;
      // The model's end stands for null in the tree's functions.
      auto const nodeAt = [&](auto at) { return at == model.end() ? nullptr : at->second; };
      std::mt19937 random;
      size_t inserted = 0;
      for (int step = 0; step < 20'000; ++step) {
         // With 300 keys and two insertions for each removal, equal keys are common. The model
         // puts a new one behind its equals, and the tree must do the same for the bounds to
         // agree.
         std::string const key = std::to_string(random() % 300);
         auto const [first, last] = model.equal_range(key);
         ASSERT_EQ(RBT_LowerBound(tree, key.c_str()), nodeAt(first));
         ASSERT_EQ(RBT_UpperBound(tree, key.c_str()), nodeAt(last));
         ASSERT_EQ(RBT_Find(tree, key.c_str()) != nullptr, first != last);
         // For null, the predecessor is the last node, just as that of the model's end.
         ASSERT_EQ(RBT_Prev(tree, nodeAt(first)),
                   first == model.begin() ? nullptr : std::prev(first)->second);
         if (random() % 3) {
            model.emplace(key, RBT_Insert(tree, key.c_str(), ++inserted));
         } else {
            // The range excludes its last node, and null there means up to the end. For a key that
            // isn't there both are the same, and nothing goes.
            RBT_RemoveRange(tree, nodeAt(first), nodeAt(last));
            model.erase(first, last);
         }
         // Walks the whole tree, so not at every step.
         if (step % 50 == 0) BlackHeight(tree, tree->data->root, tree->data->nil);
      }
      EXPECT_EQ(RBT_Insert(tree, nullptr, 0), nullptr);
      EXPECT_EQ(RBT_GetSize(tree), model.size());
      for (auto const& [key, node] : model) EXPECT_EQ(Pool(&tree->pool).Text(node->key), key);
      RBT_FreeTree(tree);
      // Each value is released once, be it by a removal or with the tree.
      EXPECT_EQ(released, inserted);
   }
}

TEST(WordSizeRbt, EachFamilyHasItsOrder) {
   RbtInt32* const numbers = RbtInt32_AllocTree();
   RbtVoidPtr* const addresses = RbtVoidPtr_AllocTree();
   for (int32_t key : {0, INT32_MAX, INT32_MIN}) {
      RbtInt32_Insert(numbers, key, 0);
      // By way of uint32_t, INT32_MIN becomes 0x80000000 and isn't extended by its sign. As an
      // address it is the largest of the three, as a signed number the smallest.
      RbtVoidPtr_Insert(addresses, reinterpret_cast<void*>(uintptr_t(uint32_t(key))), 0);
   }
   EXPECT_EQ(int32_t(RbtInt32_First(numbers)->key), INT32_MIN);
   EXPECT_EQ(RbtVoidPtr_Prev(addresses, nullptr)->key, 0x80000000);
   RbtInt32_FreeTree(numbers);
   RbtVoidPtr_FreeTree(addresses);

   // A path that ends in a slash equals everything below it, in both directions. Without the slash
   // the shorter path comes first.
   EXPECT_EQ(RbtPFPCmp("/db/", "/db/cfg/"), 0);
   EXPECT_EQ(RbtPFPCmp("/db/cfg/", "/db/"), 0);
   EXPECT_LT(RbtPFPCmp("/db", "/db/cfg"), 0);
   // Bytes compare as signed: 0xe4 is -28 and comes before 'a', which is 97.
   EXPECT_LT(RbtPFPCmp("/\xe4/", "/a/"), 0);
}

TEST(Esa, KeepsOrderAndFollowsItsIncrement) {
   ESA* const array = ESA_AllocArray(2, 2);
   PoolWord value = 0;
   for (char const* key : {"a", "c", "b", "b", "d"}) EXPECT_TRUE(ESA_Insert(array, key, ++value));
   std::string listed;
   for (int i = 0; ESA_Get(array, i); ++i)
      listed += ESA_GetKey(array, i) + std::to_string(ESA_GetVal(array, i));
   // Values number the insertions, so b3 before b4 shows that equal keys keep their order.
   EXPECT_EQ(listed, "a1b3b4c2d5");
   int index;
   EXPECT_TRUE(ESA_Find(array, "c", &index) && index == 3);
   EXPECT_FALSE(ESA_Find(array, "bb", &index));
   // Five entries in steps of 2 need room for 6; with four left after the removal, it shrinks to
   // 4.
   EXPECT_EQ(ESA_GetCapacity(array), 6);
   EXPECT_FALSE(ESA_RemoveRange(array, 2, 2));
   EXPECT_TRUE(ESA_Remove(array, 0));
   EXPECT_EQ(ESA_GetCapacity(array), 4);
   EXPECT_TRUE(ESA_Clear(array));
   EXPECT_EQ(ESA_GetCapacity(array), 0);
   EXPECT_FALSE(ESA_Clear(array));
   ESA_SetCapacityIncrement(array, 0);
   // With no room left and an increment of 0, the array can't grow.
   EXPECT_FALSE(ESA_Insert(array, "a", 0));
   ESA_FreeArray(array);
}

TEST(Hst, ReleasesEveryValueOnce) {
   static std::string released;
   HST* const tree = HST_AllocTree('/', '-', 10, 10);
   HST_SetFreeValFn(tree, [](PoolWord value) { released += char(value); });
   HSTNode* const leaf = HST_Insert(tree, "/a/b/c", 'c');
   // The root, two nodes made on the way and the leaf. Those on the way get the default value '-'.
   EXPECT_EQ(HST_GetSize(tree), 4u);
   EXPECT_EQ(HST_Find(tree, "/a/b/c/"), leaf);
   EXPECT_EQ(HST_Find(tree, "/"), HST_GetRoot(tree));
   EXPECT_EQ(HST_Find(tree, "/a/c"), nullptr);
   HSTNode* const parent = HST_GetParent(tree, leaf);
   // InsertChild accepts a name that is there already, where the parent then has two children "c".
   HSTNode* const twin = HST_InsertChild(tree, parent, "c", 'd');
   HST_RemoveSubtree(tree, twin);
   EXPECT_EQ(HST_GetChild(tree, parent, 0), leaf);
   HST_Clear(tree);
   // First the twin's value, then on clearing the leaf's and those of b, a and the root, which
   // itself stays.
   EXPECT_EQ(released, "dc---");
   EXPECT_EQ(HST_GetSize(tree), 1u);
   HST_FreeTree(tree);
}

// An item holds wherever its path matches, in whatever order items came and went, also where a
// parent has both kinds of arrays.
TEST(WordSizeHstaa, ItemsReachAllElementsOfTheirArrays) {
   // Each name comes with the array it belongs to: "#1" is an element of "#", and "##1_5" of "##".
   // An array's own name stands for itself.
   std::vector<std::pair<std::string, std::string>> const keys = {
      {"#", "#"}, {"##", "##"}, {"#1", "#"}, {"#f", "#"}, {"##1_5", "##"}, {"x", "x"}};
   TestHeap heap(1 << 20);
   HSTAA tree = MakeBitTree(heap);
   std::mt19937 random;
   auto const pathOf = [&](int place) {
      // A place is two names in one number: 8 is 1 * 6 + 2 and gives /##/#1/.
      return "/" + keys[place / 6].first + "/" + keys[place % 6].first + "/";
   };
   auto const covers = [&](int key, int other) {
      // "#" covers "#1", but "#1" doesn't cover "#".
      return key == other || keys[key].first == keys[other].second;
   };
   std::map<PoolWord, int> places;
   for (int step = 0; step < 2000; ++step) {
      PoolWord const bit = 1 << random() % 8;
      // An item that is in the tree is taken out, any other goes to a random place, so each bit is
      // at one place at most.
      if (auto const old = places.extract(bit)) {
         HSTAA_Remove(&tree, pathOf(old.mapped()).c_str(), bit);
      } else {
         ASSERT_TRUE(HSTAA_Insert(&tree, pathOf(places[bit] = random() % 36).c_str(), bit));
      }
      for (int place = 0; place < 36; ++place) {
         PoolWord expected = 0;
         for (auto const& [item, at] : places) {
            // Both names must match: an item at /#/x/ is expected at /#1/x/ too, but not at
            // /##/x/.
            if (covers(at / 6, place / 6) && covers(at % 6, place % 6)) expected |= item;
         }
         ASSERT_EQ(ItemsAt(&tree, pathOf(place)), expected) << pathOf(place) << " at step " << step;
      }
   }
   for (auto const& [item, at] : places) HSTAA_Remove(&tree, pathOf(at).c_str(), item);
   // Without items, the nodes made for single elements must be gone as well.
   EXPECT_EQ(HST_GetSize(&tree), 1u);
}

// Lets the insertion fail one allocation later each time, until it succeeds. QudbFreeCb relies on
// the same: removing an item whose insertion failed halfway must restore the tree.
TEST(Hstaa, AnInsertionThatRunsOutOfMemoryCanBeTakenBack) {
   bool inserted = false;
   for (int limit = 0; !inserted; ++limit) {
      SCOPED_TRACE(limit);
      HSTAA tree = MakeBitTree(MeteredPool());
      HSTAA_Insert(&tree, "/a/#/b/#/x/", 1);
      HSTAA_Insert(&tree, "/a/#3/y/", 2);
      size_t const size = HST_GetSize(&tree);
      MeteredPool::allowed = limit;
      inserted = HSTAA_Insert(&tree, "/a/#/b/#5/z/", 4);
      if (inserted) {
         // The item was inserted under "#", so the element "#3", which has a branch of its own,
         // must have got it too.
         EXPECT_EQ(ItemsAt(&tree, "/a/#3/b/#5/z/"), 4u);
      }
      HSTAA_Remove(&tree, "/a/#/b/#5/z/", 4);
      EXPECT_EQ(HST_GetSize(&tree), size);
      HST_FreeTree(&tree);
      EXPECT_EQ(MeteredPool::blocks, 0);
   }
}

TEST(ObjectTable, NumbersDontComeAgain) {
   ObjectTable* const table = ObjectTable_AllocTable();
   uint32_t id;
   for (int i = 0; i < 3; ++i) EXPECT_TRUE(ObjectTable_Insert(table, &id, &id));
   // The table counts from 1, so this is the newest number; the next object still gets 4.
   EXPECT_TRUE(ObjectTable_Remove(table, 3));
   EXPECT_FALSE(ObjectTable_Remove(table, 3));
   EXPECT_TRUE(ObjectTable_Insert(table, table, &id));
   EXPECT_EQ(ObjectTable_Lookup(table, 3), nullptr);
   EXPECT_EQ(ObjectTable_Lookup(table, 4), table);
   ObjectTable_FreeTable(table);
}
