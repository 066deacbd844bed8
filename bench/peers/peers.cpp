// The program of bench/peers/run:
//
//    peers CONFIGURATION REDIS_PORT    the clients; starts the publishers
//    peers CONFIGURATION               a publisher, which follows the orders on its standard input

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <sched.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <fstream>
#include <semaphore>
#include <thread>
#include <vector>

#include <tavrik/lib/qudb/declare.h>
#include <tavrik/qudb/context.h>
#include <tavrik/qudb/qudbSvc.h>
#include <tavrik/service/app.h>
#include <tavrik/system/systemFactory.h>
#include <tavrik/system/tcpSocket.h>

using namespace Tavrik;
using namespace std::literals;

namespace {

// In nanoseconds, the same in all processes.
int64_t Now() {
   return std::chrono::steady_clock::now().time_since_epoch() / 1ns;
}

// In microseconds. `measure` gives nanoseconds.
double Median(int count, auto measure) {
   std::vector<int64_t> times;
   for (int round = 0; round < count; ++round) times.push_back(measure(round));
   std::ranges::sort(times);
   // Of 2000 sorted times this takes the 1001st rather than a mean of the middle two. There must
   // be at least one round.
   return times[count / 2] / 1e3;
}

int64_t Time(auto action) {
   int64_t const start = Now();
   action();
   return Now() - start;
}

void Require(bool holds, char const* what) {
   if (!holds) throw std::runtime_error(what);
}

Ref<Qudb::QudbSvc> NewService() {
   Ref<Qudb::QudbSvc> service;
   Qudb::CreateQudbSvc(Service::GetDefaultLogger(), nullptr, service);
   service->Init();
   return service;
}

std::string Item(char const* root, int index) {
   char path[64];
   // Elements are numbered from 1 and in hexadecimal: root "/data/" and index 15 give
   // "/data/item/#10/".
   std::snprintf(path, sizeof path, "%sitem/#%x/", root, index + 1);
   return path;
}

// "fN" makes N values, "t0" commits the time.
void RunPublisher() {
   // The order of the set-up matters: the schema is finished before any value is set, and the
   // socket listens before the first answer goes out, since that answer is the port to which the
   // clients connect.
   auto const service = NewService();
   QudbDeclaration schema(service->GetQudbDb());
   schema.Flags(7).Open("data").Tuple("time", QUDB_TYPE_STR).Open("item");
   CheckQudbResult(schema.Tuple("#", QUDB_TYPE_INT, "0").Close().Close().Finish());
   Ref<System::TCPServerSocket> socket;
   System::GetSystemFactory()->CreateTCPServerSocket(socket);
   socket->BindAndListen("127.0.0.1", 0);
   Ref<System::TCPBindingInfo> address;
   socket->GetTCPBindingInfo(address);
   service->Listen(socket.Get());

   QudbContext const context(service->GetQudbDb());
   char order;
   // The space in the format skips the line end left by the order before. A number is needed even
   // where it has no use, hence "t0". The loop ends when the input is closed.
   for (int count; std::scanf(" %c%d", &order, &count) == 2;) {
      if (order == 't') {
         // The value is the moment of the commit itself, from which subscribers in another process
         // can work out the delay.
         CheckQudbResult(Qudb_Set(context.Get(), "/data/time/", std::to_string(Now()).c_str()));
         continue;
      }
      for (int index = 0; index < count; ++index)
         CheckQudbResult(Qudb_SetInt(context.Get(), Item("/data/", index).c_str(), index));
      // Sent only after the last value is set, so it also tells the parent that the filling is
      // done.
      std::printf("%d\n", address->GetPort());
      std::fflush(stdout);
   }
}

// A line to a server on this machine.
class Line {
public:
   explicit Line(int port) : fd(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
      sockaddr_in const address{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}};
      int const on = 1;
      // Without this a small request could be held back until earlier data is acknowledged, and
      // the wait would be measured too.
      setsockopt(fd, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
      Require(connect(fd, reinterpret_cast<sockaddr const*>(&address), sizeof address) == 0,
              "no connection");
   }
   // A copy would close the same descriptor a second time.
   Line(Line const&) = delete;
   ~Line() { close(fd); }

   void Send(std::string_view text) const {
      Require(write(fd, text.data(), text.size()) > 0, "write");
   }
   // One read stands for one answer; the content is ignored.
   void Receive() const {
      char answer[1024];
      Require(read(fd, answer, sizeof answer) > 0, "no answer");
   }
   void Ask(std::string_view text) const {
      Send(text);
      Receive();
   }

