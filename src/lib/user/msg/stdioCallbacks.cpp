/*
 * Talks to the user over the standard streams, for programs without callbacks of their own. Posts
 * go to standard error and may wait for Enter. The others write to standard output, and questions
 * and hints ask for a number until one fits. The end of the input ends any wait and settles a
 * question or hint without the user. The severity titles are also used for the log's headings.
 */
#include "lib/user/msg/stdioCallbacks.h"

#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <mutex>
#include <string>

#include <tavrik/lib/productState.h>

#include "lib/user/msg/messageText.h"
#include "main/lib/installedApp.h"

using namespace Tavrik::Lib;

namespace {

std::atomic<bool> waitForEnter = true;

// False at the end of the input.
bool ReadLine(char (&line)[1024]) {
   return fgets(line, sizeof line, stdin) != nullptr;
}

void PrintHeader(char const* title, char const* text) {
   printf("\n\n%s %s:\n%s\n", ProductState_GetName(), MsgLookUp(title).c_str(), text);
}

void PrintChoice(int number, char const* text) {
   printf("%d) %s\n", number, text);
}

void Prompt(int highest) {
   char* prompt =
      Msg_Format("@&!*@*@(msg.msg.chooseNumber)Please choose a number [0-%d]: ", highest);
   fputs(prompt, stdout);
   free(prompt);
   // The prompt has no newline at its end, so it could stay in the buffer while the program waits.
   fflush(stdout);
}

// Nobody may be there to press it. And an application in a terminal's background would be stopped.
bool MayWaitForEnter() {
   return waitForEnter && isatty(STDIN_FILENO) && !Tavrik::Service::InstalledApp();
}

void MsgStdioPost(int type, char const*, char const* text) {
   // Asked once, so that the prompt and the wait agree even if the setting changes in between.
   bool const wait = MayWaitForEnter();
   std::string const prompt =
      wait ? MsgLookUp("@&!*@*@(msg.msg.pressEnter)Press \"Enter\" to continue...") : "";
   fprintf(stderr, "\n\n%s %s:\n%s\n%s\n", ProductState_GetName(),
           MsgLookUp(MessageTitle(type)).c_str(), text, prompt.c_str());
   while (wait) {
      int const c = getchar();
      if (c == '\n' || c == EOF) return;
   }
}

int MsgStdioQuestion(char const* const* buttons, int defaultAnswer, char const*, char const* text) {
   PrintHeader("@&!*@*@(msg.msg.question)Question", text);
   unsigned count = 0;
   // These texts are translated already, unlike the buttons of a hint.
   for (; buttons[count]; ++count) PrintChoice(int(count), buttons[count]);
   putchar('\n');
   for (char line[1024];;) {
      Prompt(int(count) - 1);
      if (!ReadLine(line)) return defaultAnswer;
      putchar('\n');
      char const* number = line + strspn(line, " \t\r");
      size_t const digits = strspn(number, "0123456789");
      // Blanks may surround the number: " 1 " is taken, "1 x" is not. At least one digit is needed
      // because strtoul returns 0 for "x" too. A number too large for it becomes the highest
      // value, which is not below count.
      bool const alone = digits > 0 && !number[digits + strspn(number + digits, " \t\r\n")];
      unsigned long const answer = strtoul(number, nullptr, 10);
      if (alone && answer < count) return int(answer);
   }
}

int MsgStdioHint(int hintType, char const*, char const* text) {
   // The results serve as positions in Msg_OKCancelButtons, so they must keep the order of that
   // list.
   int const highest = hintType == 1 ? MsgHintCancel : MsgHintOK;
   PrintHeader("@&!*@*@(msg.msg.hint)Hint", text);
   for (int i = 0; i <= highest; ++i) {
      PrintChoice(i, MsgLookUp(Msg_OKCancelButtons[i]).c_str());
   }
   for (char line[1024];;) {
      Prompt(highest);
      // Cancel where it is offered, otherwise OK.
      if (!ReadLine(line)) return highest;
      int answer;
      if (sscanf(line, "%d", &answer) == 1 && 0 <= answer && answer <= highest) return answer;
   }
}

// Keeps one line up to date; a negative percentage brings its text.
int MsgStdioProgress(char const*, char const* text, int percent, Bool) {
   static constinit std::mutex mutex;
   static constinit char current[80] = "";
   std::lock_guard guard(mutex);
   if (percent < 0) snprintf(current, sizeof current, "%s", text);
   char line[sizeof current];
   snprintf(line, sizeof line, "%.*s (%d%%)", 64, current, percent);
   // Returns to the start of the line and pads to 79 columns, so that a shorter text covers the
   // longer one before it.
   printf("\r%-*.*s", 79, 79, line);
   // Above 100 the operation is over, and later output starts on a new line.
   if (percent > 100) putchar('\n');
   fflush(stdout);
   return 0;
}

}

char const* const Msg_Severities[] = {
   "@&!*@*@(msg.msg.info)Information",
   "@&!*@*@(msg.msg.info)Information",
   "@&!*@*@(msg.msg.warning)Warning",
   "@&!*@*@(msg.msg.error)Error",
   "@&!*@*@(msg.msg.configEditor)Configuration editor",
   nullptr,
   nullptr,
   nullptr,
   "@&!*@*@(msg.msg.homePageInfo)Home page info",
};

namespace Tavrik::Lib {

MsgCallbackList const kStdioCallbacks = {
   MsgStdioPost, MsgStdioQuestion, MsgStdioProgress, MsgStdioHint, nullptr, nullptr, nullptr};

char const* MessageTitle(int type) {
   // Types 5 to 7 have no title and, like numbers outside the table, get that of MsgInfo.
   bool const isKnown =
      type >= 0 && size_t(type) < std::size(Msg_Severities) && Msg_Severities[type];
   return Msg_Severities[isKnown ? type : MsgInfo];
}

}

void MsgSetPostStderrBlock(Bool block) {
   waitForEnter = block;
}
