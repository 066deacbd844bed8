/*
 * Implements the RSA ciphers on top of OpenSSL: key generation, OAEP encryption, SHA-1 signatures,
 * and import and export as PEM. A key's data is unencrypted PEM text; InitKey parses it into an
 * RSA object kept in key->state, which the other operations use until FreeHandle releases it.
 * Operations that can fail run inside Run, which starts OpenSSL, keeps its error queue empty for
 * others, and turns exceptions into a CryptoError. Import converts what it reads into that same
 * PEM form before it creates the key.
 */
#include <algorithm>
#include <climits>

#include "lib/crypto/derivation.h"
#include "lib/crypto/encodings.h"
#include "lib/crypto/owners.h"
#include "lib/misc/fatal.h"
#include "lib/ssl/owned.h"
#include "lib/ssl/start.h"

using namespace Tavrik::Lib;

namespace {

// OAEP with SHA-1 takes two digests of 20 bytes and 2 bytes more. A 1024-bit key has blocks of 128
// bytes, which leaves 86 for the input.
size_t constexpr kOaepOverhead = 42;

// Errors left in the thread's queue would be taken for those of its next SSL connection.
struct CleanErrorQueue {
   // Emptied at the start too, so that the first error a report takes from the queue comes from
   // this operation.
   CleanErrorQueue() { __wrap_ERR_clear_error(); }
   ~CleanErrorQueue() { __wrap_ERR_clear_error(); }
};

// Thrown in this file only.
struct Failure {
   CryptoError error;
   char const* call;
   // Set when a key was read but couldn't be written out again; ReportImport words its message by
   // it.
   bool whileEncoding = false;
};

// Runs an operation and turns what it throws into its result.
template <class Operation>
CryptoError Run(Operation operation, void (*report)(Failure const&, unsigned code) = nullptr) {
   if (!TryToStartSsl()) return CRYPTO_ERROR_FAILED;
   // Declared outside the try block, so it is still alive in the handlers: report must get its
   // error code before the queue is cleared.
   CleanErrorQueue const queue;
   try {
      return operation();
   } catch (Failure const& failure) {
      if (report) report(failure, __wrap_ERR_get_error());
      return failure.error;
   } catch (std::bad_alloc const&) {
      return CRYPTO_ERROR_MEM;
   }
}

template <auto draw>
int DrawForOpenSsl(unsigned char* buffer, int count) {
   // OpenSSL wants 1 for success and 0 for failure. A negative count would turn into a huge
   // size_t, so it is refused before the draw.
   return count >= 0 && draw(buffer, count) == CRYPTO_ERROR_SUCCESS;
}

// Makes OpenSSL draw from whatever source CryptoRandom_SetPRNG has set. That source needs no
// seeding from OpenSSL, so added entropy is ignored and status always reports readiness.
RAND_METHOD constexpr kRandomMethod = {
   .seed =
      [](void const*, int) {
         Warning("seeding not supported\n");
         return 1;
      },
   .bytes = DrawForOpenSsl<CryptoRandom_GetBytesForKey>,
   .cleanup = [] {},
   .add = [](void const*, int, double) { return 1; },
   .pseudorand = DrawForOpenSsl<CryptoRandom_GetPrettyGoodRandomBytes>,
   .status = [] { return 1; },
};

// Without a callback OpenSSL would ask on the terminal.
int GivePassword(char* buffer, int size, int, void* password) {
   if (!password) return -1;
   std::string_view const text = static_cast<char const*>(password);
   // A password that doesn't fit is refused, not cut short, since a shortened one would be a
   // different password. The result is the length; no terminating zero is written.
   if (text.size() > size_t(size)) return -1;
   return text.copy(buffer, size);
}

Owned<BIO> OpenText(std::string_view pem) {
   // BIO_new_mem_buf takes the length as an int, and a negative one would make it look for a
   // terminating zero.
   if (pem.size() > INT_MAX) throw Failure{CRYPTO_ERROR_MEM, "BIO_new_mem_buf"};
   // An empty view may hold a null pointer, which OpenSSL rejects. With "" the empty input fails
   // later as unreadable, not here as lack of memory. The BIO reads the caller's bytes in place,
   // so they must outlive it.
   Owned<BIO> bio(__wrap_BIO_new_mem_buf(pem.empty() ? "" : pem.data(), pem.size()));
   if (!bio) throw Failure{CRYPTO_ERROR_MEM, "BIO_new_mem_buf"};
   return bio;
}

// Big-endian. Whatever is beyond 32 bits comes out as the largest number.
uint32_t NumberIn(std::string_view bytes) {
   uint64_t number = 0;
   // The cap applies at each step, so the shift can't overflow 64 bits, and a number that reaches
   // the cap stays there. The bytes 01 02 give 258; 01 00 00 00 00 gives UINT32_MAX.
   for (uint8_t byte : bytes) number = std::min<uint64_t>(number << 8 | byte, UINT32_MAX);
   return number;
}

// That an encrypted key asks for, in DER. They are its only large number; but scrypt does as many
// as the product of its numbers.
uint32_t RoundsIn(std::string_view der) {
   uint8_t constexpr kInteger = 0x02, kObjectId = 0x06, kConstructed = 0x20, kLongLength = 0x80;
   std::string_view constexpr kScrypt = "\x2b\x06\x01\x04\x01\xda\x47\x04\x0b";
   // Takes fewer bytes when fewer are left, so a false length can't lead past the end; the loop
   // then finds der empty and stops.
   auto const take = [&](size_t count) {
      std::string_view const taken = der.substr(0, count);
      der.remove_prefix(taken.size());
      return taken;
   };
   uint32_t largest = 0;
   uint64_t product = 1;
   bool isScrypt = false;
   while (!der.empty()) {
      uint32_t const tag = NumberIn(take(1));
      uint32_t length = NumberIn(take(1));
      // In the long form the low bits count the length bytes that follow: 82 01 0a means two
      // bytes, and a length of 266.
      if (length & kLongLength) length = NumberIn(take(length - kLongLength));
      // Only the head of a constructed element is consumed. Its contents come next in der, so
      // nested elements are walked as one flat row, without recursion.
      if (tag & kConstructed) continue;
      std::string_view const content = take(length);
      isScrypt |= tag == kObjectId && content == kScrypt;
      if (tag != kInteger) continue;
      uint32_t const number = NumberIn(content);
      largest = std::max(largest, number);
      // Counting a zero as 1 keeps it from wiping out the other factors. Scrypt numbers of 16384,
      // 8 and 1 give 131072, while largest would show only 16384.
      product = std::min<uint64_t>(product * std::max(number, 1u), UINT32_MAX);
   }
   return isScrypt ? uint32_t(product) : largest;
}

// OpenSSL does as many rounds as an encrypted key asks for. So its own reader of blocks has to say
// what it will find there: any other could be deceived. True also where that can't be told. Broken
// blocks say nothing: OpenSSL passes over them too.
bool MayAskForTooManyRounds(std::string_view pem) {
   Owned<BIO> const text = OpenText(pem);
   auto const left = [&] { return __wrap_BIO_ctrl(text.get(), BIO_CTRL_PENDING, 0, nullptr); };
   // Goes through every block, since a harmless one may stand before the one OpenSSL would
   // decrypt.
   while (long const before = left()) {
      char *name, *header;
      unsigned char* data;
      long size;
      if (!__wrap_PEM_read_bio(text.get(), &name, &header, &data, &size)) {
         __wrap_ERR_clear_error();
         // Nothing was consumed, so another try would fail the same way for ever. The rest can't
         // be judged, which counts as too many.
         if (left() == before) return true;
         continue;
      }
      Owned<char> const ownedName(name), ownedHeader(header);
      Owned<unsigned char> const ownedData(data);
      // With a PEM header the data may itself be encrypted, so its numbers couldn't be read here;
      // such a block counts as too many without a look inside.
      bool const tooMany = std::string_view(name) == PEM_STRING_PKCS8 &&
                           (*header || RoundsIn(ViewOf(data, size)) > kMaxStoredRounds);
      Wipe(data, size);  // may be a key in the clear
      if (tooMany) return true;
   }
   return false;
}

struct ReadKey {
   Owned<RSA> rsa;
   bool isPrivate;
};

ReadKey ReadPem(std::string_view pem, char const* password) {
   // Without a password GivePassword returns -1, so decryption fails before any rounds are done. A
   // key that isn't encrypted can still be read.
   if (password && MayAskForTooManyRounds(pem)) password = nullptr;
   Owned<RSA> rsa(__wrap_PEM_read_bio_RSAPrivateKey(OpenText(pem).get(), nullptr, GivePassword,
                                                    const_cast<char*>(password)));
   if (rsa) return {std::move(rsa), true};
   // Needs a new BIO, since the first attempt has used up the other. If this fails too, the
   // failure names this call, but the code logged with it may stem from the first attempt, whose
   // errors come earlier in the queue.
   rsa.reset(__wrap_PEM_read_bio_RSAPublicKey(OpenText(pem).get(), nullptr, GivePassword, nullptr));
   if (!rsa) throw Failure{CRYPTO_ERROR_FAILED, "PEM_read_bio_RSAPublicKey"};
   return {std::move(rsa), false};
}

// This kind of BIO wipes its memory.
template <class Write>
Secret Written(char const* call, Write write) {
   Owned<BIO> const bio(__wrap_BIO_new(__wrap_BIO_s_secmem()));
   if (!bio) throw Failure{CRYPTO_ERROR_MEM, "BIO_new"};
   if (!write(bio.get())) throw Failure{CRYPTO_ERROR_FAILED, call, true};
   BUF_MEM* text;
   __wrap_BIO_ctrl(bio.get(), BIO_C_GET_BUF_MEM_PTR, 0, &text);
   return Secret(text->data, text->length);
}

Secret PublicPem(RSA* rsa) {
   return Written("PEM_write_bio_RSAPublicKey",
                  [&](BIO* bio) { return __wrap_PEM_write_bio_RSAPublicKey(bio, rsa); });
}

Secret PrivatePem(RSA* rsa, char const* password = nullptr) {
   // EVP_PKEY_set1_RSA takes a reference of its own, so the caller still owns rsa and frees it as
   // before.
   Owned<EVP_PKEY> const key(__wrap_EVP_PKEY_new());
   if (!key || !__wrap_EVP_PKEY_set1_RSA(key.get(), rsa))
      throw Failure{CRYPTO_ERROR_MEM, "EVP_PKEY_new", true};
   return Written("PEM_write_bio_PKCS8PrivateKey", [&](BIO* bio) {
      // A null password means no cipher, and so PKCS #8 text in the clear, the form that InitKey
      // can read.
      EVP_CIPHER const* cipher = password ? __wrap_EVP_aes_128_cbc() : nullptr;
      size_t const length = password ? std::strlen(password) : 0;
      // No import could use a longer one.
      return length <= PEM_BUFSIZE &&
             __wrap_PEM_write_bio_PKCS8PrivateKey(bio, key.get(), cipher, password, length,
                                                  GivePassword, nullptr);
   });
}

RSA* Handle(CryptoKey const* key) {
   return static_cast<RSA*>(key->state);
}

struct Modulus {
   CryptoCipher const* cipher;
   int bits;
};
// Read in both directions, by BitsOf and CipherOf. A cipher is recognized by its address, so a new
// key size needs a row here as well as its own object.
Modulus constexpr kModuli[] = {{&CryptoCipherRSA_512, 512},
                               {&CryptoCipherRSA_1024, 1024},
                               {&CryptoCipherRSA_2048, 2048},
                               {&CryptoCipherRSA_4096, 4096}};

int BitsOf(CryptoCipher const* cipher) {
   for (Modulus const& modulus : kModuli) {
      if (modulus.cipher == cipher) return modulus.bits;
   }
   NotReached();
}

CryptoCipher const* CipherOf(RSA const* rsa) {
   for (Modulus const& modulus : kModuli) {
      // RSA_size gives whole bytes, rounded up: a modulus of 2047 bits takes 256 bytes and counts
      // as 2048. A 3072-bit key matches no row and gives null.
      if (modulus.bits == 8 * __wrap_RSA_size(rsa)) return modulus.cipher;
   }
   return nullptr;
}

// Leaves nid unset when it returns false, so callers must return before using it.
bool HashToNID(CryptoHash const* hash, int* nid) {
   if (hash != &CryptoHash_SHA_1) return false;
   *nid = NID_sha1;
   return true;
}

uint8_t const* Bytes(void const* data) {
   return static_cast<uint8_t const*>(data);
}

CryptoError InitKey(CryptoKey* key) {
   return Run([&] {
      // Applies to the whole process and is set again with each key, before the key's handle
      // exists to be used.
      __wrap_RAND_set_rand_method(&kRandomMethod);
      // No password is given, so encrypted key data fails here. The key's fields change only after
      // the text has been parsed.
      ReadKey read = ReadPem(KeyData(key), nullptr);
      key->state = read.rsa.release();
      key->hasPrivateKey = read.isPrivate;
      return CRYPTO_ERROR_SUCCESS;
   });
}

CryptoError GenerateKey(CryptoCipher const* cipher, void** data, size_t* size) {
   // Cleared before Run, so each way of failing leaves the caller with null and 0. The other
   // functions that hand out a buffer do the same.
   HandOutNothing(data, size);
   return Run([&] {
      Owned<RSA> const rsa(__wrap_RSA_generate_key(BitsOf(cipher), RSA_F4, nullptr, nullptr));
      if (!rsa) return CRYPTO_ERROR_FAILED;
      HandOut(PrivatePem(rsa.get()), data, size);
      return CRYPTO_ERROR_SUCCESS;
   });
}

CryptoError GetPublicKey(CryptoKey const* key, void** data, size_t* size) {
   HandOutNothing(data, size);
   return Run([&] {
      HandOut(PublicPem(Handle(key)), data, size);
      return CRYPTO_ERROR_SUCCESS;
   });
}

void FreeHandle(CryptoKey* key) {
   __wrap_RSA_free(Handle(key));
}

CryptoError PublicEncrypt(CryptoKey const* key, void const* input, size_t inputSize, void** output,
                          size_t* outputSize) {
   HandOutNothing(output, outputSize);
   return Run([&] {
      size_t const size = __wrap_RSA_size(Handle(key));
      // The first test keeps the subtraction from wrapping around to a huge limit. The second also
      // ensures that inputSize fits the int OpenSSL takes.
      if (size < kOaepOverhead || inputSize > size - kOaepOverhead) return CRYPTO_ERROR_BUFFER;
      Secret block(size);
      int const written = __wrap_RSA_public_encrypt(inputSize, Bytes(input), block.data(),
                                                    Handle(key), RSA_PKCS1_OAEP_PADDING);
      if (written != int(size)) return CRYPTO_ERROR_FAILED;
      HandOut(std::move(block), output, outputSize);
      return CRYPTO_ERROR_SUCCESS;
   });
}

CryptoError PrivateDecrypt(CryptoKey const* key, void const* input, size_t* inputSize,
                           void** output, size_t* outputSize) {
   HandOutNothing(output, outputSize);
   return Run([&] {
      size_t const size = __wrap_RSA_size(Handle(key));
      // Input may be longer than one block. Only the first is decrypted, and inputSize tells the
      // caller how much was used: with a 1024-bit key, 300 bytes come back as 128.
      if (*inputSize < size) return CRYPTO_ERROR_BUFFER;
      *inputSize = size;
      Secret plain(size);
      int const written = __wrap_RSA_private_decrypt(size, Bytes(input), plain.data(), Handle(key),
                                                     RSA_PKCS1_OAEP_PADDING);
      // OpenSSL returns -1 on failure. Zero is a valid result, as an empty message can be
      // encrypted too.
      if (written < 0 || written >= int(size)) return CRYPTO_ERROR_FAILED;
      plain.Resize(written);
      HandOut(std::move(plain), output, outputSize);
      return CRYPTO_ERROR_SUCCESS;
   });
}

CryptoError Sign(CryptoKey const* key, CryptoHash const* hash, void const* digest,
                 size_t digestSize, void** signature, size_t* signatureSize) {
   HandOutNothing(signature, signatureSize);
   int nid;
   if (!HashToNID(hash, &nid)) return CRYPTO_ERROR_INVALID;
   if (digestSize > INT_MAX) return CRYPTO_ERROR_FAILED;
   return Run([&] {
      Secret block(__wrap_RSA_size(Handle(key)));
      unsigned size;
      if (__wrap_RSA_sign(nid, Bytes(digest), digestSize, block.data(), &size, Handle(key)) != 1)
         return CRYPTO_ERROR_FAILED;
      block.Resize(size);
      HandOut(std::move(block), signature, signatureSize);
      return CRYPTO_ERROR_SUCCESS;
   });
}

// The ciphers differ only in name and address; the functions are shared and get the key size from
// kModuli or from the RSA object itself.
constexpr CryptoCipher Describe(char const* name) {
   return {.name = name,
           .type = CRYPTO_CIPHER_PUBLIC_KEY,
           .blockSize = UINT32_MAX,
           .keySize = UINT32_MAX,
           .initKey = InitKey,
           .generateKey = GenerateKey,
           .getPublicKey = GetPublicKey,
           .freeKey = FreeHandle,
           .publicEncrypt = PublicEncrypt,
           .privateDecrypt = PrivateDecrypt,
           .sign = Sign,
           .verify = CryptoRSA_Verify,
           .importKey = CryptoRSA_Import,
           .exportKey = CryptoRSA_Export};
}

void ReportImport(Failure const& failure, unsigned code) {
   Log("CryptoRSA_Import: call to %s%s, error code = 0x%x\n", failure.call,
       failure.whileEncoding ? "" : " failed", code);
}

void ReportExport(Failure const& failure, unsigned code) {
   Log("CryptoKey_PEMExport: call to %s failed, error code = 0x%x\n", failure.call, code);
}

}

