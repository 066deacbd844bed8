/*
 * Tests the text form of locators, the way from an indirect locator to its key, and the key cache.
 * The text tests go through the Import and Export helpers, which check for success themselves, or
 * call KeyLocator_Import where an error is expected. The follow tests use an Application that
 * answers with one fixed text and counts how often it was asked, which shows whether the cache was
 * used.
 */
#include <thread>

#include "lib/crypto/testKeys.h"
#include "lib/keyLocator/keyCache.h"
#include "lib/keyLocator/locator.h"

using namespace Tavrik::Lib;

namespace {

// A failed export gives an empty string, so the test goes on to report instead of reading a null
// pointer.
std::string Export(LocatorPtr const& locator) {
   SecretText text;
   EXPECT_EQ(KeyLocator_Export(locator.get(), Out(text)), 0u);
   return text ? text.get() : "";
}

LocatorPtr Import(std::string const& text) {
   LocatorPtr locator;
   EXPECT_EQ(KeyLocator_Import(text.c_str(), Out(locator)), 0u) << text;
   return locator;
}

// Nested(2) gives "list/(list/())".
std::string Nested(int levels) {
   std::string text;
   for (int i = 0; i < levels; ++i) text += "list/(";
   return text + std::string(levels, ')');
}

// Gives one answer to every question.
struct Application {
   static Bool Answer(KeyLocatorState*, void* self, KeyLocatorIndirect const*, char** result,
                      size_t* length) {
      auto& application = *static_cast<Application*>(self);
      ++application.questions;
      HandOut(Secret(application.answer), result, length);
      return true;
   }
   // No callback is passed, so the state's Answer is asked. The cache is requested each time, but
   // works only while a test has enabled it.
   KeyLocError Follow(LocatorPtr const& locator, KeyRef& key) {
      return KeyLocator_FollowExtract(&state, locator.get(), true, nullptr, nullptr, Out(key));
   }

   // Stays the first member, because tests write Application{answer}.
   std::string answer;
   // Atomic because the threads of one test may ask at the same time.
   std::atomic<int> questions = 0;
   // Keeps the address of this object, which can't be copied or moved since the atomic member
   // can't.
   KeyLocatorState state{Answer, this};
};

// An array and not a pointer, so that sizeof counts its terminator; one of the bad answers needs
// that.
char constexpr kRole[] = "zarvel:key/role/id/adminIdent";

}

// The values are picked to be awkward: a null and an empty string, a negative port, a byte outside
// ASCII, and a script whose 4 bytes include a zero in the middle. Cloning, writing and reading are
// checked in one go, by comparing the texts at both ends.
TEST(KeyLocatorText, ACloneOfEveryKindSurvivesIt) {
   KeyRef const key = NewKey();
   LocatorPtr list;
   KeyLocator_CreateList(Out(list));
   KeyLocator* made[6];
   KeyLocator_CreateNull(&made[0]);
   KeyLocator_CreateLinkToPassphrase(&made[1]);
   KeyLocator_CreateLinkToLDAP(nullptr, "", -389, true, "(cn=a/b,\xff)", &made[2]);
   KeyLocator_CreateLinkToScript("run", "a\0b", 4, &made[3]);
   KeyLocator_CreateLinkToRole(KEYLOCATOR_ROLE_ADMIN_RECOVERY, &made[4]);
   KeyLocator_CreatePair(made[1], key.get(), "data", 4, &made[5]);
   for (KeyLocator* each : made) KeyLocator_ListAddLast(list.get(), each);
   LocatorPtr const read = Import(Export(CloneLocator(list.get())));
   ASSERT_EQ(Export(read), Export(list));

   // The pair was added last. The wrong key comes first and must fail without spoiling the attempt
   // with the right one.
   KeyLocator const* pair = KeyLocator_ListLast(read.get());
   Received data;
   EXPECT_EQ(KeyLocator_UnlockPair(nullptr, pair, NewKey().get(), false, &data.data, &data.size),
             KEYLOC_ERROR_CRYPTO);
   EXPECT_EQ(KeyLocator_UnlockPair(nullptr, pair, key.get(), false, &data.data, &data.size), 0u);
   EXPECT_EQ(data.View(), "data");
}

