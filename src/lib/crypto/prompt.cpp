#include <poll.h>
#include <stdio_ext.h>
#include <sys/eventfd.h>
#include <termios.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>

#include <tavrik/lib/cryptoPassword.h>
#include <tavrik/lib/log.h>

#include "lib/misc/secret.h"

using namespace Tavrik::Lib;

namespace {

int constexpr kSignals[] = {SIGINT, SIGQUIT, SIGTERM, SIGTSTP};

// While it lives, the signals that would leave the terminal without echo only end the wait for
// input; then they are sent again. Blocking them wouldn't do: any thread may get them.
class DeferredSignals {
public:
   DeferredSignals() {
      // Never closed, since a handler on another thread may still be about to write to it.
      if (_wakeUp < 0) _wakeUp = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
      _caught = 0;
      struct sigaction note = {};
      note.sa_handler = Note;
      note.sa_flags = SA_RESTART;
      for (size_t i = 0; i < std::size(kSignals); ++i) {
         sigaction(kSignals[i], nullptr, &_previous[i]);
         if (_previous[i].sa_handler != SIG_IGN) sigaction(kSignals[i], &note, nullptr);
      }
   }

   ~DeferredSignals() {
      for (size_t i = 0; i < std::size(kSignals); ++i)
         sigaction(kSignals[i], &_previous[i], nullptr);
      for (int signal : kSignals) {
         if (_caught & 1 << signal) kill(getpid(), signal);
      }
   }

   // False when a signal came first.
   bool WaitForInput() {
      pollfd watched[] = {{STDIN_FILENO, POLLIN}, {_wakeUp, POLLIN}};
      while (_caught == 0 && watched[0].revents == 0) {
         if (poll(watched, std::size(watched), -1) < 0 && errno != EINTR) break;
         eventfd_t ignored;
         if (watched[1].revents != 0) eventfd_read(_wakeUp, &ignored);
      }
      return _caught == 0;
   }

   bool OnlySuspends() const { return _caught == 1 << SIGTSTP; }

private:
   static void Note(int signal) {
      int const error = errno;
      _caught |= 1 << signal;
      eventfd_write(_wakeUp, 1);
      errno = error;
   }

   static inline std::atomic<int> _wakeUp = -1;
   static inline std::atomic<int> _caught = 0;  // a bit for each signal
   struct sigaction _previous[std::size(kSignals)];
};

// Discards what was typed ahead.
class EchoOff {
public:
   EchoOff() {
      if (tcgetattr(STDIN_FILENO, &_saved) != 0) {
         Warning("Crypto_GetPassword: couldn't get console attributes");
         return;
      }
      termios mute = _saved;
      mute.c_lflag &= ~ECHO;
      _isOff = tcsetattr(STDIN_FILENO, TCSAFLUSH, &mute) == 0;
      if (!_isOff) {
         Warning("Crypto_GetPassword: couldn't set console attributes");
         return;
      }
      __fpurge(stdin);
      clearerr(stdin);  // or the program could read no more lines after a Ctrl-D
   }

   ~EchoOff() {
      if (_isOff && tcsetattr(STDIN_FILENO, TCSAFLUSH, &_saved) != 0) {
         Warning("Crypto_GetPassword: couldn't reset console attributes");
      }
   }

   explicit operator bool() const { return _isOff; }

private:
   termios _saved;
   bool _isOff = false;
};

void Say(char const* text) {
   fputs(text, stderr);
   fflush(stderr);
}

// Null at the end of the input, or when a signal came first. Waits before every byte: Ctrl-D hands
// over what may be half a line.
SecretText ReadLine(DeferredSignals& signals) {
   Secret line;
   while (signals.WaitForInput()) {
      char next;
      ssize_t const count = TEMP_FAILURE_RETRY(read(STDIN_FILENO, &next, 1));
      if (count < 0 || (count == 0 && line.empty())) break;
      if (count == 1 && next != '\n') {
         line.Append(next);
         continue;
      }
      if (line.View().ends_with('\r')) line.Resize(line.size() - 1);
      return SecretText(line.ReleaseText());
   }
   return nullptr;
}

SecretText ReadPassword(char const* prompt) {
   for (;;) {
      DeferredSignals signals;
      EchoOff const echoOff;
      if (!echoOff) return nullptr;
      if (prompt) Say(prompt);
      SecretText line = ReadLine(signals);
      Say("\n");
      if (line || !signals.OnlySuspends()) return line;
   }
}

}

char* Crypto_GetPassword(char const* prompt, Bool confirm) try {
   for (;;) {
      SecretText first = ReadPassword(prompt);
      if (!confirm || !first || !*first) return first.release();
      SecretText const second = ReadPassword("again: ");
      if (!second) return nullptr;
      if (std::strcmp(first.get(), second.get()) == 0) return first.release();
      Say("no match\n");
   }
} catch (std::bad_alloc const&) {
   return nullptr;
}
