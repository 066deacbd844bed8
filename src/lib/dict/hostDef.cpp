#include "lib/dict/hostDef.h"

#include <sys/stat.h>

#include <tavrik/lib/msg.h>

#include "lib/dict/dictionary.h"
#include "lib/misc/heapText.h"

using namespace Tavrik::Lib;

char const* Tavrik::Lib::hostDefaultsPath = "/etc/zarvel/config";

namespace {

// Values of this level are written back exactly as they were read.
int constexpr kHostLevel = 18;

// A missing file gives an empty dictionary, any other failure null.
std::unique_ptr<Dictionary> HostDefLoadDictionary() {
   auto dict = std::make_unique<Dictionary>();
   if (Dictionary_Load(dict.get(), hostDefaultsPath, kHostLevel)) return dict;
   Msg_Reset(false);
   struct stat status;
   if (stat(hostDefaultsPath, &status) != 0) return dict;
   if (S_ISDIR(status.st_mode)) {
      Warning("Unable to load dictionary because %s is a directory.\n", hostDefaultsPath);
   } else {
      Warning("Unable to load dictionary file %s.\n", hostDefaultsPath);
   }
   return nullptr;
}

bool Set(char const* name, int type, void const* value) {
   auto dict = HostDefLoadDictionary();
   if (!dict) return false;
   Dictionary_Set(dict.get(), value, type, name);
   return HostDef_FreeDictionary(dict.release(), true);
}

}

Bool HostDef_GetBool(Bool defaultValue, char const* name) {
   auto const dict = HostDefLoadDictionary();
   if (!dict) return defaultValue;
   return *static_cast<Bool*>(Dictionary_Get(dict.get(), &defaultValue, DictBool, name));
}

char* HostDef_GetString(char const* defaultValue, char const* name) {
   auto const dict = HostDefLoadDictionary();
   char const* value =
      dict ? *static_cast<char**>(Dictionary_Get(dict.get(), defaultValue, DictString, name))
           : defaultValue;
   return value ? NewText(value) : nullptr;
}

Bool HostDef_SetBool(char const* name, Bool value) {
   return Set(name, DictBool, &value);
}

Bool HostDef_SetString(char const* name, char const* value) {
   return Set(name, DictString, value);
}

Bool HostDef_FreeDictionary(Dictionary* dict, Bool save) {
   std::unique_ptr<Dictionary> const owner(dict);
   if (!save || !Dictionary_NeedSave(dict) || Dictionary_Write(dict, hostDefaultsPath)) return true;
   Warning("Failed to save value because dictionary write failed.\n");
   return false;
}
