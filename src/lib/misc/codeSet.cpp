/*
 * Converts text between UTF-8, UTF-16 and the code set of the current locale. The public functions
 * name the two code sets and mostly hand over to ConvertToNewText, which lets Convert fill a
 * buffer, ends the text with zeros and gives the memory to the caller. They differ in how they
 * take input that can't be fully converted: some accept what there is, others fail.
 */
#include <tavrik/lib/codeSet.h>

#include <iconv.h>
#include <langinfo.h>

#include <algorithm>
#include <cerrno>
#include <string_view>

#include "lib/misc/ownedDynBuf.h"

using namespace Tavrik::Lib;

namespace {

// Ordered from best to worst, as ConvertToNewText compares the result with the worst it may
// accept.
enum class Result { Complete, Incomplete, NoMemory };

char const* Current() {
   return nl_langinfo(CODESET);
}

bool IsAscii(std::string_view text) {
   return std::all_of(text.begin(), text.end(), [](char c) { return uint8_t(c) < 0x80; });
}

bool IsUtf16(std::string_view codeSet) {
   return codeSet.starts_with("UTF-16");
}

// Appends what can be converted.
Result Convert(char const* from, char const* to, std::string_view input, DynBuf* output) {
   // Most texts, and opening a converter is slow.
   if (!IsUtf16(from) && !IsUtf16(to) && IsAscii(input)) {
      // Copied as it is: ASCII bytes are taken to mean the same in both code sets, which UTF-16
      // rules out.
      return DynBuf_Append(output, input.data(), input.size()) ? Result::Complete
                                                               : Result::NoMemory;
   }
   iconv_t converter = iconv_open(to, from);
   if (converter == iconv_t(-1)) return Result::Incomplete;
   Result result;
   char* in = const_cast<char*>(input.data());
   size_t inLeft = input.size();
   bool full = output->size == output->allocated;
   for (;;) {
      if (full && !DynBuf_Enlarge(output, 0)) {
         result = Result::NoMemory;
         break;
      }
      char* out = output->data + output->size;
      size_t outLeft = output->allocated - output->size;
      // Moves in and inLeft on, so after a full buffer the next turn goes on with the rest.
      size_t irreversible = iconv(converter, &in, &inLeft, &out, &outLeft);
      output->size = output->allocated - outLeft;
      full = irreversible == size_t(-1) && errno == E2BIG;
      if (!full) {
         // A positive count means some characters were not converted reversibly, and an error
         // other than E2BIG means bad or cut-off input. What was written before stays in the
         // buffer.
         result = irreversible == 0 ? Result::Complete : Result::Incomplete;
         break;
      }
   }
   iconv_close(converter);
   return result;
}

bool ConvertToNewText(char const* from, char const* to, std::string_view input, size_t terminator,
                      Result worst, char** text, size_t* length) {
   static char constexpr kZeros[4] = {};
   OwnedDynBuf output;
   *text = nullptr;
   if (length) *length = 0;
   if (Convert(from, to, input, &output) > worst) return false;
   size_t size = output.size;
   if (!DynBuf_Append(&output, kZeros, terminator) || !DynBuf_Trim(&output)) return false;
   if (length) *length = size;
   *text = static_cast<char*>(DynBuf_Detach(&output));
   return true;
}

}

Bool CodeSet_Utf8ToCurrent(char const* input, size_t size, char** output, size_t* length) {
   return ConvertToNewText("UTF-8", Current(), {input, size}, 4, Result::Incomplete, output,
                           length);
}

Bool CodeSet_CurrentToUtf8(char const* input, size_t size, char** output, size_t* length) {
   return ConvertToNewText(Current(), "UTF-8", {input, size}, 1, Result::Incomplete, output,
                           length);
}

// With a byte order mark, as "UTF-16" has it.
Bool CodeSet_CurrentToUtf16le(char const* input, size_t size, char** output, size_t* length) {
   return ConvertToNewText(Current(), "UTF-16", {input, size}, 4, Result::Incomplete, output,
                           length);
}

Bool CodeSet_Utf16beToCurrent(char const* input, size_t size, char** output, size_t* length) {
   // Unlike the conversions above, this one fails unless all of the text converts exactly.
   return ConvertToNewText("UTF-16BE", Current(), {input, size}, 4, Result::Complete, output,
                           length);
}

Bool CodeSet_Utf8ToUtf16le(char const* input, size_t size, char** output, size_t* length) {
   return ConvertToNewText("UTF-8", "UTF-16LE", {input, size}, 4, Result::Complete, output, length);
}

Bool CodeSet_Utf16leToUtf8(char const* input, size_t size, char** output, size_t* length) {
   return ConvertToNewText("UTF-16LE", "UTF-8", {input, size}, 1, Result::Complete, output, length);
}

// Appends to the caller's buffer and adds no zero; after a failure the converted part remains
// there.
Bool CodeSet_Utf16leToUtf8_Db(char const* input, size_t size, DynBuf* output) {
   return Convert("UTF-16LE", "UTF-8", {input, size}, output) == Result::Complete;
}
