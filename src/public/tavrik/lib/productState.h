#pragma once

#include <tavrik/lib/basicTypes.h>

// Which product the program is: set once at start, before other threads read it. Texts belong to
// the state and last until it is set again.
extern "C" {

enum ProductStateField {
   ProductStateProduct = 1,
   ProductStateName = 2,
   ProductStateVersion = 4,
   ProductStateBuildNumber = 8,
   ProductStateCapabilities = 16,
};

TAVRIK_API void ProductState_Set(uint32_t product, char const* name, char const* version,
                                 uint32_t buildNumber, uint64_t capabilities);
TAVRIK_API void ProductState_Reset();

TAVRIK_API uint32_t ProductState_GetProduct();
TAVRIK_API Bool ProductState_IsProduct(uint64_t mask);
TAVRIK_API char const* ProductState_GetName();
TAVRIK_API char const* ProductState_GetVersion();
TAVRIK_API uint32_t ProductState_GetBuildNumber();
TAVRIK_API uint64_t ProductState_GetCapabilities();
TAVRIK_API char const* ProductState_GetBuildNumberString();
TAVRIK_API char const* ProductState_GetFullVersion();
TAVRIK_API char const* ProductState_GetRegistryPath();
// Each pointer may be null.
TAVRIK_API void ProductState_GetVersionNumber(uint32_t* major, uint32_t* minor, uint32_t* patch);

// "key=value;" for each field of the mask, a new text.
TAVRIK_API char* ProductState_Serialize(uint32_t fieldMask);
// The fields found.
TAVRIK_API uint32_t ProductState_Deserialize(char const* text);
}
