/*
 * Bounded string functions for char and wchar_t, in which `size` is the room in characters,
 * terminator included. The copying and appending ones all end in Append, which panics rather than
 * cut a text short for lack of room. Of the formatting ones, Str_Sprintf and Str_Swprintf panic
 * too, the other buffer ones return a negative number, and the allocating ones return null or a
 * text that the caller must free.
 */
#include <tavrik/lib/str.h>

#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <source_location>
#include <string>

#include <tavrik/lib/log.h>

namespace {

// `caller` is where the exported function would have returned to.
[[noreturn]] void BufferTooSmall(void const* caller,
                                 std::source_location here = std::source_location::current()) {
   // `here` is the line that called this function, which is the same for everything that goes
   // through Append; only the return address tells those callers apart.
   Panic("%s:%d Buffer too small 0x%" PRIxPTR "\n", here.file_name(), int(here.line()),
         reinterpret_cast<uintptr_t>(caller));
}

size_t Length(char const* text, size_t limit) {
   return strnlen(text, limit);
}

size_t Length(wchar_t const* text, size_t limit) {
   return wcsnlen(text, limit);
}

// Appends at most `count` characters to the `used` ones.
template <typename Char>
Char* Append(Char* destination, size_t used, Char const* source, size_t count, size_t size,
             void const* caller) {
   // Looking no further than `size` loses nothing: a source that long fails the next check anyway.
   // Only `count` can shorten what is copied.
   size_t length = Length(source, std::min(count, size));
   // The first test keeps the unsigned subtraction from wrapping. Equality fails because the
   // terminator needs a place: with size 8 and 5 used, 2 characters fit and 3 panic.
   if (used >= size || length >= size - used) BufferTooSmall(caller);
   std::char_traits<Char>::copy(destination + used, source, length);
   destination[used + length] = Char();
   return destination;
}

}

char* Str_Strcpy(char* destination, char const* source, size_t size) {
   // The return address is taken here and not in Append, where it could point into this file
   // instead of at the code that called.
   return Append(destination, 0, source, size, size, __builtin_return_address(0));
}

char* Str_Strcat(char* destination, char const* source, size_t size) {
   // The destination must already be terminated, since its length is measured without regard to
   // `size`.
   return Append(destination, strlen(destination), source, size, size, __builtin_return_address(0));
}

char* Str_Strncat(char* destination, size_t size, char const* source, size_t count) {
   // `count` limits the source and `size` the whole destination, so a longer source is cut at
   // `count` without a panic.
   return Append(destination, strlen(destination), source, count, size,
                 __builtin_return_address(0));
}

wchar_t* Str_Wcscpy(wchar_t* destination, wchar_t const* source, size_t size) {
   return Append(destination, 0, source, size, size, __builtin_return_address(0));
}

wchar_t* Str_Wcscat(wchar_t* destination, wchar_t const* source, size_t size) {
   return Append(destination, wcslen(destination), source, size, size, __builtin_return_address(0));
}

wchar_t* Str_Wcsncat(wchar_t* destination, size_t size, wchar_t const* source, size_t count) {
   return Append(destination, wcslen(destination), source, count, size,
                 __builtin_return_address(0));
}

int Str_Vsnprintf(char* buffer, size_t size, char const* format, va_list arguments) {
   int length = vsnprintf(buffer, size, format, arguments);
   // vsnprintf() returns the length it would have needed: "hello" into 4 bytes gives 5, which
   // becomes -1 here, with "hel" left in the buffer.
   if (length >= 0 && size_t(length) < size) return length;
   if (size > 0) buffer[size - 1] = '\0';
   return -1;
}

int Str_Snprintf(char* buffer, size_t size, char const* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   int length = Str_Vsnprintf(buffer, size, format, arguments);
   va_end(arguments);
   return length;
}

int Str_Sprintf(char* buffer, size_t size, char const* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   int length = Str_Vsnprintf(buffer, size, format, arguments);
   va_end(arguments);
   // A formatting error ends here as well, not only a lack of room.
   if (length < 0) BufferTooSmall(__builtin_return_address(0));
   return length;
}

char* Str_Vasprintf(size_t* length, char const* format, va_list arguments) {
   char* text;
   int written = vasprintf(&text, format, arguments);
   // After a failure `text` has no defined value, so it must not be returned or freed; `*length`
   // stays as it was.
   if (written < 0) return nullptr;
   if (length) *length = written;
   return text;
}

char* Str_Asprintf(size_t* length, char const* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   char* text = Str_Vasprintf(length, format, arguments);
   va_end(arguments);
   return text;
}

int Str_Vsnwprintf(wchar_t* buffer, size_t size, wchar_t const* format, va_list arguments) {
   int length = vswprintf(buffer, size, format, arguments);
   // vswprintf() already returns a negative number when the text doesn't fit, so only the
   // terminator is left to ensure.
   if (length < 0 && size > 0) buffer[size - 1] = L'\0';
   return length;
}

int Str_Snwprintf(wchar_t* buffer, size_t size, wchar_t const* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   int length = Str_Vsnwprintf(buffer, size, format, arguments);
   va_end(arguments);
   return length;
}

int Str_Swprintf(wchar_t* buffer, size_t size, wchar_t const* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   int length = vswprintf(buffer, size, format, arguments);
   va_end(arguments);
   if (length < 0) BufferTooSmall(__builtin_return_address(0));
   return length;
}

// A stream rather than a growing buffer: vswprintf() does not say whether more room would help.
wchar_t* Str_Vaswprintf(size_t* length, wchar_t const* format, va_list arguments) {
   wchar_t* text = nullptr;
   size_t size = 0;
   FILE* stream = open_wmemstream(&text, &size);
   if (!stream) return nullptr;
   bool formatted = vfwprintf(stream, format, arguments) >= 0;
   // Closing comes first in the condition, so that it happens even after a formatting error. It
   // also brings `text` and `size` up to date, which can't be relied on before.
   if (fclose(stream) != 0 || !formatted) {
      free(text);
      return nullptr;
   }
   // Counted in wide characters, without the terminator.
   if (length) *length = size;
   return text;
}

wchar_t* Str_Aswprintf(size_t* length, wchar_t const* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   wchar_t* text = Str_Vaswprintf(length, format, arguments);
   va_end(arguments);
   return text;
}

char* Str_Strnstr(char const* haystack, char const* needle, size_t size) {
   // The haystack needs no terminator within `size`, and a match must lie wholly inside that
   // range. An empty needle matches at the start.
   return static_cast<char*>(memmem(haystack, strnlen(haystack, size), needle, strlen(needle)));
}

char* Str_ToLower(char* text) {
   for (char* c = text; *c; ++c) {
      // ASCII letters only, whatever the locale, so the bytes of UTF-8 sequences stay intact.
      if ('A' <= *c && *c <= 'Z') *c += 'a' - 'A';
   }
   return text;
}

char* Str_ToUpper(char* text) {
   for (char* c = text; *c; ++c) {
      if ('a' <= *c && *c <= 'z') *c -= 'a' - 'A';
   }
   return text;
}
