/*
 * Wraps the C layer's host name and UUID calls: a missing host name or host UUID becomes an empty
 * string, while failing to generate a new UUID ends in PanicExit.
 */
#include <tavrik/system/hostIdentity.h>

#include <tavrik/assert.h>
#include <tavrik/lib/hostInfo.h>
#include <tavrik/lib/uuid.h>
#include <tavrik/stringUtil.h>

#include "lib/misc/heapText.h"

namespace Tavrik {

using Lib::HeapText;

std::string System::GetHostName() {
   char const* const name = Hostinfo_NameGet();
   return name ? name : "";
}

std::string System::GetHostUuid() {
   HeapText const id(UUID_GetHostUUID());
   return id ? id.get() : "";
}

std::string StringUtil::GenerateUuid() {
   HeapText const id(UUID_CreateRandom());
   // Packs in place: source and destination are one buffer, whose size includes the terminating
   // zero.
   if (!id || !UUID_PackText(id.get(), id.get(), strlen(id.get()) + 1)) {
      PanicExit(std::string("Unexpected failure to generate uuid"));
   }
   return id.get();
}

}
