/*
 * Empties the calling thread's OpenSSL error queue by taking codes until it yields 0, logging
 * each; one function does so before a call, the other after a failed one.
 */
#include "ssl/errorQueue.h"

#include "crypto/der.h"
#include "main/logger/defaultLogger.h"

namespace Tavrik::Ssl {

using Service::HoldDefaultLogger;

void ClearErrorQueue() {
   for (int index = 0; unsigned long const code = __wrap_ERR_get_error(); index++)
      TAVRIK_LOG(HoldDefaultLogger(), error, "Found dangling SSL error: [%1] %2", index,
                 Crypto::ErrorText(code));
}

std::string GetErrorStringAndClearQueue(Ref<Service::Logger> const& log, char const* where,
                                        char const* operation, void const* object) {
   TAVRIK_LOG(log, error, "%1 (%2) %3 failed. Dumping SSL error queue:", where, object, operation);
   std::string oldest = "Unexpectedly empty SSL error queue";
   for (int index = 0; unsigned long const code = __wrap_ERR_get_error(); index++) {
      std::string const text = Crypto::ErrorText(code);
      TAVRIK_LOG(log, error, "[%1] %2", index, text);
      // Codes come out oldest first, so index 0 is the one to return; later ones only go to the
      // log.
      if (index == 0) oldest = text.empty() ? "Unknown SSL error" : text;
   }
   return oldest;
}

}
