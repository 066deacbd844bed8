/*
 * Takes the printf-style calls Log, Warning and Panic and brings their texts to the loggers. A
 * text is formatted into a fixed buffer, its beginning selects a route, and the route's logger is
 * made on first use and then kept. Until there is a default logger, texts go to standard error.
 * Panic takes none of these routes and ends the process through PanicExit.
 */
#include <cerrno>
#include <cstdio>
#include <cstring>

#include <tavrik/assert.h>
#include <tavrik/finally.h>
#include <tavrik/lib/log.h>
#include <tavrik/lib/str.h>

#include "main/logger/defaultLogger.h"

namespace Tavrik {

using Service::Logger;

namespace {

// A text of the procedural layer, cut to fit.
class Text {
public:
   Text(char const* format, va_list arguments) TAVRIK_PRINTF(2, 0) {
      _text[0] = '\0';
      // A longer text is cut to 4095 characters and the terminator.
      Str_Vsnprintf(_text, sizeof _text, format, arguments);
   }
   char* Get() { return _text; }

private:
   char _text[4096];
};

// Where texts go by their beginning. Without a name they are dropped.
struct Route {
   char const* prefix;
   char const* loggerName;
   std::atomic<Logger*> logger = nullptr;  // holds a reference, for good

   Logger* GetLogger();
};

// The first match wins. The empty prefix fits any text, so it must stay last; it also ends the
// loop in FindRoute.
constinit Route sRoutes[] = {
   {"SPINDLIB-", "Spindlib"},
   {"Overhead memory report is 2 level with", nullptr},
   {"Overhead memory report is 1 level with", nullptr},
   {"", "Libs"},
};

// Null while there is no default logger.
Logger* Route::GetLogger() {
   if (Logger* made = logger.load(std::memory_order_acquire)) return made;
   Ref<Logger> const parent = Service::HoldDefaultLogger();
   if (!parent) return nullptr;

   Ref<Logger> made;
   parent->CreateLogger(loggerName, made);
   // This reference belongs to the static pointer. It is taken before publishing, so that no other
   // thread can find a logger without it.
   made->IncRef();
   Logger* published = nullptr;
   // If another thread was faster, published now holds its logger, and the one made here is
   // dropped.
   if (logger.compare_exchange_strong(published, made.Get())) return made.Get();
   made->DecRef();
   return published;
}

Route& FindRoute(char const* text) {
   Route* route = sRoutes;
   while (std::strncmp(text, route->prefix, std::strlen(route->prefix)) != 0) ++route;
   return *route;
}

void Dispatch(Logger::LogLevel level, char* text) {
   // Callers report a failure first and look at its error number afterwards.
   Finally keepError([error = errno] { errno = error; });
   Route& route = FindRoute(text);
   if (!route.loggerName) return;
   Logger* const logger = route.GetLogger();
   if (!logger) {
      std::fprintf(stderr, "%s\n", text);
      return;
   }
   if (!logger->IsEnabled(level)) return;
   size_t const length = std::strlen(text);
   // The logger ends the line itself, so one line break is removed: "a\n\n" is logged as "a\n" and
   // its own end.
   if (length > 0 && text[length - 1] == '\n') text[length - 1] = '\0';
   Service::LogInternal(logger, level, text);
}

}

void Vpanic(char const* format, va_list arguments) {
   PanicExit(std::string(Text(format, arguments).Get()));
}

void Vwarning(char const* format, va_list arguments) {
   // The temporary buffer lives until Dispatch returns, which may therefore change it in place.
   Dispatch(Logger::warning, Text(format, arguments).Get());
}

void Vlog(char const* format, va_list arguments) {
   Dispatch(Logger::info, Text(format, arguments).Get());
}

}

void Panic(char const* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   Tavrik::Vpanic(format, arguments);
}

void Warning(char const* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   Tavrik::Vwarning(format, arguments);
   va_end(arguments);
}

void Log(char const* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   Tavrik::Vlog(format, arguments);
   va_end(arguments);
}
