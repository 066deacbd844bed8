/*
 * Decides whether a certificate belongs to a host, and turns its SHA-1 digest and common name into
 * text. CertificateMatchesHost first looks for DNS or IP alternative names; if there are any,
 * OpenSSL compares the host with those alone, otherwise the common name must equal the host.
 */
#include "lib/ssl/certificate.h"

#include <tavrik/stringUtil.h>

#include "lib/ssl/owned.h"

namespace Tavrik::Lib {
namespace {

// Names that can't be read count: they must not leave the decision to the common name.
bool HasAlternativeHosts(X509* certificate) {
   constexpr int kAbsent = -1;
   int found;
   Owned<GENERAL_NAMES> const names(static_cast<GENERAL_NAMES*>(
      __wrap_X509_get_ext_d2i(certificate, NID_subject_alt_name, &found, nullptr)));
   // OpenSSL gives null both for a missing extension and for one that it can't decode; only the
   // first sets `found` to -1.
   if (!names) return found != kAbsent;

   auto const stack = reinterpret_cast<OPENSSL_STACK const*>(names.get());
   for (int i = 0; i < __wrap_OPENSSL_sk_num(stack); ++i) {
      int const type = static_cast<GENERAL_NAME const*>(__wrap_OPENSSL_sk_value(stack, i))->type;
      // Other kinds, such as e-mail addresses, leave the decision to the common name.
      if (type == GEN_DNS || type == GEN_IPADD) return true;
   }
   return false;
}

bool MatchesAlternativeHost(X509* certificate, std::string const& host) {
   constexpr int kNoAddress = -2;
   int const byAddress = __wrap_X509_check_ip_asc(certificate, host.c_str(), 0);
   if (byAddress != kNoAddress) return byAddress == 1;
   // Without the flag OpenSSL falls back to the common name when there are IP names but no DNS
   // names.
   return __wrap_X509_check_host(certificate, host.data(), host.size(),
                                 X509_CHECK_FLAG_NEVER_CHECK_SUBJECT, nullptr) == 1;
}

}

bool CertificateMatchesHost(X509* certificate, std::string_view hostView) {
   std::string const host(hostView);
   // For OpenSSL a leading dot stands for every name below it.
   if (host.empty() || host.front() == '.' || host.find('\0') != host.npos) return false;
   if (HasAlternativeHosts(certificate)) return MatchesAlternativeHost(certificate, host);
   return StringUtil::ToLower(CommonNameOf(certificate)) == StringUtil::ToLower(host);
}

std::string ThumbprintOf(X509* certificate) {
   unsigned char digest[EVP_MAX_MD_SIZE];
   unsigned size;
   if (!__wrap_X509_digest(certificate, __wrap_EVP_sha1(), digest, &size)) return {};

   constexpr char kDigits[] = "0123456789ABCDEF";
   std::string text;
   for (unsigned i = 0; i < size; ++i) {
      // Two digits for each byte and colons between them: the 20 bytes of SHA-1 give 59
      // characters.
      if (i > 0) text += ':';
      text += kDigits[digest[i] >> 4];
      text += kDigits[digest[i] & 0xf];
   }
   return text;
}

std::string CommonNameOf(X509* certificate) {
   X509_NAME const* const subject = __wrap_X509_get_subject_name(certificate);
   // -1 starts the search before the first entry.
   int const index = __wrap_X509_NAME_get_index_by_NID(subject, NID_commonName, -1);
   if (index < 0) return {};
   unsigned char* text = nullptr;
   int const length = __wrap_ASN1_STRING_to_UTF8(
      &text, __wrap_X509_NAME_ENTRY_get_data(__wrap_X509_NAME_get_entry(subject, index)));
   Owned<unsigned char> const owner(text);
   // Takes the whole length, so "localhost\0.evil" doesn't shrink to "localhost" in the
   // comparison.
   return length > 0 ? std::string(text, text + length) : std::string();
}

}
