/*
 * Decides during a handshake whether the peer is the one that an SSLVerifyParam describes. A
 * PeerCheck ties itself to the SSL object, where OpenSSL's callback finds it and asks Accepts: an
 * expected thumbprint decides if there is one, otherwise the chain and the host name. The verdict
 * and the peer's thumbprint go back into the record. Confirm has to follow the handshake, for
 * peers that showed no certificate.
 */
#include "lib/ssl/peerCheck.h"

#include <strings.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <string_view>

#include <tavrik/lib/log.h>

#include "lib/ssl/certificate.h"
#include "lib/ssl/context.h"
#include "main/logger/loggedText.h"
#include "system/log/lineLimit.h"

namespace Tavrik::Lib {
namespace {

// Shared by all threads, hence atomic. Only the value 1 demands verification; 0 or 2 both let a
// mismatch pass.
std::atomic<int> verificationSwitch = 1;

// MayExpectRefused looks for this text in an old error, so a refusal must begin with it and go on
// with the thumbprint.
constexpr std::string_view kHasThumbprint = "The peer's certificate has the thumbprint ";

bool MustVerify() {
   return verificationSwitch == 1;
}

// Stays within the field even when the caller has filled it without a terminator.
template <size_t size>
std::string TextOf(char const (&field)[size]) {
   return std::string(field, strnlen(field, size));
}

// Cuts the text to leave a terminator and clears the rest: "ab" in a field of 8 is followed by six
// zeros, so nothing of a longer old text remains.
template <size_t size>
void Store(char (&field)[size], std::string const& text) {
   std::fill(field + text.copy(field, size - 1), field + size, '\0');
}

// Fills in what the record says about a peer; returns whether it has the expected thumbprint.
bool RecordPeer(SSLVerifyParam& param, X509* certificate) {
   param.errorText[0] = '\0';
   param.verificationFailed = false;
   param.selfSigned = __wrap_X509_NAME_cmp(__wrap_X509_get_subject_name(certificate),
                                           __wrap_X509_get_issuer_name(certificate)) == 0;
   std::string const thumbprint = ThumbprintOf(certificate);
   // An empty thumbprint must not count as equal to an empty field, which means that none was
   // expected.
   if (!thumbprint.empty() &&
       strncasecmp(thumbprint.c_str(), param.thumbprint, sizeof param.thumbprint) == 0) {
      return true;
   }
   // This overwrites what the caller expected, so a second call with the same record would match.
   // Accepts therefore puts the expected one back first.
   Store(param.thumbprint, thumbprint);
   return false;
}

}

// Say the error reads "... has the thumbprint AA, not BB". If the field still holds AA, the
// refusal left it there and it cannot be relied on. If the caller has written BB, the error does
// not go on with BB, and the record counts as filled in anew.
bool MayExpectRefused(SSLVerifyParam const& param) {
   std::string const expected = TextOf(param.thumbprint), refusal = TextOf(param.errorText);
   bool const isFilledInAnew = refusal.starts_with(kHasThumbprint) &&
                               !refusal.substr(kHasThumbprint.size()).starts_with(expected);
   return param.verificationFailed && !expected.empty() && !isFilledInAnew;
}

PeerCheck::PeerCheck(SSL* ssl, SSLVerifyParam& param)
   : _ssl(ssl),
     _param(param),
     _expectedThumbprint(TextOf(param.thumbprint)),
     _host(TextOf(param.hostName)),
     _mayExpectRefused(MayExpectRefused(param)) {
   __wrap_SSL_set_ex_data(_ssl, PeerCheckIndex(), this);
   __wrap_SSL_set_verify(_ssl, SSL_VERIFY_PEER, SSLVerifyX509Callback);
}

PeerCheck::~PeerCheck() {
   // The SSL object can outlive this check, and a later callback must not find a dangling pointer.
   __wrap_SSL_set_ex_data(_ssl, PeerCheckIndex(), nullptr);
}

// Belongs after the handshake, which can succeed without any callback.
bool PeerCheck::Confirm() {
   if (!MustVerify() || __wrap_SSL_get0_peer_certificate(_ssl)) return true;
   return Refuse("The peer has no certificate");
}

int PeerCheck::SSLVerifyX509Callback(int verdict, X509_STORE_CTX* store) try {
   auto const ssl = static_cast<SSL*>(
      __wrap_X509_STORE_CTX_get_ex_data(store, __wrap_SSL_get_ex_data_X509_STORE_CTX_idx()));
   auto const check = static_cast<PeerCheck*>(__wrap_SSL_get_ex_data(ssl, PeerCheckIndex()));
   // Without one the peer is renegotiating, and nobody knows any more whom to expect.
   if (!(check ? check->Accepts(verdict == 1, store) : !MustVerify())) return 0;
   // What has been found and is accepted would else fail the handshake when it has to wait next.
   __wrap_ERR_clear_error();
   return 1;
} catch (std::bad_alloc const&) {
   // No exception may travel through the C code of OpenSSL, so running out of memory counts as a
   // refusal.
   return 0;
}

// Whichever certificate of the chain OpenSSL is at, the peer's own is the one that counts.
bool PeerCheck::Accepts(bool chainIsGood, X509_STORE_CTX* store) {
   X509* const peer = __wrap_X509_STORE_CTX_get0_cert(store);
   // The callback can run more than once in a handshake, and an earlier run may have replaced the
   // expected thumbprint by the peer's.
   Store(_param.thumbprint, _expectedThumbprint);
   // Refused even if the thumbprints agree, since the expected one may be that of the peer refused
   // last time.
   if (_mayExpectRefused && MustVerify()) {
      RecordPeer(_param, peer);
      return RefuseThumbprint("and a refusal may have left the expected one");
   }
   if (_expectedThumbprint.empty() && chainIsGood && CertificateMatchesHost(peer, _host)) {
      RecordPeer(_param, peer);
      return true;
   }
   // Accepts on the thumbprint whatever the chain is like, or on anything while the switch is off.
   if (SSL_VerifyX509(&_param, peer)) return true;

   if (!_expectedThumbprint.empty()) return RefuseThumbprint("not " + _expectedThumbprint);
   if (chainIsGood) return Refuse("The peer's certificate is not for the host '" + _host + "'");
   return Refuse(std::string("The peer's certificate is not trusted: ") +
                 __wrap_X509_verify_cert_error_string(__wrap_X509_STORE_CTX_get_error(store)));
}

bool PeerCheck::RefuseThumbprint(std::string const& reason) {
   return Refuse(std::string(kHasThumbprint) + TextOf(_param.thumbprint) + ", " + reason);
}

bool PeerCheck::Refuse(std::string const& reason) {
   _param.verificationFailed = true;
   Store(_param.errorText, reason);
   return false;
}

}

using namespace Tavrik::Lib;
using Tavrik::System::LineLimit;

void SSL_SetVerifySSLCertificates(int value) {
   verificationSwitch = value;
}

int SSL_GetVerifySSLCertificates() {
   return verificationSwitch;
}

Bool SSL_VerifyX509(SSLVerifyParam* param, X509* certificate) {
   // A server expects none of its clients, who may come as often as they like.
   static constinit LineLimit ofStrangers(LineLimit::kSeveral);
   // Has to be read before RecordPeer, which fills an empty field with the peer's thumbprint.
   bool const isExpected = *param->thumbprint;
   if (RecordPeer(*param, certificate) || !MustVerify()) return true;
   // The limiter is asked only about mismatches where nothing was expected, so strangers cannot
   // use up the warnings about an expected peer.
   if (!isExpected && !ofStrangers.IsDue()) return false;
   // By now the field holds the thumbprint of the peer, not the expected one.
   Warning("SSL_VerifyX509: Thumbprint mismatch for certificate with subject name: %s, %s\n",
           Tavrik::LoggedText(CommonNameOf(certificate)).c_str(), param->thumbprint);
   return false;
}
