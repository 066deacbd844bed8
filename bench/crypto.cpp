// How fast the cryptography is, each part beside a bare loop over OpenSSL.

#include <arpa/inet.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <unistd.h>

#include <benchmark/benchmark.h>

#include <chrono>
#include <cstdio>
#include <ctime>
#include <thread>
#include <vector>

#include <tavrik/lib/cryptoPassword.h>
#include <tavrik/lib/log.h>
#include <tavrik/lib/ssl.h>
#include <tavrik/lib/sslWrapper.h>

// Any function of the started OpenSSL, also one that the library has no shim for.
#define OPENSSL(name)                    \
   (SSL_Init(nullptr, nullptr, nullptr), \
    reinterpret_cast<decltype(&name)>(dlsym(RTLD_DEFAULT, #name)))

namespace {

// Runs the two in turns, so that both meet the same noise. Each returns whether it succeeded.
template <class Ours, class Bare>
void Compare(benchmark::State& state, Ours ours, Bare bare) {
   // Measures the processor time of the whole process. A failure ends the program, since an
   // operation that gives up early would look fast.
   auto const time = [](auto run) {
      std::clock_t const start = std::clock();
      if (!run()) Panic("The operation failed\n");
      return double(std::clock() - start) / CLOCKS_PER_SEC;
   };
   double oursTime = 0, bareTime = 0;
   for (auto _ : state) {
      oursTime += time(ours);
      bareTime += time(bare);
   }
   state.counters["ours_us"] = {oursTime * 1e6, benchmark::Counter::kAvgIterations};
   state.counters["openssl_us"] = {bareTime * 1e6, benchmark::Counter::kAvgIterations};
   // Above 1 means that ours is faster: 800 us against 1000 us gives 1.25.
   state.counters["speed_ratio"] = bareTime / oursTime;
}

// One MiB with AES-128 and HMAC-SHA-1. OpenSSL writes into a buffer that is there already.
template <bool encrypt>
void WithMac(benchmark::State& state) {
   auto const mac = &CryptoKeyedHash_HMAC_SHA_1;
   // The spare 32 bytes leave room for the extra block that OpenSSL may write beyond the input's
   // length.
   std::vector<uint8_t> plain(1 << 20, 'x'), output(plain.size() + 32);
   CryptoKey* key;
   CryptoKey_Generate(&CryptoCipherAES_128, &key);
   void* encrypted;
   size_t encryptedSize;
   // Prepared once, outside the timed part, as the input for decryption. The result belongs to the
   // caller and is freed at the end.
   CryptoKey_EncryptWithMAC(key, mac, plain.data(), plain.size(), &encrypted, &encryptedSize);
   // Includes allocating and freeing the result, which is part of what a caller pays.
   auto const ours = [&] {
      void* result;
      size_t size;
      auto const error =
         encrypt ? CryptoKey_EncryptWithMAC(key, mac, plain.data(), plain.size(), &result, &size)
                 : CryptoKey_DecryptWithMAC(key, mac, encrypted, encryptedSize, &result, &size);
      free(result);
      return !error;
   };

   // The functions are looked up here once, so the timed loop calls them through plain pointers.
   auto const init = OPENSSL(EVP_CipherInit_ex);
   auto const update = OPENSSL(EVP_CipherUpdate);
   auto const hmac = OPENSSL(HMAC);
   EVP_MD const* sha1 = OPENSSL(EVP_sha1)();
   EVP_CIPHER_CTX* context = OPENSSL(EVP_CIPHER_CTX_new)();
   auto const bare = [&] {
      uint8_t iv[16] = {}, tag[20];
      int size;
      // Initializing again lets one context serve all rounds. There is no final call: 1 MiB is
      // exactly 65,536 blocks of 16 bytes, and padding would be checked just there. Decryption can
      // therefore run over `plain`, which isn't real ciphertext, and still do the same work.
      return init(context, __wrap_EVP_aes_128_cbc(), nullptr, key->keyData, iv, encrypt) &&
             update(context, output.data(), &size, plain.data(), plain.size()) &&
             hmac(sha1, key->keyData, 16, plain.data(), plain.size(), tag, nullptr);
   };
   Compare(state, ours, bare);
   __wrap_EVP_CIPHER_CTX_free(context);
   free(encrypted);
   CryptoKey_Free(key);
}
BENCHMARK(WithMac<true>)->Name("EncryptWithMAC")->MinTime(2);
BENCHMARK(WithMac<false>)->Name("DecryptWithMAC")->MinTime(2);

void Pbkdf2(benchmark::State& state) {
   // The 16-byte key fits into one 20-byte SHA-1 output, so a derivation runs the rounds once and
   // not once per block.
   int constexpr kRounds = 10'000;
   auto const ours = &CryptoPass2Key_PBKDF2_HMAC_SHA_1;
   auto const bare = OPENSSL(PKCS5_PBKDF2_HMAC_SHA1);
   uint8_t salt[8] = {}, key[16];
   Compare(
      state,
      [&] { return !ours->deriveKey(ours, kRounds, "pw", 2, salt, sizeof salt, key, sizeof key); },
      [&] { return bare("pw", 2, salt, sizeof salt, kRounds, sizeof key, key); });
}
BENCHMARK(Pbkdf2)->MinTime(2);

void Sign(benchmark::State& state) {
   CryptoKey* key;
   CryptoKey_Generate(&CryptoCipherRSA_2048, &key);
   // Hashes the four bytes and allocates the signature. The bare loop signs a ready digest into an
   // array, and the signing itself outweighs that difference.
   auto const ours = [&] {
      void* signature;
      size_t size;
      auto const error = CryptoKey_Sign(key, "text", 4, &CryptoHash_SHA_1, &signature, &size);
      free(signature);
      return !error;
   };
   // A handle of its own: every 32nd signature renews a handle's blinding.
   CryptoKey* twin;
   // The same key material in a second handle, whose state is the RSA object that the bare loop
   // signs with.
   CryptoKey_Create(key->cipher, key->keyData, key->keyDataSize, &twin);
   auto const bare = [&] {
      // A signature is as long as the modulus: 2048 bits are 256 bytes.
      uint8_t digest[20] = {}, signature[256];
      unsigned size;
      return __wrap_RSA_sign(NID_sha1, digest, sizeof digest, signature, &size,
                             static_cast<RSA*>(twin->state));
   };
   Compare(state, ours, bare);
   CryptoKey_Free(twin);
   CryptoKey_Free(key);
}
BENCHMARK(Sign)->MinTime(2);

// A server on the loopback interface that does nothing but handshakes, with an RSA-2048 key.
class HandshakeServer {
public:
   HandshakeServer() {
      SSL_Init(nullptr, nullptr, nullptr);
      Identify();
      socklen_t size = sizeof _address;
      // Port 0 lets the kernel choose, and getsockname stores the choice in `_address`, where Time
      // finds it. The thread starts after listen, or its accept would fail at once.
      if (bind(_listener, Address(), size) || getsockname(_listener, Address(), &size) ||
          listen(_listener, 1)) {
         Panic("Can't listen\n");
      }
      _thread = std::thread([this] { Serve(); });
   }
   ~HandshakeServer() {
      // Wakes the blocked accept, which then fails and ends Serve. The socket and the context are
      // released after the join, because the thread uses both.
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
      // Set after connect, which has to block until the connection stands. The clock starts later
      // still, so just the handshake is timed.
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
      // The BIO reads from `pem` without copying it, so the array must outlive it. The key comes
      // first in the output and is read first, since looking for the certificate would skip past
      // it.
      BIO* const bio = __wrap_BIO_new_mem_buf(pem, int(fread(pem, 1, sizeof pem, made)));
      pclose(made);
      EVP_PKEY* const key = __wrap_PEM_read_bio_PrivateKey(bio, nullptr, nullptr, nullptr);
      X509* const certificate = __wrap_PEM_read_bio_X509(bio, nullptr, nullptr, nullptr);
      if (!key || !certificate) Panic("openssl made no certificate\n");
      _context = __wrap_SSL_CTX_new(__wrap_TLS_method());
      // The context takes references of its own to the certificate and the key, so both can be
      // freed below.
      __wrap_SSL_CTX_use_certificate(_context, certificate);
      __wrap_SSL_CTX_use_PrivateKey(_context, key);
      // Otherwise a TLS 1.3 server would also send session tickets, which is work beyond the
      // handshake.
      __wrap_SSL_CTX_set_num_tickets(_context, 0);

      // The certificate is self-signed and its thumbprint isn't known yet, so checking is off for
      // this one call. It must be on again before the handshakes, which are to be measured with
      // verification.
      SSL_SetVerifySSLCertificates(0);
      SSL_VerifyX509(&_expected, certificate);  // fills in the thumbprint
      SSL_SetVerifySSLCertificates(1);
      __wrap_X509_free(certificate);
      __wrap_EVP_PKEY_free(key);
      __wrap_BIO_free(bio);
   }

   // Handles one connection at a time and ignores failures, as the client's side notices them and
   // panics. The peer is closed after its SSL object is freed.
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
   // The library calls this function repeatedly while it looks for the number of iterations. Being
   // static, the server and its key are made just once.
   static HandshakeServer server;
   SSL_CTX* const context = SSL_DefaultContext();
   double ours = 0, bare = 0;
   for (auto _ : state) {
      ours += server.Time(O_NONBLOCK, [](int client) {
         // A fresh copy each time, as the call gets a pointer through which it could change the
         // parameters.
         SSLVerifyParam param = server.Expected();
         SSLSocketRecord* const record = SSL_New(client, true);
         bool const connected = SSL_ConnectAndVerify(record, &param);
         SSL_Shutdown(record);
         return connected;
      });
      bare += server.Time(0, [&](int client) {
         SSL* const ssl = __wrap_SSL_new(context);
         bool const connected = __wrap_SSL_set_fd(ssl, client) && __wrap_SSL_connect(ssl) == 1;
         // Leaves the descriptor open, so it is closed separately, as Time expects of the
         // handshake.
         __wrap_SSL_free(ssl);
         close(client);
         return connected;
      });
   }
   state.counters["ours_us"] = {ours * 1e6, benchmark::Counter::kAvgIterations};
   state.counters["openssl_us"] = {bare * 1e6, benchmark::Counter::kAvgIterations};
   state.counters["time_ratio"] = ours / bare;
}
// Much of a handshake is spent waiting for the server's thread, which the processor time of this
// one would miss.
BENCHMARK(Handshake)->UseRealTime()->MinTime(3);

}
