#include "ssl/peerVerification.h"

#include <memory>

#include <tavrik/assert.h>
#include <tavrik/formatter.h>
#include <tavrik/ssl/sslException.h>

#include "crypto/der.h"
#include "lib/ssl/certificate.h"

namespace Tavrik::Ssl {

namespace {

int sSSLVerifyParamIndex = -1;

// What one handshake expects of the peer, and what it has found so far.
struct ExtendedVerifyParam {
   ExtendedVerifyParam(std::string const& host, std::string const& thumbprint, Strangers strangers);

   bool Accepts(bool chainIsGood, X509_STORE_CTX* store);
   bool ChainMayVouchFor(X509* peer) const;
   void Describe(X509* peer);

   SSLVerifyParam block = {};
   std::string const hostName;
   std::string const expectedThumbprint;
   Strangers const strangers;

   // A certificate has got through without passing a check, so that the chain proves nothing.
   bool hasTolerated = false;
   bool peerHasThumbprint = false;
   std::string peerThumbprint;  // empty until OpenSSL has come to the peer's own certificate
   Ref<SSLBindingInfoImpl> bindingInfo;
};

ExtendedVerifyParam::ExtendedVerifyParam(std::string const& host, std::string const& thumbprint,
                                         Strangers strangers)
   : hostName(host), expectedThumbprint(thumbprint), strangers(strangers) {
   constexpr size_t kMaxHost = sizeof(block.hostName) - 1, kMaxPrint = sizeof(block.thumbprint) - 1;
   if (host.size() > kMaxHost)
      throw InvalidArgumentException(MessageFormatter::ASPrint(
         "Host name too long (max %1) for SSL connection: '%2'", kMaxHost, host));
   if (thumbprint.size() > kMaxPrint)
      throw InvalidArgumentException(MessageFormatter::ASPrint(
         "Thumbprint too long (max %1) for SSL connection: '%2'", kMaxPrint, thumbprint));
   host.copy(block.hostName, kMaxHost);
}

// Who is named by thumbprint alone is not just anybody whom a trusted authority knows.
bool ExtendedVerifyParam::ChainMayVouchFor(X509* peer) const {
   if (hostName.empty()) return expectedThumbprint.empty();
   return Lib::CertificateMatchesHost(peer, hostName);
}

// OpenSSL asks about each certificate from the top of the chain down, and again for each fault that
// it finds, even after it has called the certificate good. So every call is decided afresh.
bool ExtendedVerifyParam::Accepts(bool chainIsGood, X509_STORE_CTX* store) {
   X509* const certificate = __wrap_X509_STORE_CTX_get_current_cert(store);
   TAVRIK_ASSERT_TEXT(certificate, "cert != __null");
   bool const isPeer = __wrap_X509_STORE_CTX_get_error_depth(store) == 0;

   block.thumbprint[expectedThumbprint.copy(block.thumbprint, sizeof(block.thumbprint) - 1)] = 0;
   bool const thumbprintPassed = SSL_VerifyX509(&block, certificate);
   bool const thumbprintMatched =
      thumbprintPassed && !expectedThumbprint.empty() && expectedThumbprint == block.thumbprint;

   if (!thumbprintMatched && !(chainIsGood && (!isPeer || ChainMayVouchFor(certificate)))) {
      if (!thumbprintPassed && strangers == Strangers::Refused) return false;
      hasTolerated = true;
   }
   if (isPeer) {
      peerThumbprint = block.thumbprint;
      peerHasThumbprint = thumbprintMatched;
   }
   if (!peerThumbprint.empty()) Describe(__wrap_X509_STORE_CTX_get0_cert(store));
   return true;
}

void ExtendedVerifyParam::Describe(X509* peer) {
   char subject[512] = "";
   __wrap_X509_NAME_oneline(__wrap_X509_get_subject_name(peer), subject, sizeof(subject));
   Lib::Secret const der = Crypto::Encode(__wrap_i2d_X509, peer);
   Ref<Crypto::Certificate> certificate;
   Crypto::CreateCertificate(der.data(), int(der.size()), certificate);
   bindingInfo = MakeRef<SSLBindingInfoImpl>(subject, certificate.Get(), peerThumbprint,
                                             peerHasThumbprint || !hasTolerated);
}

ExtendedVerifyParam* FindParam(SSL* handle) {
   return static_cast<ExtendedVerifyParam*>(__wrap_SSL_get_ex_data(handle, sSSLVerifyParamIndex));
}

std::unique_ptr<ExtendedVerifyParam> TakeParam(SSL* handle) {
   std::unique_ptr<ExtendedVerifyParam> param(FindParam(handle));
   if (param) __wrap_SSL_set_ex_data(handle, sSSLVerifyParamIndex, nullptr);
   return param;
}

void FreeParam(void*, void* param, CRYPTO_EX_DATA*, int idx, long, void*) {
   TAVRIK_ASSERT(idx == sSSLVerifyParamIndex);
   delete static_cast<ExtendedVerifyParam*>(param);
}

int SSLVerifyCb(int preverifyOk, X509_STORE_CTX* store) {
   auto* const handle = static_cast<SSL*>(
      __wrap_X509_STORE_CTX_get_ex_data(store, __wrap_SSL_get_ex_data_X509_STORE_CTX_idx()));
   TAVRIK_ASSERT_TEXT(handle, "__null != ssl");
   try {
      ExtendedVerifyParam* const param = FindParam(handle);
      if (!param || !param->Accepts(preverifyOk, store)) return 0;
      // What has been found and is accepted would else fail the handshake when it has to wait next.
      __wrap_ERR_clear_error();
      return 1;
   } catch (std::exception const&) {  // must not cross OpenSSL's frames
      return 0;
   }
}

}

void ReserveVerifyParamIndex() {
   sSSLVerifyParamIndex = __wrap_SSL_get_ex_new_index(0, nullptr, nullptr, nullptr, FreeParam);
}

void SetSSLVerifyInt(SSL* handle, std::string const& hostName, std::string const& thumbprint,
                     Strangers strangers) {
   auto param = std::make_unique<ExtendedVerifyParam>(hostName, thumbprint, strangers);
   TakeParam(handle);
   __wrap_SSL_set_verify(handle, SSL_VERIFY_PEER, SSLVerifyCb);
   if (__wrap_SSL_set_ex_data(handle, sSSLVerifyParamIndex, param.get())) param.release();
}

void GetPeerSSLBindingInfoInt(SSL* handle, Ref<System::SSLBindingInfo>& out) {
   auto const param = TakeParam(handle);
   out = param ? param->bindingInfo : nullptr;
}

void CheckThrowSSLVerifyError(SSL* handle) {
   auto const param = TakeParam(handle);
   if (!param || !param->block.verificationFailed) return;
   throw SSLVerifyException(param->block.errorText, param->block.thumbprint,
                            param->bindingInfo ? param->bindingInfo->GetCertificate() : nullptr,
                            param->block.selfSigned);
}

}
