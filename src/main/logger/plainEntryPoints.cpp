#include <cstdio>
#include <cstdlib>

#include <tavrik/lib/log.h>

namespace Tavrik {

void Vlog(char const* format, va_list arguments) {
   vfprintf(stderr, format, arguments);
}

void Vwarning(char const* format, va_list arguments) {
   vfprintf(stderr, format, arguments);
}

void Vpanic(char const* format, va_list arguments) {
   vfprintf(stderr, format, arguments);
   abort();
}

}

void Log(char const* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   Tavrik::Vlog(format, arguments);
   va_end(arguments);
}

void Warning(char const* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   Tavrik::Vwarning(format, arguments);
   va_end(arguments);
}

void Panic(char const* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   Tavrik::Vpanic(format, arguments);
}
