/*
 * Renders a settings tree as one line that tests can compare, visiting children recursively in the
 * order GetChildren lists them.
 */
#pragma once

#include <string>
#include <vector>

#include <tavrik/service/config.h>

namespace Tavrik::Service {

// For tests: everything below a view in one line, "a=1 b{c=2}".
inline std::string SettingsText(Ref<Config::View> const& view) {
   std::vector<std::string> names;
   view->GetChildren("", &names);
   std::string text;
   for (auto const& name : names) {
      Ref<Config::View> child;
      view->GetView(name, child);
      std::string value;
      text += text.empty() ? name : " " + name;
      // A node with an empty value shows as "a=", one without a value as "a".
      if (child->Get("", &value)) text += "=" + value;
      if (std::string below = SettingsText(child); !below.empty()) text += "{" + below + "}";
   }
   return text;
}

inline std::string SettingsText(Ref<Config> const& config) {
   Ref<Config::View> all;
   config->GetMainView(all);
   return SettingsText(all);
}

}
