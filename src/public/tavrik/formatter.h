#pragma once

#include <cstdint>
#include <exception>
#include <initializer_list>
#include <string>
#include <type_traits>

#include <tavrik/api.h>
#include <tavrik/object.h>
#include <tavrik/ref.h>
#include <tavrik/writer.h>

namespace Tavrik {

namespace System {
class DateTime;
}
namespace Xml {
class Node;
}

// One argument of a formatted text: a value, how to render it and, for numbers, characters and
// pointers, a printf conversion of its own. Used as a temporary: it owns nothing of its value.
class TAVRIK_API PrintFormatter {
public:
   union FormatValue {
      bool boolean;
      int32_t i32;
      uint32_t u32;
      int64_t i64;
      uint64_t u64;
      float f;
      double d;
      char c;
      void const* pointer;
   };
   static_assert(sizeof(FormatValue) == 8);
   using FormatFunction = void (*)(Writer* out, FormatValue const& value, char const* conversion);

   PrintFormatter(FormatValue value, char const* conversion, FormatFunction function)
      : _value(value), _conversion(conversion), _function(function) {}

   // "true" or "false", whatever the conversion.
   PrintFormatter(bool value, char const* = nullptr)
      : PrintFormatter({.boolean = value}, nullptr, FormatBoolean) {}
   PrintFormatter(char const* text) : PrintFormatter({.pointer = text}, nullptr, FormatString) {}
   PrintFormatter(std::string const& text)
      : PrintFormatter({.pointer = &text}, nullptr, FormatSTLString) {}
   // Also what the language turns into numbers by itself, such as plain enumerations and atomics.
   PrintFormatter(int value, char const* conversion = nullptr)
      : PrintFormatter({.i32 = value}, conversion, FormatInt) {}
   PrintFormatter(unsigned value, char const* conversion = nullptr)
      : PrintFormatter({.u32 = value}, conversion, FormatUInt) {}
   PrintFormatter(long long value, char const* conversion = nullptr)
      : PrintFormatter({.i64 = value}, conversion, FormatLong) {}
   PrintFormatter(unsigned long long value, char const* conversion = nullptr)
      : PrintFormatter({.u64 = value}, conversion, FormatULong) {}
   PrintFormatter(long value, char const* conversion = nullptr)
      : PrintFormatter(Long(value), conversion) {}
   PrintFormatter(unsigned long value, char const* conversion = nullptr)
      : PrintFormatter(std::make_unsigned_t<Long>(value), conversion) {}
   PrintFormatter(char value, char const* conversion = nullptr)
      : PrintFormatter({.c = value}, conversion, FormatChar) {}
   PrintFormatter(float value, char const* conversion = nullptr)
      : PrintFormatter({.f = value}, conversion, FormatFloat) {}
   PrintFormatter(double value, char const* conversion = nullptr)
      : PrintFormatter({.d = value}, conversion, FormatDouble) {}
   PrintFormatter(void const* pointer, char const* conversion = nullptr)
      : PrintFormatter({.pointer = pointer}, conversion, FormatPtr) {}
   PrintFormatter(Object* object) : PrintFormatter({.pointer = object}, nullptr, FormatObject) {}
   PrintFormatter(std::exception const* error)
      : PrintFormatter({.pointer = error}, nullptr, FormatException) {}
   PrintFormatter(Xml::Node* node) : PrintFormatter({.pointer = node}, nullptr, FormatXmlNode) {}
   template <class T>
   PrintFormatter(Ref<T> const& object) : PrintFormatter(object.Get()) {}

   void Print(Writer* out) const { _function(out, _value, _conversion); }
   // Replaces `text`.
   void PrintToString(std::string& text) const;

   static void FormatBoolean(Writer* out, FormatValue const& value, char const* conversion);
   static void FormatString(Writer* out, FormatValue const& value, char const* conversion);
   static void FormatSTLString(Writer* out, FormatValue const& value, char const* conversion);
   static void FormatInt(Writer* out, FormatValue const& value, char const* conversion);
   static void FormatUInt(Writer* out, FormatValue const& value, char const* conversion);
   static void FormatLong(Writer* out, FormatValue const& value, char const* conversion);
   static void FormatULong(Writer* out, FormatValue const& value, char const* conversion);
   static void FormatFloat(Writer* out, FormatValue const& value, char const* conversion);
   static void FormatDouble(Writer* out, FormatValue const& value, char const* conversion);
   static void FormatChar(Writer* out, FormatValue const& value, char const* conversion);
   static void FormatPtr(Writer* out, FormatValue const& value, char const* conversion);
   static void FormatObject(Writer* out, FormatValue const& value, char const* conversion);
   static void FormatException(Writer* out, FormatValue const& value, char const* conversion);
   static void FormatXmlNode(Writer* out, FormatValue const& value, char const* conversion);

private:
   using Long = std::conditional_t<sizeof(long) == 8, long long, int>;

   FormatValue _value;
   char const* _conversion;
   FormatFunction _function;
};

// CCYY-MM-DD HH:MM:SS.mmm; microseconds since 1970 are shown in local time.
class TAVRIK_API DatePrintFormatter : public PrintFormatter {
public:
   explicit DatePrintFormatter(long long microseconds)
      : PrintFormatter({.i64 = microseconds}, nullptr, FormatLongDate) {}
   explicit DatePrintFormatter(System::DateTime const& when)
      : PrintFormatter({.pointer = &when}, nullptr, FormatDate) {}

   static void FormatLongDate(Writer* out, FormatValue const& value, char const* conversion);
   static void FormatDate(Writer* out, FormatValue const& value, char const* conversion);
   static void FormatDate(System::DateTime const& when, std::string& text);
};

// The ISO 8601 text.
class TAVRIK_API DateTimePrintFormatter : public PrintFormatter {
public:
   explicit DateTimePrintFormatter(System::DateTime const& when)
      : PrintFormatter({.pointer = &when}, nullptr, FormatDateTime) {}

   static void FormatDateTime(Writer* out, FormatValue const& value, char const* conversion);
   static void FormatDateTime(System::DateTime const& when, std::string& text);
};

// Texts with the placeholders "%1" to "%9", in any order and as often as wanted; "%%" is a percent
// sign. A placeholder without an argument throws InvalidFormatStringException.
class TAVRIK_API MessageFormatter {
public:
   // One to nine arguments, each anything that a PrintFormatter can be made from.
   template <class... Args>
   requires(sizeof...(Args) >= 1 &&
            sizeof...(Args) <= 9) static void Print(Writer* out, char const* format,
                                                    Args const&... arguments) {
      PrintArguments(out, format, {PrintFormatter(arguments)...});
   }

   template <class... Args>
   requires(sizeof...(Args) >= 1 && sizeof...(Args) <= 9) static std::string
      ASPrint(char const* format, Args const&... arguments) {
      Ref<StringWriter> text;
      CreateStringWriter(text);
      PrintArguments(text.Get(), format, {PrintFormatter(arguments)...});
      return text->ToString();
   }

   static void PrintArguments(Writer* out, char const* format,
                              std::initializer_list<PrintFormatter> arguments);
};

}
