/*
 * Tests Crypto_GetPassword on a pseudo-terminal. Start forks a child that asks for a password with
 * confirmation at the terminal end, while the parent plays the user at the keyboard end: Expect
 * waits for the child's text, Type answers it, and Status collects the exit status. Start has to
 * come first, since the other helpers use the descriptors and the process it sets.
 */
#include <poll.h>
#include <pty.h>
#include <sys/resource.h>
#include <sys/wait.h>

#include <csignal>

#include <gtest/gtest.h>

#include <tavrik/lib/cryptoPassword.h>

namespace {

// A child asks on a terminal of its own, and prints the result there.
struct PasswordPrompt : testing::Test {
   void Start() {
      ASSERT_EQ(openpty(&keyboard, &terminal, nullptr, nullptr, nullptr), 0);
      child = fork();
      if (child != 0) return;
      close(keyboard);
      // The program has read lines up to a Ctrl-D, and will read on.
      if (!freopen("/dev/null", "r", stdin) || getchar() != EOF) _exit(1);
      // dup2 swaps only the descriptor, so stdin keeps the end-of-file mark it got from /dev/null.
      // If the prompt left that mark standing, the child would print [end] instead of its result.
      dup2(terminal, STDIN_FILENO);
      dup2(terminal, STDERR_FILENO);
      char const* password = Crypto_GetPassword("pw: ", true);
      dprintf(terminal, "[%s]", feof(stdin) ? "end" : password ? password : "none");
      _exit(0);
   }

   // Reads no byte past the expected text, so the next call starts where this one stopped. Gives
   // up after 20 seconds without a byte.
   void Expect(std::string const& expected) {
      std::string shown;
      pollfd readable = {keyboard, POLLIN};
      for (char c; shown.size() < expected.size() && poll(&readable, 1, 20'000) == 1 &&
                   read(keyboard, &c, 1) == 1;)
         shown += c;
      EXPECT_EQ(shown, expected);
   }

   void Type(std::string const& text) {
      ASSERT_EQ(write(keyboard, text.data(), text.size()), ssize_t(text.size()));
   }

   bool Echoes() const {
      termios settings;
      return tcgetattr(terminal, &settings) == 0 && settings.c_lflag & ECHO;
   }

   int Status() const {
      int status = -1;
      waitpid(child, &status, 0);
      return status;
   }

   void TearDown() override {
      close(keyboard);
      close(terminal);
   }

   int keyboard, terminal;
   pid_t child;
};

}

TEST_F(PasswordPrompt, AsksUntilTwoEntriesMatchAndShowsNone) {
   Start();
   for (auto [prompt, line] : {std::pair{"pw: ", "one\n"},
                               {"\r\nagain: ", "two\n"},
                               {"\r\nno match\r\npw: ", "three\n"},
                               {"\r\nagain: ", "three\n"}}) {
      Expect(prompt);
      Type(line);
   }
   Expect("\r\n[three]");
   EXPECT_EQ(Status(), 0);
   EXPECT_TRUE(Echoes());
}

TEST_F(PasswordPrompt, TheEndOfInputGivesNone) {
   Start();
   Expect("pw: ");
   Type("\4");
   Expect("\r\n[none]");
   EXPECT_EQ(Status(), 0);
}

TEST_F(PasswordPrompt, ASignalEndsTheProcessWithTheEchoBack) {
   rlimit const noCore = {0, 0};
   setrlimit(RLIMIT_CORE, &noCore);
   // A shell lets its background jobs ignore them.
   for (int signal : {SIGINT, SIGQUIT}) std::signal(signal, SIG_DFL);
   // Ctrl-D after "half" hands over four bytes without a newline, so here the signal has to end a
   // wait in the middle of a line.
   for (auto [typed, signal] : {std::pair{"", SIGTERM}, {"", SIGQUIT}, {"half\4", SIGINT}}) {
      Start();
      Expect("pw: ");
      EXPECT_FALSE(Echoes());
      Type(typed);
      usleep(50'000);  // for the child to read it
      kill(child, signal);
      EXPECT_EQ(WTERMSIG(Status()), signal);
      EXPECT_TRUE(Echoes());
   }
}