// Reading ignores the letter case of kinds, roles and escapes, but an id keeps its own:
// "ROLE/AA%3D/ADMINIDENT" becomes "role/AA%3d/adminIdent". A port of "-7x" is read as -7, and a
// script that doesn't end in a zero byte gains one.
TEST(KeyLocatorText, IsReadLenientlyAndWrittenInOneForm) {
   for (auto const& [text, written] : std::map<std::string, std::string>{
           {"ROLE/AA%3D/ADMINIDENT", "role/AA%3d/adminIdent"},
           {"null/<zarvel-emptystring>/more", "null/%3cZARVEL%2dEMPTYSTRING%3e"},
           {"list/(<ZARVEL-EMPTYSTRING>)/more", "list/()"},
           {"list/(list/(),phrase/i/a/b,)", "list/(list/(),phrase/i/a%2fb)"},
           {"list/(ldap/i/<ZARVEL-NULL>/a,b/-7x/true/(cn=x))",
            "list/(ldap/i/<ZARVEL-NULL>/a%2cb/-7/TRUE/%28cn%3dx%29)"},
           {"script/i/s/a%00b", "script/i/s/a%00b%00"},
           {"script/i/s/<ZARVEL-EMPTYSTRING>", "script/i/s/%00"},
           {"script/i/s/<ZARVEL-NULL>", "script/i/s/<ZARVEL-NULL>"},
           {"pair/(phrase/i/p,HMAC-SHA-1,YQ==)", "pair/(phrase/i/p,HMAC%2dSHA%2d1,YQ%3d%3d)"},
           {Nested(64), Nested(64)}}) {
      // The capital Z checks that the prefix may come in any case as well.
      LocatorPtr const locator = Import("Zarvel:key/" + text);
      ASSERT_TRUE(locator);
      EXPECT_EQ(Export(locator), "zarvel:key/" + written);
   }
}

