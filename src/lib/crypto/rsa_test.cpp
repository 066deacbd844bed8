#include <sys/resource.h>

#include <thread>

#include "lib/crypto/testKeys.h"
#include "lib/misc/scratchDirectory.h"
#include "lib/ssl/owned.h"
#include "lib/ssl/start.h"

using namespace Tavrik::Lib;

namespace {

std::string Export(KeyRef const& key, char const* password = nullptr) {
   Received<char> text;
   EXPECT_EQ(CryptoKey_Export(key.get(), password, &text.data, &text.size), 0u);
   return std::string(text.View());
}

CryptoError Import(std::string const& text, char const* password, KeyRef& key) {
   return CryptoKey_Import(text.data(), text.size(), password, Out(key));
}

KeyRef PublicHalf(KeyRef const& key) {
   KeyRef half;
   EXPECT_EQ(CryptoKey_GetPublicKey(key.get(), Out(half)), 0u);
   return half;
}

}

TEST(Rsa, AFirstUseWithoutDescriptorsFailsAndTheNextWorks) {
#ifdef __SANITIZE_ADDRESS__
   GTEST_SKIP() << "the sanitizer needs descriptors for its own checks";
#endif
   if (IsSslStarted()) GTEST_SKIP() << "needs a new process";
   rlimit usual;
   getrlimit(RLIMIT_NOFILE, &usual);
   rlimit const none = {0, usual.rlim_max};
   setrlimit(RLIMIT_NOFILE, &none);
   KeyRef key;
   EXPECT_EQ(CryptoKey_Generate(&CryptoCipherRSA_512, Out(key)), CRYPTO_ERROR_FAILED);
   setrlimit(RLIMIT_NOFILE, &usual);
   EXPECT_EQ(CryptoKey_Generate(&CryptoCipherRSA_512, Out(key)), CRYPTO_ERROR_SUCCESS);
}

TEST(Rsa, WorksWithTheOpensslProgram) {
   ScratchDirectory directory;
   auto const openssl = [&](std::string const& arguments) {
      return std::system(
         ("cd " + directory.Path() + " && openssl " + arguments + " >log 2>&1").c_str());
   };
   ASSERT_EQ(openssl("genrsa -traditional -out key 2048"), 0);
   KeyRef key;
   ASSERT_EQ(Import(directory.Read("key"), nullptr, key), 0u);
   EXPECT_STREQ(key->cipher->name, "RSA-2048");

   Received signature;
   ASSERT_EQ(
      CryptoKey_Sign(key.get(), "text", 4, &CryptoHash_SHA_1, &signature.data, &signature.size),
      0u);
   directory.Write("text", "text");
   directory.Write("signature", std::string(signature.View()));
   directory.Write("public", Export(PublicHalf(key)));
   EXPECT_EQ(openssl("dgst -sha1 -verify public -signature signature text"), 0);
   directory.Write("locked", Export(key, "pw"));
   EXPECT_EQ(openssl("pkey -in locked -passin pass:pw -out plain"), 0);
   EXPECT_EQ(directory.Read("plain"), Export(key));

   ASSERT_EQ(openssl("genrsa -out odd 768"), 0);
   EXPECT_EQ(Import(directory.Read("odd"), nullptr, key), CRYPTO_ERROR_ALGORITHM);
}

TEST(Rsa, AnEncryptedKeyNeedsItsPassword) {
   std::string const broken = "-----BEGIN CERTIFICATE-----\n?\n-----END CERTIFICATE-----\n";
   KeyRef const key = NewKey(&CryptoCipherRSA_512);
   KeyRef read;
   std::string const longest(1024, 'x');
   for (char const* password : {"pw", "", longest.c_str()}) {
      std::string const text = Export(key, password);
      EXPECT_EQ(Import(text, "no", read), CRYPTO_ERROR_FAILED);
      EXPECT_EQ(CryptoKey_Create(key->cipher, text.data(), text.size(), Out(read)),
                CRYPTO_ERROR_FAILED);
      ASSERT_EQ(Import(text, password, read), 0u);
      EXPECT_EQ(Import(broken + text + broken + text, password, read), 0u);
      EXPECT_EQ(KeyData(read.get()), KeyData(key.get()));
   }
   EXPECT_EQ(Import(Export(key, "pw"), nullptr, read), CRYPTO_ERROR_FAILED);
   Received<char> text;
   EXPECT_EQ(CryptoKey_Export(key.get(), (longest + "x").c_str(), &text.data, &text.size),
             CRYPTO_ERROR_FAILED);
}

