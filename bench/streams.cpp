// Loopback TCP: a bare epoll loop beside streams on the thread pool. Every client waits for its
// answer before it goes on, so a connection's latency is its share of the time.

#include <benchmark/benchmark.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <array>
#include <chrono>
#include <ctime>
#include <memory>
#include <mutex>
#include <set>

#include <tavrik/system/tcpSocket.h>

#include "traffic.h"

namespace {

using namespace Tavrik;

using Buffer = std::array<char, 1024>;

// Measures three echo servers over loopback: an epoll loop on one thread, and streams on the
// thread pool that either read and write asynchronously or wait for data and then work
// synchronously. The server classes bind a free port and show it as `port`, which is all that the
// benchmark templates use of them. RoundTrips holds its connections open, some busy and some idle,
// and counts answers; Requests opens a connection for each request. Servers and clients share one
// process, so Requests subtracts the clients' processor time to get the server's.
class EpollLoop {
public:
   EpollLoop() {
      sockaddr_in address = {};
      address.sin_family = AF_INET;
      address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
      socklen_t size = sizeof(address);
      // The port in the zeroed address is 0, so the system picks a free one and getsockname tells
      // which.
      if (bind(_listener, (sockaddr*)&address, size) != 0 || listen(_listener, SOMAXCONN) != 0 ||
          getsockname(_listener, (sockaddr*)&address, &size) != 0)
         abort();
      port = ntohs(address.sin_port);
      Add(_listener);
      // Comes last, as Run uses the registered listener and the other members at once.
      _thread = std::thread([this] { Run(); });
   }
   ~EpollLoop() {
      // The timeout of epoll_wait lets the thread see `_stop` within about 100 ms even without
      // traffic. The descriptors are closed after the join because Run uses them, and
      // `_connections`, without a lock.
      _stop = true;
      _thread.join();
      for (int fd : _connections) close(fd);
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
      Buffer buffer;
      while (!_stop) {
         // On failure the count is -1; the loop below then does nothing and `_stop` is looked at
         // again.
         int const count = epoll_wait(_epoll, events, std::size(events), 100);
         for (int i = 0; i < count; i++) {
            int const fd = events[i].data.fd;
            if (fd == _listener) {
               // Takes one connection for each event. The registration is level-triggered, so
               // epoll reports the listener again while others wait.
               int const accepted = accept4(fd, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK);
               _connections.insert(accepted);
               Add(accepted);
               continue;
            }
            ssize_t const length = read(fd, buffer.data(), buffer.size());
            if (length > 0) {
               if (write(fd, buffer.data(), length) != length) abort();
            } else {
               // The entry has to go together with the descriptor: the system hands the number out
               // again, and the destructor closes whatever is still in the set.
               _connections.erase(fd);
               close(fd);
            }
         }
      }
   }

   int const _listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
   int const _epoll = epoll_create1(EPOLL_CLOEXEC);
   std::set<int> _connections;
   std::atomic<bool> _stop = false;
   std::thread _thread;
};

// Reads and writes asynchronously.
struct AsyncEcho {
   void Start() {
      // Reading and writing take turns, so one buffer serves both. It is a member because it has
      // to outlive this call. An error or a length of 0 starts nothing new, which ends the echo.
      stream->AsyncRead(buffer.data(), buffer.size(),
                        [this](System::Stream*, Exception* error, int length) {
                           if (!error && length) Answer(length);
                        });
   }
   void Answer(int length) {
      stream->AsyncWrite(buffer.data(), length, [this](System::Stream*, Exception* error) {
         if (!error) Start();
      });
   }

   Ref<System::Stream> stream;
   Buffer buffer;
};

// Waits until there is something, then reads and writes synchronously, as a server of requests
// does.
struct SyncAnswer {
   void Start() {
      stream->AsyncRead(nullptr, 0, [this](System::Stream*, Exception* error, int) {
         if (error) return;
         // On the stack of the callback, so a connection that only waits holds no buffer, unlike
         // one of AsyncEcho.
         Buffer buffer;
         int const length = stream->Read(buffer.data(), buffer.size());
         // The client has closed. `_connections` keeps the object until the server ends, so
         // without this call each finished connection of Requests would keep its stream open until
         // then.
         if (!length) return stream->Close();
         stream->Write(buffer.data(), length);
         Start();
      });
   }

   Ref<System::Stream> stream;
};

template <class Connection>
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
   // After this body the members go from last to first: the listener, then the pool, which waits
   // for its shutdown, and only then the connections and the mutex that callbacks may still use.
   ~Streams() {
      _listener->Close();
      std::lock_guard guard(_mutex);
      for (auto const& connection : _connections) connection->stream->Close();
   }

