// Fetches one page again and again, and prints the answers per second and the microseconds of
// processor time for each:
//
//    client tavrik|curl http|https PORT PATH IN-FLIGHT SECONDS

#include <curl/curl.h>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <latch>
#include <string>

#include <tavrik/http/userAgent.h>
#include <tavrik/service/app.h>
#include <tavrik/ssl/sslContext.h>

using namespace Tavrik;
using Clock = std::chrono::steady_clock;

namespace {

// Drives one of two HTTP clients against a server on this machine until a deadline, and counts
// complete answers in a shared Load. The first argument picks the client; the number in flight
// picks its loop, with blocking calls for one request and overlapping transfers otherwise. A
// failed transfer ends the process at once through Require, so a result that gets printed has no
// failures in it.
struct Load {
   bool IsOver() const { return Clock::now() >= end; }

   std::string scheme;
   int port;
   std::string path;
   int inFlight;
   Clock::time_point end;
   std::atomic<long> answers = 0;
};

void Require(bool holds, char const* complaint) {
   if (holds) return;
   std::fprintf(stderr, "%s\n", complaint);
   std::_Exit(1);
}

class TavrikClient {
public:
   // The latch gets one count for each chain of requests that RunSideBySide starts. The load is
   // held by reference and must outlive the client.
   explicit TavrikClient(Load& load) : _load(load), _ended(load.inFlight) {
      Service::InitApp();
      Ref<Http::ConnectionSpec> spec;
      Http::CreateTCPConnectionSpec("127.0.0.1", load.port, spec);
      // For https the TCP spec becomes the inner layer of an SSL spec, which then takes its place
      // in the same variable.
      if (load.scheme == "https") {
         Ssl::InitSSL("");
         Ref<Crypto::KeyStore> store;
         Crypto::CreateKeyStore(nullptr, nullptr, {}, store);
         Ref<Ssl::SSLContext> context;
         Ssl::CreateSSLContext(store.Get(), Ssl::SSLv23, context);
         Http::CreateSSLConnectionSpec(spec.Get(), context.Get(), false, "", spec);
      }
      Ref<Http::HttpConnectionPool> pool;
      Http::CreateHttpConnectionPool(load.inFlight, pool);
      Http::CreateHttpUserAgent(spec.Get(), nullptr, pool.Get(), _agent);
   }

   void RunOneByOne() {
      while (!_load.IsOver()) {
         Ref<Http::ClientResponse> response;
         _agent->SendRequest(NewRequest().Get(), response);
         Consume(*response);
      }
   }

   // Each chain sends its next request from the callback of the one before, so the number in
   // flight stays the same until time is up. The wait ends when every chain has counted down, with
   // no request left open.
   void RunSideBySide() {
      for (int i = 0; i < _load.inFlight; i++) SendNext();
      _ended.wait();
   }

private:
   Ref<Http::ClientRequest> NewRequest() const {
      Ref<Http::ClientRequest> request;
      Http::CreateHttpRequest(Http::HttpMethod::Get, _load.path, request);
      return request;
   }

   // The body is read to its end, which a negative result marks, and only then does the answer
   // count.
   void Consume(Http::ClientResponse& response) {
      Require(response.GetResponseCode().code == 200, "Not 200");
      char buffer[65536];
      while (response.Read(buffer, sizeof(buffer)) >= 0) continue;
      response.Close();
      _load.answers++;
   }

   void SendNext() {
      if (_load.IsOver()) return _ended.count_down();
      Ref<System::ScheduledItem> item;
      _agent->AsyncSendRequest(
         NewRequest().Get(),
         [this](Exception* error, Http::ClientResponse* response, System::ScheduledItem*) {
            // A failure exits here, so the response is used only when there is no error.
            Require(!error, error ? error->what() : "");
            Consume(*response);
            SendNext();
         },
         item);
   }

   Load& _load;
   std::latch _ended;
   Ref<Http::UserAgent> _agent;
};

CURL* NewTransfer(Load const& load) {
   CURL* const transfer = curl_easy_init();
   std::string const url = load.scheme + "://127.0.0.1:" + std::to_string(load.port) + load.path;
   curl_easy_setopt(transfer, CURLOPT_URL, url.c_str());
   // An empty proxy overrides one set in the environment.
   curl_easy_setopt(transfer, CURLOPT_PROXY, "");
   // Turns a status of 400 or above into a failed transfer, which the callers' check for CURLE_OK
   // then catches.
   curl_easy_setopt(transfer, CURLOPT_FAILONERROR, 1L);
   curl_easy_setopt(transfer, CURLOPT_NOSIGNAL, 1L);
   curl_easy_setopt(transfer, CURLOPT_BUFFERSIZE, 65536L);
   curl_easy_setopt(transfer, CURLOPT_SSL_VERIFYPEER, 0L);
   curl_easy_setopt(transfer, CURLOPT_SSL_VERIFYHOST, 0L);
   // Returning less than the full count would make libcurl abort the transfer.
   curl_write_callback const drop = [](char*, size_t, size_t count, void*) { return count; };
   curl_easy_setopt(transfer, CURLOPT_WRITEFUNCTION, drop);
   return transfer;
}

void RunCurlOneByOne(Load& load) {
   // One handle serves all transfers, which lets libcurl keep its connection open between them.
   for (CURL* const transfer = NewTransfer(load); !load.IsOver(); load.answers++)
      Require(curl_easy_perform(transfer) == CURLE_OK, "Transfer failed");
}

void RunCurlSideBySide(Load& load) {
   CURLM* const multi = curl_multi_init();
   for (int i = 0; i < load.inFlight; i++) curl_multi_add_handle(multi, NewTransfer(load));
   while (!load.IsOver()) {
      int count;
      // Waits 100 ms at most, so that the deadline is noticed even when nothing arrives.
      curl_multi_poll(multi, nullptr, 0, 100, nullptr);
      curl_multi_perform(multi, &count);
      while (CURLMsg const* const ended = curl_multi_info_read(multi, &count)) {
         Require(ended->data.result == CURLE_OK, "Transfer failed");
         // The handle is copied first because removing it invalidates the message. Taking it out
         // and adding it again is what starts the finished transfer anew.
         CURL* const transfer = ended->easy_handle;
         curl_multi_remove_handle(multi, transfer);
         curl_multi_add_handle(multi, transfer);
         load.answers++;
      }
   }
}

}

int main(int argc, char** argv) {
   Require(argc == 7, "Usage: client tavrik|curl http|https PORT PATH IN-FLIGHT SECONDS");
   auto const start = Clock::now();
   Load load = {argv[2], std::atoi(argv[3]), argv[4], std::atoi(argv[5]),
                start + std::chrono::seconds(std::atoi(argv[6]))};
   if (argv[1] == std::string("curl")) {
      load.inFlight == 1 ? RunCurlOneByOne(load) : RunCurlSideBySide(load);
   } else {
      auto& client = *new TavrikClient(load);
      load.inFlight == 1 ? client.RunOneByOne() : client.RunSideBySide();
   }
   std::chrono::duration<double> const taken = Clock::now() - start;
   // clock() covers all threads of the process and counts in microseconds on POSIX. With 50,000
   // answers in 5 s that took 2 s of processor time, this prints "10000 40.0".
   std::printf("%.0f %.1f\n", load.answers / taken.count(), double(std::clock()) / load.answers);
   // _Exit does not flush the standard streams.
   std::fflush(stdout);
   std::_Exit(0);
}
