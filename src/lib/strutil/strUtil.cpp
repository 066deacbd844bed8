/*
 * Cuts a text into tokens and reads tokens as 32-bit or 64-bit integers. The caller keeps an index
 * that each token call moves on, so repeated calls walk through one text.
 */
#include <tavrik/lib/strUtil.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "lib/misc/fatal.h"
#include "lib/misc/heapText.h"
#include "lib/string/number32.h"

using namespace Tavrik::Lib;

char* StrUtil_GetNextToken(unsigned* index, char const* text, char const* delimiters) {
   *index += strspn(text + *index, delimiters);
   char const* start = text + *index;
   // Nothing but delimiters was left: the index now stands on the terminator, so another call
   // gives null again.
   if (!*start) return nullptr;
   size_t length = strcspn(start, delimiters);
   *index += length;
   char* token = strndup(start, length);
   if (!token) PanicMemAlloc();
   return token;
}

int32_t StrUtil_StrToInt(Bool* ok, char const* text) {
   auto number = ParseNumber32<int32_t>(text, 0);
   *ok = number.inRange && !*number.end;
   return number.value;
}

int32_t StrUtil_GetNextIntToken(Bool* ok, unsigned* index, char const* text,
                                char const* delimiters) {
   HeapText token(StrUtil_GetNextToken(index, text, delimiters));
   if (token) return StrUtil_StrToInt(ok, token.get());
   *ok = false;
   return 0;
}

Bool StrUtil_StrToInt64(int64_t* value, char const* text) {
   char* end;
   // A successful strtoll leaves errno alone, so an old ERANGE would look like an overflow.
   errno = 0;
   *value = strtoll(text, &end, 0);
   return errno != ERANGE && !*end;
}

Bool StrUtil_GetNextInt64Token(int64_t* value, unsigned* index, char const* text,
                               char const* delimiters) {
   HeapText token(StrUtil_GetNextToken(index, text, delimiters));
   // Without a token the value stays as it was.
   return token && StrUtil_StrToInt64(value, token.get());
}
