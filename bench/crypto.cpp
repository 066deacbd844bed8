// How fast the cryptography is, each part beside a bare loop over OpenSSL.

#include <arpa/inet.h>
#include <fcntl.h>
#include <unistd.h>

#include <benchmark/benchmark.h>

#include <chrono>
#include <cstdio>
#include <thread>

#include <tavrik/lib/log.h>
#include <tavrik/lib/ssl.h>
#include <tavrik/lib/sslWrapper.h>

namespace {

// A server on the loopback interface that does nothing but handshakes, with an RSA-2048 key.
class HandshakeServer {
public:
   HandshakeServer() {
      SSL_Init(nullptr, nullptr, nullptr);
      Identify();
      socklen_t size = sizeof _address;
      if (bind(_listener, Address(), size) || getsockname(_listener, Address(), &size) ||
          listen(_listener, 1)) {
         Panic("Can't listen\n");
      }
      _thread = std::thread([this] { Serve(); });
   }
   ~HandshakeServer() {
      shutdown(_listener, SHUT_RDWR);
      _thread.join();
      close(_listener);
      __wrap_SSL_CTX_free(_context);
   }

   // The seconds that `handshake` takes on a new connection, which it closes.
   template <class Handshake>
   double Time(int flags, Handshake handshake) {
      int const client = socket(AF_INET, SOCK_STREAM, 0);
      if (connect(client, Address(), sizeof _address)) Panic("Can't connect\n");
      fcntl(client, F_SETFL, flags);
      auto const start = std::chrono::steady_clock::now();
      if (!handshake(client)) Panic("The handshake failed\n");
      return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
   }

   SSLVerifyParam const& Expected() const { return _expected; }

private:
   sockaddr* Address() { return reinterpret_cast<sockaddr*>(&_address); }

   void Identify() {
      FILE* const made = popen(
         "openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=bench -keyout - 2>/dev/null", "r");
      char pem[8192];
      BIO* const bio = __wrap_BIO_new_mem_buf(pem, int(fread(pem, 1, sizeof pem, made)));
      pclose(made);
      EVP_PKEY* const key = __wrap_PEM_read_bio_PrivateKey(bio, nullptr, nullptr, nullptr);
      X509* const certificate = __wrap_PEM_read_bio_X509(bio, nullptr, nullptr, nullptr);
      if (!key || !certificate) Panic("openssl made no certificate\n");
      _context = __wrap_SSL_CTX_new(__wrap_TLS_method());
      __wrap_SSL_CTX_use_certificate(_context, certificate);
      __wrap_SSL_CTX_use_PrivateKey(_context, key);
      __wrap_SSL_CTX_set_num_tickets(_context, 0);

      SSL_SetVerifySSLCertificates(0);
      SSL_VerifyX509(&_expected, certificate);  // fills in the thumbprint
      SSL_SetVerifySSLCertificates(1);
      __wrap_X509_free(certificate);
      __wrap_EVP_PKEY_free(key);
      __wrap_BIO_free(bio);
   }

   void Serve() {
      for (int peer; (peer = accept(_listener, nullptr, nullptr)) >= 0; close(peer)) {
         SSL* const ssl = __wrap_SSL_new(_context);
         __wrap_SSL_set_fd(ssl, peer);
         __wrap_SSL_accept(ssl);
         __wrap_SSL_free(ssl);
      }
   }

   int const _listener = socket(AF_INET, SOCK_STREAM, 0);
   sockaddr_in _address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}};
   SSL_CTX* _context = nullptr;
   SSLVerifyParam _expected{};
   std::thread _thread;
};

// By thumbprint on a non-blocking socket, in turns with SSL_connect on a blocking one.
void Handshake(benchmark::State& state) {
   static HandshakeServer server;
   SSL_CTX* const context = SSL_DefaultContext();
   double ours = 0, bare = 0;
   for (auto _ : state) {
      ours += server.Time(O_NONBLOCK, [](int client) {
         SSLVerifyParam param = server.Expected();
         SSLSocketRecord* const record = SSL_New(client, true);
         bool const connected = SSL_ConnectAndVerify(record, &param);
         SSL_Shutdown(record);
         return connected;
      });
      bare += server.Time(0, [&](int client) {
         SSL* const ssl = __wrap_SSL_new(context);
         bool const connected = __wrap_SSL_set_fd(ssl, client) && __wrap_SSL_connect(ssl) == 1;
         __wrap_SSL_free(ssl);
         close(client);
         return connected;
      });
   }
   state.counters["ours_us"] = {ours * 1e6, benchmark::Counter::kAvgIterations};
   state.counters["openssl_us"] = {bare * 1e6, benchmark::Counter::kAvgIterations};
   state.counters["time_ratio"] = ours / bare;
}
BENCHMARK(Handshake)->UseRealTime()->MinTime(3);

}
