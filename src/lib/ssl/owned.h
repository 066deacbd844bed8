/*
 * Gives objects of OpenSSL to unique_ptr, with one deleter whose overloads choose the matching
 * free function by the pointer's type.
 */
#pragma once

#include <memory>

#include <tavrik/lib/sslWrapper.h>

namespace Tavrik::Lib {

// A counted object such as X509 or SSL_CTX loses just one reference and lives on while others hold
// it. A type without an overload here does not compile in Owned.
struct OpenSslFree {
   void operator()(BIO* bio) const { __wrap_BIO_free(bio); }
   void operator()(DSA* key) const { __wrap_DSA_free(key); }
   void operator()(EVP_CIPHER_CTX* context) const { __wrap_EVP_CIPHER_CTX_free(context); }
   void operator()(EVP_MD_CTX* context) const { __wrap_EVP_MD_CTX_free(context); }
   void operator()(EVP_PKEY* key) const { __wrap_EVP_PKEY_free(key); }
   void operator()(EVP_PKEY_CTX* context) const { __wrap_EVP_PKEY_CTX_free(context); }
   void operator()(GENERAL_NAMES* names) const { __wrap_GENERAL_NAMES_free(names); }
   void operator()(RSA* key) const { __wrap_RSA_free(key); }
   void operator()(SSL* ssl) const { __wrap_SSL_free(ssl); }
   void operator()(SSL_CTX* context) const { __wrap_SSL_CTX_free(context); }
   void operator()(X509* certificate) const { __wrap_X509_free(certificate); }
   // What the macro OPENSSL_free expands to. It suits only memory from OpenSSL's allocator, not
   // from new.
   void operator()(char* text) const { __wrap_CRYPTO_free(text, __FILE__, __LINE__); }
   void operator()(unsigned char* bytes) const { __wrap_CRYPTO_free(bytes, __FILE__, __LINE__); }
};

// Owns one reference to an object of OpenSSL, or bytes that it allocated: Owned<X509>.
template <class T>
using Owned = std::unique_ptr<T, OpenSslFree>;

}
