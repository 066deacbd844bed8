#include <tavrik/lib/url.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>

#include <tavrik/lib/str.h>

#include "lib/misc/heapText.h"

using namespace Tavrik::Lib;

namespace {

char const* const kNames[] = {"sn", "logFile", "coreLocation"};
char* values[std::size(kNames)];

unsigned constexpr kIds[] = {1,  2,   3,   4,   5,   6,  7,  8,  9,   10,  11, 12,
                             17, 18,  19,  26,  27,  28, 33, 34, 35,  80,  81, 43,
                             46, 143, 131, 144, 132, 97, 98, 99, 100, 151, 152};

// Only this page takes parameters: the log file and the core file's place.
unsigned constexpr kCoreDumpId = 8;
bool TakesParameter(unsigned id, size_t parameter) {
   return id == kCoreDumpId && parameter > 0;
}

bool IsAsciiAlphanumeric(char c) {
   return ('a' <= c && c <= 'z') || ('A' <= c && c <= 'Z') || ('0' <= c && c <= '9');
}

}

void URL_EncodeURL(char const* text, char* target, size_t targetSize) {
   if (targetSize == 0) return;
   char* out = target;
   for (; *text && size_t(out - target) + 4 < targetSize; ++text) {
      if (IsAsciiAlphanumeric(*text)) {
         *out++ = *text;
      } else {
         out += sprintf(out, "%%%02x", uint8_t(*text));
      }
   }
   *out = '\0';
}

char const* URL_SetAppend(unsigned index, char const* value) {
   free(values[index]);
   return values[index] = value ? strdup(value) : nullptr;
}

void URL_Destroy() {
   for (unsigned i = 0; i < std::size(values); ++i) URL_SetAppend(i, nullptr);
}

char* URL_Get(unsigned id, Bool appendParameters) {
   if (std::find(std::begin(kIds), std::end(kIds), id) == std::end(kIds)) return nullptr;
   HeapText link(Str_Asprintf(nullptr, "http://info.zarvel.example/info?id=%u", id));
   for (size_t i = 0; i < std::size(values); ++i) {
      if (!appendParameters || !TakesParameter(id, i) || !values[i]) continue;
      char name[1024];
      char value[1024];
      URL_EncodeURL(kNames[i], name, sizeof name);
      URL_EncodeURL(values[i], value, sizeof value);
      if (link) link.reset(Str_Asprintf(nullptr, "%s&%s=%s", link.get(), name, value));
   }
   return link.release();
}
