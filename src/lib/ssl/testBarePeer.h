#pragma once

#include <algorithm>
#include <string>

#include "lib/ssl/testCertificate.h"

namespace Tavrik::Lib {

// For tests: one end made of bare OpenSSL, on a descriptor that blocks and isn't its own.
// It checks nothing.
class BarePeer {
public:
   explicit BarePeer(int descriptor, SSL_CTX* context = nullptr) {
      EnsureSslStarted();
      static SSL_CTX* const plain = __wrap_SSL_CTX_new(__wrap_TLS_method());
      _ssl.reset(__wrap_SSL_new(context ? context : plain));
      __wrap_SSL_set_fd(Get(), descriptor);
   }

   SSL* Get() const { return _ssl.get(); }
   void LimitVersion(int version) {
      __wrap_SSL_ctrl(Get(), SSL_CTRL_SET_MAX_PROTO_VERSION, version, nullptr);
   }
   bool Connect() { return __wrap_SSL_connect(Get()) == 1; }
   bool Accept() { return __wrap_SSL_accept(Get()) == 1; }

   bool Write(std::string const& text) {
      return __wrap_SSL_write(Get(), text.data(), int(text.size())) > 0;
   }
   // What `action` would send, for the test to send as it likes.
   template <class Action>
   std::string Capture(Action const& action) {
      int const descriptor = TEST_OPENSSL(SSL_get_fd)(Get());
      BIO* const memory = __wrap_BIO_new(__wrap_BIO_s_mem());
      TEST_OPENSSL(SSL_set0_wbio)(Get(), memory);
      action();
      char* data;
      long const size = __wrap_BIO_ctrl(memory, BIO_CTRL_INFO, 0, &data);
      std::string const records(data, size);
      TEST_OPENSSL(SSL_set0_wbio)(Get(), __wrap_BIO_new_socket(descriptor, BIO_NOCLOSE));
      return records;
   }
   std::string Encrypt(std::string const& text) {
      return Capture([&] { Write(text); });
   }

   // From one record; empty at the end.
   std::string Read(int most = 16384) {
      std::string bytes(most, 0);
      bytes.resize(std::max(0, __wrap_SSL_read(Get(), bytes.data(), most)));
      return bytes;
   }
   std::string ReadToEnd() {
      std::string all;
      for (std::string more; !(more = Read()).empty();) all += more;
      return all;
   }

private:
   Owned<SSL> _ssl;
};

}
