#pragma once

#include <tavrik/lib/basicTypes.h>

// 128-bit identifiers, as 16 bytes or as text: "00 11 22 33 44 55 66 77-88 99 aa bb cc dd ee ff".
// Texts are new, or null on failure.
extern "C" {

TAVRIK_API char* UUID_GetHostUUID();
// The same for the same path on the same host.
TAVRIK_API char* UUID_Create(char const* path, Bool useCanonicalPath);
TAVRIK_API char* UUID_CreateRandom();
TAVRIK_API char* UUID_CreateRandomOrvStyle(uint8_t serverId);
TAVRIK_API Bool UUID_IsUUIDGeneratedByThatOrvd(uint8_t const* id, uint8_t serverId);

TAVRIK_API char* UUID_ConvertToText(uint8_t const* id);
TAVRIK_API Bool UUID_ConvertToBin(uint8_t* id, char const* text);
// Writes the form 8-4-4-4-12; returns the buffer, or null when the text is no UUID.
TAVRIK_API char* UUID_PackText(char const* text, char* buffer, size_t size);
}
