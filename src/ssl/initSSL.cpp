/*
 * Sets up OpenSSL once per process and builds contexts from key stores. InitSSL reads the
 * settings, starts the library, reserves the slot for verification data and only then raises the
 * flag without which CreateSSLContext throws. The timeout it stores is what GetHandshakeTimeoutUs
 * hands out, in microseconds.
 */
#include <atomic>

#include <tavrik/lib/ssl.h>
#include <tavrik/service/app.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/nativeMutex.h>

#include "lib/ssl/start.h"
#include "main/logger/defaultLogger.h"
#include "ssl/peerVerification.h"
#include "ssl/sslContextImpl.h"

namespace Tavrik::Ssl {

static constinit std::atomic<bool> sIsInitialized = false;
static constinit std::atomic<int64_t> sHandshakeTimeout = 120'000'000;

void InitSSL(std::string const& libraryPath) {
   if (sIsInitialized) return;
   static auto& lock = *new System::NativeMutex;
   System::Guard guard(lock);
   // A thread that has waited for the lock finds the work done. A second ReserveVerifyParamIndex
   // would leave the first slot's FreeParam failing its index assertion.
   if (sIsInitialized) return;
   Ref<Service::Config::View> view;
   Service::GetApp()->GetConfig()->GetView("tavrik/ssl", view);
   bool doVersionCheck = true;
   view->Get("doVersionCheck", &doVersionCheck);
   // Widened before multiplying: 3'000'000 ms are 3'000'000'000 us, more than a 32-bit int holds.
   if (int milliseconds; view->Get("handshakeTimeoutMs", &milliseconds))
      sHandshakeTimeout = milliseconds * int64_t{1000};
   std::string directory = libraryPath;
   if (directory.empty() && !view->Get("libraryPath", &directory))
      directory = Lib::kSslLibraryDirectory;

   Lib::EnsureSslStarted(directory.c_str(), doVersionCheck);
   ReserveVerifyParamIndex();
   sIsInitialized = true;
   TAVRIK_LOG(Service::HoldDefaultLogger(), info,
              "Tavrik::InitSSL: doVersionCheck = %1, handshakeTimeoutUs = %2", doVersionCheck,
              GetHandshakeTimeoutUs());
}

int64_t GetHandshakeTimeoutUs() {
   return sHandshakeTimeout;
}

void SetVerifySSLCertificates(VerifyType type) {
   if (type < VERIFY_DEFAULT) TAVRIK_NOT_REACHED();
   SSL_SetVerifySSLCertificates(type != VERIFY_OFF);
}

void CreateSSLContext(Crypto::KeyStore* keyStore, SupportedVersion version, bool requestClientCert,
                      Ref<SSLContext>& out) {
   if (!sIsInitialized) throw NotInitializedException();
   auto const context = MakeRef<SSLContextImpl>(version, requestClientCert);
   context->LoadKeyStore(keyStore);
   // Reached only if loading hasn't thrown, so a failure leaves `out` as it was.
   out = context;
}

void CreateSSLContext(Crypto::KeyStore* keyStore, SupportedVersion version, Ref<SSLContext>& out) {
   CreateSSLContext(keyStore, version, false, out);
}

}
