/*
 * Small helpers that stand mostly on their own: thinning out of repeated events, lists of strings
 * packed into one text, primes, version numbers, hexadecimal output, and process and thread
 * matters. Strings and arrays handed out are on the heap and belong to the caller.
 */
#include <tavrik/lib/util.h>

#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include <tavrik/lib/escape.h>
#include <tavrik/lib/log.h>

#include "lib/misc/heapText.h"
#include "lib/string/number32.h"
#include "posix/descriptor.h"

using namespace Tavrik::Lib;

namespace {

// Expects an odd number from 3 on. The bound on the divisor keeps its square within 32 bits: 65537
// squared would wrap to 131073 and the loop would run on.
bool IsOddPrime(uint32_t n) {
   uint32_t constexpr kLargestRoot = 65521;  // the largest prime with a 32-bit square
   for (uint32_t divisor = 3; divisor <= kLargestRoot && divisor * divisor <= n; divisor += 2) {
      if (n % divisor == 0) return false;
   }
   return true;
}

// Missing parts count as 0, so "4" equals "4.0.0.0.0". Text without a leading number counts as
// version 1, and whatever follows a part without a dot is ignored.
std::array<int32_t, 5> DottedVersion(char const* text) {
   std::array<int32_t, 5> version{};
   for (int32_t& part : version) {
      auto const number = ParseNumber32<int32_t>(text, 10);
      if (number.end == text) {
         if (&part == version.begin()) part = 1;
         break;
      }
      part = number.value;
      if (*number.end != '.') break;
      text = number.end + 1;
   }
   return version;
}

char constexpr kSeparatorEscape = '#';

}

Bool Util_Init() {
   return true;
}

// Lets through every event below 100, then every 100th, from 10,000 on every 10,000th and from
// 1,000,000 on every 1,000,000th.
Bool Util_Throttle(uint32_t count) {
   if (count < 100) return true;
   if (count < 10'000) return count % 100 == 0;
   return count % (count < 1'000'000 ? 10'000 : 1'000'000) == 0;
}

Bool Util_HasAdminPriv() {
   return geteuid() == 0;
}

char* Util_CombineStrings(char const* const* strings, int count) {
   std::string text;
   // The terminating zero goes along, which tells one empty string, "#00", from no string at all.
   // "a" and "b#" become "a#00b#23#00".
   for (int i = 0; i < count; ++i) text.append(strings[i], strlen(strings[i]) + 1);
   int escaped[256] = {};
   escaped[0] = escaped[int(kSeparatorEscape)] = true;
   char* combined = Escape_Do(kSeparatorEscape, escaped, text.data(), text.size(), nullptr);
   if (!combined) PanicMemAlloc();
   return combined;
}

char** Util_SeparateStrings(char const* combined, int* count) {
   size_t length;
   HeapText const text(Escape_Undo(kSeparatorEscape, combined, strlen(combined), &length));
   if (!text) PanicMemAlloc();
   std::vector<char*> strings;
   // The text holds zeros between the strings, so its length and not its first zero marks the end.
   for (char const* s = text.get(); s < text.get() + length; s += strlen(s) + 1) {
      strings.push_back(NewText(s));
   }
   *count = int(strings.size());
   // The extra entry stays null and ends the array.
   auto const array = static_cast<char**>(calloc(strings.size() + 1, sizeof(char*)));
   if (!array) PanicMemAlloc();
   std::copy(strings.begin(), strings.end(), array);
   return array;
}

// Gives the smallest prime that is not below n. For 24 it starts at 25 and passes 27 to reach 29.
uint32_t Util_GetPrime(uint32_t n) {
   uint32_t constexpr kLargestPrime = 0xfffffffb;
   // Beyond the largest 32-bit prime the search would wrap around.
   if (n > kLargestPrime) NotImplemented();
   if (n <= 2) return 2;
   n |= 1;
   while (!IsOddPrime(n)) n += 2;
   return n;
}

int Util_CompareDotted(char const* version1, char const* version2) {
   auto const a = DottedVersion(version1);
   auto const b = DottedVersion(version2);
   return a < b ? -1 : a > b;
}

Bool Util_Data2Buffer(char* output, size_t outputSize, void const* data, size_t length) {
   if (outputSize == 0) return false;
   auto const bytes = static_cast<uint8_t const*>(data);
   // A byte takes three characters, and one is kept for the final zero: 9 characters hold two
   // bytes.
   size_t const count = std::min((outputSize - 1) / 3, length);
   *output = '\0';
   // Each terminator is overwritten by the next byte's blank.
   for (size_t i = 0; i < count; ++i) snprintf(output + 3 * i, 4, " %02X", bytes[i]);
   return outputSize >= length;
}

void Util_ExitThread(int status) {
   exit(status);
}

// Without exit handlers: another thread may be running them already.
void Util_ExitProcessAbruptly(int status) {
   _exit(status);
}

int32_t Util_GetCurrentThreadId() {
   auto const thread = int32_t(syscall(SYS_gettid));
   return thread > 0 ? thread : getpid();
}

Bool Util_GetProcessName(pid_t process, char* output, size_t size) {
   std::string const path = "/proc/" + std::to_string(process) + "/status";
   Tavrik::System::Descriptor const file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
   if (!file.IsOpen()) {
      Log("Util_GetProcessName: Error: cannot open %s\n", path.c_str());
      return false;
   }
   char status[129];
   ssize_t const length = read(file.Get(), status, sizeof status - 1);
   if (length <= 0) {
      Log("Util_GetProcessName: Error: could not read %s\n", path.c_str());
      return false;
   }
   status[length] = '\0';
   char name[sizeof status] = "";
   // An empty name needs its own test, because sscanf can't match an empty run of characters.
   bool const isEmpty = std::string_view(status).starts_with("Name:\t\n");
   // Takes exactly one tab, so blanks at the start of the name survive.
   if (!isEmpty && sscanf(status, "Name:%*1[\t]%128[^\n]", name) != 1) {
      Log("Util_GetProcessName: Error, could not parse contents of %s\n", path.c_str());
      return false;
   }
   // The kernel writes line breaks and backslashes in the name as escapes.
   Escape_UnescapeCString(name);
   size_t const needed = strlen(name) + 1;
   if (needed > size) {
      Log("Util_GetProcessName: Error, process name (%zu bytes) is larger than output buffer\n",
          needed);
      return false;
   }
   memcpy(output, name, needed);
   return true;
}

int Util_Ioctl3264(int descriptor, uint32_t command, uint32_t argument) {
   struct {
      uint64_t argument;
      uint32_t command;
      uint32_t reserved;
   } block{argument, command, 0};
   // The fields fill the block without padding, so no uninitialized bytes are passed on.
   static_assert(sizeof block == 16);
   return ioctl(descriptor, 0x40109980, &block);
}
