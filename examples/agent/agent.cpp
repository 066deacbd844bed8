// A management agent: it runs until SIGINT or SIGTERM asks it to stop.

#include <csignal>
#include <iostream>
#include <thread>

int main(int argc, char** argv) {
   if (argc != 2) {
      std::cerr << "Usage: " << argv[0] << " configuration-file\n";
      return 2;
   }

   // Blocked before any thread starts, so that every thread inherits it: stopping takes locks,
   // which a signal handler must not do.
   sigset_t stop;
   sigemptyset(&stop);
   sigaddset(&stop, SIGINT);
   sigaddset(&stop, SIGTERM);
   pthread_sigmask(SIG_BLOCK, &stop, nullptr);

   std::thread stopper([&stop] {
      int signal = 0;
      sigwait(&stop, &signal);
   });
   std::cout << "Running, Ctrl-C stops it" << std::endl;
   stopper.join();
}