constexpr CryptoCipher CryptoCipherRSA_512 = Describe("RSA-512");
constexpr CryptoCipher CryptoCipherRSA_1024 = Describe("RSA-1024");
constexpr CryptoCipher CryptoCipherRSA_2048 = Describe("RSA-2048");
constexpr CryptoCipher CryptoCipherRSA_4096 = Describe("RSA-4096");

CryptoError CryptoRSA_Verify(CryptoKey const* key, CryptoHash const* hash, void const* digest,
                             size_t digestSize, void const* signature, size_t signatureSize) {
   int nid;
   if (!HashToNID(hash, &nid)) return CRYPTO_ERROR_INVALID;
   // OpenSSL takes these lengths in a narrower type than size_t, so a larger value would be cut to
   // some other length.
   if (digestSize > INT_MAX || signatureSize > INT_MAX) return CRYPTO_ERROR_FAILED;
   return Run([&] {
      int const verdict = __wrap_RSA_verify(nid, Bytes(digest), digestSize, Bytes(signature),
                                            signatureSize, Handle(key));
      return verdict == 1 ? CRYPTO_ERROR_SUCCESS : CRYPTO_ERROR_FAILED;
   });
}

CryptoError CryptoRSA_Import(void const* data, size_t size, char const* password, CryptoKey** key) {
   *key = nullptr;
   auto const import = [&] {
      // A null password becomes an empty one, so an encrypted key is tried with that, and ReadPem
      // checks its rounds first.
      auto const [rsa, isPrivate] = ReadPem(ViewOf(data, size), password ? password : "");
      CryptoCipher const* cipher = CipherOf(rsa.get());
      if (!cipher) {
         Log("CryptoRSA_Import: bit number not supported.\n");
         return CRYPTO_ERROR_ALGORITHM;
      }
      // Written anew whatever form was read, and without a password, since CryptoKey_Create gets
      // no password to pass on with the text.
      Secret const pem = isPrivate ? PrivatePem(rsa.get()) : PublicPem(rsa.get());
      if (CryptoKey_Create(cipher, pem.data(), pem.size(), key)) {
         Log("CryptoRSA_Import: CryptoKey_Create failed.\n");
         return CRYPTO_ERROR_FAILED;
      }
      return CRYPTO_ERROR_SUCCESS;
   };
   // Only a thrown Failure reaches ReportImport. The errors returned inside import write their own
   // log lines, and lack of memory is returned without one.
   return Run(import, ReportImport);
}

CryptoError CryptoRSA_Export(CryptoKey const* key, char const* password, char** text,
                             size_t* size) {
   HandOutNothing(text, size);
   auto const write = [&] {
      // The password protects private keys only. A public key is written in the clear even if one
      // is given, and so is a private key when password is null.
      HandOut(key->hasPrivateKey ? PrivatePem(Handle(key), password) : PublicPem(Handle(key)), text,
              size);
      return CRYPTO_ERROR_SUCCESS;
   };
   return Run(write, ReportExport);
}
