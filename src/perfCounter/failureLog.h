#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include <tavrik/exception.h>
#include <tavrik/ref.h>
#include <tavrik/service/logger.h>

namespace Tavrik::PerfCounter {

// The process's default logger; empty when there is none.
Ref<Service::Logger> GetLogger() noexcept;

// Keeps what went wrong under a lock, and logs it as warnings at its own end. Declare it before the
// guard.
class FailureLog {
public:
   // "%1" stands for the exception, "%2" for the key it concerns.
   explicit FailureLog(char const* format) : _format(format) {}
   FailureLog(FailureLog const&) = delete;
   FailureLog& operator=(FailureLog const&) = delete;
   ~FailureLog();

   void Add(Exception const& error, std::string const& key) {
      _failures.emplace_back(std::unique_ptr<Exception>(error.Clone()), key);
   }

private:
   char const* _format;
   std::vector<std::pair<std::unique_ptr<Exception>, std::string>> _failures;
};

}
