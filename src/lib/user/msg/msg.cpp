/*
 * Brings messages, questions, hints and progress to the host program's callbacks, or to the stdio
 * ones until it sets its own. Posts and questions add their text to what the thread has pending,
 * log it all, take it and show it as one text, while hints and progress leave pending messages
 * alone. Configuration can answer a question or hold back a message before a callback sees it.
 * Callbacks are copied under a mutex and run outside it, so they may call these functions
 * themselves.
 */
#include <tavrik/lib/msg.h>

#include <strings.h>

#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include <tavrik/lib/config.h>
#include <tavrik/lib/log.h>

#include "lib/misc/heapText.h"
#include "lib/user/msg/messageText.h"
#include "lib/user/msg/pendingMessages.h"
#include "lib/user/msg/stdioCallbacks.h"

using namespace Tavrik::Lib;

namespace {

char constexpr kYes[] = "@&!*@*@(button.yes)Yes";
char constexpr kNo[] = "@&!*@*@(button.no)No";
char constexpr kOk[] = "@&!*@*@(button.ok)OK";
char constexpr kRetry[] = "@&!*@*@(button.retry)Retry";
char constexpr kCancel[] = "@&!*@*@(button.cancel)Cancel";
char constexpr kAbort[] = "@&!*@*@(button.abort)Abort";

}

// The position in a list is the answer's number and the null ends it, so reordering buttons
// changes what callers get back.
char const* const Msg_YesNoButtons[] = {kYes, kNo, nullptr};
char const* const Msg_OKButtons[] = {kOk, nullptr};
char const* const Msg_RetryCancelButtons[] = {kRetry, kCancel, nullptr};
char const* const Msg_OKCancelButtons[] = {kOk, kCancel, nullptr};
char const* const Msg_RetryAbortButtons[] = {kRetry, kAbort, nullptr};

namespace {

constinit std::mutex callbackMutex;
// Empty until a host program sets its own.
constinit std::optional<MsgCallbackList> hostCallbacks;

MsgCallbackList Callbacks() {
   std::lock_guard guard(callbackMutex);
   return hostCallbacks ? *hostCallbacks : kStdioCallbacks;
}

bool AnswersItself() {
   return Config_GetBool(false, "msg.autoAnswer");
}

// "msg.autoAnswer" holds back errors too, "msg.noOK" everything but errors. The latter leaves a
// warning instead, unless that is switched off as well.
bool IsShown(int type, char const* text) {
   if (AnswersItself()) return false;
   if (type == MsgError || !Config_GetBool(false, "msg.noOK")) return true;
   if (!Config_GetBool(false, "msg.noOKnoWarning")) Warning("MSG: %s\n", text);
   return false;
}

// An answer that needs no user.
std::optional<int> ConfiguredAnswer(char const* const* buttons, int defaultAnswer, char const* id) {
   // With "answer.msg.ask" set to "no", the yes/no buttons give 1 in any language, since the
   // English texts are compared. An answer that fits no button is ignored.
   if (HeapText const answer(Config_GetString(nullptr, "answer.%s", id)); answer) {
      for (int i = 0; buttons[i]; ++i) {
         if (Msg_CompareAnswer(buttons, i, answer.get()) != 0) continue;
         Log("MsgIsQuestionAnswered: Using config default '%s' as the answer for '%s'\n",
             answer.get(), id);
         return i;
      }
   }
   if (!AnswersItself()) return {};
   Log("MsgIsQuestionAnswered: Using builtin default '%s' as the answer for '%s'\n",
       MsgLookUp(buttons[defaultAnswer]).c_str(), id);
   return defaultAnswer;
}

int Ask(char const* const* buttons, int defaultAnswer, char const* id, char const* text) {
   size_t constexpr kMaxButtons = 9;
   std::vector<std::string> texts;
   // Buttons after the ninth are not offered.
   for (; *buttons && texts.size() < kMaxButtons; ++buttons) texts.push_back(MsgLookUp(*buttons));
   // The pointers are taken once all texts are in place: a vector that grows moves its strings,
   // and pointers into short ones would dangle.
   std::vector<char const*> names;
   for (auto const& name : texts) names.push_back(name.c_str());
   names.push_back(nullptr);
   return Callbacks().question(names.data(), defaultAnswer, id, text);
}

}

void Msg_GetCallback(MsgCallbackList* callbacks) {
   *callbacks = Callbacks();
}

void Msg_SetCallback(MsgCallbackList const* callbacks) {
   std::lock_guard guard(callbackMutex);
   hostCallbacks = *callbacks;
}

