/*
 * Translates between log levels and names through one table. The level is the index, so the table
 * must keep the order of the enum.
 */
#include "main/logger/logLevel.h"

namespace Tavrik::Service {

static constexpr char const* kLevelNames[] = {"none",    "quiet", "panic",   "error",
                                              "warning", "info",  "verbose", "trivia"};
// Notices a missing name, but not two in the wrong order.
static_assert(std::size(kLevelNames) == Logger::trivia + 1);

char const* GetLevelName(Logger::LogLevel level) {
   return kLevelNames[level];
}

bool FindLevel(std::string const& name, Logger::LogLevel& level) {
   for (int value = Logger::none; value <= Logger::trivia; ++value) {
      if (name != kLevelNames[value]) continue;
      level = Logger::LogLevel(value);
      return true;
   }
   return false;
}

std::string Logger::GetLevelByName() const {
   return GetLevelName(GetLevel());
}

bool Logger::SetLevelByName(std::string const& name) {
   LogLevel level;
   // An unknown name leaves the logger's level as it was.
   if (!FindLevel(name, level)) return false;
   SetLevel(level);
   return true;
}

}
