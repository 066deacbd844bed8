#include "routes.h"

#include <charconv>
#include <iostream>
#include <map>

#include <tavrik/http/documentHandler.h>
#include <tavrik/http/request.h>
#include <tavrik/http/requestHandler.h>
#include <tavrik/http/response.h>
#include <tavrik/http/responseCode.h>
#include <tavrik/http/url.h>
#include <tavrik/service/app.h>
#include <tavrik/system/threadPool.h>

#include "https.h"
#include "listen.h"
#include "proxies.h"
#include "soap.h"

using namespace Tavrik;
using namespace Tavrik::Http;

namespace {

// Answers HEAD like GET: the response leaves the body out. Has no callbacks for single URIs.
class Route : public ObjectImpl, public RequestHandlerMixin {
public:
   void HandleHead(Request* request, Response* response) override { HandleGet(request, response); }

   using Callback = Functor<void, Request*, Response*>;
   void RegisterURIHandler(std::string const&, Callback const&) override {
      throw NotSupportedException();
   }
   void UnregisterURIHandler(std::string const&) override {}
   bool GetURIHandler(std::string const&, Callback&) override { return false; }
};

void SendText(Response* response, std::string const& text) {
   response->SetContentType("text/plain", "");
   response->SetContentLength(text.size());
   response->Write(text.data(), text.size());
   response->Complete();
}

class Hello : public Route {
public:
   void HandleGet(Request*, Response* response) override { SendText(response, "Hello, world!"); }
};

// Answers later: nobody waits meanwhile, and the timer keeps the response.
class Slow : public Route {
public:
   void HandleGet(Request* request, Response* response) override {
      std::string const path = request->GetPath();
      std::map<std::string, std::string> parameters;
      if (size_t const query = path.find('?'); query != std::string::npos)
         ParseURIQuery(path.substr(query + 1), parameters);
      std::string const& ms = parameters["ms"];
      int delay = -1;
      std::from_chars(ms.data(), ms.data() + ms.size(), delay);
      if (delay < 0 || delay > kMostMilliseconds)
         return response->SendError(ResponseCode::BadRequest, "How many ms?\n");
      Ref<System::ScheduledItem> timer;
      System::GetThreadPool()->ScheduleTimer(
         [response = Ref<Response>(response), ms] {
            try {
               SendText(response.Get(), "Waited " + ms + " ms\n");
            } catch (Exception const&) {
               // The client has left: no reason for alarm.
            }
         },
         delay * int64_t{1000}, timer);
   }

private:
   static constexpr int kMostMilliseconds = 600'000;
};

// Takes the whole body before it answers: many clients don't listen while they are sending. One
// that sends slowly holds no thread. One that reads slowly does, in Write, unless there are many of
// those: then the server keeps their answers, and only when it has no memory left for that do the
// slowest lose their connections.
class Echo : public Route {
public:
   void HandlePost(Request* request, Response* response) override {
      if (request->IsContinueExpected()) response->SendContinue();
      MakeRef<Reading>(response)->ReadOn(request);
   }

private:
   class Reading : public ObjectImpl {
   public:
      explicit Reading(Response* response) : _response(response) {}
      void ReadOn(Request* request) {
         request->AsyncRead(_buffer, sizeof(_buffer), MakeFunctor(this, &Reading::ReadDone));
      }

   private:
      static constexpr size_t kMostBytes = 16 << 20;

      // After an error the response is let go unanswered, and the connection ends.
      void ReadDone(Request* request, Exception* error, unsigned int count) {
         if (error) return;
         _body.append(_buffer, count);
         if (_body.size() > kMostBytes)
            _response->SendError(ResponseCode::RequestEntityTooLarge);
         else if (count > 0)
            ReadOn(request);
         else
            Answer();
      }

      void Answer() {
         _response->SetContentType("application/octet-stream", "");
         _response->SetContentLength(_body.size());
         if (!_body.empty()) _response->Write(_body.data(), _body.size());
         _response->Complete();
      }

      Ref<Response> const _response;
      std::string _body;
      char _buffer[16 * 1024];
   };
};

Ref<Soap::SoapSvc> MakeService(System::ServerSocket* socket, Service::Config::View& settings) {
   Ref<HttpSvc> service;
   CreateHttpSvc(socket, nullptr, service);
   service->AddRequestHandler("/hello", MakeRef<Hello>().Get());
   service->AddRequestHandler("/echo", MakeRef<Echo>().Get());
   service->AddRequestHandler("/slow", MakeRef<Slow>().Get());
   if (std::string documentRoot; settings.Get("documentRoot", &documentRoot)) {
      Ref<RequestHandler> documents;
      CreateHTTPDocRequestHandler({{"/docs", documentRoot}}, {}, documents);
      service->AddRequestHandler("/docs", documents.Get());
   }
   return MakeSoapService(service.Get(), settings);
}

}

RefVector<Soap::SoapSvc> ServeRoutes(RefVector<ProxySvc>& proxies) {
   Ref<Service::Config::View> settings;
   Service::GetApp()->GetConfig()->GetView("agent", settings);
   int port = 8080;
   settings->Get("port", &port);

   Listener const http(port);
   std::string addresses = "http://" + http.address + '\n';
   RefVector<Soap::SoapSvc> services = {MakeService(http.socket.Get(), *settings)};
   if (settings->Get("httpsPort", &port)) {
      Ref<Ssl::SSLContext> const context = MakeHttpsContext(*settings);
      Listener const https(port);
      addresses += "https://" + https.address + '\n';
      Ref<System::ServerSocket> secure;
      context->CreateSSLServerSocket(https.socket.Get(), secure);
      services.push_back(MakeService(secure.Get(), *settings));
   }
   proxies = MakeProxies(*settings, http.port, addresses);
   for (auto const& service : services) service->Start();
   for (auto const& proxy : proxies) proxy->Start();
   std::cout << addresses << std::flush;
   return services;
}
