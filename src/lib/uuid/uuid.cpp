#include <tavrik/lib/uuid.h>

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <memory>
#include <string>
#include <utility>

#include <tavrik/lib/config.h>
#include <tavrik/lib/digest.h>
#include <tavrik/lib/hostInfo.h>
#include <tavrik/lib/log.h>
#include <tavrik/lib/random.h>
#include <tavrik/lib/str.h>
#include <tavrik/lib/util.h>

#include "lib/misc/heapText.h"
#include "lib/string/number32.h"
#include "lib/uuid/firmwareTable.h"
#include "lib/uuid/hostUuid.h"
#include "posix/descriptor.h"

using namespace Tavrik::Lib;

namespace {

// The first bytes tell how an identifier was made.
uint8_t constexpr kRandom = 'R';
uint8_t constexpr kRandomOfServer = 'P';
uint8_t constexpr kLocation[] = {'Q', 'U'};

size_t constexpr kGroupSize = 8;

std::string ToText(UuidBytes const& id) {
   std::string text;
   text.reserve(3 * id.size());
   for (size_t i = 0; i < id.size(); ++i) {
      if (i > 0) text += i == kGroupSize ? '-' : ' ';
      for (int digit : {id[i] >> 4, id[i] & 15}) text += "0123456789abcdef"[digit];
   }
   return text;
}

std::optional<std::string> FirmwareUuid() {
   if (!Preference_GetBool(true, "uuid.getHostUuid")) return {};
   // Machines without an old BIOS have no table where the memory is searched.
   if (auto const id = ReadTableUuid("/sys/firmware/dmi/tables/DMI")) return ToText(*id);
   if (auto const id = ReadMemoryUuid("/dev/mem")) return ToText(*id);
   return {};
}

// Once it is known.
constinit std::atomic<std::string const*> sHostUuid = nullptr;

std::string const& Keep(std::string text) {
   auto found = std::make_unique<std::string const>(std::move(text));
   std::string const* known = nullptr;
   return sHostUuid.compare_exchange_strong(known, found.get()) ? *found.release() : *known;
}

std::string HostUuid() {
   if (std::string const* known = sHostUuid) return *known;
   if (auto text = FirmwareUuid()) return Keep(std::move(*text));
   unsigned const id = gethostid();
   char text[9];
   snprintf(text, sizeof text, "%08x", id);
   // Nothing can be found out without a free descriptor. The next use tries again.
   bool const isFinal =
      id != 0 || Tavrik::System::Descriptor(open("/", O_PATH | O_CLOEXEC)).IsOpen();
   return isFinal ? Keep(text) : text;
}

UuidBytes Hash(std::string const& text) {
   SHA1Context context;
   uint8_t digest[20];
   SHA1Init(&context);
   SHA1Update(&context, text.data(), uint32_t(text.size()));
   SHA1Final(digest, &context);
   UuidBytes id;
   std::copy_n(digest, id.size(), id.begin());
   return id;
}

std::optional<UuidBytes> RandomId() {
   char random[16];
   if (!Random_Crypto(sizeof random, random)) return {};
   int64_t now;
   Hostinfo_GetTimeOfDay(&now);
   return Hash(HostUuid() + std::string(reinterpret_cast<char const*>(&now), sizeof now) +
               std::string(random, sizeof random));
}

}

void Tavrik::Lib::LearnHostUuid() {
   if (sHostUuid) return;
   if (auto text = FirmwareUuid()) Keep(std::move(*text));
}

char* UUID_GetHostUUID() {
   return NewText(HostUuid());
}

char* UUID_Create(char const* path, Bool useCanonicalPath) {
   HeapText const canonical(useCanonicalPath ? Util_GetCanonicalPath(path) : nullptr);
   if (canonical) {
      path = canonical.get();
      Log("UUID: canonical path is %s\n", path);
   } else if (useCanonicalPath) {
      Log("UUID: couldn't get canonical path\n");
   }
   UuidBytes id = Hash(HostUuid() + path);
   std::copy(std::begin(kLocation), std::end(kLocation), id.begin());
   std::string const text = ToText(id);
   Log("UUID: location-UUID is %s\n", text.c_str());
   return NewText(text);
}

char* UUID_CreateRandom() {
   auto id = RandomId();
   if (!id) return nullptr;
   (*id)[0] = kRandom;
   return NewText(ToText(*id));
}

char* UUID_CreateRandomOrvStyle(uint8_t serverId) {
   auto id = RandomId();
   if (!id) return nullptr;
   (*id)[0] = kRandomOfServer;
   (*id)[1] = serverId;
   return NewText(ToText(*id));
}

Bool UUID_IsUUIDGeneratedByThatOrvd(uint8_t const* id, uint8_t serverId) {
   return id[0] == kRandomOfServer && id[1] == serverId;
}

char* UUID_ConvertToText(uint8_t const* id) {
   UuidBytes bytes;
   std::copy_n(id, bytes.size(), bytes.begin());
   return NewText(ToText(bytes));
}

Bool UUID_ConvertToBin(uint8_t* id, char const* text) {
   if (!text) return false;
   UuidBytes bytes;
   for (size_t i = 0; i < bytes.size(); ++i) {
      if (i == kGroupSize && *text++ != '-') return false;
      auto const number = ParseNumber32<uint32_t>(text, 16);
      if (number.end == text || number.value > 0xff) return false;
      bytes[i] = uint8_t(number.value);
      text = number.end;
   }
   std::copy(bytes.begin(), bytes.end(), id);
   return true;
}

char* UUID_PackText(char const* text, char* buffer, size_t size) {
   UuidBytes id;
   if (!UUID_ConvertToBin(id.data(), text)) return nullptr;
   // The buffer may be the text.
   Str_Snprintf(buffer, size,
                "%02x%02x%02x%02x-%02x%02x-%02x%02x-%02x%02x-%02x%02x%02x%02x%02x%02x", id[0],
                id[1], id[2], id[3], id[4], id[5], id[6], id[7], id[8], id[9], id[10], id[11],
                id[12], id[13], id[14], id[15]);
   return buffer;
}
