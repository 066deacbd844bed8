#pragma once

#include <cstdint>
#include <string>

#include <tavrik/service/logger.h>

namespace Tavrik::Service {

// Lives on the stack and logs the way into and out of its scope, with the time spent there, while
// tracing is on. For debugging, not for production load.
class TAVRIK_API StackTracer {
public:
   explicit StackTracer(char const* name);
   StackTracer(StackTracer const&) = delete;
   StackTracer& operator=(StackTracer const&) = delete;
   virtual ~StackTracer();

   virtual void StartLog(Ref<Logger> logger, std::string const& indent);
   virtual void EndLog(Ref<Logger> logger, std::string const& indent);

private:
   int64_t _threadId;
   int64_t _startTime;
   std::string _name;
};

TAVRIK_API void EnableStackTracing();
TAVRIK_API void DisableStackTracing();

}
