#include <tavrik/lib/random.h>

#include <sys/resource.h>

#include <algorithm>
#include <array>

#include <gtest/gtest.h>

TEST(Random, FillsTheWholeBufferAndNoMore) {
   std::array<char, 17> seen = {};
   for (int i = 0; i < 20; ++i) {
      std::array<char, 17> bytes = {};
      ASSERT_TRUE(Random_Crypto(16, bytes.data()));
      for (size_t at = 0; at < bytes.size(); ++at) seen[at] |= bytes[at];
   }
   EXPECT_EQ(std::ranges::find(seen, 0), seen.end() - 1);
}

// Ids are made with it, also while the process is out of descriptors.
TEST(Random, NeedsNoDescriptor) {
   rlimit files;
   getrlimit(RLIMIT_NOFILE, &files);
   rlimit const none = {0, files.rlim_max};
   setrlimit(RLIMIT_NOFILE, &none);
   int number = 0;
   EXPECT_TRUE(Random_Crypto(sizeof number, &number));
   setrlimit(RLIMIT_NOFILE, &files);
}
