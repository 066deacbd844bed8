#include <tavrik/lib/fmtConv.h>

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <string>
#include <string_view>

#include "lib/misc/fatal.h"
#include "lib/misc/ownedDynBuf.h"

using namespace Tavrik::Lib;

namespace {

char constexpr kConversions[] = "ACEFGSXacdefginopsux";
char constexpr kModifiers[] = "0123456789#- +.LlhI";

bool StartsNumber(char c) {
   return '1' <= c && c <= '9';
}

char const* SkipDigits(char const* text) {
   while ('0' <= *text && *text <= '9') ++text;
   return text;
}

int Append(DynBuf* buffer, std::initializer_list<std::string_view> parts) {
   for (std::string_view part : parts) {
      if (!DynBuf_Append(buffer, part.data(), part.size())) return FmtConvNoMemory;
   }
   return FmtConvSuccess;
}

// A length modifier stands right before the conversion character, the last one.
int AppendSpec(DynBuf* buffer, std::string_view spec, std::string_view length,
               std::string_view newLength) {
   std::string_view start = spec.substr(0, spec.size() - 1);
   if (!start.ends_with(length)) return Append(buffer, {spec});
   std::string_view conversion = spec.substr(start.size());
   start.remove_suffix(length.size());
   return Append(buffer, {start, newLength, conversion});
}

struct Conversion {
   std::string_view position;  // empty in a format that takes its arguments in turn
   std::string_view spec;
};

// Reads what follows "%". False when it is malformed.
bool ReadGlibcConversion(char const* text, Conversion* conversion) {
   char const* spec = text;
   conversion->position = {};
   if (char const* end = SkipDigits(text); StartsNumber(*text) && *end == '$') {
      conversion->position = {text, size_t(end - text)};
      spec = end + 1;
   }
   size_t last = strspn(spec, kModifiers);
   conversion->spec = {spec, last + 1};
   return spec[last] && strchr(kConversions, spec[last]);
}

using Parser = int(FmtConvVerbatim, FmtConvInsert, DynBuf*, char const*);

int Rewrite(Parser* parse, FmtConvInsert insert, char const* format, char** result) {
   OwnedDynBuf buffer;
   int status = parse(FmtConv_VerbatimToWin32OrGlibc, insert, &buffer, format);
   if (status < 0) return status;
   if (!DynBuf_Append(&buffer, "", 1) || !DynBuf_Trim(&buffer)) return FmtConvNoMemory;
   *result = static_cast<char*>(DynBuf_Detach(&buffer));
   return FmtConvSuccess;
}

}

int FmtConv_GlibcToWin32(char const* format, char** result) {
   return Rewrite(FmtConv_FromGlibc, FmtConv_InsertToWin32, format, result);
}

int FmtConv_GlibcToGlibc(char const* format, char** result) {
   return Rewrite(FmtConv_FromGlibc, FmtConv_InsertToGlibc, format, result);
}

int FmtConv_Win32ToGlibc(char const* format, char** result) {
   return Rewrite(FmtConv_FromWin32, FmtConv_InsertToGlibc, format, result);
}

int FmtConv_FromGlibc(FmtConvVerbatim verbatim, FmtConvInsert insert, DynBuf* buffer,
                      char const* format) {
   int conversions = 0;
   bool positional = false;
   char const* literal = format;
   while (char const* percent = strchr(literal, '%')) {
      int status = verbatim(buffer, literal, percent - literal);
      if (status < 0) return status;
      if (percent[1] == '%') {
         status = verbatim(buffer, "%", 1);
         if (status < 0) return status;
         literal = percent + 2;
         continue;
      }
      Conversion conversion;
      if (!ReadGlibcConversion(percent + 1, &conversion)) return FmtConvMalformed;
      bool hasPosition = !conversion.position.empty();
      if (conversions++ == 0) positional = hasPosition;
      if (hasPosition != positional) return FmtConvMalformed;
      std::string turn = std::to_string(conversions);
      if (!hasPosition) conversion.position = turn;
      status = insert(buffer, conversion.position.data(), conversion.position.size(),
                      conversion.spec.data(), conversion.spec.size());
      if (status < 0) return status;
      literal = conversion.spec.end();
   }
   return std::min<int>(verbatim(buffer, literal, strlen(literal)), FmtConvSuccess);
}

int FmtConv_FromWin32(FmtConvVerbatim verbatim, FmtConvInsert insert, DynBuf* buffer,
                      char const* format) {
   char const* literal = format;
   while (char const* percent = strchr(literal, '%')) {
      int status = verbatim(buffer, literal, percent - literal);
      if (status < 0) return status;
      char const* position = percent + 1;
      if (!*position) return FmtConvMalformed;
      if (*position == '0' || *position == 'n') NotImplemented();
      if (!StartsNumber(*position)) {
         status = verbatim(buffer, position, 1);
         if (status < 0) return status;
         literal = position + 1;
         continue;
      }
      char const* end = SkipDigits(position);
      std::string_view spec = "s";
      literal = end;
      if (*end == '!') {
         char const* close = strchr(end + 1, '!');
         if (!close) return FmtConvMalformed;
         spec = {end + 1, size_t(close - end - 1)};
         literal = close + 1;
      }
      OwnedDynBuf glibcSpec;
      if (AppendSpec(&glibcSpec, spec, "I64", "L") < 0) return FmtConvNoMemory;
      status = insert(buffer, position, end - position, glibcSpec.data, glibcSpec.size);
      if (status < 0) return status;
   }
   return std::min<int>(verbatim(buffer, literal, strlen(literal)), FmtConvSuccess);
}

int FmtConv_VerbatimToWin32OrGlibc(DynBuf* buffer, char const* text, size_t length) {
   for (char c : std::string_view(text, length)) {
      if (Append(buffer, {c == '%' ? "%%" : std::string_view(&c, 1)}) < 0) return FmtConvNoMemory;
   }
   return FmtConvSuccess;
}

int FmtConv_VerbatimToNull(DynBuf*, char const*, size_t) {
   return FmtConvSuccess;
}

int FmtConv_InsertToWin32(DynBuf* buffer, char const* position, size_t positionLength,
                          char const* spec, size_t specLength) {
   if (specLength == 0) return FmtConvMalformed;
   if (strchr("eEfg", spec[specLength - 1])) return FmtConvUnsupported;
   if (Append(buffer, {"%", {position, positionLength}, "!"}) < 0) return FmtConvNoMemory;
   if (AppendSpec(buffer, {spec, specLength}, "L", "I64") < 0) return FmtConvNoMemory;
   return Append(buffer, {"!"});
}

int FmtConv_InsertToGlibc(DynBuf* buffer, char const* position, size_t positionLength,
                          char const* spec, size_t specLength) {
   // Without a conversion the text that follows would be read as one.
   if (specLength == 0) return FmtConvMalformed;
   return Append(buffer, {"%", {position, positionLength}, "$", {spec, specLength}});
}
