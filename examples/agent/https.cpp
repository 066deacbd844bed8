#include "https.h"

using namespace Tavrik;

template <class Part>
static Ref<Part> Load(void (*create)(std::string const&, std::string const&, Ref<Part>&),
                      std::string const& path) {
   try {
      Ref<Part> part;
      create(path, "", part);
      return part;
   } catch (Crypto::CryptoException const& error) {
      throw Exception(path + ": " + error.what());
   }
}

Ref<Ssl::SSLContext> MakeHttpsContext(Service::Config::View& settings) {
   std::string certificateFile, keyFile;
   if (!settings.Get("certificateFile", &certificateFile) || !settings.Get("keyFile", &keyFile))
      throw Exception("HTTPS needs agent/certificateFile and agent/keyFile");

   Ssl::InitSSL("");
   auto const certificate = Load<Crypto::Certificate>(Crypto::CreateCertificate, certificateFile);
   auto const key = Load<Crypto::PrivateKey>(Crypto::CreatePrivateKey, keyFile);
   // The store keeps the certificate without its parents; among the trusted ones they are found.
   RefList<Crypto::Certificate> chain;
   if (certificate->GetParent()) chain.emplace_back(certificate->GetParent());
   Ref<Crypto::KeyStore> store;
   Crypto::CreateKeyStore(key.Get(), certificate.Get(), chain, store);
   Ref<Ssl::SSLContext> context;
   Ssl::CreateSSLContext(store.Get(), Ssl::SSLv23, context);
   return context;
}
