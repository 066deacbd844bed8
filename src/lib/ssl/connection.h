#pragma once

#include <chrono>

#include <tavrik/lib/ssl.h>

namespace Tavrik::Lib {

// SSL_ConnectAndVerifyWithContext, with another limit than its 120 seconds.
bool SslConnectWithin(std::chrono::milliseconds limit, SSLSocketRecord& record,
                      SSLVerifyParam* param, SSL_CTX* context);

// Before the client's handshake: no later version, whose servers go on sending when it is over.
void LimitToTls12(SSLSocketRecord& record);

}