// Returns 0 for a match, as strcasecmp does.
int Msg_CompareAnswer(char const* const* buttons, int index, char const* answer) {
   return strcasecmp(EnglishText(buttons[index]), answer);
}

void Msg_Post(int type, char const* idString, ...) {
   va_list arguments;
   va_start(arguments, idString);
   MsgAppendMessage(idString, arguments);
   va_end(arguments);
   LogPendingMessages(std::string("Msg_Post: ") + EnglishText(MessageTitle(type)));
   // Taken even if nothing is shown, and before the callback runs, so this text can't appear a
   // second time in a later message.
   std::string const text = TakePendingMessages();
   if (IsShown(type, text.c_str())) {
      Callbacks().post(type, MessageId(idString).c_str(), text.c_str());
   }
}

int Msg_Question(char const* const* buttons, int defaultAnswer, char const* idString, ...) {
   va_list arguments;
   va_start(arguments, idString);
   MsgAppendMessage(idString, arguments);
   va_end(arguments);
   LogPendingMessages("Msg_Question:");
   // Comes before the configured answer, so a question that no user sees clears what was pending
   // too.
   std::string const text = TakePendingMessages();
   std::string const id = MessageId(idString);
   auto const configured = ConfiguredAnswer(buttons, defaultAnswer, id.c_str());
   int const reply =
      configured ? *configured : Ask(buttons, defaultAnswer, id.c_str(), text.c_str());
   Log("Msg_Question: %s reply=%d\n", id.c_str(), reply);
   return reply;
}

int Msg_Hint(Bool, int hintType, char const* idString, ...) {
   // The log entry below is written in either case and says whether the hint was sent.
   bool const shown = !AnswersItself() && !Config_GetBool(false, "msg.noOK");
   std::string const id = MessageId(idString);
   va_list arguments;
   va_start(arguments, idString);
   Log("Msg_Hint: %s (%ssent)\n%s\n---------------------------------------\n", id.c_str(),
       shown ? "" : "not ", FormatEnglish(idString, arguments).c_str());
   va_end(arguments);
   if (!shown) return MsgHintNotShown;

   // FormatEnglish() has used the arguments up, so they are started again for the user's text.
   va_start(arguments, idString);
   std::string const text = FormatLocal(idString, arguments);
   va_end(arguments);
   return Callbacks().hint(hintType, id.c_str(), text.c_str());
}

int Msg_Progress(int percent, Bool cancelButton, char const* idString, ...) {
   auto const progress = Callbacks().progress;
   // With no message, the callback gets a null id and an empty text along with the percentage.
   if (!idString) return progress(nullptr, "", percent, cancelButton);
   va_list arguments;
   va_start(arguments, idString);
   std::string const text = FormatLocal(idString, arguments);
   va_end(arguments);
   return progress(MessageId(idString).c_str(), text.c_str(), percent, cancelButton);
}

int Msg_ProgressScaled(int percent, int opsDone, int opsTotal, Bool cancelButton) {
   if (opsTotal != 0) {
      // These values mark the start and end of one operation, not of the whole, and are dropped.
      if (percent == -1 || percent == 101) return 0;
      // Halfway through the second of 4 operations, low is 25 and high is 50, which gives 25 + 25
      // * 50 / 100 = 37. The products are 64 bits wide so that large counts don't overflow.
      int const low = int(int64_t(opsDone) * 100 / opsTotal);
      int const high = int((int64_t(opsDone) * 100 + 100) / opsTotal);
      percent = low + (high - low) * percent / 100;
   }
   return Msg_Progress(percent, cancelButton, nullptr);
}

void* Msg_LazyProgressStart(char const* idString, ...) {
   auto const start = Callbacks().lazyProgressStart;
   // Lazy progress is optional. Without it the handle is null.
   if (!start) return nullptr;
   va_list arguments;
   va_start(arguments, idString);
   std::string const text = FormatLocal(idString, arguments);
   va_end(arguments);
   return start(MessageId(idString).c_str(), text.c_str());
}

void Msg_LazyProgress(void* handle, int percent) {
   // The callbacks are read anew at each call, so a host should not change them while a handle is
   // in use.
   if (auto const progress = Callbacks().lazyProgress) progress(handle, percent);
}

void Msg_LazyProgressEnd(void* handle) {
   if (auto const end = Callbacks().lazyProgressEnd) end(handle);
}

void Msg_Exit() {
   // This clears the calling thread's messages alone, whereas the rest of the function resets
   // state that all threads share.
   TakePendingMessages();
   UnloadCatalogue();
   MsgSetPostStderrBlock(true);
   std::lock_guard guard(callbackMutex);
   hostCallbacks.reset();
}
