#pragma once

#include <string>

#include <tavrik/http/connectionSpec.h>
#include <tavrik/system/stream.h>

namespace Tavrik::Http {

// Opens a stream through all layers of `spec`, in the caller's thread.
Ref<System::Stream> Connect(ConnectionSpec* spec);

// The value for the Host field of requests.
std::string GetHostField(ConnectionSpec& spec);

}
