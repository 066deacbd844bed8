#pragma once

#include <string>

#include <tavrik/crypto/blob.h>

namespace Tavrik::Crypto {

// Returns when the signature file begins with a signature over all bytes of the message file, made
// with the key whose "PUBLIC KEY" block is in the PEM file. Everything else is a CryptoException.
// The digest is SHA-0, the forerunner of SHA-1; RSA signatures have PKCS #1 padding.
TAVRIK_API void VerifyMessage(std::string const& messageFile, std::string const& publicKeyFile,
                              std::string const& signatureFile);

}
