/*
 * Tests encrypted dictionaries by writing, loading and unlocking files in a scratch directory.
 * SetUp leaves an encrypted file, its text in stored, and a dictionary that still holds the keys.
 * Tests change that text or the dictionary, load and unlock again, and often save in the clear to
 * compare the decrypted content with kContent.
 */
#include <gmock/gmock.h>

#include "lib/crypto/testKeys.h"
#include "lib/dict/dictionary.h"
#include "lib/misc/scratchDirectory.h"
#include "lib/user/msg/testUser.h"

using namespace Tavrik::Lib;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;

namespace {

struct DestroyRing {
   void operator()(KeySafeUserRing* ring) const { KeySafeUserRing_Destroy(ring); }
};
using Ring = std::unique_ptr<KeySafeUserRing, DestroyRing>;

// Null gives a ring without any passphrase, which Dictionary_Rekey must refuse.
Ring RingOf(char const* passphrase) {
   Ring ring;
   KeySafeUserRing_Create(Out(ring));
   if (passphrase) KeySafeUserRing_AddPassphrase(ring.get(), passphrase);
   return ring;
}

// The alias below runs the same fixture under a second suite name.
struct WordSizeEncryptedDictionary : testing::Test {
   void SetUp() override {
      Load("# top\nfirst = 1\n# between\npassword = hunter2\n");
      // Both marks put the title into the clear part, while it stays in the encrypted part as
      // well.
      Dictionary_Set(&dict, "shown", DictString | DictClearTextMark | DictHeaderMark, "title");
      ASSERT_TRUE(Dictionary_Rekey(&dict, ring.get()));
      stored = Save();
   }

   void Load(std::string const& text) {
      // An ASSERT in a helper leaves only the helper, so the calling test runs on after a failed
      // load.
      ASSERT_TRUE(Dictionary_Load(&dict, directory.Write("file", text).c_str(), 0));
   }
   bool Unlock() { return Dictionary_Unlock(&dict, nullptr, ring.get(), 0); }
   std::string Save() {
      EXPECT_TRUE(Dictionary_Write(&dict, (directory / "file").c_str()));
      return directory.Read("file");
   }
   std::string SaveInTheClear() {
      // Without a ring the keys are dropped, so the next save is plain text and shows what had
      // been encrypted.
      EXPECT_TRUE(Dictionary_Rekey(&dict, nullptr));
      return Save();
   }

   TestUser user;
   ScratchDirectory directory;
   Ring const ring = RingOf("open");
   Dictionary dict;
   std::string stored;
};
using EncryptedDictionary = WordSizeEncryptedDictionary;

// "# top" is missing because it stood only in the clear part, which an unlock discards. The blank
// line is the gap the writer puts before the first new entry.
char constexpr kContent[] = "first = 1\n# between\npassword = hunter2\n\ntitle = \"shown\"\n";

}

TEST_F(WordSizeEncryptedDictionary, HoldsEverythingOnceAfterManyRounds) {
   EXPECT_THAT(stored, MatchesRegex("# top\ntitle = \"shown\"\nencryption.keySafe = "
                                    "\"zarvel:key/[^\n]*\"\nencryption.data = \"[^\n]*\"\n"));
   EXPECT_THAT(stored, Not(HasSubstr("hunter2")));
   // A title or blank line that was added again in some round would show in the final comparison.
   for (int round = 0; round < 10; ++round) {
      ASSERT_TRUE(
         Dictionary_LoadAndUnlock(&dict, (directory / "file").c_str(), nullptr, ring.get(), 0));
      Save();
   }
   EXPECT_EQ(SaveInTheClear(), kContent);
   EXPECT_FALSE(Msg_Present());
}

TEST_F(EncryptedDictionary, TakesNothingFromTheClearLines) {
   // The changed title and the added variable stand only in clear lines, so the unlock must bring
   // back the encrypted title and lose admin.
   Load(Replaced(stored, "shown", "forged") + "admin = yes\n");
   ASSERT_TRUE(Unlock());
   EXPECT_FALSE(Dictionary_NeedSave(&dict));
   EXPECT_EQ(SaveInTheClear(), kContent);

   // With the data renamed there is a safe but nothing to decrypt, so the unlock succeeds with no
   // entries, and an empty dictionary is written as one newline.
   Load(Replaced(stored, "encryption.data", "admin"));
   ASSERT_TRUE(Unlock());
   EXPECT_EQ(SaveInTheClear(), "\n");
}

