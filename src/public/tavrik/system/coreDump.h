#pragma once

#include <string>

#include <tavrik/api.h>

namespace Tavrik::System {

enum class CompressionType : int;

// Writes a core image of the process without stopping it. Where it goes is the platform's setting.
TAVRIK_API void GenerateCoreDump();
[[noreturn]] TAVRIK_API void AbortProcess();

// Accepted for compatibility; this platform decides these things itself.
TAVRIK_API void SetCoreDumpMaxFiles(int count);
TAVRIK_API void SetCoreDumpCompression(CompressionType type);
TAVRIK_API void SetCoreDumpParameters(int parameters);
TAVRIK_API bool SetCoreDumpDirectory(std::string const& directory);  // always false

}
