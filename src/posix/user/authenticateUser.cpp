#include <dlfcn.h>

#include <cstdlib>
#include <cstring>
#include <memory>

#include <tavrik/exception.h>
#include <tavrik/finally.h>
#include <tavrik/service/app.h>
#include <tavrik/system/authToken.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/nativeMutex.h>

#include "main/logger/defaultLogger.h"
#include "posix/user/authTokenHelperPosix.h"

namespace Tavrik::System {

namespace {

// What we use of the PAM library, which is loaded only for the first login: neither building nor
// running depends on it.
struct PamMessage {
   int style;
   char const* text;
};
struct PamResponse {
   char* text;
   int code;
};
struct PamConversation {
   int (*answer)(int count, PamMessage const** messages, PamResponse** responses, void* data);
   void* data;
};
enum { PamSuccess = 0, PamConversationError = 19 };
enum { PamPromptEchoOff = 1, PamPromptEchoOn = 2, PamTextInfo = 4 };
constexpr int kPamEstablishCredentials = 2;

struct PamLibrary {
   int (*start)(char const* service, char const* user, PamConversation const*, void** session);
   int (*end)(void* session, int result);
   int (*authenticate)(void* session, int flags);
   int (*setCredentials)(void* session, int flags);
   int (*checkAccount)(void* session, int flags);
};

template <class F>
bool Find(void* library, char const* name, F*& function) {
   function = reinterpret_cast<F*>(dlsym(library, name));
   if (function) return true;
   TAVRIK_LOG(Service::HoldDefaultLogger(), error,
              "PAM library does not contain required function: %1", dlerror());
   return false;
}

// Null when it can't be used; the next login tries again. Under the login lock.
PamLibrary const* LoadPam() {
   static PamLibrary pam;
   static bool isLoaded = false;
   if (isLoaded) return &pam;
   void* const library = dlopen("libpam.so.0", RTLD_LAZY | RTLD_GLOBAL);
   if (!library) {
      TAVRIK_LOG(Service::HoldDefaultLogger(), error, "System PAM libraries are unusable: %1",
                 dlerror());
      return nullptr;
   }
   isLoaded = Find(library, "pam_start", pam.start) && Find(library, "pam_end", pam.end) &&
              Find(library, "pam_authenticate", pam.authenticate) &&
              Find(library, "pam_setcred", pam.setCredentials) &&
              Find(library, "pam_acct_mgmt", pam.checkAccount);
   if (!isLoaded) return nullptr;
   TAVRIK_LOG(Service::HoldDefaultLogger(), info, "PAM symbols loaded.");
   return &pam;
}

// Of the login that is being checked; the caller's texts. Under the login lock.
char const* sUserName = nullptr;
char const* sPassword = nullptr;

struct FreeResponses {
   int count;
   void operator()(PamResponse* responses) const {
      for (int i = 0; i < count; i++) free(responses[i].text);
      free(responses);
   }
};

// False when the question has no answer.
bool Answer(PamMessage const& message, PamResponse& response) {
   char const* text;
   switch (message.style) {
      case PamPromptEchoOff:
         text = sPassword;
         break;
      case PamPromptEchoOn:
         text = sUserName;
         break;
      case PamTextInfo:
         return true;
      default:
         return false;
   }
   response.text = text ? strdup(text) : nullptr;
   return response.text || !text;
}

int AnswerAll(int count, PamMessage const** messages, PamResponse** out, void*) {
   std::unique_ptr<PamResponse, FreeResponses> responses(
      static_cast<PamResponse*>(calloc(count, sizeof(PamResponse))), {count});
   if (!responses) return PamConversationError;
   for (int i = 0; i < count; i++) {
      if (!Answer(*messages[i], responses.get()[i])) return PamConversationError;
   }
   *out = responses.release();  // PAM frees them
   return PamSuccess;
}

bool IsPasswordRight(PamLibrary const& pam, std::string const& service, char const* userName,
                     char const* password) {
   Finally forget([] { sUserName = sPassword = nullptr; });
   sUserName = userName;
   sPassword = password;
   static constexpr PamConversation kConversation = {AnswerAll, nullptr};

   void* session = nullptr;
   int result = pam.start(service.c_str(), userName, &kConversation, &session);
   if (result == PamSuccess) result = pam.authenticate(session, 0);
   if (result == PamSuccess) result = pam.checkAccount(session, 0);
   if (result == PamSuccess) result = pam.setCredentials(session, kPamEstablishCredentials);
   pam.end(session, result);
   return result == PamSuccess;
}

std::string GetPamServiceName() {
   Service::Config* const config = Service::GetApp()->GetConfig();
   if (!config) throw NotInitializedException();
   Ref<Service::Config::View> settings;
   config->GetMainView(settings);
   std::string name = "zarvel-authd";
   settings->Get("tavrik/pamServiceName", &name);
   return name;
}

}

void AuthenticateUser(std::string const& userName, char const* password,
                      Ref<AuthTokenHelper>& token) {
   static auto& lock = *new NativeMutex;
   token.Reset();
   std::string const service = GetPamServiceName();
   Guard guard(lock);
   PamLibrary const* const pam = LoadPam();
   if (!pam || !IsPasswordRight(*pam, service, userName.c_str(), password)) return;
   try {
      token = MakeRef<AuthTokenHelperPosix>(userName);
   } catch (Exception const&) {
      // PAM knows users that the host doesn't: they can't log in.
   }
}

}
