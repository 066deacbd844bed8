/*
 * Checks PEM loading and message verification against the openssl program and freshly issued test
 * certificates. The fixture creates a root, a leaf issued by it and their files, and the tests run
 * openssl in the same directory to make further input or expected output. FailureOf turns a
 * failure into its message, so that cases can compare texts.
 */
#include <gmock/gmock.h>

#include <tavrik/crypto/readWrite.h>
#include <tavrik/crypto/verifyMessage.h>

#include "lib/misc/scratchDirectory.h"
#include "lib/ssl/testCertificate.h"

namespace Tavrik::Crypto {
namespace {

using Lib::TestCertificate;
using testing::EndsWith;
using testing::StartsWith;

std::string TextOf(Blob* blob) {
   // The blob has to exist; a null one isn't handled here as it is in the key-store tests.
   return {blob->GetData(), blob->GetData() + blob->GetDataLen()};
}

// Returns "none" when nothing is thrown. Other exception types aren't caught and fail the test.
template <class Call>
std::string FailureOf(Call const& call) {
   try {
      call();
      return "none";
   } catch (CryptoException const& error) {
      // A failure must leave OpenSSL's per-thread error queue empty, or a later call could report
      // an old error as its own.
      EXPECT_EQ(__wrap_ERR_peek_error(), 0u);
      return error.what();
   }
}

class PemFile : public testing::Test {
protected:
   // Runs the openssl program in the directory.
   void OpenSsl(std::string const& arguments) {
      ASSERT_EQ(system(("cd " + directory.Path() + " && openssl " + arguments).c_str()), 0);
   }

