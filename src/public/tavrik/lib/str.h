#pragma once

#include <cwchar>

#include <tavrik/lib/basicTypes.h>

// Bounded strings. Sizes include the terminating NUL; those of wide functions count characters.
// The functions that return their destination, and Str_Sprintf and Str_Swprintf, end the process
// through Panic when the result does not fit. All are reentrant.
extern "C" {

TAVRIK_API char* Str_Strcpy(char* destination, char const* source, size_t size);
TAVRIK_API char* Str_Strcat(char* destination, char const* source, size_t size);
// Appends at most `count` bytes of the source.
TAVRIK_API char* Str_Strncat(char* destination, size_t size, char const* source, size_t count);

// The number of characters written, or -1 when the text was cut to fit.
TAVRIK_API int Str_Vsnprintf(char* buffer, size_t size, char const* format, va_list arguments)
   TAVRIK_PRINTF(3, 0);
TAVRIK_API int Str_Snprintf(char* buffer, size_t size, char const* format, ...) TAVRIK_PRINTF(3, 4);
TAVRIK_API int Str_Sprintf(char* buffer, size_t size, char const* format, ...) TAVRIK_PRINTF(3, 4);

// A new text, or null when formatting or allocation failed. `length` may be null.
TAVRIK_API char* Str_Vasprintf(size_t* length, char const* format, va_list arguments)
   TAVRIK_PRINTF(2, 0);
TAVRIK_API char* Str_Asprintf(size_t* length, char const* format, ...) TAVRIK_PRINTF(2, 3);

TAVRIK_API wchar_t* Str_Wcscpy(wchar_t* destination, wchar_t const* source, size_t size);
TAVRIK_API wchar_t* Str_Wcscat(wchar_t* destination, wchar_t const* source, size_t size);
TAVRIK_API wchar_t* Str_Wcsncat(wchar_t* destination, size_t size, wchar_t const* source,
                                size_t count);

// The number of characters written, or a negative value when the text was cut to fit.
TAVRIK_API int Str_Vsnwprintf(wchar_t* buffer, size_t size, wchar_t const* format,
                              va_list arguments);
TAVRIK_API int Str_Snwprintf(wchar_t* buffer, size_t size, wchar_t const* format, ...);
TAVRIK_API int Str_Swprintf(wchar_t* buffer, size_t size, wchar_t const* format, ...);
TAVRIK_API wchar_t* Str_Vaswprintf(size_t* length, wchar_t const* format, va_list arguments);
TAVRIK_API wchar_t* Str_Aswprintf(size_t* length, wchar_t const* format, ...);

// The first place where `needle` lies entirely within the first `size` bytes, or null.
TAVRIK_API char* Str_Strnstr(char const* haystack, char const* needle, size_t size);

// ASCII letters only, in place.
TAVRIK_API char* Str_ToLower(char* text);
TAVRIK_API char* Str_ToUpper(char* text);
}
