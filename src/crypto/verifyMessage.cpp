#include <tavrik/crypto/verifyMessage.h>

#include <iterator>
#include <vector>

#include <tavrik/finally.h>
#include <tavrik/system/file.h>
#include <tavrik/system/systemFactory.h>

#include "lib/crypto/sha0.h"
#include "lib/ssl/owned.h"

namespace Tavrik::Crypto {

using Lib::Owned;
using Bytes = std::vector<unsigned char>;

static constexpr char kNotVerified[] = "Message not verified";

static Owned<BIO> Open(std::string const& path, char const* failure) {
   Owned<BIO> file(__wrap_BIO_new_file(path.c_str(), "rbe"));
   if (!file) throw CryptoException(failure);
   return file;
}

static Owned<EVP_PKEY> ReadKey(std::string const& path) {
   char noPassPhrase[] = "";  // without one OpenSSL would ask on the terminal
   Owned<EVP_PKEY> key(__wrap_PEM_read_bio_PUBKEY(
      Open(path, "Could not read public key (case 1)").get(), nullptr, nullptr, noPassPhrase));
   if (!key) throw CryptoException("Could not read public key (case 2)");
   return key;
}

static Bytes ReadSignature(std::string const& path, int size) {
   Owned<BIO> const file = Open(path, "Could not read signature file (case 1)");
   if (size <= 0) throw CryptoException("Could not read signature file (case 2)");
   Bytes signature(size);
   int const count = __wrap_BIO_read(file.get(), signature.data(), size);
   if (count <= 0) throw CryptoException("Could not read signature file (case 4)");
   signature.resize(count);
   return signature;
}

// What RSA signs: the name of the digest, and the digest.
static Bytes DigestInfoOf(std::string const& path) {
   Ref<Reader> message;
   try {
      System::GetSystemFactory()->CreateFileReader(path, message);
   } catch (Exception const&) {
      throw CryptoException("Could not create digest (case 3)");
   }
   SHA1Context context;
   SHA1Init(&context);
   try {
      char piece[16384];
      for (int count; (count = message->Read(piece, sizeof(piece))) >= 0;)
         Lib::SHA0Update(&context, piece, count);
   } catch (Exception const&) {
      throw CryptoException(kNotVerified);
   }
   constexpr size_t kDigestSize = 20;
   Bytes info = {0x30, 0x21, 0x30, 0x09, 0x06, 0x05, 0x2b, 0x0e,
                 0x03, 0x02, 0x12, 0x05, 0x00, 0x04, 0x14};
   info.resize(info.size() + kDigestSize);
   Lib::SHA0Final(&info[info.size() - kDigestSize], &context);
   return info;
}

void VerifyMessage(std::string const& messageFile, std::string const& publicKeyFile,
                   std::string const& signatureFile) {
   for (std::string const& path : {messageFile, publicKeyFile, signatureFile}) {
      Ref<System::File> file;
      System::GetSystemFactory()->GetFile(path, file);
      if (!file->Exists()) throw CryptoException(("permission or no such file " + path).c_str());
   }
   __wrap_ERR_set_mark();
   Finally forgetErrors([] { __wrap_ERR_pop_to_mark(); });

   Owned<EVP_PKEY> const key = ReadKey(publicKeyFile);
   int const size = __wrap_EVP_PKEY_size(key.get());
   Bytes const signature = ReadSignature(signatureFile, size);
   Bytes const info = DigestInfoOf(messageFile);
   Owned<EVP_PKEY_CTX> const check(__wrap_EVP_PKEY_CTX_new(key.get(), nullptr));
   bool const isVerified =
      __wrap_EVP_PKEY_get_base_id(key.get()) == EVP_PKEY_RSA && std::ssize(signature) == size &&
      check && __wrap_EVP_PKEY_verify_init(check.get()) == 1 &&
      __wrap_EVP_PKEY_verify(check.get(), signature.data(), size, info.data(), info.size()) == 1;
   if (!isVerified) throw CryptoException(kNotVerified);
}

}