   // The order of these members matters: root issues leaf, and the two files need both directory
   // and leaf.
   Lib::ScratchDirectory const directory;
   TestCertificate const root = TestCertificate::Authority("Root");
   TestCertificate const leaf = root.Issue({});
   std::string const chainFile = directory.Write("chain", leaf.ChainPem());
   std::string const keyFile = directory.Write("key", leaf.KeyPem());
};

TEST_F(PemFile, GivesAChainInItsOrder) {
   // The text is proper base64 but no certificate. Reading stops there, so the root placed behind
   // it must not show up as another parent.
   std::string const damaged = "-----BEGIN CERTIFICATE-----\nAAAA\n-----END CERTIFICATE-----\n";
   TrustedCertificatesImpl list;
   list.LoadPEMTrustedCertificates(directory.Write("more", leaf.ChainPem() + damaged + root.Pem()),
                                   "");
   // The chain ended in an OpenSSL error, which the reader has to clear although the load
   // succeeded.
   EXPECT_EQ(__wrap_ERR_peek_error(), 0u);
   ASSERT_EQ(list.GetCertList().size(), 1u);
   Ref<Certificate> const first = list.GetCertList().front();
   EXPECT_EQ(TextOf(first->GetBlob()), leaf.Der());
   EXPECT_EQ(TextOf(first->GetParent()->GetBlob()), root.Der());
   EXPECT_FALSE(first->GetParent()->GetParent());

   OpenSsl("x509 -in chain -noout -fingerprint -sha1 -out print");
   // The "=" before the thumbprint makes the match cover the whole printed value and not just its
   // tail.
   EXPECT_THAT(directory.Read("print"), EndsWith("=" + first->GetSSLThumbprint() + "\n"));
}

TEST_F(PemFile, GivesKeys) {
   OpenSsl("pkey -in key -aes128 -passout pass:secret -out locked");
   Ref<PrivateKey> key;
   // An empty password has to fail at once, without a question on the terminal, and key stays
   // null.
   EXPECT_NE(FailureOf([&] { CreatePrivateKey(directory / "locked", "", key); }), "none");
   EXPECT_FALSE(key);
   CreatePrivateKey(directory / "locked", "secret", key);
   EXPECT_EQ(TextOf(key->GetBlob()), leaf.KeyDer());

   OpenSsl("pkey -in key -pubout -out public");
   Ref<PublicKey> publicKey;
   // The key comes from the leaf's certificate, the first in the chain file, and must equal the
   // one openssl derives from the leaf's private key.
   CreatePublicKey(chainFile, "", publicKey);
   EXPECT_EQ(publicKey->GetPEMPublicKey(), directory.Read("public"));
}

TEST_F(PemFile, FailuresAreCryptoExceptions) {
   Ref<Certificate> certificate;
   Ref<PrivateKey> key;
   Ref<PublicKey> publicKey;
   EXPECT_THAT(FailureOf([&] { CreateCertificate(directory / "none", "", certificate); }),
               EndsWith(":unable to load " + directory / "none"));
   // What OpenSSL reports starts with "error:", which tells its failures from those worded by the
   // library itself.
   auto const isOpenSsls = StartsWith("Crypto Exception: error:");
   EXPECT_THAT(FailureOf([&] { CreateCertificate(keyFile, "", certificate); }), isOpenSsls);
   EXPECT_THAT(FailureOf([&] { CreatePrivateKey(chainFile, "", key); }), isOpenSsls);
   EXPECT_THAT(FailureOf([&] { CreatePublicKey(keyFile, "", publicKey); }), isOpenSsls);
   unsigned char const garbage[] = {1, 2, 3};
   // The constructor accepts these bytes; the thumbprint is the first to decode them.
   EXPECT_THAT(FailureOf([&] { CertificateImpl(garbage, 3).GetSSLThumbprint(); }), isOpenSsls);
   EXPECT_EQ(FailureOf([] { CertificateImpl().GetSSLThumbprint(); }),
             "Crypto Exception: Certificate data is not set");
}

TEST_F(PemFile, VerifiesOnlyTheSha0SignatureOfTheMessage) {
   // The explicit length is needed because the bytes contain a NUL, where a plain literal would
   // end.
   directory.Write("info",
                   std::string("\x30\x21\x30\x09\x06\x05\x2b\x0e\x03\x02\x12\x05\x00\x04\x14"
                               "\x01\x64\xb8\xa9\x14\xcd\x2a\x5e\x74\xc4"
                               "\xf7\xff\x08\x2c\x4d\x97\xf1\xed\xf8\x80",
                               35));
   directory.Write("abc", "abc");
   // pkeyutl signs the bytes of info as they are, while dgst hashes abc with SHA-1 itself. That
   // gives two valid signatures by one key, of which just the first may pass.
   OpenSsl(
      "pkey -in key -pubout -out public && openssl pkeyutl -sign -inkey key -in info -out good"
      " && openssl dgst -sha1 -sign key -out sha1 abc");
   std::string const good = directory.Read("good");
   directory.Write("abd", "abd");
   // Extra bytes behind a good signature are accepted, but a signature that lacks its first byte
   // isn't.
   directory.Write("long", good + "more");
   directory.Write("short", good.substr(1));
   directory.Write("empty", "");
   struct Case {
      std::string message, key, signature, failure;
   };
   // The names are files in the directory, and "." is the directory itself, which can't be read as
   // a message. In the last case neither key nor signature exists and the message names the key,
   // so the key is looked at first.
   for (Case const& c : std::vector<Case>{
           {"abc", "public", "good", "none"},
           {"abc", "public", "long", "none"},
           {"abd", "public", "good", "Message not verified"},
           {"abc", "public", "sha1", "Message not verified"},
           {"abc", "public", "short", "Message not verified"},
           {".", "public", "good", "Message not verified"},
           {"abc", "public", "empty", "Could not read signature file (case 4)"},
           {"abc", "chain", "good", "Could not read public key (case 2)"},
           {"abc", "no", "neither", "permission or no such file " + directory / "no"}})
      EXPECT_THAT(FailureOf([&] {
                     VerifyMessage(directory / c.message, directory / c.key,
                                   directory / c.signature);
                  }),
                  EndsWith(c.failure))
         << c.message << ' ' << c.signature;
}

}
}
