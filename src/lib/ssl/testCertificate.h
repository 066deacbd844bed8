#pragma once

#include <dlfcn.h>

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <stdexcept>
#include <string>

#include "lib/ssl/certificate.h"
#include "lib/ssl/owned.h"
#include "lib/ssl/start.h"

// For tests: any function of the started OpenSSL, also one that the library has no shim for.
//
//    TEST_OPENSSL(SSL_set_cipher_list)(ssl, "aNULL");
#define TEST_OPENSSL(name) (reinterpret_cast<decltype(&::name)>(dlsym(RTLD_DEFAULT, #name)))

namespace Tavrik::Lib {

// For tests: an RSA-2048 key and its SHA-256 certificate. Starts OpenSSL.
//
//    auto const root = TestCertificate::Authority("Root");
//    auto const middle = root.Issue({.commonName = "Middle", .authority = true});
//    auto const server = middle.Issue({.commonName = "a", .alternativeNames = "DNS:localhost"});
//    auto const lone = TestCertificate::SelfSigned({.commonName = "localhost", .expired = true});
class TestCertificate {
public:
   struct Contents {
      std::string commonName = "localhost";  // may contain NULs; empty for none
      std::string alternativeNames;          // "DNS:localhost,IP:127.0.0.1"
      bool authority = false;
      std::string nameConstraints;  // "permitted;DNS:good.example"
      bool expired = false;
      // Making a key takes time: certificates with the same number share one. So give authorities
      // different names, or different numbers.
      int key = 0;
   };

   static TestCertificate SelfSigned(Contents const& contents) { return {contents, nullptr}; }
   static TestCertificate Authority(std::string const& name) {
      return SelfSigned({.commonName = name, .authority = true});
   }
   // Self-signed, for "localhost" and 127.0.0.1.
   static TestCertificate Localhost() {
      return SelfSigned({.alternativeNames = "DNS:localhost,IP:127.0.0.1"});
   }
   TestCertificate Issue(Contents const& contents) const { return {contents, this}; }

   // Borrowed.
   X509* Get() const { return _certificate.get(); }
   EVP_PKEY* Key() const { return _key; }
   TestCertificate const* Issuer() const { return _issuer.get(); }

   std::string Thumbprint() const { return ThumbprintOf(Get()); }
   std::string Pem() const {
      return Written([&](BIO* out) { return TEST_OPENSSL(PEM_write_bio_X509)(out, Get()); });
   }
   // This one and its issuers, the root included.
   std::string ChainPem() const { return Pem() + (_issuer ? _issuer->ChainPem() : ""); }
   std::string KeyPem() const {
      return Written([&](BIO* out) {
         return __wrap_PEM_write_bio_PKCS8PrivateKey(out, _key, nullptr, nullptr, 0, nullptr,
                                                     nullptr);
      });
   }
   std::string Der() const {
      return Written([&](BIO* out) { return TEST_OPENSSL(i2d_X509_bio)(out, Get()); });
   }
   std::string KeyDer() const {
      return Written([&](BIO* out) { return TEST_OPENSSL(i2d_PrivateKey_bio)(out, _key); });
   }

