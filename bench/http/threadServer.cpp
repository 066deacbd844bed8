// What the example agent is measured against: "GET /hello" from a server that gives every
// connection a thread of its own.

#include <csignal>
#include <cstdlib>
#include <iostream>

#include <Poco/Net/HTTPRequestHandler.h>
#include <Poco/Net/HTTPRequestHandlerFactory.h>
#include <Poco/Net/HTTPServer.h>
#include <Poco/Net/HTTPServerResponse.h>

using namespace Poco::Net;

// Serves the same thirteen bytes of plain text for whatever is asked, so that a measurement shows
// connections and threads rather than work. Main listens on loopback, prints the address for the
// caller to use, and then sleeps until SIGTERM ends the process.
class Hello : public HTTPRequestHandler {
   void handleRequest(HTTPServerRequest&, HTTPServerResponse& response) override {
      response.setContentType("text/plain");
      response.sendBuffer("Hello, world!", 13);
   }
};

class Factory : public HTTPRequestHandlerFactory {
   HTTPRequestHandler* createRequestHandler(HTTPServerRequest const&) override { return new Hello; }
};

int main(int argc, char** argv) {
   if (argc != 2) {
      std::cerr << "Usage: " << argv[0] << " <most connections>\n";
      return 2;
   }
   int const threads = std::atoi(argv[1]);

   // SIGTERM is blocked before the pool starts its first threads, because they inherit the mask.
   // Otherwise the signal could end the process through one of them instead of reaching sigwait.
   sigset_t stopSignals;
   sigemptyset(&stopSignals);
   sigaddset(&stopSignals, SIGTERM);
   pthread_sigmask(SIG_BLOCK, &stopSignals, nullptr);

   Poco::ThreadPool pool(2, threads);
   auto* const settings = new HTTPServerParams;
   settings->setMaxThreads(threads);
   settings->setMaxQueued(threads);
   settings->setKeepAlive(true);
   settings->setMaxKeepAliveRequests(0);  // no limit
   // Port 0 lets the system choose a free port, which is printed below. The server takes over the
   // factory and the settings.
   HTTPServer server(new Factory, pool, ServerSocket(SocketAddress("127.0.0.1", 0), threads),
                     settings);
   server.start();
   std::cout << "http://127.0.0.1:" << server.port() << std::endl;

   int signal = 0;
   sigwait(&stopSignals, &signal);
   std::_Exit(0);  // without waiting for each thread
}
