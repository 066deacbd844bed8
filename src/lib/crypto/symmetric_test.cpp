#include <tavrik/lib/cryptoPassword.h>

#include "lib/crypto/aes.h"
#include "lib/crypto/cryptoDict.h"
#include "lib/crypto/testKeys.h"

using namespace Tavrik::Lib;

namespace {

auto const kMac = &CryptoKeyedHash_HMAC_SHA_1;

char constexpr kWrapped[] =
   "type=wrappedData:pass2key=PBKDF2-HMAC-SHA-1:cipher=AES-128:rounds=1000:salt=knE9Rwk3cRE%3d:"
   "mac=HMAC-SHA-1:data=zzHypxmGxBG9bLWwPBn/"
   "XZU6Z2+RgXFiAcpRq0QsHEapkpXl9Q4ADnlycUVOVpysXOY4Ow%3d%3d";

std::string Encrypt(KeyRef const& key, std::string const& plain) {
   Received out;
   EXPECT_EQ(
      CryptoKey_EncryptWithMAC(key.get(), kMac, plain.data(), plain.size(), &out.data, &out.size),
      0u);
   return std::string(out.View());
}

// The plain text, or the error's.
std::string Decrypt(KeyRef const& key, std::string const& input) {
   Received out;
   auto const error =
      CryptoKey_DecryptWithMAC(key.get(), kMac, input.data(), input.size(), &out.data, &out.size);
   EXPECT_EQ(out.data == nullptr, error != 0);
   return error ? CryptoError_ToString(error) : std::string(out.View());
}

}

TEST(WordSizeCrypto, StoredFormatsStayAsTheyAre) {
   KeyRef const key = KeyOf(Counting(16));
   {
      SeededRandom const random;
      EXPECT_EQ(Hex(Encrypt(key, "hello")),
                "92713d4709377111cf31f2a71986c411a2f23544c8ec678886fd2013c82473fa718653e7e97b8c0aea"
                "55259f1cca496de4cd8e95");
   }
   SeededRandom const random;
   Received<char> wrapped, exported;
   ASSERT_EQ(Crypto_PasswordWrapData("pw", 2, "secret", 6, &wrapped.data, &wrapped.size), 0u);
   EXPECT_EQ(wrapped.View(), kWrapped);
   ASSERT_EQ(CryptoKey_Export(key.get(), nullptr, &exported.data, &exported.size), 0u);
   EXPECT_EQ(exported.View(), "type=key:cipher=AES-128:key=AAECAwQFBgcICQoLDA0ODw%3d%3d");
   std::string stream(12, 0);
   ASSERT_EQ(CryptoKey_CTREncrypt(key.get(), 20, stream.data(), stream.data(), 12), 0u);
   EXPECT_EQ(Hex(stream), "dd7c87a09aff0e3e60e09c82");
}

TEST(WordSizeCrypto, AesGivesTheStandardsVectorsOnEveryProcessor) {
   std::vector<std::pair<AesBlockFunction*, AesBlockFunction*>> ways = {
      {AesEncryptWithTables, AesDecryptWithTables}};
   if (HasAesInstructions()) ways.push_back({AesEncryptNative, AesDecryptNative});
   for (auto const& [bits, expected] :
        std::map<size_t, char const*>{{128, "69c4e0d86a7b0430d8cdb78070b4c55a"},
                                      {192, "dda97ca4864cdfe06eaf70a0ec0d7191"},
                                      {256, "8ea2b7ca516745bfeafc49904b496089"}}) {
      AesSchedules schedules;
      CryptoAESEncryptKey(Counting(32).data(), bits, &schedules.encryption);
      CryptoAESDecryptKey(Counting(32).data(), bits / 8, &schedules.decryption);
      for (auto [encrypt, decrypt] : ways) {
         std::string block = Counting(16);
         for (char& byte : block) byte *= 0x11;
         encrypt(&schedules.encryption, block.data(), block.data());
         EXPECT_EQ(Hex(block), expected);
         decrypt(&schedules.decryption, block.data(), block.data());
         EXPECT_EQ(Hex(block), "00112233445566778899aabbccddeeff");
      }
   }
}