// Malformed text gives KEYLOC_ERROR_BAD_EXPORT, while well-formed text with unusable contents
// gives other codes. 64 nested lists are still read in the test above, so 65 is the first depth
// refused; 100,000 must end in the same error and not exhaust the stack.
TEST(KeyLocatorText, ABrokenOneGivesItsError) {
   auto constexpr kBad = KEYLOC_ERROR_BAD_EXPORT;
   for (auto const& [text, error] : std::map<std::string, KeyLocError>{
           {"", kBad},
           {"door/x", kBad},
           {"null/x", kBad},
           {"phrase/i/%4", kBad},
           {"phrase/%g0/p", kBad},
           {"phrase//p", kBad},
           {"phrase/<ZARVEL-NULL>/p", kBad},
           {"role/i/king", kBad},
           {"ldap/i/a/b/1/maybe/c", kBad},
           {"list/(", kBad},
           {"list/()x", kBad},
           {"list/(phrase/i)/p)", kBad},
           {"list/(phrase/i/(p)", kBad},
           {"pair/()", kBad},
           {Nested(65), kBad},
           {Nested(100'000), kBad},
           {"rawkey/junk", KEYLOC_ERROR_CRYPTO},
           {"pair/(phrase/i/p,MD5,YQ==)", KEYLOC_ERROR_CRYPTO},
           {"pair/(phrase/i/p,HMAC-SHA-1,****)", KEYLOC_ERROR_NOMEM}}) {
      LocatorPtr locator;
      // Prints 50 characters at most, as the deepest text has 700,000.
      EXPECT_EQ(KeyLocator_Import(("zarvel:key/" + text).c_str(), Out(locator)), error)
         << text.substr(0, 50);
      EXPECT_FALSE(locator);
   }
}

// The text is written under the default password. The settings hold for the whole process, so the
// defaults have to be back before the second import and the tests that follow.
TEST(KeyLocatorText, ARawKeyReadsBackOnlyUnderItsPassword) {
   std::string const text = Export(NewRawKey(KeyOf(Counting(16))));
   CryptoSettings const other = {.locatorPassword = "other"}, defaults;
   Crypto_SetSettings(&other);
   LocatorPtr locator;
   EXPECT_EQ(KeyLocator_Import(text.c_str(), Out(locator)), KEYLOC_ERROR_CRYPTO);
   Crypto_SetSettings(&defaults);
   EXPECT_EQ(KeyData(Import(text)->key.get()), Counting(16));
}

// The role leads back to itself until the step limit ends it. The empty answer and the one that
// counts its terminator are refused before they are read, and a list has neither a key nor a way
// onward. The phrase is reached in one step; the same text then serves as the passphrase, and the
// derivation has to fail on its rounds, since a later test uses the same parameters with 1 round.
TEST(KeyLocatorFollow, BadAnswersEndIt) {
   for (auto const& [answer, error] : std::map<std::string, KeyLocError>{
           {kRole, KEYLOC_ERROR_UNKNOWN},
           {"", KEYLOC_ERROR_BAD_EXPORT},
           {std::string(kRole, sizeof kRole), KEYLOC_ERROR_BAD_EXPORT},
           {"zarvel:key/list/()", KEYLOC_ERROR_WRONG_TYPE},
           {"zarvel:key/phrase/i/"
            "pass2key=PBKDF2-HMAC-SHA-1:cipher=AES-128:rounds=2000000000:salt=YQ==",
            KEYLOC_ERROR_CRYPTO}}) {
      KeyRef key;
      EXPECT_EQ(Application{answer}.Follow(Import(kRole), key), error) << answer;
   }
}

TEST(KeyLocatorFollow, AsksOnceWhileTheCacheIsEnabled) {
   Application application{Export(NewRawKey(KeyOf(Counting(16))))};
   auto const questionsAfterFollowing = [&] {
      KeyRef key;
      // An error compares as an empty string, which can't equal the 16 bytes.
      EXPECT_EQ(application.Follow(Import(kRole), key) ? "" : KeyData(key.get()), Counting(16));
      return application.questions.load();
   };
   // The first question finds the cache disabled, so nothing is stored and the second call has to
   // ask again. That one fills the cache, and the third is answered from it.
   EXPECT_EQ(questionsAfterFollowing(), 1);
   KeyLocator_EnableKeyCache(&application.state);
   EXPECT_EQ(questionsAfterFollowing(), 2);
   EXPECT_EQ(questionsAfterFollowing(), 2);
   KeyLocator_DisableKeyCache(&application.state);
   // Has no effect while the cache is disabled: the entry stored before is found again at the end,
   // and the count stays 3.
   KeyLocator_ClearKeyCache(&application.state);
   EXPECT_EQ(questionsAfterFollowing(), 3);
   KeyLocator_EnableKeyCache(&application.state);
   EXPECT_EQ(questionsAfterFollowing(), 3);
}

// Four threads share one state, and each clears the cache in every third round while others may
// just have found a key in it. With 1 round of derivation, the many repeated questions stay cheap.
TEST(KeyLocatorFollow, AFoundKeyOutlivesTheClearingOfTheCache) {
   Application application{"passphrase"};
   KeyLocator_EnableKeyCache(&application.state);
   LocatorPtr const locator =
      Import("zarvel:key/phrase/i/pass2key=PBKDF2-HMAC-SHA-1:cipher=AES-128:rounds=1:salt=YQ==");
   // Declared last, so the threads are joined before the locator and the application they use are
   // destroyed.
   std::vector<std::jthread> threads;
   for (int i = 0; i < 4; ++i) {
      threads.emplace_back([&] {
         for (int round = 0; round < 2000; ++round) {
            KeyRef key;
            ASSERT_EQ(application.Follow(locator, key), 0u);
            if (round % 3 == 0) KeyLocator_ClearKeyCache(&application.state);
            // Reads the key after the clearing, when this thread's share may be the last one.
            ASSERT_EQ(key->keyDataSize, 16u);
         }
      });
   }
}

// Adds id0 to id50, which is 51 keys, so id0 is pushed out and id50 heads the exported text. "ID1"
// collides with id1, as letter case doesn't count.
TEST(KeyCache, CarriesTheNewestFiftyKeysOver) {
   KeyCache cache, other;
   Secret text;
   EXPECT_EQ(cache.Export(text), KEYLOC_ERROR_CACHE_DISABLED);
   cache.SetEnabled(true);
   other.SetEnabled(true);
   for (int i = 0; i <= 50; ++i)
      EXPECT_EQ(cache.Add(("id" + std::to_string(i)).c_str(), NewKey().get()), 0u);
   EXPECT_EQ(cache.Add("ID1", NewKey().get()), KEYLOC_ERROR_CACHE_COLLISION);
   ASSERT_EQ(cache.Export(text), 0u);
   EXPECT_TRUE(text.View().starts_with("size=50:uniqueId0=id50:expKey0="));
   ASSERT_EQ(other.Import(text.View()), 0u);
   EXPECT_FALSE(other.Find("id0"));
   EXPECT_EQ(KeyData(other.Find("id1").get()), KeyData(cache.Find("id1").get()));

   // Each change spoils one thing: a size over the limit, a missing id, a missing key. The import
   // before had brought id50 in, so not finding it shows that a failed import leaves the cache
   // empty.
   for (auto const& [from, to, error] : {std::tuple{"size=50", "size=51", KEYLOC_ERROR_BAD_CACHE},
                                         {"uniqueId1=", "x=", KEYLOC_ERROR_BAD_CACHE},
                                         {"expKey1=", "x=", KEYLOC_ERROR_CRYPTO}}) {
      EXPECT_EQ(other.Import(Replaced(text.c_str(), from, to)), error);
      EXPECT_FALSE(other.Find("id50"));
   }
}