TEST_F(EncryptedDictionary, AFileIsLockedWhateverKeysAndLevelItMeets) {
   std::string const forged = directory.Write("file", stored + "admin = yes\n");
   for (int level : {DictExplicit, DictDefault}) {
      SCOPED_TRACE(level);
      // The first round keeps the keys from SetUp, and the Clear at the end of the loop makes the
      // second one start without any.
      Dictionary_ClearPreserveKeys(&dict);
      ASSERT_TRUE(Dictionary_Append(&dict, forged.c_str(), level));
      // With neither ring nor locator this fails only if the dictionary counts as locked; an
      // unlocked one would return true.
      EXPECT_FALSE(Dictionary_Unlock(&dict, nullptr, nullptr, level));
      ASSERT_TRUE(Dictionary_Unlock(&dict, nullptr, ring.get(), level));
      EXPECT_STREQ(Dictionary_GetAsString(&dict, "password"), "hunter2");
      EXPECT_FALSE(Dictionary_IsDefined(&dict, "admin"));
      Dictionary_Clear(&dict);
   }
}

TEST_F(EncryptedDictionary, WhatWasMarkedBeforeTheUnlockWins) {
   Load(stored);
   Dictionary_Set(&dict, "new", DictString | DictClearTextMark, "title");
   Dictionary_Set(&dict, "2", DictString | DictHeaderMark, "first");
   ASSERT_TRUE(Unlock());
   // The encrypted part defines both names again, which must not be reported as a repeated
   // definition.
   EXPECT_FALSE(Msg_Present());
   // The header entry precedes the other clear one, although title was set first.
   EXPECT_THAT(Save(), testing::StartsWith("first = \"2\"\ntitle = \"new\"\nencryption.keySafe"));
   Load(Save());
   ASSERT_TRUE(Unlock());
   // The title leads because its clear line survived the unlock, and first stands where its
   // decrypted line was. The blank line at the end is the gap that once preceded the title.
   EXPECT_EQ(SaveInTheClear(), "title = \"new\"\nfirst = \"2\"\n# between\npassword = hunter2\n\n");
}

TEST_F(EncryptedDictionary, AFailedUnlockLeavesTheFileAsItWas) {
   Load(stored);
   EXPECT_FALSE(Dictionary_Unlock(&dict, nullptr, RingOf("wrong").get(), 0));
   EXPECT_EQ(Save(), stored);
   // "AAAA" is valid base-64, so it gets past the decoding and fails in the decryption, while "*"
   // already fails in the decoding.
   for (char const* damage : {"data = \"AAAA", "data = \"*"}) {
      std::string const damaged = Replaced(stored, "data = \"", damage);
      Load(damaged);
      EXPECT_FALSE(Unlock());
      EXPECT_EQ(Save(), damaged);
   }
}

TEST_F(EncryptedDictionary, AFailedRekeyKeepsTheOldKeys) {
   EXPECT_FALSE(Dictionary_Rekey(&dict, RingOf(nullptr).get()));
   auto const fail = [](CryptoPRNG*, void*, size_t) { return CRYPTO_ERROR_RANDOM; };
   // Sealing a new key and encrypting for a write both need random bytes, so both must fail now.
   CryptoPRNG broken = {fail, fail};
   CryptoRandom_SetPRNG(&broken);
   EXPECT_FALSE(Dictionary_Rekey(&dict, ring.get()));
   EXPECT_FALSE(Dictionary_Write(&dict, (directory / "file").c_str()));
   // The generator is global, so it has to be restored before the rest of the test encrypts again.
   CryptoRandom_SetPRNG(nullptr);
   EXPECT_EQ(directory.Read("file"), stored);

   Load(Save());
   // The dictionary is locked here, and a refused ring must be noticed before the safe and data
   // are unset, or the unlock below would find nothing.
   EXPECT_FALSE(Dictionary_Rekey(&dict, RingOf(nullptr).get()));
   ASSERT_TRUE(Unlock());
   EXPECT_EQ(SaveInTheClear(), kContent);
}

TEST_F(EncryptedDictionary, ShowsNothingThatWasEncrypted) {
   Dictionary_LogNotDefault(&dict);
   EXPECT_THAT(user.log.Lines(), HasSubstr("title = shown"));
   EXPECT_THAT(user.log.Lines(), Not(HasSubstr("hunter2")));
   Load(stored);
   ASSERT_TRUE(Unlock());
   // With first gone, "# between" becomes the leading line, where a comment would normally go into
   // the clear part.
   Dictionary_Unset(&dict, "first");
   EXPECT_THAT(Save(), Not(HasSubstr("between")));
   Dictionary_ClearPreserveKeys(&dict);
   EXPECT_TRUE(Dictionary_IsEncrypted(&dict));
   Dictionary_Clear(&dict);
   EXPECT_FALSE(Dictionary_IsEncrypted(&dict));
}
