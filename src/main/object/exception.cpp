/*
 * Gives an exception its message and a back trace taken at construction, which Dump sends to the
 * default logger and Where turns into indented text.
 */
#include <tavrik/exception.h>

#include <tavrik/service/logger.h>
#include <tavrik/system/backtrace.h>
#include <tavrik/system/systemFactory.h>

#include "main/logger/defaultLogger.h"

namespace Tavrik {

// The frames of the back trace's own construction, of the factory and of the constructor below.
static constexpr int kOwnFrames = 3;

Throwable::Throwable(std::string const& message) : _message(message) {
   System::GetSystemFactory()->CreateQuickBacktrace(_backtrace);
}

Throwable::Throwable(Throwable const& other) = default;
Throwable& Throwable::operator=(Throwable const& other) = default;
Throwable::~Throwable() = default;

// Needs a default logger and throws NotInitializedException without one.
void Throwable::Dump() const {
   Ref<Service::Logger> const logger = Service::HoldDefaultLogger();
   if (!logger) throw NotInitializedException();
   TAVRIK_LOG(logger, error, "\n\nException: %1", what());
   TAVRIK_LOG(logger, error, "Backtrace:\n%1", GetBacktrace());
}

std::string Throwable::Where() const {
   std::string text;
   System::Backtrace* backtrace = GetBacktrace();
   int frames = backtrace ? backtrace->GetNumStackFrames() : 0;
   // Frames 0 to 2 are skipped, so output starts at frame 3. A missing trace, or one of three
   // frames or fewer, gives an empty text.
   for (int i = kOwnFrames; i < frames; ++i) text += "\t-> " + backtrace->GetFrameString(i);
   return text;
}

}
