/*
 * Builds the settings object of the HTTP service from a configuration view, starting from the
 * defaults in its class and logging what it takes. A key that is absent leaves its default in
 * place. A regular expression that does not compile gives way to its default, and a buffer size or
 * response limit out of range is ignored, each with a warning.
 */
#include "http/httpSvc/httpSvcConfig.h"

#include <cstddef>
#include <string>
#include <utility>

#include <boost/regex.hpp>

#include "http/httpSvc/responseBuffer.h"

namespace Tavrik::Http {

static void GetTimeoutParameter(Service::Config::View* view, Service::Logger* logger,
                                std::string const& key, int64_t& target) {
   int milliseconds = 0;
   if (!view->Get(key, &milliseconds)) return;
   // The 64-bit factor widens the product before it could overflow: 3000000 ms gives 3000000000,
   // more than a 32-bit int holds. The sign survives, so -1 becomes -1000 and still means no
   // limit.
   target = int64_t{1000} * milliseconds;
   TAVRIK_LOG(logger, info, "Setting %1 to %2 %3", key, milliseconds,
              milliseconds < 0 ? "disabled" : "ms");
}

static std::shared_ptr<AgentPattern const> Compile(std::string const& pattern) {
   // An empty pattern fails like a malformed one, so that GetRegexParameter handles both in one
   // place.
   if (pattern.empty()) throw boost::regex_error(boost::regex_constants::error_empty);
   return std::make_shared<AgentPattern const>(pattern, AgentPattern::extended);
}

static std::shared_ptr<AgentPattern const> GetRegexParameter(Service::Config::View* view,
                                                             Service::Logger* logger,
                                                             std::string const& key,
                                                             std::string const& defaultPattern) {
   std::string pattern = defaultPattern;
   bool const isSet = view->Get(key, &pattern);
   TAVRIK_LOG(logger, info, isSet ? "Loaded %1: '%2'" : "Using default for %1: '%2'", key, pattern);
   try {
      return Compile(pattern);
   } catch (boost::regex_error const&) {
      TAVRIK_LOG(logger, warning, "Unable to parse %1: '%2'.  Using default: '%3'", key, pattern,
                 defaultPattern);
      // Outside the try block, so a default that did not compile would throw to the caller.
      // Defaults passed in must be valid.
      return Compile(defaultPattern);
   }
}

static void ApplyBufferSize(Service::Config::View* view, Service::Logger* logger) {
   int bytes = 0;
   if (!view->Get("buffersize", &bytes)) return;
   // The minimum itself is refused too.
   if (bytes <= kMinBufferSize) {
      TAVRIK_LOG(logger, warning, "Ignoring the buffer size %1: it must exceed %2", bytes,
                 kMinBufferSize);
      return;
   }
   TAVRIK_LOG(logger, info, "Setting buffer size to %1", bytes);
   SetBufferSize(bytes);
}

Ref<HttpSvcConfig> ReadHttpSvcConfig(Service::Config::View* view, Service::Logger* logger) {
   Ref<HttpSvcConfig> config = MakeRef<HttpSvcConfig>();
   config->_logger = logger;
   GetTimeoutParameter(view, logger, "readTimeoutMs", config->_readTimeout);
   GetTimeoutParameter(view, logger, "writeTimeoutMs", config->_writeTimeout);
   GetTimeoutParameter(view, logger, "authenticatedWriteTimeoutMs",
                       config->_authenticatedWriteTimeout);
   GetTimeoutParameter(view, logger, "authenticatedReadTimeoutMs",
                       config->_authenticatedReadTimeout);
   ApplyBufferSize(view, logger);
   config->_nonChunkingAgents = GetRegexParameter(
      view, logger, "nonChunkingAgents", "Zarvel Norra Client|Zarvel-client|Zarvel-client/3.*");
   config->_agentsNeedingContentLength =
      GetRegexParameter(view, logger, "agentsNeedingContentLength", "Zarvel-client");
   long long maxBuffered = config->_maxBufferedResponseBytes;
   view->Get("maxBufferedResponseBytes", &maxBuffered);
   // Where ptrdiff_t has 32 bits it ends at 2147483647, so 5000000000 is refused and the default
   // of 104857600 stays. With 64 bits it is taken.
   if (std::in_range<ptrdiff_t>(maxBuffered))
      config->_maxBufferedResponseBytes = maxBuffered;
   else
      TAVRIK_LOG(logger, warning, "Ignoring maxBufferedResponseBytes %1: no memory is that large",
                 maxBuffered);
   TAVRIK_LOG(logger, info, "Max buffered response size is %1 bytes",
              config->_maxBufferedResponseBytes);
   return config;
}

}
