#pragma once

#include <regex>
#include <string>

#include <tavrik/service/logWriter.h>

namespace Tavrik::Service {

// For tests: a root logger that writes into memory.
class CapturedLog {
public:
   explicit CapturedLog(std::string const& name = "Test", LogManager* manager = nullptr) {
      CreateStringWriter(_text);
      CreateLogger(_text.Get(), name, manager, logger);
   }

   // All lines so far, each as "level 'logger'] text", without the time and the thread.
   std::string Lines() const {
      static std::regex const varying(R"(\[\d{4}-\d\d-\d\d \d\d:\d\d:\d\d\.\d{3} 0x[0-9a-f]+ )");
      return std::regex_replace(_text->ToString(), varying, "");
   }

   Ref<Logger> logger;

private:
   Ref<StringWriter> _text;
};

}
