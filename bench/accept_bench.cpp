// One connection for each request: a bare epoll loop beside the server socket and its streams.
// `server_us` is the processor time that a request costs on the server's side.

#include <benchmark/benchmark.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <ctime>

#include <tavrik/system/tcpSocket.h>

#include "traffic.h"

namespace {

using namespace Tavrik;

// Both servers answer without looking at the content, so zeros will do and the sizes are what
// counts. A request of 100 bytes and an answer of 150 both fit the 200-byte buffers that they are
// read into.
char const kRequest[100] = {}, kAnswer[150] = {};

// One thread serves everything. The listener and the accepted sockets share one epoll set, and Run
// tells them apart by descriptor.
class EpollLoop {
public:
   EpollLoop() {
      sockaddr_in address = {};
      address.sin_family = AF_INET;
      address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
      socklen_t size = sizeof(address);
      if (bind(_listener, (sockaddr*)&address, size) != 0 || listen(_listener, SOMAXCONN) != 0 ||
          getsockname(_listener, (sockaddr*)&address, &size) != 0)
         abort();
      // The address was bound with port 0, so the kernel chose a free port and getsockname wrote
      // it back. Clients learn it from here.
      port = ntohs(address.sin_port);
      Add(_listener);
      // Started last, since Run works on the descriptors and the flag at once.
      _thread = std::thread([this] { Run(); });
   }
   ~EpollLoop() {
      // Run wakes at least every 100 ms to look at this flag, which bounds the wait in join. The
      // descriptors are closed after the join, as the thread uses them until then.
      _stop = true;
      _thread.join();
      close(_listener);
      close(_epoll);
   }

   int port;

private:
   void Add(int fd) {
      epoll_event event = {EPOLLIN, {.fd = fd}};
      epoll_ctl(_epoll, EPOLL_CTL_ADD, fd, &event);
   }
   void Run() {
      epoll_event events[256];
      char request[200];
      while (!_stop) {
         int const count = epoll_wait(_epoll, events, std::size(events), 100);
         for (int i = 0; i < count; i++) {
            int const fd = events[i].data.fd;
            if (fd == _listener) {
               // The request may not be here yet, so the socket joins the set and a later
               // epoll_wait reports it.
               Add(accept4(fd, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK));
               continue;
            }
            // End of input or a read error skips the answer, and the socket is just closed.
            if (read(fd, request, sizeof(request)) > 0 &&
                write(fd, kAnswer, sizeof(kAnswer)) != sizeof(kAnswer))
               abort();
            close(fd);
         }
      }
   }

   int const _listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
   int const _epoll = epoll_create1(EPOLL_CLOEXEC);
   std::atomic<bool> _stop = false;
   std::thread _thread;
};

// As a server of requests does it: it accepts the next connection first, then waits for the request
// without a buffer.
class Streams {
public:
   Streams() {
      System::GetSystemFactory()->CreateTCPServerSocket(_listener);
      _listener->BindAndListen("127.0.0.1", 0);
      Ref<System::TCPBindingInfo> address;
      _listener->GetTCPBindingInfo(address);
      port = address->GetPort();
      Accept();
   }
   ~Streams() { _listener->Close(); }

   int port;

private:
   void Accept() {
      _listener->AsyncAccept([this](auto, Exception* error, System::Stream* accepted) {
         // An error ends the chain, as no further accept is started.
         if (error) return;
         Accept();
         accepted->AsyncRead(nullptr, 0, [](System::Stream* stream, Exception* failure, int) {
            char request[200];
            // The request is read into the stack inside the callback, so a connection that is
            // still waiting ties up no buffer.
            if (!failure && stream->Read(request, sizeof(request)))
               stream->Write(kAnswer, sizeof(kAnswer));
            stream->Close();
         });
      });
   }

   // Declared before the listener, so it is made first and destroyed last.
   Pool _pool;
   Ref<System::TCPServerSocket> _listener;
};

double GetSeconds(clockid_t clock) {
   timespec time;
   clock_gettime(clock, &time);
   return time.tv_sec + time.tv_nsec / 1e9;
}

// The server shares the process with its clients, so its cost is the process time less the client
// threads' time. If the process used 3 s, the clients 1.8 s and there were 100,000 answers, a
// request cost 1.2 s / 100,000 = 12 us.
template <class Server>
void Requests(benchmark::State& state) {
   Server server;
   sockaddr_in address = {};
   address.sin_family = AF_INET;
   address.sin_port = htons(server.port);
   address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
   std::atomic<bool> stop = false;
   std::atomic<int64_t> answers = 0;
   std::atomic<double> clientSeconds = 0;
   double const begin = GetSeconds(CLOCK_PROCESS_CPUTIME_ID);
   std::vector<std::thread> clients;
   for (int i = 0; i < state.range(0); i++)
      clients.emplace_back([&] {
         char answer[200];
         while (!stop) {
            int const fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
            if (connect(fd, (sockaddr*)&address, sizeof(address)) != 0 ||
                write(fd, kRequest, sizeof(kRequest)) < 0)
               abort();
            while (read(fd, answer, sizeof(answer)) > 0) continue;
            close(fd);
            answers.fetch_add(1, std::memory_order_relaxed);
         }
         // A thread's clock starts at zero with the thread, so its final value is the whole cost
         // of this client.
         clientSeconds += GetSeconds(CLOCK_THREAD_CPUTIME_ID);
      });
   for (auto _ : state) std::this_thread::sleep_for(std::chrono::seconds(1));
   // Read before the clients stop, so that the rate covers just the timed seconds. The division
   // below uses the larger count after the joins, which matches the processor time up to then.
   state.SetItemsProcessed(answers);
   stop = true;
   for (auto& client : clients) client.join();
   state.counters["server_us"] =
      (GetSeconds(CLOCK_PROCESS_CPUTIME_ID) - begin - clientSeconds) / answers * 1e6;
}

void Loads(benchmark::internal::Benchmark* benchmark) {
   // Two iterations are two sleeps of one second. The timed thread merely sleeps, so its processor
   // time would say nothing and real time is used.
   benchmark->ArgName("clients")->Arg(1)->Arg(8)->Arg(64)->Iterations(2)->UseRealTime();
}
BENCHMARK(Requests<EpollLoop>)->Apply(Loads);
BENCHMARK(Requests<Streams>)->Apply(Loads);

}
