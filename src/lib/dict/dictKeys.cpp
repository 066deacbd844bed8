#include <tavrik/lib/log.h>

#include "lib/dict/dictionary.h"

Bool Dictionary_IsEncrypted(Dictionary const* dict) {
   return dict->keySafe || (Dictionary_IsDefined(dict, "encryption.data") &&
                            Dictionary_IsDefined(dict, "encryption.keySafe"));
}

KeySafe* Dictionary_GetKeySafe(Dictionary const* dict) {
   return dict->keySafe;
}

Bool Dictionary_Unlock(Dictionary* dict, KeyLocatorState*, KeySafeUserRing*, int) {
   if (dict->keySafe || Dictionary_NotSet(dict, "encryption.keySafe")) return true;
   Warning("Dictionary_Unlock: this build cannot unlock encrypted dictionaries.\n");
   return false;
}

Bool Dictionary_LoadAndUnlock(Dictionary* dict, char const* path, KeyLocatorState* locatorState,
                              KeySafeUserRing* userRing, int level) {
   return Dictionary_Load(dict, path, level) &&
          Dictionary_Unlock(dict, locatorState, userRing, level);
}
