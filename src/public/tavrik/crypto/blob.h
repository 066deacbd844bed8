#pragma once

#include <tavrik/exception.h>
#include <tavrik/object.h>

// Keys and certificates are values: DER bytes that any number of threads may read. What getters
// return as a pointer is borrowed from the object. Factories leave `out` alone when they throw.
// Whatever parses bytes or reads a PEM file needs OpenSSL: call Ssl::InitSSL first.
namespace Tavrik::Crypto {

class TAVRIK_API CryptoException : public Exception {
public:
   TAVRIK_INLINE explicit CryptoException(char const* detail)
      : Exception(std::string("Crypto Exception: ") + detail) {}
   TAVRIK_EXCEPTION_MEMBERS(CryptoException)
};

// Bytes that never change.
class TAVRIK_API Blob : public virtual Object {
public:
   virtual unsigned char const* GetData() = 0;
   virtual int GetDataLen() = 0;
};

}