// What one processor encrypts, another must read.
TEST(WordSizeCrypto, CbcIsTheSameBlockByBlockInPiecesAndInPlace) {
   for (CryptoCipher const* aes :
        {&CryptoCipherAES_128, &CryptoCipherAES_192, &CryptoCipherAES_256}) {
      CryptoCipher blockwise = *aes;
      blockwise.encryptBlock = [](auto... arguments) {
         CryptoCipherAES_128.encryptBlock(arguments...);
      };
      std::string const plain = Counting(21 * 16);
      std::set<std::string> results;
      for (CryptoCipher const* cipher : {aes, &std::as_const(blockwise)}) {
         KeyRef const key = KeyOf(Counting(aes->keySize), cipher);
         std::string text = plain;
         auto const run = [&](auto crypt, size_t split) {
            std::string iv = "0123456789abcdef";
            EXPECT_EQ(crypt(key.get(), iv.data(), 16, text.data(), text.data(), split), 0u);
            EXPECT_EQ(
               crypt(key.get(), iv.data(), 16, &text[split], &text[split], text.size() - split),
               0u);
         };
         run(CryptoKey_CBCEncrypt, 32);
         results.insert(text);
         run(CryptoKey_CBCDecrypt, 17 * 16);
         EXPECT_EQ(text, plain);
      }
      EXPECT_EQ(results.size(), 1u);
   }
}

TEST(WordSizeCrypto, CtrCountsBeyond32Bits) {
   KeyRef const key = KeyOf(Counting(16));
   std::string stream(40, 0), expected(16, 0);
   ASSERT_EQ(
      CryptoKey_CTRDecrypt(key.get(), (uint64_t(16) << 32) - 19, stream.data(), stream.data(), 40),
      0u);
   expected[4] = 1;
   ASSERT_EQ(CryptoKey_ECBEncrypt(key.get(), expected.data(), expected.data(), 16), 0u);
   EXPECT_EQ(stream.substr(19, 16), expected);
}

TEST(CryptoKey, WrongSizesLeaveNoPlainText) {
   KeyRef key = NewKey();
   for (auto [ivSize, size] : {std::pair{8, 32}, {16, 31}}) {
      std::string iv(16, 'i'), text(size, 'x');
      EXPECT_EQ(CryptoKey_CBCEncrypt(key.get(), iv.data(), ivSize, text.data(), text.data(), size),
                CRYPTO_ERROR_BUFFER);
      EXPECT_EQ(text, std::string(size, 0));
   }
   EXPECT_EQ(CryptoKey_Create(&CryptoCipherAES_256, Counting(16).data(), 16, Out(key)),
             CRYPTO_ERROR_FAILED);
   EXPECT_FALSE(key);
}

TEST(CryptoKey, EveryChangedByteIsNoticed) {
   KeyRef const key = NewKey();
   for (auto [size, encryptedSize] : {std::pair{0, 52u}, {15, 52}, {16, 68}}) {
      std::string const encrypted = Encrypt(key, Counting(size));
      EXPECT_EQ(encrypted.size(), encryptedSize);
      EXPECT_EQ(Decrypt(key, encrypted), Counting(size));
      for (size_t i = 0; i < encrypted.size(); ++i) {
         std::string changed = encrypted;
         changed[i] ^= 1;
         EXPECT_EQ(Decrypt(key, changed), "Cryptographic operation failed") << size << ' ' << i;
      }
   }
   EXPECT_EQ(Decrypt(key, Counting(51)), "Cryptographic operation failed");
   EXPECT_EQ(Decrypt(key, Counting(53)), "Input or output buffer invalid size");
}

TEST(CryptoKey, AFailingRandomSourceGivesNoKeyAndNoText) {
   KeyRef key = NewKey();
   auto const fail = [](CryptoPRNG*, void*, size_t) { return CRYPTO_ERROR_RANDOM; };
   CryptoPRNG broken = {fail, fail};
   CryptoRandom_SetPRNG(&broken);
   Received out;
   EXPECT_EQ(CryptoKey_EncryptWithMAC(key.get(), kMac, "a", 1, &out.data, &out.size),
             CRYPTO_ERROR_RANDOM);
   EXPECT_EQ(CryptoKey_Generate(&CryptoCipherAES_128, Out(key)), CRYPTO_ERROR_RANDOM);
   CryptoRandom_SetPRNG(nullptr);
   EXPECT_FALSE(out.data || key);
}

