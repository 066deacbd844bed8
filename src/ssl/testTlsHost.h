#pragma once

#include <cstring>
#include <random>

#include "app/service/testApp.h"
#include "main/lib/installedApp.h"
#include "posix/pool/testPool.h"
#include "posix/socket/testStream.h"
#include "ssl/testTls.h"

// For the tests of this folder.
namespace Tavrik::Ssl {

// An application with TLS, and a pool in which the test's thread is enlisted.
struct TlsHost {
   explicit TlsHost(System::Settings const& settings = {},
                    System::Settings const& poolSettings = {})
      : pool(poolSettings) {
      System::IgnoreBrokenPipes();
      app->config = System::TestConfig(settings).config;
      EXPECT_TRUE(Service::InstallApp(app.Get()));
      InitSSL("");
   }

   Ref<Service::TestApp> const app = MakeRef<Service::TestApp>();
   System::ScopedPool pool;
};

// A stream of ours whose other end is bare OpenSSL.
struct TlsConversation {
   explicit TlsConversation(Ref<SSLContext> const& context, SSL_CTX* peerContext = nullptr)
      : peer(raw.peer.Get(), peerContext) {
      context->CreateSSLStream(raw.stream.Get(), stream);
   }

   // These return "ok" or what our end has failed with.
   std::string ShakeAsClient() { return Shake(&SSLStream::DoClientHandshake, &BarePeer::Accept); }
   std::string ShakeAsServer() { return Shake(&SSLStream::DoServerHandshake, &BarePeer::Connect); }

   void SendRaw(std::string const& bytes) const {
      EXPECT_EQ(System::WriteAll(raw.peer.Get(), bytes.data(), int(bytes.size())), 0);
   }
   // Null when there is none.
   Ref<System::SSLBindingInfo> PeerInfo() const {
      Ref<System::BindingInfo> local, other;
      stream->GetBindingInfo(typeid(System::SSLBindingInfo), local, other);
      return NarrowToType<System::SSLBindingInfo>(other.Get());
   }

   System::Conversation raw;
   BarePeer peer;
   Ref<SSLStream> stream;

private:
   std::string Shake(void (SSLStream::*ours)(), bool (BarePeer::*theirs)()) {
      std::jthread const other([&] { (peer.*theirs)(); });
      std::string const outcome = System::Try([&] { ((*stream).*ours)(); });
      if (outcome != "ok") raw.stream->Close();
      return outcome;
   }
};

inline std::string RandomBytes(size_t size) {
   std::string bytes(size + 8, 0);
   std::mt19937_64 random;
   for (size_t i = 0; i < size; i += 8) {
      uint64_t const word = random();
      std::memcpy(&bytes[i], &word, 8);
   }
   bytes.resize(size);
   return bytes;
}

}
