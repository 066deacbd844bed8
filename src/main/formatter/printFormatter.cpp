#include <charconv>
#include <cstring>
#include <typeinfo>

#include <tavrik/exception.h>
#include <tavrik/formatter.h>
#include <tavrik/lib/str.h>
#include <tavrik/system/dateTime.h>
#include <tavrik/xml/node.h>

namespace Tavrik {

namespace {

void WriteText(Writer* out, std::string const& text) {
   out->Write(text.data(), int(text.size()));
}

void WriteText(Writer* out, char const* text) {
   out->Write(text, int(std::strlen(text)));
}

// True, with "(null)" written, when there is nothing to print.
bool WriteNull(Writer* out, void const* pointer) {
   if (!pointer) WriteText(out, "(null)");
   return !pointer;
}

template <size_t size, class T>
void PrintConverted(Writer* out, char const* conversion, T value) {
   char buffer[size];
   int length = Str_Snprintf(buffer, size, conversion, value);
   if (length < 0) throw InvalidFormatStringException(conversion);
   out->Write(buffer, length);
}

// Most numbers are printed as they are, which needs no printf.
template <size_t size, class T>
void PrintInteger(Writer* out, char const* conversion, T value) {
   if (conversion) return PrintConverted<size>(out, conversion, value);
   char buffer[size];
   out->Write(buffer, int(std::to_chars(buffer, buffer + size, value).ptr - buffer));
}

}

void PrintFormatter::PrintToString(std::string& text) const {
   Ref<StringWriter> writer;
   CreateStringWriter(writer);
   Print(writer.Get());
   text = writer->ToString();
}

void PrintFormatter::FormatBoolean(Writer* out, FormatValue const& value, char const*) {
   WriteText(out, value.boolean ? "true" : "false");
}

void PrintFormatter::FormatString(Writer* out, FormatValue const& value, char const*) {
   if (!WriteNull(out, value.pointer)) WriteText(out, static_cast<char const*>(value.pointer));
}

void PrintFormatter::FormatSTLString(Writer* out, FormatValue const& value, char const*) {
   WriteText(out, *static_cast<std::string const*>(value.pointer));
}

void PrintFormatter::FormatInt(Writer* out, FormatValue const& value, char const* conversion) {
   PrintInteger<24>(out, conversion, value.i32);
}

void PrintFormatter::FormatUInt(Writer* out, FormatValue const& value, char const* conversion) {
   PrintInteger<24>(out, conversion, value.u32);
}

void PrintFormatter::FormatLong(Writer* out, FormatValue const& value, char const* conversion) {
   PrintInteger<50>(out, conversion, static_cast<long long>(value.i64));
}

void PrintFormatter::FormatULong(Writer* out, FormatValue const& value, char const* conversion) {
   PrintInteger<50>(out, conversion, static_cast<unsigned long long>(value.u64));
}

void PrintFormatter::FormatFloat(Writer* out, FormatValue const& value, char const* conversion) {
   PrintConverted<50>(out, conversion ? conversion : "%f", double(value.f));
}

void PrintFormatter::FormatDouble(Writer* out, FormatValue const& value, char const* conversion) {
   PrintConverted<50>(out, conversion ? conversion : "%g", value.d);
}

void PrintFormatter::FormatChar(Writer* out, FormatValue const& value, char const* conversion) {
   PrintConverted<5>(out, conversion ? conversion : "%c", int(static_cast<signed char>(value.c)));
}

void PrintFormatter::FormatPtr(Writer* out, FormatValue const& value, char const* conversion) {
   if (WriteNull(out, value.pointer)) return;
   PrintConverted<20>(out, conversion ? conversion : "%p", value.pointer);
}

void PrintFormatter::FormatObject(Writer* out, FormatValue const& value, char const*) {
   if (WriteNull(out, value.pointer)) return;
   WriteText(out, static_cast<Object*>(const_cast<void*>(value.pointer))->ToString());
}

void PrintFormatter::FormatException(Writer* out, FormatValue const& value, char const*) {
   if (WriteNull(out, value.pointer)) return;
   auto error = static_cast<std::exception const*>(value.pointer);
   WriteText(out, typeid(*error).name());
   WriteText(out, "(");
   WriteText(out, error->what());
   WriteText(out, ")");
}

void PrintFormatter::FormatXmlNode(Writer* out, FormatValue const& value, char const*) {
   if (WriteNull(out, value.pointer)) return;
   static_cast<Xml::Node*>(const_cast<void*>(value.pointer))->PrettyWriteNode(out);
}

void DatePrintFormatter::FormatLongDate(Writer* out, FormatValue const& value, char const*) {
   WriteText(out, System::DateTimeFromUtc(value.i64, true).ToShortString());
}

void DatePrintFormatter::FormatDate(Writer* out, FormatValue const& value, char const*) {
   WriteText(out, static_cast<System::DateTime const*>(value.pointer)->ToShortString());
}

void DatePrintFormatter::FormatDate(System::DateTime const& when, std::string& text) {
   text = when.ToShortString();
}

void DateTimePrintFormatter::FormatDateTime(Writer* out, FormatValue const& value, char const*) {
   WriteText(out, static_cast<System::DateTime const*>(value.pointer)->ToString());
}

void DateTimePrintFormatter::FormatDateTime(System::DateTime const& when, std::string& text) {
   text = when.ToString();
}

}
