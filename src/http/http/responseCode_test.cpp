/*
 * Looks up every code from -1 to 999, expecting exactly 40 hits, and checks that 404 yields the
 * constant itself, not a copy.
 */
#include <tavrik/http/responseCode.h>

#include <gtest/gtest.h>

#include <tavrik/exception.h>

using namespace Tavrik;
using namespace Tavrik::Http;

TEST(ResponseCode, EachRecordIsFoundByItsCode) {
   int known = 0;
   for (int code = -1; code < 1000; ++code) {
      try {
         EXPECT_EQ(GetResponseCodeInfo(code).code, code);
         ++known;
      } catch (NotFoundException const&) {
      }
   }
   EXPECT_EQ(known, 40);
   EXPECT_EQ(&GetResponseCodeInfo(404), &ResponseCode::NotFound);
}
