/*
 * Seals a 16-byte key for the users of a ring and opens the text again with passphrases, raw keys
 * or answers to questions. RingOf makes a ring, Seal turns it into text, and Unseal opens a text
 * and checks the key it gets, so the tests mostly compare error codes. Person answers questions
 * from a queue that calls with the same state use up together, and its key cache lasts as long as
 * that state.
 */
#include <deque>

#include "lib/crypto/testKeys.h"
#include "lib/keyLocator/keyCache.h"
#include "lib/keySafe/userRing.h"

using namespace Tavrik::Lib;

namespace {

// Holds the key 00 01 ... 0f, for the passphrase "open" and for the raw key "0123456789abcdef".
char constexpr kStoredSafe[] =
   "zarvel:key/list/(pair/(null/"
   "%3cZARVEL%2dEMPTYSTRING%3e,HMAC%2dSHA%2d1,%2b0LlrrhECcGCd2WwJX%"
   "2f3TOUSnYwVS3RpiQogVBJ5vy5INk6ohyadH4lzq5mYjoZ1PzdfLcDPKIUB5Wp%2bBaSwNTC8z1X%"
   "2f4dN6hfGT700cKrtNTiyHqF8B4cvHI6N9KppeQT5eWQ%3d%3d),pair/(phrase/knE9Rwk3cRE%3d/"
   "pass2key%3dPBKDF2%2dHMAC%2dSHA%2d1%3acipher%3dAES%2d128%3arounds%3d1000%3asalt%"
   "3dzzHypxmGxBG9bLWwPBn%2fXQ%253d%253d,HMAC%2dSHA%2d1,RTx4ke25L%2bcGYtXkWu9ljo8bkpwkvuSJJI9H5Fw%"
   "2fNG3cN2%2fMzm4R1ZMfFGdKUm0t6yZJah0nrwAsk5MvHLzYqISG%"
   "2bYAmzDn7HGgPwKTCqrZSWLytYXQNviusFUEyOhr6kLP7%2bA%3d%3d))";

KeySafeUserRing RingOf(char const* passphrase, KeyRef const& key = nullptr) {
   KeySafeUserRing ring;
   if (passphrase) KeySafeUserRing_AddPassphrase(&ring, passphrase);
   if (key) KeySafeUserRing_AddKey(&ring, key.get());
   return ring;
}

std::string Seal(KeySafeUserRing const& ring) {
   KeyRef const key = KeyOf(Counting(16));
   CryptoKey* dataKey = key.get();
   Received<char> text;
   EXPECT_EQ(KeySafe_Seal(&ring, &dataKey, nullptr, &text.data, &text.size), 0u);
   return std::string(text.View());
}

KeySafeError Unseal(std::string const& text, KeySafeUserRing const& ring,
                    KeyLocatorState* state = nullptr) {
   KeyRef key;
   auto const error = KeySafe_Unseal(state, text.data(), text.size(), &ring, nullptr, Out(key));
   EXPECT_EQ(key ? KeyData(key.get()) : "", error ? "" : Counting(16));
   return error;
}

// Gives its answers one after the other.
struct Person {
   explicit Person(std::deque<std::string> all) : answers(std::move(all)) {
      KeyLocator_EnableKeyCache(&state);
   }

   static Bool Answer(KeyLocatorState*, void* self, KeyLocatorIndirect const* indirect,
                      char** result, size_t* length) {
      auto& person = *static_cast<Person*>(self);
      person.asked.push_back(indirect->type);
      if (person.answers.empty()) return false;
      HandOut(Secret(person.answers.front()), result, length);
      person.answers.pop_front();
      return true;
   }

   std::deque<std::string> answers;
   std::vector<KeyLocatorType> asked;
   // The state points back to this object, so a Person has to stay where it was made.
   KeyLocatorState state{Answer, this};
};

}

TEST(WordSizeKeySafe, AStoredOneOpensForEachOfItsUsersOnly) {
   KeyRef const raw = KeyOf("0123456789abcdef");
   EXPECT_EQ(Unseal(kStoredSafe, RingOf("open")), KEYSAFE_ERROR_SUCCESS);
   EXPECT_EQ(Unseal(kStoredSafe, RingOf("wrong", raw)), KEYSAFE_ERROR_SUCCESS);
   EXPECT_EQ(Unseal(kStoredSafe, RingOf("wrong", NewKey())), KEYSAFE_ERROR_NEED_KEY);
   // Holds to the end of the test and makes random choices such as the salt repeat, so the sealed
   // text can match the stored one byte for byte. The stored list has the null locator's pair
   // first although the ring has the passphrase first.
   SeededRandom const random;
   EXPECT_EQ(Seal(RingOf("open", raw)), kStoredSafe);
}

TEST(KeySafe, DamagedTextsDoNotOpen) {
   std::string changed = kStoredSafe;
   // Turns an S in the last pair's data into an R. The text still parses, so the result is a
   // missing key and not a bad locator.
   changed[changed.size() - 60] ^= 1;
   for (auto const& [text, error] : std::map<std::string, KeySafeError>{
           {changed, KEYSAFE_ERROR_NEED_KEY},
           {"zarvel:key/list/()", KEYSAFE_ERROR_EMPTY},
           {"zarvel:key/list/(", KEYSAFE_ERROR_LOCATOR},
           {"zarvel:key/role/i/adminIdent", KEYSAFE_ERROR_NEED_KEY},
           {Replaced(kStoredSafe, "list/(", "list/(role/i/adminIdent,list/(),"),
            KEYSAFE_ERROR_SUCCESS}}) {
      // New for each text, so no key cached for one helps the next.
      Person person({});
      EXPECT_EQ(Unseal(text, RingOf("open"), &person.state), error) << text;
   }
   EXPECT_STREQ(KeySafeError_ToString(KEYSAFE_ERROR_EMPTY), "Key safe contains no locators.");
}

