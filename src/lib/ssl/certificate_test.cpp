/*
 * Makes a self-signed certificate for each row of a table and checks whether it matches the row's
 * host. The rows combine common names with alternative names, so they also fix which of the two
 * decides.
 */
#include "lib/ssl/certificate.h"

#include <gtest/gtest.h>

#include "lib/ssl/testCertificate.h"

namespace Tavrik::Lib {
namespace {

using namespace std::string_literals;

TEST(SslCertificate, MatchesOnlyTheHostsItWasIssuedFor) {
   struct Case {
      std::string commonName, alternativeNames, host;
      bool matches;
   };
   // An e-mail name leaves "localhost" to the common name, while DNS:other, an IP name or an
   // extension that can't be read takes the decision away from it. A wildcard covers one label:
   // *.a.example matches b.a.example but not c.b.a.example. The s suffix keeps the text behind an
   // embedded NUL, which a conversion from a plain literal would drop.
   for (auto const& [commonName, alternativeNames, host, matches] :
        std::vector<Case>{{"LOCALHOST", "", "localhost", true},
                          {"localhost", "email:a@b.example", "localhost", true},
                          {"127.0.0.1", "", "127.0.0.1", true},
                          {"localhost\0.evil"s, "", "localhost", false},
                          {"localhost\0.evil"s, "", "localhost\0.evil"s, false},
                          {"*.a.example", "", "b.a.example", false},
                          {"", "", "", false},
                          {"other", "DNS:first,DNS:localhost", "LocalHost", true},
                          {"localhost", "DNS:other", "localhost", false},
                          {"localhost", "IP:127.0.0.1", "localhost", false},
                          {"localhost", "DER:05:00", "localhost", false},
                          {"", "DNS:*.a.example", "b.a.example", true},
                          {"", "DNS:*.a.example", "c.b.a.example", false},
                          {"", "DNS:b.a.example", ".a.example", false},
                          {"", "IP:127.0.0.1", "127.0.0.1", true},
                          {"", "IP:::1", "0:0:0:0:0:0:0:1", true},
                          {"127.0.0.1", "DNS:127.0.0.1,IP:127.0.0.2", "127.0.0.1", false}}) {
      // Names the row in a failure's message, as all rows share one expectation.
      SCOPED_TRACE(commonName + " / " + alternativeNames + " / " + host);
      auto const certificate = TestCertificate::SelfSigned({commonName, alternativeNames});
      EXPECT_EQ(CertificateMatchesHost(certificate.Get(), host), matches);
   }
}

}
}
