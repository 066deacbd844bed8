/*
 * Checks the form and randomness of generated UUIDs, and compares the host's name with what
 * gethostname reports.
 */
#include <tavrik/system/hostIdentity.h>

#include <unistd.h>

#include <gmock/gmock.h>

#include <tavrik/stringUtil.h>

using testing::MatchesRegex;

TEST(HostIdentity, UuidsAreRandomTextsInThePackedForm) {
   std::string const one = Tavrik::StringUtil::GenerateUuid();
   std::string const hex = "[0-9a-f]";
   std::string const four = hex + hex + hex + hex;
   // Groups of 8, 4, 4, 4 and 12 lower-case digits.
   EXPECT_THAT(one, MatchesRegex(four + four + "-" + four + "-" + four + "-" + four + "-" + four +
                                 four + four));
   EXPECT_NE(one, Tavrik::StringUtil::GenerateUuid());
}

TEST(HostIdentity, NamesTheHost) {
   char name[256] = "";
   ASSERT_EQ(gethostname(name, sizeof name), 0);
   std::string const found = Tavrik::System::GetHostName();
   // Only the part before the first dot counts, since just one of the two names may carry a
   // domain.
   EXPECT_EQ(found.substr(0, found.find('.')),
             std::string(name).substr(0, std::string(name).find('.')));
   EXPECT_EQ(Tavrik::System::GetHostUuid(), Tavrik::System::GetHostUuid());
}
