#include "clients.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <tavrik/service/app.h>
#include <tavrik/ssl/sslContext.h>
#include <tavrik/system/threadPool.h>

namespace Soak {

namespace {

constexpr int kThreads = 6;
constexpr int kMostCallsOfClient = 16;
constexpr auto kPauseBetweenCalls = 15ms;
constexpr auto kLongestStall = 15s;  // beyond the host's time-outs
constexpr int64_t kPatienceUs = 30'000'000;

Ref<Http::ConnectionSpec> MakeSpec(Ports const& ports, Client::Way way) {
   Ref<Http::ConnectionSpec> spec;
   Http::CreateTCPConnectionSpec("127.0.0.1", way == Client::kDirect ? ports.http : ports.proxy,
                                 spec);
   if (way == Client::kDirect) return spec;

   static Ref<Ssl::SSLContext> const context = [] {
      Ref<Crypto::KeyStore> store;
      Crypto::CreateKeyStore(nullptr, nullptr, {}, store);
      Ref<Ssl::SSLContext> made;
      Ssl::CreateSSLContext(store.Get(), Ssl::SSLv23, made);
      return made;
   }();
   Http::CreateSSLConnectionSpec(spec.Get(), context.Get(), /*verifyPeer*/ false, "", spec);
   return spec;
}

std::string Envelope(std::string const& user, CallId id) {
   return "<s:Envelope xmlns:s='http://schemas.xmlsoap.org/soap/envelope/'><s:Body><Note xmlns='" +
          std::string(kNamespace) + "' user='" + user + "' id='" + std::to_string(id) +
          "'/></s:Body></s:Envelope>";
}

std::string Post(std::string const& body) {
   return "POST /soap HTTP/1.1\r\nHost: localhost\r\nContent-Length: " +
          std::to_string(body.size()) + "\r\n\r\n" + body;
}

std::string Rubbish() {
   std::string bytes(1 + Random(4096), 0);
   for (char& byte : bytes) byte = Random(256);
   return bytes;
}

}

Client::Client(Ports const& ports, Way way, Ledger& ledger) : _ledger(ledger) {
   Http::CreateHttpUserAgent(MakeSpec(ports, way).Get(), _agent);
}

CallId Client::CallAsAlice() {
   CallId const id = _ledger.NewCall();
   std::string const answer = Call("alice", id);
   if (answer.find("<Noted") == std::string::npos) throw Exception("Not noted: " + answer);
   _ledger.Answered(id);
   Require(answer.find('"' + std::to_string(id) + '"') != std::string::npos,
           "the answer to another call: " + answer);
   return id;
}

void Client::CallAsMallory() {
   std::string const answer = Call("mallory", _ledger.NewCall());
   Require(answer.find("<Noted") == std::string::npos, "a call without permission was noted");
   if (answer.find("No permission") == std::string::npos) throw Exception("No fault: " + answer);
}

std::string Client::Call(std::string const& user, CallId id) {
   Ref<Http::ClientRequest> request;
   Http::CreateHttpRequest(Http::HttpMethod::Post, "/soap", request);
   std::string const body = Envelope(user, id);
   request->Write(body.data(), body.size());

   Ref<System::ScheduledItem> send;
   Ref<Http::ClientResponse> response;
   _agent->AsyncSendRequest(request.Get(), {}, send);
   _agent->TimedWaitSendRequest(send.Get(), kPatienceUs, response);
   std::string answer = std::to_string(response->GetResponseCode().code) + ' ';
   char buffer[4096];
   for (int count; (count = response->Read(buffer, sizeof(buffer))) >= 0;)
      answer.append(buffer, count);
   response->Close();
   return answer;
}

// Failures are ignored: the host may hang up on such a client whenever it likes.
RawConnection::RawConnection(int port) : _fd(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
   timeval const patience = {.tv_usec = 100'000};  // when the host's backlog is full
   setsockopt(_fd, SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof(patience));
   sockaddr_in const from = {AF_INET, 0, {htonl(INADDR_LOOPBACK + 1 + Random(250))}};
   sockaddr_in const to = {AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}};
   Require(bind(_fd, reinterpret_cast<sockaddr const*>(&from), sizeof(from)) == 0, "no socket");
   connect(_fd, reinterpret_cast<sockaddr const*>(&to), sizeof(to));
}

RawConnection::~RawConnection() {
   close(_fd);
}

void RawConnection::Send(std::string const& bytes) {
   send(_fd, bytes.data(), bytes.size(), MSG_NOSIGNAL);
}

void RawConnection::ResetAtEnd() {
   linger const atOnce = {.l_onoff = 1, .l_linger = 0};
   setsockopt(_fd, SOL_SOCKET, SO_LINGER, &atOnce, sizeof(atOnce));
}

Load::Load(Ports const& ports, Ledger& ledger) : _ports(ports), _ledger(ledger) {
   for (int count = 0; count < kThreads; ++count) _threads.emplace_back(&Load::Run, this);
}

void Load::Stop() {
   _isStopping = true;
   for (std::thread& thread : std::exchange(_threads, {})) thread.join();
}

std::string Load::GetLastFailure() {
   std::lock_guard const guard(_mutex);
   return _lastFailure;
}

void Load::Run() {
   System::ThreadPool* const pool = Service::GetApp()->GetThreadPool();
   pool->EnlistThisThread();
   for (; !_isStopping; std::this_thread::sleep_for(kPauseBetweenCalls))
      Random(10) == 0 ? Misbehave() : Behave();
   pool->DelistThisThread();
}

void Load::Behave() try {
   Client client(_ports, Client::kThroughProxy, _ledger);
   if (Random(20) == 0) return client.CallAsMallory();
   for (int calls = 1 + Random(kMostCallsOfClient); calls > 0 && !_isStopping; --calls) {
      client.CallAsAlice();
      std::this_thread::sleep_for(kPauseBetweenCalls);
   }
} catch (Exception const& error) {
   ++_failures;
   std::lock_guard const guard(_mutex);
   _lastFailure = error.what();
}

void Load::Misbehave() {
   ++_rudeClients;
   std::string const call = Post(Envelope("alice", _ledger.NewCall()));
   std::string const choices[] = {"", call, call.substr(0, Random(call.size())), Rubbish(),
                                  Post(Rubbish())};
   std::string const& bytes = choices[Random(std::size(choices))];
   bool const stalls = Random(3) == 0;
   if (Random(2) == 0) return MisbehaveInsideTls(bytes, stalls);

   int const port = std::array{_ports.http, _ports.proxy, _ports.database}[Random(3)];
   auto const connection = std::make_shared<RawConnection>(port);
   connection->Send(bytes);
   if (Random(2) == 0) connection->ResetAtEnd();
   // The database's peers may be silent for as long as they like.
   if (stalls && port != _ports.database) Stall(connection);
}

void Load::MisbehaveInsideTls(std::string const& bytes, bool stalls) try {
   Ref<System::Stream> stream;
   Http::GetDefaultConnectionPool()->GetConnection(MakeSpec(_ports, Client::kThroughProxy).Get(),
                                                   stream);
   if (!bytes.empty()) stream->Write(bytes.data(), bytes.size());
   if (stalls) return Stall(std::make_shared<Ref<System::Stream>>(stream));
   // Before, during or after the answer. Closing with unread bytes is a reset.
   std::this_thread::sleep_for(Random(5000) * 1us);
} catch (Exception const&) {
   // The host may hang up on such a client whenever it likes.
}

void Load::Stall(std::shared_ptr<void> connection) {
   std::lock_guard const guard(_mutex);
   _stalling.emplace_back(Clock::now() + kLongestStall, std::move(connection));
   while (_stalling.front().first < Clock::now()) _stalling.pop_front();
}

}