// Else a stored text keeps its reader busy for many minutes, even one who has no password.
TEST(WordSizeRsa, AKeyThatAsksForBillionsOfRoundsFailsAtOnce) {
   std::string const begin = "-----BEGIN ENCRYPTED PRIVATE KEY-----\n";
   std::string const end = "-----END ENCRYPTED PRIVATE KEY-----\n";
   std::string const pbkdf2 =
      "MGwwWAYJKoZIhvcNAQUNMEswKgYJKoZIhvcNAQUMMB0EB3NhbHRzYWwCBH////8w\n"
      "DAYIKoZIhvcNAgkFADAdBglghkgBZQMEASoEEEL+1VlHxytiPIjC547ATykEEAAA\n"
      "AAAAAAAAAAAAAAAAAAA=\n";
   std::string const scrypt =
      "MGYwUgYJKoZIhvcNAQUNMEUwJAYJKwYBBAHaRwQLMBcECHNhbHRzYWx0AgMBAAAC\n"
      "AQICAwD96DAdBglghkgBZQMEAQIEEAAAAAAAAAAAAAAAAAAAAAAEEAAAAAAAAAAA\n"
      "AAAAAAAAAAA=\n";
   for (std::string const& block : {pbkdf2, "A-Header: line\n\n" + pbkdf2, scrypt}) {
      KeyRef key;
      EXPECT_EQ(Import(begin + block + end, nullptr, key), CRYPTO_ERROR_FAILED);
   }
}

TEST(WordSizeRsa, ThePublicHalfVerifiesAndEncryptsOnly) {
   KeyRef const key = NewKey(&CryptoCipherRSA_512), half = PublicHalf(key);
   auto const sha1 = &CryptoHash_SHA_1;
   Received signature, encrypted, plain;
   EXPECT_EQ(CryptoKey_Sign(half.get(), "a", 1, sha1, &signature.data, &signature.size),
             CRYPTO_ERROR_INVALID);
   EXPECT_EQ(
      CryptoKey_Sign(key.get(), "a", 1, &CryptoHash_SHA_256, &signature.data, &signature.size),
      CRYPTO_ERROR_INVALID);
   ASSERT_EQ(CryptoKey_Sign(key.get(), "a", 1, sha1, &signature.data, &signature.size), 0u);
   EXPECT_EQ(CryptoKey_Verify(half.get(), "a", 1, sha1, signature.data, signature.size), 0u);
   EXPECT_EQ(CryptoKey_Verify(half.get(), "b", 1, sha1, signature.data, signature.size),
             CRYPTO_ERROR_FAILED);

   auto const mac = &CryptoKeyedHash_HMAC_SHA_1_128;
   ASSERT_EQ(CryptoKey_EncryptWithMAC(half.get(), mac, "a", 1, &encrypted.data, &encrypted.size),
             0u);
   EXPECT_EQ(encrypted.size, 64u + 52u);
   auto const decrypt = [&](KeyRef const& with, size_t size) {
      return CryptoKey_DecryptWithMAC(with.get(), mac, encrypted.data, size, &plain.data,
                                      &plain.size);
   };
   EXPECT_EQ(decrypt(half, encrypted.size), CRYPTO_ERROR_INVALID);
   EXPECT_EQ(decrypt(key, 63), CRYPTO_ERROR_BUFFER);
   EXPECT_EQ(decrypt(key, encrypted.size), 0u);
   EXPECT_EQ(plain.View(), "a");
}

TEST(Rsa, OpenSslDrawsFromTheCurrentSource) {
   KeyRef const key = NewKey(&CryptoCipherRSA_512);
   auto const encrypt = [&](size_t size) {
      SeededRandom const random;
      Received block;
      key->cipher->publicEncrypt(key.get(), Counting(size).data(), size, &block.data, &block.size);
      return std::string(block.View());
   };
   EXPECT_EQ(encrypt(22), encrypt(22));
   EXPECT_EQ(encrypt(22).size(), 64u);
   EXPECT_EQ(encrypt(23), "");
}

// An error left in a thread's queue would break its next SSL connection.
TEST(Rsa, ThreadsStartItTogetherAndLeaveNoErrors) {
   std::vector<std::jthread> threads;
   for (int i = 0; i < 16; ++i) {
      threads.emplace_back([] {
         KeyRef const key = NewKey(&CryptoCipherRSA_512);
         for (std::string const& text :
              {Export(key), Export(PublicHalf(key)), std::string("junk")}) {
            KeyRef read;
            EXPECT_EQ(Import(text, nullptr, read) ? "junk" : Export(read), text);
            EXPECT_EQ(__wrap_ERR_peek_error(), 0u);
         }
      });
   }
}
