#pragma once

#include <string>
#include <utility>

#include <tavrik/http/userAgent.h>

#include "http/http/testPeer.h"
#include "posix/pool/testPool.h"

// For tests of the HTTP client.
namespace Tavrik::Http {

constexpr char kOkAnswer[] = "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok";

// A script that answers every request with kOkAnswer, and records it.
inline ScriptedServer::Script AnswerOk(PeerRecord* requests = nullptr) {
   return [requests](PeerConnection& peer) {
      for (std::string request; !(request = peer.ReadRequest()).empty(); peer.Send(kOkAnswer))
         if (requests) requests->Add(request);
   };
}

inline Ref<ConnectionSpec> LocalSpec(int port) {
   Ref<ConnectionSpec> spec;
   CreateTCPConnectionSpec("127.0.0.1", port, spec);
   return spec;
}

inline Ref<ClientRequest> NewRequest(std::string const& path = "/", std::string const& body = {}) {
   Ref<ClientRequest> request;
   CreateHttpRequest(body.empty() ? HttpMethod::Get : HttpMethod::Post, path, request);
   request->Write(body.data(), int(body.size()));
   return request;
}

// What the function returns, or else "!" and the text of what it throws.
template <class F>
std::string Outcome(F const& function) {
   try {
      return function();
   } catch (Exception const& error) {
      return std::string("!") + error.what();
   }
}

// The body, with "<0>" for each read that gives nothing.
inline std::string ReadAll(Reader& reader) {
   std::string body, piece(40000, 0);
   for (int count; (count = reader.Read(piece.data(), int(piece.size()))) >= 0;)
      body += count ? piece.substr(0, count) : "<0>";
   return body;
}

// An agent with a connection pool of its own. Needs an enlisted thread.
struct TestAgent {
   explicit TestAgent(int port) : TestAgent(LocalSpec(port)) {}
   explicit TestAgent(Ref<ConnectionSpec> const& spec, int capacity = 20) {
      CreateHttpConnectionPool(capacity, pool);
      CreateHttpUserAgent(spec.Get(), nullptr, pool.Get(), agent);
   }

   UserAgent* operator->() const { return agent.Get(); }

   // The Outcome of sending it and reading the body.
   std::string Ask(Ref<ClientRequest> const& request = NewRequest()) const {
      return Outcome([&] {
         Ref<ClientResponse> response;
         agent->SendRequest(request.Get(), response);
         return ReadAll(*response);
      });
   }

   Ref<HttpConnectionPool> pool;
   Ref<UserAgent> agent;
};

}