   int const fd;
};

using Lines = std::vector<std::unique_ptr<Line>>;

// Each line waits for the answer to its first words before the next one opens, so the other side
// has dealt with all of them on return.
Lines OpenLines(int count, int port, std::string_view firstWords) {
   Lines lines;
   while (count-- > 0) lines.emplace_back(new Line(port))->Ask(firstWords);
   return lines;
}

// Runs this program again as a child whose standard input and output are one end of a socket pair.
// Orders go out and the port comes back over the other end.
class Publisher {
public:
   Publisher(char* configuration, int values) {
      int ends[2];
      // Close-on-exec matters here: if a child kept a copy of the parent's end, closing that end
      // would not end its input, and the destructor would wait forever. The copies that dup2 makes
      // do not carry the flag, so they survive.
      Require(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) == 0, "socketpair");
      if ((_process = fork()) == 0) {
         // Binds only the publisher to the first four processors; the mask stays in force across
         // execl.
         cpu_set_t processors{};
         for (int index = 0; index < 4; ++index) CPU_SET(index, &processors);
         sched_setaffinity(0, sizeof processors, &processors);
         for (int standard : {0, 1}) dup2(ends[1], standard);
         // One argument after the name makes main choose RunPublisher.
         execl("/proc/self/exe", "peers", configuration, nullptr);
         _exit(1);
      }
      // With this copy still open, the read below would hang instead of reporting the end if the
      // child died.
      close(ends[1]);
      _orders = ends[0];
      dprintf(_orders, "f%d\n", values);
      char answer[16] = "";
      // Blocks until the child has set all its values. The byte left out of the read keeps the
      // text terminated for atoi.
      Require(read(_orders, answer, sizeof answer - 1) > 0, "no publisher");
      port = std::atoi(answer);
   }
   ~Publisher() {
      // Must come before waitpid, since the end of its input is what makes the child leave.
      close(_orders);
      waitpid(_process, nullptr, 0);
   }

   void CommitTime() const { dprintf(_orders, "t0\n"); }

   // The field is named with its colon, as in "VmRSS:". A field that is not found gives 0.
   long Status(std::string const& field) const {
      std::ifstream status("/proc/" + std::to_string(_process) + "/status");
      for (std::string word; status >> word && word != field;) continue;
      long value = 0;
      status >> value;
      return value;
   }

   int port;

private:
   pid_t _process;
   int _orders;
};

// A database of its own, with the publisher's /data/ at /copy/.
struct Subscriber {
   explicit Subscriber(Publisher const& publisher) {
      CheckQudbResult(QudbDeclaration(service->GetQudbDb()).Tuple("copy").Finish());
      Ref<System::TCPClientSocket> socket;
      System::GetSystemFactory()->CreateTCPClientSocket(socket);
      socket->Connect("127.0.0.1", publisher.port);
      std::string const connection = service->Connect(socket.Get(), 0);
      // Only the mount is timed; the connection already stands.
      mountTime = Time([&] { service->Mount(connection, "/data/", "/copy/"); });
      service->CreateCallbackCtx(callbacks);
   }
   ~Subscriber() { service->Exit(); }

   double MedianWrite(int values) const {
      QudbContext const context(service->GetQudbDb());
      return Median(10000, [&](int round) {
         // 7919 is prime and shares no factor with the sizes used, so the writes jump about: with
         // 10,000 values the first are 0, 7919 and 5838, and 10,000 rounds touch each once. The
         // path is built outside the timed part.
         std::string const path = Item("/copy/", round * 7919 % values);
         return Time([&] { CheckQudbResult(Qudb_SetInt(context.Get(), path.c_str(), -round)); });
      });
   }

   Ref<Qudb::QudbSvc> const service = NewService();
   Ref<Qudb::CallbackCtx> callbacks;
   int64_t mountTime;
};

// Notes when the last of some receivers has a message.
struct Arrivals {
   void Note() {
      // The count is never reset: with 50 receivers the 50th, 100th and 150th note each end a
      // round. This holds only if the next message is sent after Await has returned.
      if (++count % receivers != 0) return;
      time = Now();
      // Releasing after the store makes the plain time field visible to the thread that acquires.
      all.release();
   }
   int64_t Await() {
      all.acquire();
      return time;
   }

   int const receivers;
   std::atomic<int> count = 0;
   int64_t time = 0;
   std::counting_semaphore<> all{0};
};

constexpr int kNotices = 2000;

