#include <tavrik/lib/poolCtx.h>

#include <gtest/gtest.h>

TEST(PoolCtx, ReleasedObjectsComeBackToTheirPool) {
   PoolCtx pool, other;
   PoolCtx_Init(&pool, 24);
   PoolCtx_Init(&other, 24);
   void* first = PoolCtx_Get(&pool);
   void* second = PoolCtx_Get(&pool);
   PoolCtx_Release(first);
   PoolCtx_Release(second);
   PoolCtx_Release(nullptr);
   EXPECT_EQ(other.freeList, nullptr);
   EXPECT_EQ(PoolCtx_Get(&pool), second);
   EXPECT_EQ(PoolCtx_Get(&pool), first);
   PoolCtx_Release(first);
   PoolCtx_Release(second);
   PoolCtx_FreeAll(&pool);
   EXPECT_EQ(pool.freeList, nullptr);
}
