#pragma once

#include <string>
#include <utility>
#include <vector>

#include <tavrik/service/logger.h>

namespace Tavrik::Service {

// Knows the application's loggers by name and holds the rules that give them their levels. A rule
// applies to the loggers that are there and to those that come later; the last match wins.
class TAVRIK_API LogManager : public virtual Object {
public:
   // Keeps no reference: a logger unregisters itself when it ends.
   virtual void RegisterLogger(Logger* logger, std::string const& name) = 0;
   virtual bool UnregisterLogger(std::string const& name) = 0;
   virtual bool UnregisterLogger(Logger* logger, std::string const& name) = 0;
   virtual void ClearRegistry() = 0;
   // A level that does not exist is recorded and changes no logger.
   virtual void SetLogLevel(std::string const& name, std::string const& level, bool isPrefix) = 0;
   virtual void ChangeWriterToFile(std::string const&, std::string const&, bool) = 0;
   // Pairs of name and level, sorted.
   virtual void GetLoggers(std::string prefix,
                           std::vector<std::pair<std::string, std::string>>& out) = 0;
};

TAVRIK_API void CreateLogManager(Ref<LogManager>& out);

}
