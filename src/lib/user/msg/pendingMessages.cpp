/*
 * Collects what a thread reports until a post, a question or a reset takes it. Each message is
 * formatted twice, in English with its id for the log and in the catalogue's language for the
 * user, and both texts grow and are cleared together. The state belongs to the thread, so it needs
 * no lock, and no other thread can take its messages.
 */
#include "lib/user/msg/pendingMessages.h"

#include <utility>

#include <tavrik/lib/log.h>
#include <tavrik/lib/msg.h>

#include "lib/user/msg/messageText.h"

using namespace Tavrik::Lib;

namespace {

struct PendingMessages {
   std::string local;
   std::string english;
   // Backs the pointer from Msg_GetMessagesAndReset() until the thread's next such call.
   std::string handedOut;
};

// Code that runs at a thread's very end may still report: it gets new ones.
PendingMessages& Pending() {
   // A plain pointer has no destructor, so it can still be read after Owner has run.
   static constinit thread_local PendingMessages* pending = nullptr;
   struct Owner {
      ~Owner() { delete std::exchange(pending, nullptr); }
   };
   if (!pending) {
      static thread_local Owner const owner;
      pending = new PendingMessages;
   }
   return *pending;
}

// Callers who want no messages leave them behind: the oldest go.
void Append(std::string& pending, std::string const& message) {
   size_t constexpr kMaxLength = 64 * 1024;
   if (pending.size() > kMaxLength) {
      // Drops about the older half, up to the end of a line. If no newline follows, npos erases
      // everything.
      size_t const lineEnd = pending.find('\n', kMaxLength / 2);
      pending.erase(0, lineEnd == pending.npos ? lineEnd : lineEnd + 1);
   }
   pending += message;
}

}

namespace Tavrik::Lib {

void MsgAppendMessage(char const* idString, va_list arguments) {
   va_list again;
   // Formatting uses a va_list up, and two texts are made.
   va_copy(again, arguments);
   std::string const english =
      "[" + MessageId(idString) + "] " + FormatEnglish(idString, arguments);
   std::string const local = FormatLocal(idString, again);
   va_end(again);
   Append(Pending().english, english);
   Append(Pending().local, local);
}

void LogPendingMessages(std::string const& heading) {
   PendingMessages const& pending = Pending();
   bool const translated = HasCatalogue();
   Log("%s\n%s%s%s----------------------------------------\n", heading.c_str(),
       pending.english.c_str(), translated ? "[localized] " : "",
       translated ? pending.local.c_str() : "");
}

std::string TakePendingMessages() {
   Pending().english.clear();
   return std::exchange(Pending().local, {});
}

}

void Msg_Append(char const* idString, ...) {
   va_list arguments;
   va_start(arguments, idString);
   MsgAppendMessage(idString, arguments);
   va_end(arguments);
}

Bool Msg_Present() {
   return !Pending().local.empty();
}

char const* Msg_GetMessages() {
   // Valid until the thread appends or takes messages.
   return Pending().local.c_str();
}

char const* Msg_GetMessagesAndReset() {
   std::string messages = TakePendingMessages();
   Pending().handedOut = std::move(messages);
   return Pending().handedOut.c_str();
}

void Msg_Reset(Bool log) {
   if (!Msg_Present()) return;
   if (log) LogPendingMessages("Msg_Reset:");
   TakePendingMessages();
}
