#pragma once

#include <string>

#include "http/httpSvc/httpSvcConfig.h"

namespace Tavrik::Http {

class Request;

// What the client of a request can take.
struct ClientCapabilities {
   bool canKeepAlive = false;
   bool understandsChunking = false;
   bool needsContentLength = false;
};

// Whether the client lets the stream stay open after the response: HTTP/1.1 unless "Connection" is
// exactly "close", HTTP/1.0 only when it is exactly "Keep-Alive".
bool CanKeepAlive(Request& request);

// Judges clients by the heads of their requests. Remembers what the patterns said of the last user
// agent, since clients repeat it in every request. One thread at a time.
class ClientJudge {
public:
   ClientCapabilities Judge(Request& request, Ref<HttpSvcConfig> const& config);

private:
   void MatchAgent(std::string const& agent, Ref<HttpSvcConfig> const& config);

   // The last agent, the settings it was compared with, and the outcome.
   std::string _agent;
   Ref<HttpSvcConfig> _config;
   bool _isNonChunking = false;
   bool _needsContentLength = false;
};

}
