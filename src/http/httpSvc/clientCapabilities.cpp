/*
 * Finds out from a request's head whether the connection can stay open and how the response may be
 * framed. Judge reads the version and two header fields, and has the agent matched against the
 * configured patterns when the agent or the settings differ from the last time.
 */
#include "http/httpSvc/clientCapabilities.h"

#include <stdexcept>

#include <tavrik/http/request.h>
#include <boost/regex.hpp>

#include "main/logger/loggedText.h"

namespace Tavrik::Http {

// HTTP/1.1 in the form that GetHttpVersion gives it; later versions compare greater.
static constexpr int kHttp11 = 0x110;

bool CanKeepAlive(Request& request) {
   std::string connection;
   // Without the field the text stays empty, which keeps an HTTP/1.1 connection open and closes an
   // HTTP/1.0 one.
   request.GetHeader("Connection", connection);
   return request.GetHttpVersion() >= kHttp11 ? connection != "close" : connection == "Keep-Alive";
}

ClientCapabilities ClientJudge::Judge(Request& request, Ref<HttpSvcConfig> const& config) {
   std::string agent = "No-User-Agent";
   request.GetHeader("User-Agent", agent);
   TAVRIK_LOG(config->_logger, verbose, "User agent is '%1'", LoggedText(agent));
   if (config != _config || agent != _agent) MatchAgent(agent, config);
   if (config->_nonChunkingAgents)
      TAVRIK_LOG(config->_logger, trivia, "User agent '%1' is non-chunking: %2", LoggedText(agent),
                 _isNonChunking);
   if (config->_agentsNeedingContentLength)
      TAVRIK_LOG(config->_logger, trivia, "User agent '%1' needs Content-Length: %2",
                 LoggedText(agent), _needsContentLength);
   return {.canKeepAlive = CanKeepAlive(request),
           .understandsChunking = request.GetHttpVersion() >= kHttp11 && !_isNonChunking,
           .needsContentLength = _needsContentLength};
}

// A pattern can be too hard for a long agent: Boost.Regex gives up with a runtime_error.
static bool Matches(std::string const& agent, std::shared_ptr<AgentPattern const> const& pattern) {
   try {
      // The pattern must cover the whole agent, not just a part. An absent pattern matches none.
      return pattern && boost::regex_match(agent, *pattern);
   } catch (std::runtime_error const&) {
      return false;
   }
}

void ClientJudge::MatchAgent(std::string const& agent, Ref<HttpSvcConfig> const& config) {
   _isNonChunking = Matches(agent, config->_nonChunkingAgents);
   _needsContentLength = Matches(agent, config->_agentsNeedingContentLength);
   _agent = agent;
   _config = config;
}

}
