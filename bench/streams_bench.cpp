// Round trips over loopback TCP: a bare epoll loop beside streams on the thread pool. Every client
// waits for its answer before it sends again, so a connection's latency is its share of the time.

#include <benchmark/benchmark.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <array>
#include <chrono>
#include <memory>
#include <mutex>

#include <tavrik/system/tcpSocket.h>

#include "traffic.h"

namespace {

using namespace Tavrik;

using Buffer = std::array<char, 1024>;

// Compares echo servers by the answers they give in a second on kept connections: one thread with
// epoll against streams on the pool, in an asynchronous and a synchronous manner. RoundTrips takes
// the server as a template argument, connects to its `port`, and lets two Clients objects send the
// next request whenever an answer comes. Idle connections can be added to show what they cost the
// busy ones. The clients' descriptors are closed after the server has ended, so the servers see no
// end of a stream while they are measured.
class EpollLoop {
public:
   EpollLoop() {
      sockaddr_in address = {};
      address.sin_family = AF_INET;
      address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
      socklen_t size = sizeof(address);
      // Binds to port 0, and getsockname then fills in the port that the system chose.
      if (bind(_listener, (sockaddr*)&address, size) != 0 || listen(_listener, SOMAXCONN) != 0 ||
          getsockname(_listener, (sockaddr*)&address, &size) != 0)
         abort();
      port = ntohs(address.sin_port);
      Add(_listener);
      // The thread starts when everything that Run touches is set up.
      _thread = std::thread([this] { Run(); });
   }
   ~EpollLoop() {
      // The order matters: Run works on the descriptors and the vector without a lock, so they may
      // be touched here only after the join. The wait for it is at most about 100 ms when there's
      // no traffic.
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
         int const count = epoll_wait(_epoll, events, std::size(events), 100);
         for (int i = 0; i < count; i++) {
            int const fd = events[i].data.fd;
            if (fd == _listener) {
               // Accepted sockets don't block, so a client without data can't hold up the only
               // thread. They stay in the vector until the destructor closes them.
               _connections.push_back(accept4(fd, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK));
               Add(_connections.back());
               continue;
            }
            // One read of at most 1024 bytes for each event. What is left in the socket brings
            // another event, as epoll is level-triggered here. A write that takes less than was
            // read ends the benchmark.
            ssize_t const length = read(fd, buffer.data(), buffer.size());
            if (length > 0 && write(fd, buffer.data(), length) != length) abort();
         }
      }
   }

   int const _listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
   int const _epoll = epoll_create1(EPOLL_CLOEXEC);
   std::vector<int> _connections;
   std::atomic<bool> _stop = false;
   std::thread _thread;
};

// Reads and writes asynchronously.
struct AsyncEcho {
   void Start() {
      // The next read starts only after the write has completed, so the two never use the buffer
      // at the same time.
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
         // Needed only while the callback runs, so waiting connections take no memory for it.
         Buffer buffer;
         int const length = stream->Read(buffer.data(), buffer.size());
         // Without another Start nothing waits on this stream any more; the destructor of Streams
         // closes it.
         if (!length) return;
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
      // The first accept; each successful one asks for the next in its callback.
      Accept();
   }
   // Members are destroyed in reverse order, so the pool waits for its shutdown while
   // `_connections` and `_mutex` still exist. Moving them below `_pool` would take them away from
   // running callbacks.
   ~Streams() {
      _listener->Close();
      std::lock_guard guard(_mutex);
      for (auto const& connection : _connections) connection->stream->Close();
   }

   int port;

private:
   void Accept() {
      _listener->AsyncAccept([this](auto, Exception* error, System::Stream* stream) {
         if (error) return;
         auto connection = std::make_unique<Connection>();
         connection->stream.Reset(stream);
         // May run callbacks on other threads before the object is in the vector. That works
         // because the move below changes the owner but not the address.
         connection->Start();
         {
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
      // Success means that the connection is in the listener's queue, not that the server has
      // accepted it yet.
      if (connect(connections.back(), (sockaddr*)&address, sizeof(address)) != 0) abort();
   }
   return connections;
}

template <class Server>
void RoundTrips(benchmark::State& state) {
   AllowManyConnections();
   std::vector<std::vector<int>> ends;
   {
      Server server;
      // Splits the busy connections between two client threads, rounding up for the first: 8 gives
      // 4 and 4, while 1 gives 1 and none. The last group stays silent.
      ends = {Connect(server.port, (state.range(0) + 1) / 2),
              Connect(server.port, state.range(0) / 2), Connect(server.port, state.range(1))};
      Clients first(ends[0]), second(ends[1]);
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
      // Leaves out what was answered during the 100 ms of warming up.
      int64_t const before = first.answers + second.answers;
      for (auto _ : state) std::this_thread::sleep_for(std::chrono::seconds(1));
      state.SetItemsProcessed(first.answers + second.answers - before);
   }
   for (auto const& part : ends)
      for (int fd : part) close(fd);
}

void Loads(benchmark::internal::Benchmark* benchmark) {
   // Two iterations of a second each, counted in real time because the measuring thread does
   // nothing but sleep.
   benchmark->ArgNames({"busy", "idle"})
      ->ArgsProduct({{1, 8, 64}, {0, 5000}})
      ->Iterations(2)
      ->UseRealTime();
}
BENCHMARK(RoundTrips<EpollLoop>)->Apply(Loads);
BENCHMARK(RoundTrips<Streams<AsyncEcho>>)->Apply(Loads);
BENCHMARK(RoundTrips<Streams<SyncAnswer>>)->Apply(Loads);

}
