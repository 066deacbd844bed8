#include <tavrik/lib/productState.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <utility>

#include <tavrik/lib/escape.h>
#include <tavrik/lib/strUtil.h>

#include "lib/misc/fatal.h"
#include "lib/misc/heapText.h"
#include "lib/string/number32.h"

using namespace Tavrik::Lib;

namespace {

uint32_t constexpr kBuildNumber = 1;
char constexpr kCompany[] = "Zarvel";

char constexpr kEscape = '#';
char constexpr kEnd = ';';

struct Version {
   uint32_t major = 0;
   uint32_t minor = 0;
   uint32_t patch = 0;
};

Version ParseVersion(std::string const& text) {
   if (text == "e.x.p") return {4, 0, 2482};
   Version version;
   sscanf(text.c_str(), "%u.%u.%u", &version.major, &version.minor, &version.patch);
   return version;
}

std::string BuildNumberText(uint32_t number) {
   char text[32];
   snprintf(text, sizeof text, "build-%05u", number);
   return text;
}

struct Product {
   uint32_t product = 0;
   std::string name = "Zarvel Pellmark";
   std::string version = "4.0.0";
   uint32_t buildNumber = kBuildNumber;
   uint64_t capabilities = 0;
};

// Everything is computed when the state is set: readers on many threads only read.
struct State : Product {
   explicit State(Product product = {}) : Product(std::move(product)) {}

   Version numbers = ParseVersion(version);
   std::string buildNumberText = BuildNumberText(buildNumber);
   std::string fullVersion = version + " " + buildNumberText;
   std::string registryPath = std::string("SOFTWARE\\") + kCompany + "\\" + name;
};

State& Current() {
   static State& state = *new State;  // threads may still read it while the process exits
   return state;
}

// One item of the serialised state.
std::string ProductStateEscapeValue(char const* key, std::string const& value) {
   int reserved[256] = {};
   reserved[int(kEscape)] = reserved[int(kEnd)] = 1;
   HeapText escaped(Escape_Do(kEscape, reserved, value.data(), value.size(), nullptr));
   if (!escaped) PanicMemAlloc();
   return std::string(key) + "=" + escaped.get() + kEnd;
}

std::string ProductStateUnescapeValue(std::string const& text) {
   HeapText value(Escape_Undo(kEscape, text.data(), text.size(), nullptr));
   if (!value) PanicMemAlloc();
   return value.get();
}

// Unsigned, so that a mask may use its highest bit.
bool ParseUnsigned(std::string const& text, uint32_t* out) {
   auto number = ParseNumber32<uint32_t>(text.c_str(), 0);
   if (!number.inRange || *number.end) return false;
   *out = number.value;
   return true;
}

bool ParseUnsigned(std::string const& text, uint64_t* out) {
   char* end;
   errno = 0;
   uint64_t number = strtoull(text.c_str(), &end, 0);
   if (errno == ERANGE || *end) return false;
   *out = number;
   return true;
}

// Which field the item was; 0 for an unknown one and for a number that does not parse.
uint32_t ReadItem(std::string const& key, std::string const& value, Product* out) {
   if (key == "product" && ParseUnsigned(value, &out->product)) return ProductStateProduct;
   if (key == "buildnumber" && ParseUnsigned(value, &out->buildNumber)) {
      return ProductStateBuildNumber;
   }
   if (key == "capabilities" && ParseUnsigned(value, &out->capabilities)) {
      return ProductStateCapabilities;
   }
   if (key == "name") {
      out->name = value;
      return ProductStateName;
   }
   if (key == "version") {
      out->version = value;
      return ProductStateVersion;
   }
   return 0;
}

}

void ProductState_Set(uint32_t product, char const* name, char const* version, uint32_t buildNumber,
                      uint64_t capabilities) {
   Product set{.product = product, .buildNumber = buildNumber, .capabilities = capabilities};
   if (name) set.name = name;
   if (version) set.version = version;
   Current() = State(set);
}

void ProductState_Reset() {
   Current() = State();
}

uint32_t ProductState_GetProduct() {
   return Current().product;
}

Bool ProductState_IsProduct(uint64_t mask) {
   return Current().product & mask;
}

char const* ProductState_GetName() {
   return Current().name.c_str();
}

char const* ProductState_GetVersion() {
   return Current().version.c_str();
}

uint32_t ProductState_GetBuildNumber() {
   return Current().buildNumber;
}

uint64_t ProductState_GetCapabilities() {
   return Current().capabilities;
}

char const* ProductState_GetBuildNumberString() {
   return Current().buildNumberText.c_str();
}

char const* ProductState_GetFullVersion() {
   return Current().fullVersion.c_str();
}

char const* ProductState_GetRegistryPath() {
   return Current().registryPath.c_str();
}

void ProductState_GetVersionNumber(uint32_t* major, uint32_t* minor, uint32_t* patch) {
   Version const& numbers = Current().numbers;
   if (major) *major = numbers.major;
   if (minor) *minor = numbers.minor;
   if (patch) *patch = numbers.patch;
}

char* ProductState_Serialize(uint32_t fieldMask) {
   State const& state = Current();
   std::string text;
   auto add = [&](uint32_t field, char const* key, std::string const& value) {
      if (fieldMask & field) text += ProductStateEscapeValue(key, value);
   };
   add(ProductStateProduct, "product", std::to_string(state.product));
   add(ProductStateName, "name", state.name);
   add(ProductStateVersion, "version", state.version);
   add(ProductStateBuildNumber, "buildnumber", std::to_string(state.buildNumber));
   add(ProductStateCapabilities, "capabilities", std::to_string(state.capabilities));
   return NewText(text);
}

uint32_t ProductState_Deserialize(char const* text) {
   Product product = Current();
   uint32_t found = 0;
   unsigned index = 0;
   while (HeapText token{StrUtil_GetNextToken(&index, text, ";")}) {
      std::string item = token.get();
      size_t equals = item.find('=');
      if (equals == item.npos || equals + 1 == item.size()) continue;
      found |= ReadItem(item.substr(0, equals), ProductStateUnescapeValue(item.substr(equals + 1)),
                        &product);
   }
   Current() = State(product);
   return found;
}
