#include <tavrik/lib/productState.h>

#include <string>

#include <gtest/gtest.h>

#include "lib/misc/heapText.h"

using Tavrik::Lib::HeapText;

TEST(ProductState, HasDefaultsUntilItIsSet) {
   EXPECT_STREQ(ProductState_GetName(), "Zarvel Pellmark");
   EXPECT_STREQ(ProductState_GetVersion(), "4.0.0");
   EXPECT_FALSE(ProductState_IsProduct(~0ULL));
   ProductState_Set(4, nullptr, "5.1", 42, 0);
   EXPECT_STREQ(ProductState_GetName(), "Zarvel Pellmark");
   EXPECT_STREQ(ProductState_GetFullVersion(), "5.1 build-00042");
   EXPECT_TRUE(ProductState_IsProduct(6));
   EXPECT_FALSE(ProductState_IsProduct(1));
   ProductState_Reset();
   EXPECT_STREQ(ProductState_GetVersion(), "4.0.0");
}

TEST(ProductState, SplitsTheVersion) {
   for (auto const& [version, expected] :
        {std::pair("5.1", "5 1 0"), std::pair("6.7.8-beta", "6 7 8"),
         std::pair("e.x.p", "4 0 2482"), std::pair("x", "0 0 0")}) {
      ProductState_Set(1, "name", version, 0, 0);
      uint32_t major, minor, patch;
      ProductState_GetVersionNumber(&major, &minor, &patch);
      EXPECT_EQ(std::to_string(major) + " " + std::to_string(minor) + " " + std::to_string(patch),
                expected);
   }
}

// One process hands its identity to another.
TEST(WordSizeProductState, SurvivesItsText) {
   ProductState_Set(0x80000001, "a;b#c=d", "1.2.3", 1234567, 0x8000000000000000);
   HeapText text(ProductState_Serialize(~0U));
   EXPECT_STREQ(text.get(),
                "product=2147483649;name=a#3Bb#23c=d;version=1.2.3;buildnumber=1234567;"
                "capabilities=9223372036854775808;");
   ProductState_Reset();
   EXPECT_EQ(ProductState_Deserialize(text.get()), 31u);
   EXPECT_STREQ(HeapText(ProductState_Serialize(~0U)).get(), text.get());

   EXPECT_EQ(ProductState_Deserialize("version=9;other=1;product=x;name=;buildnumber"), 4u);
   EXPECT_STREQ(ProductState_GetName(), "a;b#c=d");
   EXPECT_STREQ(ProductState_GetFullVersion(), "9 build-1234567");
   EXPECT_EQ(ProductState_GetProduct(), 0x80000001);
}