   int port;

private:
   void Accept() {
      _listener->AsyncAccept([this](auto, Exception* error, System::Stream* stream) {
         // No further accept is asked for after an error, so this ends the chain of callbacks.
         if (error) return;
         auto connection = std::make_unique<Connection>();
         connection->stream.Reset(stream);
         // Callbacks hold the object's bare address. Moving the unique_ptr into the vector leaves
         // the object where it is, so they may already run by then.
         connection->Start();
         {
            // The destructor goes through the vector on another thread.
            std::lock_guard guard(_mutex);
            _connections.push_back(std::move(connection));
         }
         Accept();
      });
   }

   std::mutex _mutex;
   std::vector<std::unique_ptr<Connection>> _connections;
   Pool _pool;  // ends before what its functors use
   Ref<System::TCPServerSocket> _listener;
};

std::vector<int> Connect(int port, int count) {
   sockaddr_in address = {};
   address.sin_family = AF_INET;
   address.sin_port = htons(port);
   address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
   std::vector<int> connections;
   for (int i = 0; i < count; i++) {
      connections.push_back(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
      // Returns once the kernel has completed the handshake, which it does for the listen queue
      // before the server accepts.
      if (connect(connections.back(), (sockaddr*)&address, sizeof(address)) != 0) abort();
   }
   return connections;
}

template <class Server>
void RoundTrips(benchmark::State& state) {
   AllowManyConnections();
   // Outside the scope of the server, so that the clients stop first, then the server, and the
   // clients' descriptors are closed last.
   std::vector<std::vector<int>> ends;
   {
      Server server;
      // Two client threads share the busy connections, and the first gets the odd one: 1 is split
      // into 1 and 0, 64 into 32 and 32. Nothing is sent on the idle ones.
      ends = {Connect(server.port, (state.range(0) + 1) / 2),
              Connect(server.port, state.range(0) / 2), Connect(server.port, state.range(1))};
      Clients first(ends[0]), second(ends[1]);
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
      // Answers from the first 100 ms are subtracted, so the rate covers just the timed seconds.
      int64_t const before = first.answers + second.answers;
      for (auto _ : state) std::this_thread::sleep_for(std::chrono::seconds(1));
      state.SetItemsProcessed(first.answers + second.answers - before);
   }
   for (auto const& part : ends)
      for (int fd : part) close(fd);
}

void Loads(benchmark::internal::Benchmark* benchmark) {
   // Each iteration is a second of traffic, so a run takes two. The benchmark's thread sleeps
   // meanwhile, so a rate by its processor time would mean nothing; hence real time.
   benchmark->ArgNames({"busy", "idle"})
      ->ArgsProduct({{1, 8, 64}, {0, 5000}})
      ->Iterations(2)
      ->UseRealTime();
}
BENCHMARK(RoundTrips<EpollLoop>)->Apply(Loads);
BENCHMARK(RoundTrips<Streams<AsyncEcho>>)->Apply(Loads);
BENCHMARK(RoundTrips<Streams<SyncAnswer>>)->Apply(Loads);

double GetSeconds(clockid_t clock) {
   timespec time;
   clock_gettime(clock, &time);
   return time.tv_sec + time.tv_nsec / 1e9;
}

// One connection for each request. `server_us` is the processor time that it costs the server.
template <class Server>
void Requests(benchmark::State& state) {
   AllowManyConnections();
   Server server;
   std::atomic<bool> stop = false;
   std::atomic<int64_t> answers = 0;
   std::atomic<double> clientSeconds = 0;
   double const begin = GetSeconds(CLOCK_PROCESS_CPUTIME_ID);
   std::vector<std::thread> clients;
   for (int i = 0; i < state.range(0); i++)
      clients.emplace_back([&] {
         char message[100] = {};
         while (!stop) {
            int const fd = Connect(server.port, 1)[0];
            if (write(fd, message, sizeof(message)) < 0 || read(fd, message, sizeof(message)) < 0)
               abort();
            close(fd);
            answers.fetch_add(1, std::memory_order_relaxed);
         }
         // A thread's processor clock starts at 0 with the thread, so its value here is all that
         // this client used.
         clientSeconds += GetSeconds(CLOCK_THREAD_CPUTIME_ID);
      });
   for (auto _ : state) std::this_thread::sleep_for(std::chrono::seconds(1));
   // Read before the clients are told to stop, so answers that arrive during the joins don't raise
   // the rate.
   state.SetItemsProcessed(answers);
   stop = true;
   for (auto& client : clients) client.join();
   // All clients have added their share by now. With 3 s for the process, 1 s for the clients and
   // 100,000 answers, 2 s remain, which gives 20 us for each.
   double const seconds = GetSeconds(CLOCK_PROCESS_CPUTIME_ID) - begin - clientSeconds;
   state.counters["server_us"] = seconds / answers * 1e6;
}

void ClientCounts(benchmark::internal::Benchmark* benchmark) {
   benchmark->ArgName("clients")->Arg(1)->Arg(8)->Arg(64)->Iterations(2)->UseRealTime();
}
BENCHMARK(Requests<EpollLoop>)->Apply(ClientCounts);
BENCHMARK(Requests<Streams<SyncAnswer>>)->Apply(ClientCounts);

}
