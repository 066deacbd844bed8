#include "proxy/requestText.h"

#include <algorithm>

#include <tavrik/stringUtil.h>

#include "http/http/headFraming.h"
#include "http/http/headText.h"
#include "main/logger/loggedText.h"

namespace Tavrik::Http {

std::string GetHostFromHeader(std::string_view head) {
   std::string_view host = FindFieldInHead(head, "Host").value_or("");
   host.remove_prefix(std::min(host.find_first_not_of(':'), host.size()));
   host = host.substr(0, host.find(':', host.starts_with('[') ? host.find(']') : 0));
   return StringUtil::ToLower(std::string(host));
}

static bool IsSecret(std::string_view name) {
   return EqualIgnoringCase(name, "Authorization") ||
          EqualIgnoringCase(name, "Proxy-Authorization") || EqualIgnoringCase(name, "Cookie");
}

std::string LoggedHead(std::string_view head) {
   std::string text = LoggedText(std::string(TakeLine(head))) + "\r\n";
   while (!head.empty()) {
      FieldText const field = TakeField(head);
      text += LoggedText(std::string(field.name));
      if (field.hasColon)
         text +=
            IsSecret(Trimmed(field.name)) ? ": ***" : ':' + LoggedText(std::string(field.value));
      text += "\r\n";
   }
   return text;
}

}
