#include "lib/user/messageLocale.h"

#include <langinfo.h>
#include <strings.h>

#include <clocale>
#include <string>

#include <tavrik/lib/hostInfo.h>
#include <tavrik/lib/log.h>

namespace Tavrik::Lib {

char const* CatalogueLanguage(char const* localeName) {
   static constexpr struct {
      char const* language;
      char const* localeNames[2];
   } kLanguages[] = {{"ja", {"ja", "ja_JP"}}};
   for (auto const& row : kLanguages) {
      for (char const* name : row.localeNames) {
         if (strcasecmp(localeName, name) == 0) return row.language;
      }
   }
   return nullptr;
}

}

namespace {

bool IsNeutral(std::string const& localeName) {
   return localeName == "C" || localeName == "POSIX";
}

// Empty when the environment names no installed locale. The process's own locale stays: other
// threads use it.
std::string EnvironmentLocale() {
   locale_t const locale = newlocale(LC_MESSAGES_MASK, "", nullptr);
   if (!locale) return {};
   std::string const name = nl_langinfo_l(NL_LOCALE_NAME(LC_MESSAGES), locale);
   freelocale(locale);
   return name;
}

}

char const* Locale_GetUserLanguage() {
   std::string name = nl_langinfo(NL_LOCALE_NAME(LC_MESSAGES));
   if (name.empty()) {
      Log("LOCALE cannot get initial locale.\n");
      return nullptr;
   }
   if (IsNeutral(name)) {
      name = EnvironmentLocale();
      if (name.empty()) Log("LOCALE cannot set default locale.\n");
      if (name.empty() || IsNeutral(name)) return nullptr;
   }
   char const* const language = Tavrik::Lib::CatalogueLanguage(name.c_str());
   Log("LOCALE %s -> %s\n", name.c_str(), language ? language : "NULL");
   return language;
}