double OurNotice(Publisher const& publisher, int receivers) {
   Arrivals arrivals{receivers};
   std::atomic<int64_t> start;
   // Declared after the arrivals and the start so that it is destroyed first, because the
   // callbacks refer to both.
   std::vector<std::unique_ptr<Subscriber>> subscribers;
   while (std::ssize(subscribers) < receivers) {
      subscribers.emplace_back(new Subscriber(publisher))
         ->callbacks->RegisterCallback("/copy/time/", QUDB_CB_WANT_UPDATES,
                                       [&](QudbUpdateInfo* update) {
                                          // Counting anything but a set would let the arrivals run
                                          // ahead of the commits.
                                          if (update->action != QUDB_OP_SET) return;
                                          // Stored before the note, so it is in place when Await
                                          // returns. All receivers store the same value, but
                                          // perhaps at the same time, hence the atomic.
                                          start = std::stoll(update->value);
                                          arrivals.Note();
                                       });
   }
   return Median(kNotices, [&](int) {
      publisher.CommitTime();
      int64_t const end = arrivals.Await();
      return end - start;
   });
}

// A thread for each receiver, as our subscribers have.
double TheirNotice(int port, int receivers) {
   Arrivals arrivals{receivers};
   // Each subscription is confirmed before the first message is published, so no receiver misses
   // one.
   Lines const lines = OpenLines(receivers, port, "SUBSCRIBE time\r\n");
   std::vector<std::jthread> threads;
   for (auto const& line : lines) {
      threads.emplace_back([&] {
         // Must match the number of rounds in Median below: a thread that expected more messages
         // would never end, and neither would the join.
         for (int round = 0; round < kNotices; ++round) {
            line->Receive();
            arrivals.Note();
         }
      });
   }
   Line const publisher(port);
   return Median(kNotices, [&](int) {
      int64_t const start = Now();
      publisher.Ask("PUBLISH time 1234567890123\r\n");
      return arrivals.Await() - start;
   });
}

// The limit is only printed, not enforced.
void Compare(char const* title, double ours, double theirs, int limit) {
   std::printf("%-25s %7.1f us; redis %7.1f us; ratio %.2f (at most %d)\n", title, ours, theirs,
               ours / theirs, limit);
}

void RunClients(char* configuration, int redisPort) {
   {
      Publisher const publisher(configuration, 1);
      Line const redis(redisPort);
      Compare("write", Subscriber(publisher).MedianWrite(1),
              Median(10000, [&](int) { return Time([&] { redis.Ask("SET item 12345\r\n"); }); }),
              4);
      Compare("change to 1 subscriber", OurNotice(publisher, 1), TheirNotice(redisPort, 1), 6);
      Compare("change to 50 subscribers", OurNotice(publisher, 50), TheirNotice(redisPort, 50), 4);
   }
   for (int values : {10'000, 1'000'000}) {
      Publisher const publisher(configuration, values);
      Subscriber const subscriber(publisher);
      std::printf("%7d values: mount %.3f s, %.2f us for each; write %.1f us\n", values,
                  subscriber.mountTime / 1e9, subscriber.mountTime / 1e3 / values,
                  subscriber.MedianWrite(values));
   }

   // The suffix keeps the zero byte at the end, which a view made from a plain pointer would lose.
   constexpr auto kGreeting = "7 VERSION1 \n1 11 21 \n1 \n\0"sv;
   Publisher const publisher(configuration, 1);
   // A few peers come first so that whatever the first connections alone make the publisher
   // allocate is not charged to the thousand.
   Lines const first = OpenLines(20, publisher.port, kGreeting);
   long const memory = publisher.Status("VmRSS:"), threads = publisher.Status("Threads:");
   Lines const idle = OpenLines(1000, publisher.port, kGreeting);
   // VmRSS is in kilobytes, so a growth of 30,000 over the thousand peers prints as 30.0.
   std::printf("1000 idle peers: %.1f KB each (at most 64), %ld more threads\n",
               (publisher.Status("VmRSS:") - memory) / 1000.0,
               publisher.Status("Threads:") - threads);
}

}

int main(int argc, char** argv) try {
   // Into a pipe or file, output would otherwise be held in a buffer, and _exit below does not
   // flush it.
   std::setvbuf(stdout, nullptr, _IOLBF, 0);
   // Passes on the program name and the configuration, but not the Redis port.
   Service::InitApp(2, argv, MakeRef<Service::AppInfo>("peers", "1.0.0", 1));
   argc == 3 ? RunClients(argv[1], std::atoi(argv[2])) : RunPublisher();
   _exit(0);
} catch (QudbError const& error) {
   std::fprintf(stderr, "%s\n", error.GetFullDescription().c_str());
   _exit(1);
}
