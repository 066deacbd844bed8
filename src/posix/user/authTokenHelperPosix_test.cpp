#include "posix/user/authTokenHelperPosix.h"

#include <gtest/gtest.h>

#include <tavrik/system/systemException.h>

namespace Tavrik::System {

TEST(AuthToken, StandsForAUserOfTheHost) {
   AuthTokenHelperPosix byId(0), byName("root");
   for (AuthTokenHelperPosix* token : {&byId, &byName}) {
      EXPECT_STREQ(token->GetToken()->pw_name, "root");
      EXPECT_EQ(token->GetToken()->pw_uid, 0u);
      EXPECT_EQ(token->GetToken()->pw_dir[0], '/');
   }
   auto errorOf = [](auto const& user) {
      try {
         AuthTokenHelperPosix token(user);
         return 0;
      } catch (SystemException const& error) {
         return error.GetErrorCode();
      }
   };
   EXPECT_EQ(errorOf(uint32_t(-2)), ENOENT);
   EXPECT_EQ(errorOf("nobody that we know"), ENOENT);
   EXPECT_EQ(errorOf(std::string("root\0x", 6)), ENOENT);
}

}
