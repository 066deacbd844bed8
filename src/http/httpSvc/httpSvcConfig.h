#pragma once

#include <cstdint>
#include <memory>

#include <tavrik/object.h>
#include <tavrik/ref.h>
#include <tavrik/service/config.h>
#include <tavrik/service/logger.h>
#include <boost/regex_fwd.hpp>

namespace Tavrik::Http {

// Finds user agents. The C traits need no locale objects, which would end under running threads at
// the process's exit.
using AgentPattern = boost::basic_regex<char, boost::c_regex_traits<char>>;

// The server's settings. Nobody changes them once a service has them, so all its connections read
// them without a lock. Times in microseconds; negative means no limit.
class HttpSvcConfig : public ObjectImpl {
public:
   int64_t _readTimeout = 45'000'000;
   int64_t _writeTimeout = 45'000'000;
   int64_t _authenticatedReadTimeout = -1;
   int64_t _authenticatedWriteTimeout = 1'800'000'000;
   int64_t _maxBufferedResponseBytes = 104'857'600;
   std::shared_ptr<AgentPattern const> _nonChunkingAgents;
   std::shared_ptr<AgentPattern const> _agentsNeedingContentLength;
   Ref<Service::Logger> _logger;
};

// Reads the view "tavrik/http". A setting that does not convert throws. "buffersize" goes to the
// buffers of the whole process.
Ref<HttpSvcConfig> ReadHttpSvcConfig(Service::Config::View* view, Service::Logger* logger);

}
