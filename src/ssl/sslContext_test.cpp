/*
 * Sets up handshakes between a stream of this library and an OpenSSL peer, with certificates
 * issued on the spot, and checks whom each side accepts. Verdict condenses the outcome and the
 * binding info into one word, which the verification tests compare with what they expect. The
 * context tests cover initialization, key stores, protocol versions and cipher lists, including
 * those that have to make creation or the handshake fail.
 */
#include <gmock/gmock.h>

#include "lib/misc/scratchDirectory.h"
#include "ssl/handshakes.h"
#include "ssl/testTlsHost.h"

namespace Tavrik::Ssl {
namespace {

using Lib::TestCertificate;
using System::Try;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// Well formed, 59 characters for 20 bytes, so a refusal comes from the comparison and not from the
// length limit of 60.
constexpr char kOtherThumbprint[] = "00:01:02:03:04:05:06:07:08:09:0A:0B:0C:0D:0E:0F:10:11:12:13";

// "validated", "tolerated", "unchecked" or "refused".
std::string Verdict(TlsConversation& talk, std::string const& outcome) {
   if (outcome != "ok") return outcome.starts_with("SSL Exception: ") ? "refused" : outcome;
   Ref<System::SSLBindingInfo> const info = talk.PeerInfo();
   return !info ? "unchecked" : info->IsCertificateValidated() ? "validated" : "tolerated";
}

TEST(SslVerification, ClientAcceptsOnlyTheServerThatItHasNamed) {
   TlsHost host;
   auto const root = TestCertificate::Authority("Root");
   auto const limited = root.Issue({.commonName = "Limited",
                                    .authority = true,
                                    .nameConstraints = "permitted;DNS:ours.example"});
   auto const named = root.Issue({.commonName = "good.example"});
   // The alternative names leave out the common name, which then no longer counts, unlike in
   // `named`.
   auto const aliased = root.Issue(
      {.commonName = "good.example", .alternativeNames = "DNS:alias.example,IP:10.0.0.7"});
   auto const lone = TestCertificate::SelfSigned({.commonName = "good.example"});
   auto const expired = root.Issue({.commonName = "good.example", .expired = true});
   auto const homeMade = TestCertificate::Authority("Other").Issue({.commonName = "good.example"});
   std::string lower = lone.Thumbprint();
   for (char& c : lower) c = char(std::tolower(c));

   struct Case {
      char const* name;
      TestCertificate server;
      std::string host, thumbprint;
      // The first applies with VERIFY_DEFAULT, the second with VERIFY_OFF, under which a failed
      // check is tolerated rather than refused.
      char const *verdict, *whenOff;
   };
   auto const context = TestContext(TestKeyStore(nullptr, {root}));
   // A matching thumbprint outweighs a wrong name or an expired date, and a wrong one given alone
   // isn't made good by a trusted chain. For the unknown authority it helps only when checks are
   // off: OpenSSL asks about the issuer first, which matches nothing and is refused; once that is
   // tolerated, the peer's own match still yields "validated". The length 18 counts 12 characters,
   // the NUL and ".evil"; without it the string would end at the NUL.
   for (Case const& c : std::vector<Case>{
           {"name in another case", named, "GOOD.example", "", "validated", "validated"},
           {"alternative name", aliased, "alias.example", "", "validated", "validated"},
           {"address", aliased, "10.0.0.7", "", "validated", "validated"},
           {"thumbprint in lower case", lone, "good.example", lower, "validated", "validated"},
           {"expired, by thumbprint", expired, "", expired.Thumbprint(), "validated", "validated"},
           {"another name, by thumbprint", named, "x", named.Thumbprint(), "validated",
            "validated"},
           {"within the constraint", limited.Issue({.alternativeNames = "DNS:ours.example"}),
            "ours.example", "", "validated", "validated"},
           {"nobody named", lone, "", "", "unchecked", "unchecked"},
           {"another name", named, "evil.example", "", "refused", "tolerated"},
           {"common name beside others", aliased, "good.example", "", "refused", "tolerated"},
           {"NUL in the name", root.Issue({.commonName = std::string("good.example\0.evil", 18)}),
            "good.example", "", "refused", "tolerated"},
           {"expired", expired, "good.example", "", "refused", "tolerated"},
           {"wrong thumbprint", lone, "good.example", kOtherThumbprint, "refused", "tolerated"},
           {"trusted, wrong thumbprint alone", named, "", kOtherThumbprint, "refused", "tolerated"},
           {"unknown authority", homeMade, "good.example", "", "refused", "tolerated"},
           {"unknown authority, by thumbprint", homeMade, "", homeMade.Thumbprint(), "refused",
            "validated"},
           {"beyond the constraint", limited.Issue({.alternativeNames = "DNS:good.example"}),
            "good.example", "", "refused", "tolerated"}}) {
      SCOPED_TRACE(c.name);
      for (VerifyType type : {VERIFY_DEFAULT, VERIFY_OFF}) {
         SetVerifySSLCertificates(type);
         TlsConversation talk(context, c.server.NewContext().get());
         talk.stream->SetVerifyPeer(c.host, c.thumbprint);
         EXPECT_EQ(Verdict(talk, talk.ShakeAsClient()), type == VERIFY_OFF ? c.whenOff : c.verdict);
         if (auto const info = talk.PeerInfo()) {
            EXPECT_EQ(info->GetCertificate()->GetSSLThumbprint(), c.server.Thumbprint());
            // The lower-case row gets back the spelling that it passed in, so case can't count
            // here.
            EXPECT_STRCASEEQ(info->GetSSLThumbprint().c_str(), c.server.Thumbprint().c_str());
            EXPECT_THAT(info->GetSubjectName(), StartsWith("/CN="));
         }
      }
   }
   // ClearErrorQueue logs "dangling" for errors that an earlier call has left behind; none of
   // these handshakes may do so, not even the refused ones.
   EXPECT_THAT(host.pool.End(), Not(HasSubstr("dangling")));
}

TEST(SslVerification, ChainCheckCanBeRequiredWithoutAName) {
   TlsHost host;
   auto const root = TestCertificate::Authority("Root");
   auto const context = TestContext(TestKeyStore(nullptr, {root}));
   // With neither name nor thumbprint the chain alone decides: the first server is issued by the
   // trusted root, the second isn't.
   for (auto const& [server, verdict] :
        {std::pair(root.Issue({}), "validated"), {TestCertificate::Localhost(), "refused"}}) {
      TlsConversation talk(context, server.NewContext().get());
      RequireChainCheck(talk.stream.Get());
      EXPECT_EQ(Verdict(talk, talk.ShakeAsClient()), verdict);
   }
}

// Security level 0, which TLS 1.0 needs, would allow it.
TEST(SslVerification, ServerWithoutCertificateIsRefused) {
   TlsHost host;
   Lib::Owned<SSL_CTX> const anonymous(__wrap_SSL_CTX_new(__wrap_TLS_method()));
   ASSERT_TRUE(__wrap_SSL_CTX_set_cipher_list(anonymous.get(), "aNULL:@SECLEVEL=0"));
   // Lets the server meet the client's only version, TLS 1.0; otherwise the handshake could fail
   // for the version and prove nothing about certificates.
   __wrap_SSL_CTX_ctrl(anonymous.get(), SSL_CTRL_SET_MIN_PROTO_VERSION, TLS1_VERSION, nullptr);
   TlsConversation talk(TestContext(TestKeyStore(nullptr), false, TLSv1), anonymous.get());
   talk.stream->SetVerifyPeer("localhost", "");
   EXPECT_EQ(Verdict(talk, talk.ShakeAsClient()), "refused");
}

TEST(SslVerification, ServerTellsWhatTheClientHasShown) {
   TlsHost host;
   auto const root = TestCertificate::Authority("Root"), own = TestCertificate::Localhost();
   // The last argument requests a client certificate. The server only reports what it gets: with
   // none, or with one from an unknown authority, the handshake still succeeds.
   auto const context = TestContext(TestKeyStore(&own, {root}), true);
   auto const verdict = [&](SSL_CTX* client) {
      TlsConversation talk(context, client);
      return Verdict(talk, talk.ShakeAsServer());
   };
   EXPECT_EQ(verdict(nullptr), "unchecked");
   EXPECT_EQ(verdict(root.Issue({}).NewContext().get()), "validated");
   EXPECT_EQ(verdict(TestCertificate::Authority("Other").Issue({}).NewContext().get()),
             "tolerated");
}

TEST(SslVerification, NamesHaveLimits) {
   TlsHost host;
   TlsConversation talk(TestContext(TestKeyStore(nullptr)));
   auto const shake = [&](size_t hostSize, size_t thumbprintSize) {
      talk.stream->SetVerifyPeer(std::string(hostSize, 'h'), std::string(thumbprintSize, 't'));
      return Try([&] { talk.stream->DoClientHandshake(); });
   };
   // Both texts are too long by one, and the host is checked first; 511 and 60 are the longest
   // that pass.
   EXPECT_THAT(shake(512, 61), StartsWith("Invalid argument : Host name too long (max 511) for"));
   EXPECT_THAT(shake(511, 61), StartsWith("Invalid argument : Thumbprint too long (max 60) for"));
   // Ends the input, so that the accepted lengths lead to an EOF instead of a wait for the
   // server's answer.
   shutdown(talk.raw.peer.Get(), SHUT_WR);
   EXPECT_EQ(shake(511, 60), "SSL Exception: Unexpected EOF");
}

TEST(SslContext, RefusesWhatCanNotWork) {
   Ref<SSLContext> context;
   // Has to come before the TlsHost and in a process where InitSSL hasn't run yet, since its flag
   // is never reset.
   EXPECT_THROW(CreateSSLContext(TestKeyStore(nullptr).Get(), SSLv23, context),
                NotInitializedException);
   TlsHost host;
   for (int version : {0, 1, 4})
      EXPECT_THROW(
         CreateSSLContext(TestKeyStore(nullptr).Get(), SupportedVersion(version), context),
         SSLException);

   auto const own = TestCertificate::Localhost(), other = TestCertificate::SelfSigned({.key = 1});
   Ref<Crypto::PrivateKey> garbage;
   Crypto::CreatePrivateKey(BytesOf("abc"), 3, garbage);
   auto const otherStore = TestKeyStore(&other);
   // The key of another certificate decodes but doesn't fit; the three stray bytes decode neither
   // as RSA nor as DSA.
   for (Crypto::PrivateKey* key : {otherStore->GetPrivateKey(), garbage.Get()}) {
      Ref<Crypto::KeyStore> store;
      Crypto::CreateKeyStore(key, ToCertificate(own).Get(), {}, store);
      EXPECT_THROW(CreateSSLContext(store.Get(), SSLv23, context), SSLException);
   }
   EXPECT_FALSE(context);
   EXPECT_EQ(__wrap_ERR_peek_error(), 0u);
}

// OpenSSL would else call back for more slots than we know of, when the first connection ends.
TEST(SslContext, AllThreadsMayMakeTheFirstCall) {
   auto const app = MakeRef<Service::TestApp>();
   System::ScopedPool pool;
   app->config = System::TestConfig({}).config;
   ASSERT_TRUE(Service::InstallApp(app.Get()));
   std::vector<std::jthread> threads;
   for (int i = 0; i < 8; i++) threads.emplace_back([] { InitSSL(""); });
   // Destroying the jthreads joins them, so InitSSL has returned in all eight before the
   // handshake.
   threads.clear();
   TlsConversation talk(TestServerContext());
   EXPECT_EQ(talk.ShakeAsServer(), "ok");
}

TEST(SslContext, SendsTheChainOfAStoreFromAFile) {
   TlsHost host;
   Lib::ScratchDirectory const directory;
   auto const root = TestCertificate::Authority("Root");
   auto const own = root.Issue({.commonName = "Middle", .authority = true}).Issue({});
   std::string const path = directory.Write("store", "");
   Ref<Crypto::KeyStore> store;
   Crypto::CreateKeyStore(path, Crypto::KEYSTORE_FILE, store);
   TestContext(store);  // parts without bytes count as absent

   TestKeyStore(&own)->Save(path, Crypto::KEYSTORE_FILE);
   Crypto::CertificateImpl chain;
   chain.LoadPEMCertificate(directory.Write("chain", own.ChainPem()), "");
   chain.Save(path);
   Crypto::CreateKeyStore(path, Crypto::KEYSTORE_FILE, store);

   TlsConversation talk(TestContext(store));
   ASSERT_EQ(talk.ShakeAsServer(), "ok");
   auto* const shown = TEST_OPENSSL(SSL_get_peer_cert_chain)(talk.peer.Get());
   // The server's own certificate, Middle and Root; on the client side OpenSSL counts the peer's
   // certificate too.
   EXPECT_EQ(__wrap_OPENSSL_sk_num(reinterpret_cast<OPENSSL_STACK*>(shown)), 3);
}

TEST(SslContext, SpeaksOnlyItsVersions) {
   TlsHost host;
   auto const own = TestCertificate::Localhost();
   auto const spoken = [&](SupportedVersion ours, int theirs) {
      TlsConversation talk(TestContext(TestKeyStore(&own), false, ours));
      // The peer is opened up to TLS 1.0 at level 0, so that only our side and `theirs` limit the
      // version.
      TEST_OPENSSL(SSL_set_security_level)(talk.peer.Get(), 0);
      __wrap_SSL_ctrl(talk.peer.Get(), SSL_CTRL_SET_MIN_PROTO_VERSION, TLS1_VERSION, nullptr);
      talk.peer.LimitVersion(theirs);
      // 0 stands for a failed handshake, as expected below for SSLv23 against a peer that goes no
      // higher than TLS 1.0.
      return talk.ShakeAsServer() == "ok" ? TEST_OPENSSL(SSL_version)(talk.peer.Get()) : 0;
   };
   EXPECT_EQ(spoken(TLSv1, TLS1_3_VERSION), TLS1_VERSION);
   EXPECT_EQ(spoken(SSLv23, TLS1_3_VERSION), TLS1_3_VERSION);
   EXPECT_EQ(spoken(SSLv23, TLS1_2_VERSION), TLS1_2_VERSION);
   EXPECT_EQ(spoken(SSLv23, TLS1_VERSION), 0);
}

TEST(SslContext, UnusableCipherListDoesNotFailOpen) {
   TlsHost host;
   Ref<Service::Config::View> settings;
   host.app->config->GetMainView(settings);
   // The first matches no cipher, the second doesn't parse, and the third is emptied by the
   // ":!aNULL" that SetCipherList appends. TLS 1.3 is tried as well because its suites are kept in
   // a list of their own.
   for (char const* list : {"NO-SUCH-CIPHER", "HIGH:@NONSENSE", "aNULL"})
      for (int version : {TLS1_2_VERSION, TLS1_3_VERSION}) {
         settings->Set("tavrik/ssl/cipherList", std::string(list));
         TlsConversation talk(TestServerContext());
         talk.peer.LimitVersion(version);
         EXPECT_THAT(talk.ShakeAsServer(), StartsWith("SSL Exception: ")) << list << version;
      }
   EXPECT_THAT(host.pool.End(), HasSubstr("The cipher list \"NO-SUCH-CIPHER\" is refused"));
}

}
}
