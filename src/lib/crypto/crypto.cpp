#include <tavrik/lib/crypto.h>

#include <algorithm>
#include <iterator>

#include "lib/crypto/settings.h"
#include "lib/misc/secret.h"
#include "lib/user/msg/messageText.h"

using namespace Tavrik::Lib;

namespace {

char const* const kMessages[] = {
   "@&!*@*@(msg.crypto.success)The operation completed successfully",
   "@&!*@*@(msg.crypto.failed)Cryptographic operation failed",
   "@&!*@*@(msg.crypto.algorithm)The specified algorithm is unknown",
   "@&!*@*@(msg.crypto.buffer)Input or output buffer invalid size",
   "@&!*@*@(msg.crypto.invalid)Invalid operation",
   "@&!*@*@(msg.crypto.random)I/O error obtaining random bytes",
   "@&!*@*@(msg.crypto.mem)Memory exhausted",
   "@&!*@*@(msg.crypto.password)Password required for operation",
   "@&!*@*@(msg.crypto.badPass)Wrong password supplied",
   "@&!*@*@(msg.crypto.io)I/O error",
   "@&!*@*@(msg.crypto.unknown)Unknown error",
   "@&!*@*@(msg.crypto.name)Name not found in dictionary",
   "@&!*@*@(msg.crypto.noCrypto)Cryptography not supported",
};

struct OwnedSettings : CryptoSettings {
   explicit OwnedSettings(CryptoSettings const& settings)
      : CryptoSettings(settings), _locatorPassword(locatorPassword), _ringPassword(ringPassword) {
      locatorPassword = _locatorPassword.c_str();
      ringPassword = _ringPassword.c_str();
   }

private:
   Secret const _locatorPassword;
   Secret const _ringPassword;
};

CryptoSettings constexpr kDefaultSettings;
OwnedSettings const* hostSettings = nullptr;

}

CryptoSettings const& Tavrik::Lib::CurrentCryptoSettings() {
   if (hostSettings) return *hostSettings;
   return kDefaultSettings;
}

CryptoError Crypto_SetSettings(CryptoSettings const* settings) try {
   delete std::exchange(hostSettings, new OwnedSettings(*settings));
   return CRYPTO_ERROR_SUCCESS;
} catch (std::bad_alloc const&) {
   return CRYPTO_ERROR_MEM;
}

char const* CryptoError_ToMsgString(CryptoError error) {
   if (error < std::size(kMessages)) return kMessages[error];
   return "@&!*@*@(msg.crypto.crypto.unknown)Unknown cryptographic error";
}

char const* CryptoError_ToString(CryptoError error) {
   return EnglishText(CryptoError_ToMsgString(error));
}

void Crypto_Zero(void* buffer, size_t length) {
   Wipe(buffer, length);
}

void* Crypto_ZeroRealloc(void* buffer, size_t oldSize, size_t newSize) {
   void* block = std::malloc(newSize);
   if (block && buffer) std::memcpy(block, buffer, std::min(oldSize, newSize));
   Wipe(buffer, oldSize);
   std::free(buffer);
   return block;
}
