#include <tavrik/lib/vthread.h>

#include <string>

#include <gtest/gtest.h>

TEST(VThread, NamesAreCut) {
   EXPECT_STREQ(VThread_CurName(), "app");
   VThread_Init(7, std::string(40, 'n').c_str());
   EXPECT_EQ(VThread_CurID(), 7);
   EXPECT_EQ(VThread_CurName(), std::string(31, 'n'));
}
