/*
 * Gives printf-style access to dictionary variables by type. The public functions build the
 * variable's name from a format and its arguments, then go through Get or Set, which pass an
 * untyped pointer and a type constant on to the dictionary. Text travels as the pointer itself,
 * while numbers and Bools travel as the address of the function's own parameter. The public
 * functions also start and end the va_list, because the function that calls va_start must be the
 * one that calls va_end.
 */
#include <tavrik/lib/dictionary.h>
#include <tavrik/lib/str.h>

#include "lib/misc/heapText.h"

namespace {

// A name from a format; longer ones are cut.
class Name {
public:
   Name(char const* format, va_list arguments) {
      // The size includes the terminating zero, so 1023 bytes of a name remain, and two names that
      // first differ after them mean the same variable. Formatting uses up the argument list, so
      // only one Name may be made from it.
      Str_Vsnprintf(_text, sizeof _text, format, arguments);
   }
   operator char const*() const { return _text; }

private:
   char _text[1024];
};

template <typename T>
T Get(Dictionary* dict, void const* defaultValue, int type, char const* nameFormat,
      va_list arguments) {
   // The temporary Name lives until the whole expression is done, past both the lookup and the
   // copy of the T. T has to match the type constant, since the cast checks nothing: for text the
   // address holds a char*, not characters.
   return *static_cast<T*>(Dictionary_Get(dict, defaultValue, type, Name(nameFormat, arguments)));
}

void Set(Dictionary* dict, void const* value, int type, char const* nameFormat, va_list arguments) {
   Dictionary_Set(dict, value, type, Name(nameFormat, arguments));
}

}

char const* Dict_GetAny(Dictionary* dict, char const* defaultValue, char const* nameFormat, ...) {
   va_list arguments;
   va_start(arguments, nameFormat);
   // The pointer is handed on as it is, without the copy that Dict_GetString makes, so the caller
   // gets no buffer of its own.
   auto const value = Get<char*>(dict, defaultValue, DictAny, nameFormat, arguments);
   va_end(arguments);
   return value;
}

char* Dict_GetString(Dictionary* dict, char const* defaultValue, char const* nameFormat, ...) {
   va_list arguments;
   va_start(arguments, nameFormat);
   auto const value = Get<char*>(dict, defaultValue, DictString, nameFormat, arguments);
   va_end(arguments);
   // The caller gets a new copy to own. Null stays null and doesn't become an empty text.
   return value ? Tavrik::Lib::NewText(value) : nullptr;
}

Bool Dict_GetBool(Dictionary* dict, Bool defaultValue, char const* nameFormat, ...) {
   va_list arguments;
   va_start(arguments, nameFormat);
   // The default is a local parameter whose address ends with this function, so Get returns the
   // value by copy.
   auto const value = Get<Bool>(dict, &defaultValue, DictBool, nameFormat, arguments);
   va_end(arguments);
   return value;
}

int32_t Dict_GetLong(Dictionary* dict, int32_t defaultValue, char const* nameFormat, ...) {
   va_list arguments;
   va_start(arguments, nameFormat);
   auto const value = Get<int32_t>(dict, &defaultValue, DictLong, nameFormat, arguments);
   va_end(arguments);
   return value;
}

double Dict_GetDouble(Dictionary* dict, double defaultValue, char const* nameFormat, ...) {
   va_list arguments;
   va_start(arguments, nameFormat);
   auto const value = Get<double>(dict, &defaultValue, DictDouble, nameFormat, arguments);
   va_end(arguments);
   return value;
}

void Dict_SetAny(Dictionary* dict, char const* value, char const* nameFormat, ...) {
   va_list arguments;
   va_start(arguments, nameFormat);
   Set(dict, value, DictAny, nameFormat, arguments);
   va_end(arguments);
}

void Dict_SetString(Dictionary* dict, char const* value, char const* nameFormat, ...) {
   va_list arguments;
   va_start(arguments, nameFormat);
   Set(dict, value, DictString, nameFormat, arguments);
   va_end(arguments);
}

void Dict_SetBool(Dictionary* dict, Bool value, char const* nameFormat, ...) {
   va_list arguments;
   va_start(arguments, nameFormat);
   Set(dict, &value, DictBool, nameFormat, arguments);
   va_end(arguments);
}

void Dict_SetLong(Dictionary* dict, int32_t value, char const* nameFormat, ...) {
   va_list arguments;
   va_start(arguments, nameFormat);
   Set(dict, &value, DictLong, nameFormat, arguments);
   va_end(arguments);
}

void Dict_SetDouble(Dictionary* dict, double value, char const* nameFormat, ...) {
   va_list arguments;
   va_start(arguments, nameFormat);
   Set(dict, &value, DictDouble, nameFormat, arguments);
   va_end(arguments);
}
