#include <tavrik/exception.h>

#include <tavrik/service/logger.h>
#include <tavrik/system/backtrace.h>
#include <tavrik/system/systemFactory.h>

namespace Tavrik::Service {
// Until the library has loggers.
[[gnu::weak]] Logger* GetDefaultLogger();
}

namespace Tavrik {

// The frames of the back trace's own construction, of the factory and of the constructor below.
static constexpr int kOwnFrames = 3;

Throwable::Throwable(std::string const& message) : _message(message) {
   System::GetSystemFactory()->CreateQuickBacktrace(_backtrace);
}

Throwable::Throwable(Throwable const& other) = default;
Throwable& Throwable::operator=(Throwable const& other) = default;
Throwable::~Throwable() = default;

void Throwable::Dump() const {
   Ref<Service::Logger> logger(Service::GetDefaultLogger());
   std::string exception = "\n\nException: " + _message;
   TAVRIK_LOG(logger, error, exception.c_str());
   std::string backtrace = "Backtrace:\n" + (_backtrace ? _backtrace->ToString() : "(null)");
   TAVRIK_LOG(logger, error, backtrace.c_str());
}

std::string Throwable::Where() const {
   std::string text;
   System::Backtrace* backtrace = GetBacktrace();
   int frames = backtrace ? backtrace->GetNumStackFrames() : 0;
   for (int i = kOwnFrames; i < frames; ++i) text += "\t-> " + backtrace->GetFrameString(i);
   return text;
}

}
