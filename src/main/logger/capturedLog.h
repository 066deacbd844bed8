#pragma once

#include <sstream>
#include <string>

#include <tavrik/service/logWriter.h>

namespace Tavrik::Service {

// For tests: how often the log says this.
inline int CountIn(std::string const& log, std::string const& text) {
   int count = 0;
   for (size_t at = 0; (at = log.find(text, at)) != log.npos; at += text.size()) count++;
   return count;
}

// For tests: a root logger that writes into memory.
class CapturedLog {
public:
   explicit CapturedLog(std::string const& name = "Test", LogManager* manager = nullptr) {
      CreateStringWriter(_text);
      CreateLogger(_text.Get(), name, manager, logger);
   }

   // All lines so far, each as "level 'logger'] text", without the time and the thread.
   std::string Lines() const {
      std::istringstream text(_text->ToString());
      std::string lines;
      for (std::string line; std::getline(text, line);) {
         bool const hasPrefix = line.starts_with("[2");  // the year
         for (int word = 0; hasPrefix && word < 3; ++word) line.erase(0, line.find(' ') + 1);
         lines += line + '\n';
      }
      return lines;
   }

   Ref<Logger> logger;

private:
   Ref<StringWriter> _text;
};

}
