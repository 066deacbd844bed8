#include "testPam.h"

#include <cstdlib>

TestPam testPam;

struct Message {
   int style;
   char const* text;
};
struct Response {
   char* text;
   int code;
};
struct Conversation {
   int (*answer)(int count, Message const** messages, Response** responses, void* data);
   void* data;
};

static int Step(std::string const& name, std::string const& arguments) {
   testPam.calls += name + "(" + arguments + ") ";
   auto const result = testPam.results.find(name);
   return result == testPam.results.end() ? 0 : result->second;
}

extern "C" {

int pam_start(char const* service, char const* user, Conversation const* conversation,
              Conversation const** session) {
   *session = conversation;
   return Step("start", std::string(service) + "," + user);
}

int pam_authenticate(Conversation const** session, int) {
   auto const conversation = reinterpret_cast<Conversation const*>(session);
   std::vector<Message> messages;
   std::vector<Message const*> pointers;
   for (int style : testPam.questions) messages.push_back({style, "?"});
   for (Message const& message : messages) pointers.push_back(&message);
   Response* responses = nullptr;
   int const count = int(messages.size());
   int const error = conversation->answer(count, pointers.data(), &responses, conversation->data);
   if (error) return error;
   std::string answers;
   for (int i = 0; i < count; i++) {
      answers += responses[i].text ? responses[i].text : "-";
      std::free(responses[i].text);
   }
   std::free(responses);
   return Step("authenticate", answers);
}

int pam_acct_mgmt(void*, int) {
   return Step("account", "");
}

int pam_setcred(void*, int flags) {
   return Step("credentials", std::to_string(flags));
}

int pam_end(void*, int result) {
   return Step("end", std::to_string(result));
}
}
