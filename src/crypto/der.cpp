#include "crypto/der.h"

namespace Tavrik::Crypto {

std::string ErrorText(unsigned long code) {
   char text[256];  // the size that OpenSSL takes for granted
   return __wrap_ERR_error_string(code, text);
}

std::string TakeErrorText() {
   unsigned long const oldest = __wrap_ERR_get_error();
   while (__wrap_ERR_get_error()) continue;
   return ErrorText(oldest);
}

void ThrowOpenSslError() {
   throw CryptoException(TakeErrorText().c_str());
}

Lib::Owned<X509> DecodeCertificate(Blob& blob) {
   unsigned char const* der = blob.GetData();
   return Lib::Owned<X509>(__wrap_d2i_X509(nullptr, &der, blob.GetDataLen()));
}

}