   // A context for a peer made of bare OpenSSL, which sends this certificate and all its issuers.
   Owned<SSL_CTX> NewContext() const {
      Owned<SSL_CTX> context(__wrap_SSL_CTX_new(__wrap_TLS_method()));
      Check(__wrap_SSL_CTX_use_certificate(context.get(), Get()));
      Check(__wrap_SSL_CTX_use_PrivateKey(context.get(), _key));
      for (auto issuer = Issuer(); issuer; issuer = issuer->Issuer()) {
         Check(__wrap_SSL_CTX_ctrl(context.get(), SSL_CTRL_CHAIN_CERT, 1, issuer->Get()));
      }
      return context;
   }

private:
   TestCertificate(Contents const& contents, TestCertificate const* issuer)
      : _key(SharedKey(contents.key)),
        _certificate(__wrap_X509_new(), OpenSslFree()),
        _issuer(issuer ? std::make_shared<TestCertificate>(*issuer) : nullptr) {
      if (!issuer) issuer = this;
      static std::atomic<long> serial;
      Check(TEST_OPENSSL(X509_set_version)(Get(), X509_VERSION_3));
      Check(TEST_OPENSSL(ASN1_INTEGER_set)(TEST_OPENSSL(X509_get_serialNumber)(Get()), ++serial));
      Check(TEST_OPENSSL(X509_set_pubkey)(Get(), _key));

      constexpr long kDay = 24 * 60 * 60;
      auto const setFromNow = TEST_OPENSSL(X509_gmtime_adj);
      setFromNow(TEST_OPENSSL(X509_getm_notBefore)(Get()), -2 * kDay);
      setFromNow(TEST_OPENSSL(X509_getm_notAfter)(Get()), contents.expired ? -kDay : kDay);

      if (contents.commonName.empty()) {
         AddToSubject(NID_organizationName, "Nameless");
      } else {
         AddToSubject(NID_commonName, contents.commonName);
      }
      Check(TEST_OPENSSL(X509_set_issuer_name)(Get(), __wrap_X509_get_subject_name(issuer->Get())));

      AddExtension(NID_basic_constraints, contents.authority ? "critical,CA:TRUE" : "");
      AddExtension(NID_subject_alt_name, contents.alternativeNames);
      AddExtension(NID_name_constraints, contents.nameConstraints);
      Check(TEST_OPENSSL(X509_sign)(Get(), issuer->_key, __wrap_EVP_sha256()));
   }

   static void Check(bool succeeded) {
      if (succeeded) return;
      throw std::runtime_error(__wrap_ERR_error_string(__wrap_ERR_get_error(), nullptr));
   }

   static EVP_PKEY* SharedKey(int number) {
      EnsureSslStarted();
      static std::mutex lock;
      static auto& keys = *new std::map<int, EVP_PKEY*>;
      std::lock_guard guard(lock);
      EVP_PKEY*& key = keys[number];
      if (key) return key;
      Owned<EVP_PKEY_CTX> const maker(TEST_OPENSSL(EVP_PKEY_CTX_new_id)(EVP_PKEY_RSA, nullptr));
      Check(TEST_OPENSSL(EVP_PKEY_keygen_init)(maker.get()) == 1);
      Check(TEST_OPENSSL(EVP_PKEY_CTX_set_rsa_keygen_bits)(maker.get(), 2048) == 1);
      // Three small primes are found several times sooner than two large ones.
      Check(TEST_OPENSSL(EVP_PKEY_CTX_set_rsa_keygen_primes)(maker.get(), 3) == 1);
      Check(TEST_OPENSSL(EVP_PKEY_keygen)(maker.get(), &key) == 1);
      return key;
   }

   template <class Write>
   static std::string Written(Write write) {
      Owned<BIO> const out(__wrap_BIO_new(__wrap_BIO_s_mem()));
      Check(write(out.get()));
      char* data;
      long const size = __wrap_BIO_ctrl(out.get(), BIO_CTRL_INFO, 0, &data);
      return std::string(data, size);
   }

   void AddToSubject(int nid, std::string const& text) {
      Check(TEST_OPENSSL(X509_NAME_add_entry_by_NID)(
         __wrap_X509_get_subject_name(Get()), nid, V_ASN1_UTF8STRING,
         reinterpret_cast<unsigned char const*>(text.data()), int(text.size()), -1, 0));
   }

   void AddExtension(int nid, std::string const& value) {
      if (value.empty()) return;
      std::unique_ptr<X509_EXTENSION, void (*)(X509_EXTENSION*)> const extension(
         TEST_OPENSSL(X509V3_EXT_conf_nid)(nullptr, nullptr, nid, value.c_str()),
         TEST_OPENSSL(X509_EXTENSION_free));
      Check(extension && TEST_OPENSSL(X509_add_ext)(Get(), extension.get(), -1));
   }

   EVP_PKEY* _key;
   std::shared_ptr<X509> _certificate;
   std::shared_ptr<TestCertificate const> _issuer;
};

}
