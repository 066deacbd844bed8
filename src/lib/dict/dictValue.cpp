/*
 * Keeps one typed dictionary value and converts it to and from text. DictValue stores the type
 * constant beside a variant, and the constant decides which alternative is filled and how AsText
 * prints it. ParseValue goes the other way and returns a value with a message format, or null in
 * its place if the text fits the type. The value is filled in even when there is a complaint, so
 * the caller decides what to do with it.
 */
#include "lib/dict/dictValue.h"

#include <strings.h>

#include <algorithm>
#include <cstring>

#include <tavrik/lib/str.h>

#include "lib/misc/heapText.h"
#include "lib/string/decimal.h"
#include "lib/string/number32.h"

using namespace Tavrik::Lib;

namespace {

int32_t constexpr kTristateDefault = -1;

template <size_t count>
bool IsOneOf(char const* const (&words)[count], char const* text) {
   // Letter case doesn't matter, so the upper-case words that FileText writes are read back.
   return std::any_of(words, words + count,
                      [&](char const* word) { return strcasecmp(word, text) == 0; });
}

template <typename Number>
char const* Print(char const* format, Number number) {
   // The result lasts until the next call for the same Number type on the same thread; no caller
   // frees it. An int32_t needs at most 12 of the 32 bytes, with its sign and zero.
   static thread_local char text[32];
   Str_Snprintf(text, sizeof text, format, number);
   return text;
}

ParsedValue ParseLong(char const* text) {
   auto number = ParseNumber32<int32_t>(text, 0);
   if (!number.inRange) {
      // The upper half of the unsigned numbers, in the same 32 bits.
      auto const big = ParseNumber32<uint32_t>(text, 0);
      // The bits are kept: 4294967295 becomes -1 and 2147483648 becomes -2147483648. Only a number
      // outside both ranges is too large.
      number = {int32_t(big.value), big.inRange, big.end};
   }
   char const* complaint = nullptr;
   // The range is checked first, so a text gets one complaint at most. After that, leftovers such
   // as the x in 12x make it no integer.
   if (!number.inRange) {
      complaint =
         "@&!*@*@(msg.dictionary.integerTooBig)Value `%s' for variable `%s' is too large.\n";
   } else if (*number.end) {
      complaint =
         "@&!*@*@(msg.dictionary.notInteger)Value `%s' for variable `%s' is not a valid integer "
         "value.\n";
   }
   return {{DictLong, &number.value}, complaint};
}

ParsedValue ParseDouble(char const* text) {
   char* end;
   double number = ParseDecimal(text, &end);
   // Earlier versions wrote what their process's locale has in the point's place.
   if (*end) {
      char* localEnd;
      // strtod follows the process's locale, so "1,5" is 1.5 where the comma is the decimal sign.
      // Its result counts only if it used up the whole text; otherwise the first attempt and its
      // complaint stand.
      double const localNumber = strtod(text, &localEnd);
      if (!*localEnd) number = localNumber, end = localEnd;
   }
   return {{DictDouble, &number},
           *end ? "@&!*@*@(msg.dictionary.notFloat)Value `%s' for variable `%s' is not a valid "
                  "floating-point value.\n"
                : nullptr};
}

ParsedValue ParseBool(char const* text) {
   Bool error;
   Bool const value = Dictionary_StringToBool(text, &error);
   return {{DictBool, &value},
           error ? "@&!*@*@(msg.dictionary.notBoolean)Value `%s' for variable `%s' is not a valid "
                   "boolean value.\n"
                 : nullptr};
}

ParsedValue ParseTristate(char const* text) {
   static char const* const kDefaultWords[] = {"default", "dontcare", "auto"};
   Bool error = false;
   // "auto" gives -1 and "yes" gives 1. An unknown word gives 0 with the error set.
   int32_t const value =
      IsOneOf(kDefaultWords, text) ? kTristateDefault : Dictionary_StringToBool(text, &error);
   return {{DictTristate, &value},
           error ? "@&!*@*@(msg.dictionary.notTristate)Value `%s' for variable `%s' is not a valid "
                   "tristate value.\n"
                 : nullptr};
}

}

Bool Dictionary_StringToBool(char const* text, Bool* error) {
   static char const* const kTrue[] = {"", "true", "t", "yes", "y", "on", "1"};
   static char const* const kFalse[] = {"false", "f", "no", "n", "off", "0"};
   // Empty text is true, and a word on neither list is false with the error set.
   bool const value = IsOneOf(kTrue, text);
   *error = !value && !IsOneOf(kFalse, text);
   return value;
}

namespace Tavrik::Lib {

DictValue::DictValue(int type, void const* value) : _type(type) {
   switch (type) {
      case DictAny:
      case DictString:
         // Text is copied and null stays null. For the other types the pointer is read at once, so
         // it must not be null but may be to a local variable.
         _value = value ? NewText(static_cast<char const*>(value)) : nullptr;
         return;
      case DictBool:
         _value = *static_cast<Bool const*>(value);
         return;
      case DictLong:
      case DictTristate:
         _value = *static_cast<int32_t const*>(value);
         return;
      case DictDouble:
         _value = *static_cast<double const*>(value);
         return;
   }
   // The type must be one of the bare constants; with mark bits added it would match no case and
   // end here.
   NotReached();
}

DictValue::~DictValue() {
   // The text may be a secret, so it is wiped before its memory is released.
   if (auto text = std::get_if<char*>(&_value)) WipeAndFree()(*text);
}

void const* DictValue::Get() const {
   // Text is returned as the characters themselves, other values as their address. Address differs
   // for text: it gives the place where the char* is kept.
   if (auto text = std::get_if<char*>(&_value)) return *text;
   return const_cast<DictValue*>(this)->Address();
}

void* DictValue::Address() {
   return std::visit([](auto& value) -> void* { return &value; }, _value);
}

char const* DictValue::AsText() const {
   switch (_type) {
      case DictBool:
         return std::get<bool>(_value) ? "true" : "false";
      case DictLong:
         return Print("%d", std::get<int32_t>(_value));
      case DictDouble:
         // Print copies the characters into its own buffer before the temporary text goes away.
         return Print("%s", DecimalText(std::get<double>(_value)).c_str());
      case DictTristate: {
         int32_t const value = std::get<int32_t>(_value);
         // A number other than -1 and 1 prints as false.
         return value == kTristateDefault ? "default" : value == 1 ? "true" : "false";
      }
      default:
         // This may be null, which FileText turns into an empty text.
         return std::get<char*>(_value);
   }
}

Secret DictValue::FileText() const {
   char const* text = AsText();
   Secret result(text ? text : "");
   if (_type == DictBool || _type == DictTristate)
      Str_ToUpper(reinterpret_cast<char*>(result.data()));
   return result;
}

bool DictValue::operator==(DictValue const& other) const {
   // The variant compares the alternative and the value but not the type constant, so a DictLong 1
   // equals a DictTristate 1.
   if (!IsText()) return _value == other._value;
   auto const text = static_cast<char const*>(Get());
   auto const otherText = static_cast<char const*>(other.Get());
   // Two null texts are equal, while null and an empty text are not.
   return text && otherText ? strcmp(text, otherText) == 0 : text == otherText;
}

ParsedValue ParseValue(char const* text, int type) {
   switch (type) {
      case DictString:
         return {{type, text}, nullptr};
      case DictBool:
         return ParseBool(text);
      case DictLong:
         return ParseLong(text);
      case DictDouble:
         return ParseDouble(text);
      case DictTristate:
         return ParseTristate(text);
   }
   // DictAny has no case, so callers must not ask for it.
   NotReached();
}

}
