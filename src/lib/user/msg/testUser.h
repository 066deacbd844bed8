#pragma once

#include <string>
#include <vector>

#include <tavrik/lib/msg.h>

#include "main/logger/capturedLog.h"

namespace Tavrik::Lib {

// For tests: takes the place of the user, who reads every message and the log and gives one answer.
struct TestUser {
   Service::CapturedLog log;
   static inline std::vector<std::string> seen;  // "id: text"
   static inline int answer = 0;

   TestUser() {
      MsgCallbackList const callbacks = {Post, Question, Progress, Hint, nullptr, nullptr, nullptr};
      Msg_SetCallback(&callbacks);
      SetDefaultLogger(log.logger.Get());
      seen.clear();
   }

private:
   static int See(char const* id, std::string const& text) {
      seen.push_back((id ? id : "") + (": " + text));
      return answer;
   }
   static void Post(int, char const* id, char const* text) { See(id, text); }
   static int Question(char const* const*, int, char const* id, char const* text) {
      return See(id, text);
   }
   static int Progress(char const* id, char const* text, int percent, Bool) {
      return See(id, text + std::to_string(percent));
   }
   static int Hint(int, char const* id, char const* text) { return See(id, text); }
};

}
