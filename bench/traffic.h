/*
 * Supplies what surrounds a measured server: a higher limit on open files, a thread pool with its
 * logger, and a source of load. Clients sends one request on each connection from its constructor;
 * after that its thread sends the next for each answer read, so load follows the server's speed.
 * The descriptors belong to the caller, who has to keep them open until the Clients object is
 * gone.
 */
#pragma once

#include <sys/epoll.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <thread>
#include <vector>

#include <tavrik/service/logWriter.h>
#include <tavrik/system/systemFactory.h>
#include <tavrik/system/threadPool.h>

// What benchmarks of servers share.
namespace Tavrik {

inline void AllowManyConnections() {
   rlimit files;
   getrlimit(RLIMIT_NOFILE, &files);
   // An unprivileged process may go up to the hard limit, but not beyond.
   files.rlim_cur = files.rlim_max;
   setrlimit(RLIMIT_NOFILE, &files);
}

// A thread pool with the default settings. The scope's thread is enlisted.
class Pool {
public:
   Pool() {
      Ref<StringWriter> log;
      CreateStringWriter(log);
      Ref<Service::Logger> logger;
      Service::CreateLogger(log.Get(), "Bench", nullptr, logger);
      Service::SetDefaultLogger(logger.Get());
      System::GetSystemFactory()->CreateThreadPool(nullptr, _pool);
      _pool->EnlistThisThread();
   }
   ~Pool() {
      // Enlisting concerns the calling thread, so construction and destruction belong on the same
      // one.
      _pool->DelistThisThread();
      _pool->RequestShutdown();
      _pool->WaitShutdown(-1);
   }
   System::ThreadPool* Get() { return _pool.Get(); }
   System::ThreadPool* operator->() { return Get(); }

private:
   Ref<System::ThreadPool> _pool;
};

// Sends a request on each connection whenever the last one was answered.
class Clients {
public:
   explicit Clients(std::vector<int> const& connections) : _epoll(epoll_create1(EPOLL_CLOEXEC)) {
      for (int fd : connections) {
         epoll_event event = {EPOLLIN, {.fd = fd}};
         epoll_ctl(_epoll, EPOLL_CTL_ADD, fd, &event);
         Send(fd);
      }
      // Starts after all sockets are registered and the first requests are sent.
      _thread = std::thread([this] { Run(); });
   }
   ~Clients() {
      _stop = true;
      _thread.join();
      close(_epoll);
   }

   std::atomic<int64_t> answers = 0;

private:
   static void Send(int fd) {
      char const request[100] = {};
      if (write(fd, request, sizeof(request)) < 0) abort();
   }

   void Run() {
      epoll_event events[256];
      char answer[200];
      while (!_stop) {
         int const count = epoll_wait(_epoll, events, std::size(events), 100);
         for (int i = 0; i < count; i++) {
            // One read counts as one answer, so answers should fit into 200 bytes.
            if (read(events[i].data.fd, answer, sizeof(answer)) <= 0) continue;
            answers.fetch_add(1, std::memory_order_relaxed);
            Send(events[i].data.fd);
         }
      }
   }

   int const _epoll;
   std::atomic<bool> _stop = false;
   std::thread _thread;
};

}