// The first call ends when "typo" fails, and the second asks again, so a key that did not fit must
// not be served from the cache. The third asks nothing, which leaves two questions for three
// calls.
TEST(KeySafe, AMistypedPassphraseIsAskedForAgain) {
   Person person({"typo", "open"});
   EXPECT_EQ(Unseal(kStoredSafe, {}, &person.state), KEYSAFE_ERROR_NEED_KEY);
   EXPECT_EQ(Unseal(kStoredSafe, {}, &person.state), KEYSAFE_ERROR_SUCCESS);
   EXPECT_EQ(Unseal(kStoredSafe, {}, &person.state), KEYSAFE_ERROR_SUCCESS);
   EXPECT_EQ(person.asked.size(), 2u);
}

TEST(KeySafe, WhoeverHasOpenedItIsNotAskedForTheOthersPassphrase) {
   KeySafeUserRing ring = RingOf("mine");
   KeySafeUserRing_AddPassphrase(&ring, "theirs");
   std::string const text = Seal(ring);
   // Each passphrase has a locator of its own, so "mine" fails when given for the other. The queue
   // covers two questions; a third would find it empty and still be counted.
   Person person({"mine", "mine"});
   EXPECT_EQ(Unseal(text, {}, &person.state), KEYSAFE_ERROR_SUCCESS);
   EXPECT_EQ(Unseal(text, {}, &person.state), KEYSAFE_ERROR_SUCCESS);
   EXPECT_EQ(person.asked.size(), 2u);
}

TEST(KeySafe, AsksForARoleBeforeAPassphraseAndFindsItsUsersAgain) {
   KeySafeUserRing ring;
   LocatorPtr role;
   KeyLocator_CreateLinkToRole(KEYLOCATOR_ROLE_ADMIN_IDENT, Out(role));
   KeySafeUserRing_AddLocator(&ring, role.get(), NewKey().get());
   KeySafeUserRing_AddPassphrase(&ring, "open");
   std::string const text = Seal(ring);
   KeySafe* safe;
   ASSERT_EQ(KeySafe_Import(text.data(), text.size(), &safe), 0u);
   KeySafeUserRing const newcomer = RingOf("new");
   EXPECT_EQ(KeySafe_AddLocators(safe, &newcomer), KEYSAFE_ERROR_LOCKED);

   // The first answer is no valid locator, so the role leads nowhere and the second answer opens
   // the safe.
   Person person({"no locator", "open"});
   EXPECT_EQ(KeySafe_Unlock(&person.state, safe, nullptr), 0u);
   EXPECT_EQ(person.asked, std::vector({KEYLOCATOR_TYPE_ROLE, KEYLOCATOR_TYPE_PHRASE}));
   std::unique_ptr<KeySafeUserRing> found;
   // Neither answer helps here, and the call still succeeds: users whose keys can't be had are
   // left out of the ring.
   Person hasty({"no locator", "typo"});
   ASSERT_EQ(KeySafe_RegenerateUserRing(safe, &hasty.state, Out(found)), 0u);
   EXPECT_TRUE(KeySafeUserRing_IsEmpty(found.get()));
   // Unlocking used up both of this person's answers, so the one user found comes from the cached
   // passphrase key.
   ASSERT_EQ(KeySafe_RegenerateUserRing(safe, &person.state, Out(found)), 0u);
   EXPECT_EQ(KeySafeUserRing_GetNumKeys(found.get()), 1u);
   EXPECT_EQ(Unseal(Seal(*found), RingOf("open")), 0u);

   EXPECT_EQ(KeySafe_AddLocators(safe, &newcomer), 0u);
   KeySafe_Lock(safe);
   EXPECT_EQ(KeySafe_Unlock(nullptr, safe, &newcomer), 0u);
   KeySafe_Destroy(safe);
}

TEST(KeySafeUserRing, ItsTextKeepsKeysButNoPassphrases) {
   KeySafeUserRing ring = RingOf("open");
   KeyRef const raw = KeyOf("0123456789abcdef");
   KeySafeUserRing_AddLocator(&ring, NewRawKey(Share(raw.get())).get(), raw.get());
   // Adding the ring to itself doubles its two entries to four, the number read back below.
   KeySafeUserRing_AddRing(&ring, &ring);
   Received<char> text;
   ASSERT_EQ(KeySafeUserRing_Export(&ring, &text.data, &text.size), 0u);
   std::unique_ptr<KeySafeUserRing> read;
   ASSERT_EQ(KeySafeUserRing_Import(text.data, text.size, Out(read)), 0u);
   ASSERT_EQ(read->entries.size(), 4u);
   EXPECT_EQ(read->entries[1].locator->type, KEYLOCATOR_TYPE_NULL);
   // The raw key opens this one, since the phrase key belongs to another salt.
   EXPECT_EQ(Unseal(kStoredSafe, *read), 0u);
   EXPECT_EQ(Unseal(Seal(*read), RingOf("open")), 0u);
   // A new ring means a new salt, and the ring read back has a key for the old salt but no
   // passphrase to derive another.
   EXPECT_EQ(Unseal(Seal(RingOf("open")), *read), KEYSAFE_ERROR_NEED_KEY);

   std::string const tooMany = Replaced(text.data, "numkeys=4", "numkeys=-1");
   EXPECT_EQ(KeySafeUserRing_Import(tooMany.data(), tooMany.size(), Out(read)),
             KEYSAFE_ERROR_FAILED);
}