TEST(CryptoKey, AWrappedExportNeedsItsPassword) {
   KeyRef const key = NewKey(&CryptoCipherAES_192);
   Received<char> text;
   ASSERT_EQ(CryptoKey_Export(key.get(), "pw", &text.data, &text.size), 0u);
   KeyRef read;
   EXPECT_EQ(CryptoKey_DefaultImport(text.data, text.size, nullptr, Out(read)),
             CRYPTO_ERROR_PASSWORD);
   EXPECT_EQ(CryptoKey_DefaultImport(text.data, text.size, "no", Out(read)), CRYPTO_ERROR_BAD_PASS);
   ASSERT_EQ(CryptoKey_Import(text.data, text.size, "pw", Out(read)), 0u);
   EXPECT_EQ(KeyData(read.get()), KeyData(key.get()));
   EXPECT_EQ(read->cipher, &CryptoCipherAES_192);
}

TEST(CryptoHash, GivesTheStandardsVectorsOnlyIntoABufferOfTheirSize) {
   std::string out(32, 'x');
   EXPECT_EQ(CryptoHash_Compute(&CryptoHash_SHA_1, "abc", 3, out.data(), 32), CRYPTO_ERROR_BUFFER);
   EXPECT_EQ(CryptoKeyedHash_Compute(kMac, "k", 1, "abc", 3, out.data(), 32), CRYPTO_ERROR_BUFFER);
   EXPECT_EQ(out, std::string(32, 'x'));
   ASSERT_EQ(CryptoHash_Compute(&CryptoHash_SHA_256, "abc", 3, out.data(), 32), 0u);
   EXPECT_EQ(Hex(out), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");

   struct Case {
      char const* name;
      std::string key, data, tag;
   };
   for (auto const& [name, key, data, tag] : std::vector<Case>{
           {"HMAC-SHA-1", "Jefe", "what do ya want for nothing?",
            "effcdf6ae5eb2fa2d27416d5f184df9c259a7c79"},
           {"HMAC-SHA-1", Counting(64), "Sample #1", "4f4ca3d5d68ba7cc0a1208c9c61e9c5da0403c0a"},
           {"HMAC-SHA-1-128", std::string(80, '\xaa'),
            "Test Using Larger Than Block-Size Key - Hash Key First",
            "aa4ae5e15272d00e95705637ce8a3b55"}}) {
      CryptoKeyedHash const* mac;
      ASSERT_EQ(CryptoKeyedHash_FromString(name, &mac), 0u);
      out.resize(tag.size() / 2);
      EXPECT_EQ(CryptoKeyedHash_Compute(mac, key.data(), key.size(), data.data(), data.size(),
                                        out.data(), out.size()),
                0u);
      EXPECT_EQ(Hex(out), tag);
   }
}

TEST(CryptoPassword, DerivesTheStandardsVectors) {
   struct Case {
      std::string password, salt;
      int rounds;
      std::string key;
   };
   auto const pbkdf2 = &CryptoPass2Key_PBKDF2_HMAC_SHA_1;
   for (auto const& [password, salt, rounds, key] :
        std::vector<Case>{{"password", "salt", 1, "0c60c80f961f0e71f3a9b524af6012062fe037a6"},
                          {"passwordPASSWORDpassword", "saltSALTsaltSALTsaltSALTsaltSALTsalt", 4096,
                           "3d2eec4fe41c849b80c8d83662c0e44a8b291a964cf2f07038"}}) {
      std::string out(key.size() / 2, 0);
      EXPECT_EQ(pbkdf2->deriveKey(pbkdf2, rounds, password.data(), password.size(), salt.data(),
                                  salt.size(), out.data(), out.size()),
                0u);
      EXPECT_EQ(Hex(out), key);
   }
}

TEST(CryptoPassword, ANewSaltIsHandedOutOnlyWithItsKey) {
   auto const pbkdf2 = &CryptoPass2Key_PBKDF2_HMAC_SHA_1;
   Received salt, bytes;
   KeyRef key;
   EXPECT_EQ(CryptoPass2Key_MakeKey(pbkdf2, &CryptoCipherAES_256, 0, "pw", 2, &salt.data,
                                    &salt.size, Out(key)),
             CRYPTO_ERROR_FAILED);
   EXPECT_FALSE(salt.data);
   ASSERT_EQ(CryptoPass2Key_MakeKey(pbkdf2, &CryptoCipherAES_256, 2, "pw", 2, &salt.data,
                                    &salt.size, Out(key)),
             0u);
   EXPECT_EQ(salt.size, 8u);
   ASSERT_EQ(CryptoPass2Key_Compute(pbkdf2, &CryptoCipherAES_256, 2, "pw", 2, &salt.data,
                                    &salt.size, &bytes.data, &bytes.size),
             0u);
   EXPECT_EQ(bytes.View(), KeyData(key.get()));
}

TEST(WordSizeCrypto, UnwrappingTellsWhatIsWrong) {
   struct Case {
      char const *password, *from, *to;
      CryptoError error;
   };
   for (auto const& [password, from, to, error] :
        std::vector<Case>{{"pw", "", "", CRYPTO_ERROR_SUCCESS},
                          {"no", "", "", CRYPTO_ERROR_BAD_PASS},
                          {"pw", "zzHy", "zzHz", CRYPTO_ERROR_BAD_PASS},
                          {"pw", "zzHy", "zz*y", CRYPTO_ERROR_FAILED},
                          {"pw", "=1000", "=2000000000", CRYPTO_ERROR_FAILED},
                          {"pw", "=1000", "=4294968296", CRYPTO_ERROR_FAILED},
                          {"pw", "=1000", "=0", CRYPTO_ERROR_FAILED},
                          {"pw", "salt", "pepper", CRYPTO_ERROR_NAME},
                          {"pw", "AES", "aes", CRYPTO_ERROR_ALGORITHM},
                          {"pw", "AES-128", "RSA-512", CRYPTO_ERROR_MEM}}) {
      std::string const text = Replaced(kWrapped, from, to);
      Received out;
      EXPECT_EQ(
         Crypto_PasswordUnwrapData(password, 2, text.data(), text.size(), &out.data, &out.size),
         error)
         << text;
      EXPECT_EQ(out.View(), error ? "" : "secret");
   }
}

// Stored texts depend on the default salt.
TEST(CryptoPassword, ManglingFollowsTheSalt) {
   auto const mangled = [] {
      SecretText text;
      EXPECT_EQ(Crypto_ManglePassphrase("a\0b", 3, Out(text)), 0u);
      return std::string(text.get());
   };
   EXPECT_EQ(mangled(), "xPLyRQvdMN/FcJE2mDclfg==");
   CryptoSettings const other = {.manglingSalt = {1}}, defaults;
   Crypto_SetSettings(&other);
   EXPECT_NE(mangled(), "xPLyRQvdMN/FcJE2mDclfg==");
   Crypto_SetSettings(&defaults);
}

TEST(CryptoDict, ReadsLenientlyAndWritesOneForm) {
   for (auto const& [text, written] :
        std::map<std::string, std::string>{{"a=1::b=2\r\n", "a=1:b=2"},
                                           {"x:=v", "x=:=v"},
                                           {"a=1:b=2:a=3:A=4", "a=3:b=2:A=4"},
                                           {"a=%41%4a%zz%-1%4", "a=AJ%25zz%25-1%254"},
                                           {"%3A=b=c \xff%0A", "%3a=b%3dc %ff%0a"},
                                           {"a=b%00c", "a=b"},
                                           {"", ""}}) {
      EXPECT_EQ(CryptoDict(text).Export().View(), written);
   }
   CryptoDict const dict("a=1:b=2");
   Received<char> lines;
   ASSERT_EQ(CryptoDict_Export(&dict, true, &lines.data, &lines.size), 0u);
   EXPECT_EQ(lines.View(), "a=1\nb=2\n");
   std::string seen;
   CryptoDictIterator* iterator = CryptoDictIterator_Create(&dict);
   for (char const *name, *value; CryptoDictIterator_Next(iterator, &name, &value);)
      (seen += name) += value;
   CryptoDictIterator_Destroy(iterator);
   EXPECT_EQ(seen, "a1b2");
}

TEST(WordSizeCrypto, DictionaryNumbersHave32Bits) {
   for (auto const& [text, expected] : std::map<std::string, std::pair<CryptoError, uint32_t>>{
           {"n=0x10", {CRYPTO_ERROR_SUCCESS, 16}},
           {"n=", {CRYPTO_ERROR_SUCCESS, 0}},
           {"n=-2", {CRYPTO_ERROR_SUCCESS, 4294967294}},
           {"n=4294967297", {CRYPTO_ERROR_SUCCESS, 4294967295}},
           {"n=12x", {CRYPTO_ERROR_FAILED, 0}},
           {"m=1", {CRYPTO_ERROR_NAME, 0}}}) {
      uint32_t value = 1;
      CryptoError const error = CryptoDict(text).GetUint32("n", value);
      EXPECT_EQ(std::pair(error, value), expected) << text;
   }
}
