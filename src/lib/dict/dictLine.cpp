/*
 * Takes dictionary lines apart and builds them. ParseDefinition eats a line from the front with
 * the small Take helpers, which shorten the view they are given, and DefinitionLine produces the
 * quoted and escaped form that ParseDefinition turns back into the same value. The DictLL
 * functions offer this to callers that use plain pointers, streams and growing buffers, and hand
 * out new texts.
 */
#include "lib/dict/dictLine.h"

#include <algorithm>
#include <array>
#include <cerrno>

#include <tavrik/lib/dictionary.h>
#include <tavrik/lib/escape.h>
#include <tavrik/lib/stdIo.h>

#include "lib/misc/heapText.h"
#include "lib/misc/ownedDynBuf.h"

using namespace Tavrik::Lib;
using namespace std::string_view_literals;

namespace {

char constexpr kEscape = '|';

constexpr std::array<int, 256> EscapedBytes() {
   std::array<int, 256> set{};
   // Control bytes other than tab are escaped, as a raw newline would end the line. Bytes from
   // 0x80 up stay zero in the table, so UTF-8 text passes unchanged.
   for (int byte = 0; byte < ' '; ++byte) set[byte] = byte != '\t';
   set['"'] = set['#'] = set[kEscape] = set[0x7f] = true;
   return set;
}

Secret Own(char* text, size_t length) {
   // A null result counts as lack of memory and ends the program, so callers needn't check.
   if (!text) PanicMemAlloc();
   return Secret::Adopt(text, length);
}

Secret Escape(std::string_view value) {
   static constexpr auto kEscaped = EscapedBytes();
   size_t length;
   char* escaped = Escape_Do(kEscape, kEscaped.data(), value.data(), value.size(), &length);
   return Own(escaped, length);
}

Secret Unescape(std::string_view value) {
   size_t length;
   char* plain = Escape_Undo(kEscape, value.data(), value.size(), &length);
   return Own(plain, length);
}

std::string_view TakeUntil(std::string_view ends, std::string_view& text) {
   // The end character itself stays in the text for the caller to look at. If none is found,
   // everything is taken.
   std::string_view const taken = text.substr(0, text.find_first_of(ends));
   text.remove_prefix(taken.size());
   return taken;
}

bool Take(char c, std::string_view& text) {
   if (!text.starts_with(c)) return false;
   text.remove_prefix(1);
   return true;
}

void SkipBlanks(std::string_view& text) {
   // For text of blanks alone the search gives npos, and min turns that into the whole length.
   text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
}

void HandOut(std::string_view line, char** lineText, char** name, char** value) {
   *lineText = NewText(line);
   *name = *value = nullptr;
   // For a comment or a broken line only the line text is handed out; name and value stay null.
   if (auto const definition = ParseDefinition(line)) {
      *name = NewText(definition->name);
      *value = NewText(definition->value.View());
   }
}

}

namespace Tavrik::Lib {

std::optional<Definition> ParseDefinition(std::string_view line) {
   SkipBlanks(line);
   // The sv suffix keeps the zero byte in the set; a plain literal would end at it and be empty.
   std::string_view const name = TakeUntil("\0 \t#="sv, line);
   SkipBlanks(line);
   if (name.empty() || !Take('=', line)) return {};
   SkipBlanks(line);

   bool const quoted = Take('"', line);
   // Quotes allow blanks and '#' inside: a = "x # y" gives x # y, but a = x y is no definition,
   // because y is left over.
   std::string_view const value = TakeUntil(quoted ? "\0\""sv : "\0 \t#"sv, line);
   if (quoted && !Take('"', line)) return {};
   SkipBlanks(line);
   if (!line.empty() && line[0] != '#') return {};
   // The name points into the caller's line and is valid only as long as that is; the value has
   // its own memory.
   return Definition{name, Unescape(value)};
}

Secret DefinitionLine(std::string_view name, std::string_view value) {
   // The name is written unchecked, so callers with arbitrary names ask IsDefinable first.
   Secret line(name);
   line.Append(" = \"");
   line.Append(Escape(value).View());
   line.Append('"');
   return line;
}

void AppendLine(std::string_view line, Secret& file) {
   file.Append(line);
   file.Append('\n');
}

bool IsDefinable(std::string_view name) {
   // The newline is here in addition to the characters that end a name in ParseDefinition, because
   // it would split the line.
   return !name.empty() && name.find_first_of("\0 \t#=\n"sv) == name.npos;
}

bool IsComment(std::string_view line) {
   SkipBlanks(line);
   return line.empty() || line[0] == '#';
}

}

char const* DictLL_UnmarshalLine(char const* buffer, size_t length, char** line, char** name,
                                 char** value) {
   *line = *name = *value = nullptr;
   if (length == 0) return nullptr;
   std::string_view const text(buffer, length);
   // In "a=1\nb" the line ends at 3 and the result points to offset 4. Without a newline the
   // result is the buffer's end, and a next call with length 0 returns null.
   size_t const end = std::min(text.find('\n'), length);
   HandOut(text.substr(0, end), line, name, value);
   return buffer + std::min(end + 1, length);
}

int DictLL_ReadLine(FILE* stream, char** line, char** name, char** value) {
   *line = *name = *value = nullptr;
   char* text;
   size_t length;
   int const status = StdIO_ReadNextLine(stream, &text, 0, &length);
   // Only status 2 brings a line. The temporary owns the buffer until HandOut has made its copies.
   if (status == 2) HandOut(Own(text, length).View(), line, name, value);
   return status;
}

Bool DictLL_MarshalLine(DynBuf* output, char const* name, char const* value) {
   // Without a name the value is written raw, as a whole line such as a comment. A null value
   // counts as empty only beside a name.
   Secret line = name ? DefinitionLine(name, value ? value : "") : Secret(value);
   line.Append('\n');
   return DynBuf_Append(output, line.data(), line.size());
}

Bool DictLL_WriteLine(FILE* stream, char const* name, char const* value) {
   OwnedDynBuf line;
   if (!DictLL_MarshalLine(&line, name, value)) {
      errno = ENOMEM;
      return false;
   }
   // The line has at least its newline, so the single item is never of size zero, for which fwrite
   // would return 0.
   return fwrite(line.data, line.size, 1, stream) == 1;
}
