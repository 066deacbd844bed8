#include "proxy/requestText.h"

#include <algorithm>
#include <vector>

#include <tavrik/http/url.h>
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

// The empty ones too.
static std::vector<std::string> Split(std::string_view path) {
   std::vector<std::string> segments;
   for (size_t start = path.starts_with('/'); start <= path.size();)
      start += segments.emplace_back(path.substr(start, path.find('/', start) - start)).size() + 1;
   return segments;
}

// An encoded slash separates nothing here.
static std::vector<std::string> SplitAndDecode(std::string_view path) {
   std::vector<std::string> segments = Split(path);
   for (std::string& segment : segments) {
      std::string const decoded = URLPathDecode(segment);
      if (decoded.find('/') == decoded.npos) segment = decoded;
   }
   return segments;
}

static std::string Resolve(std::vector<std::string> const& segments, bool mergesSlashes) {
   std::string resolved;
   for (std::string const& segment : segments) {
      if (segment == "..")
         resolved.resize(resolved.empty() ? 0 : resolved.rfind('/'));
      else if (segment != "." && !(mergesSlashes && segment.empty()))
         resolved += '/' + segment;
   }
   return resolved;
}

std::set<std::string> ResolveParentSegments(std::string_view path) {
   path = path.substr(0, path.find('?'));
   if (URLPathDecode(path).find("..") == path.npos) return {};

   std::set<std::string> readings;
   for (size_t end : std::set{path.find_first_of("# \t"), path.find('#'), path.npos}) {
      std::string_view const sent = path.substr(0, end);
      for (auto const& segments : {Split(URLPathDecode(sent)), SplitAndDecode(sent)}) {
         if (std::ranges::find(segments, "..") == segments.end()) continue;
         readings.insert({Resolve(segments, true), Resolve(segments, false)});
      }
   }
   return readings;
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
