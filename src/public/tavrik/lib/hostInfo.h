#pragma once

#include <tavrik/lib/basicTypes.h>

enum HostinfoCpuVendor { HostinfoIntel = 1, HostinfoAmd = 2, HostinfoOtherVendor = 4 };

struct HostinfoCpuIdInfo {
   int vendor;
   uint32_t version;
   uint8_t family;
   uint8_t model;
   uint8_t stepping;
   uint8_t type;
   uint32_t features;
   uint32_t extendedFeatures;
   uint32_t numPhysCPUs;
   uint32_t numCores;
   uint32_t numLogCPUs;
};

// Facts about the host and the process. Any thread.
extern "C" {

TAVRIK_API Bool Hostinfo_GetCpuid(HostinfoCpuIdInfo* info);
// -1 when unknown.
TAVRIK_API int Hostinfo_NumCPUs();
// In pages of 4096 bytes; `currentSize` may be null.
TAVRIK_API Bool Hostinfo_GetMemoryInfoInPages(uint32_t* minSize, uint32_t* maxSize,
                                              uint32_t* currentSize);
TAVRIK_API void Hostinfo_LogMemUsage();
// 100 times the average of the last minute.
TAVRIK_API Bool Hostinfo_GetLoadAverage(uint32_t* load);
TAVRIK_API void Hostinfo_LogLoadAverage();

// The kernel's major (0), minor (1) or patch (2) number.
TAVRIK_API int Hostinfo_OSVersion(int index);
TAVRIK_API char const* Hostinfo_OSVersionString();
TAVRIK_API Bool Hostinfo_OSIsSMP();

// Null when unknown; kept for the life of the process.
TAVRIK_API char const* Hostinfo_NameGet();
// New texts, or null.
TAVRIK_API char* Hostinfo_GetUser();
TAVRIK_API char* Hostinfo_GetModulePath();
// The language of the user's message locale, or null.
TAVRIK_API char const* Locale_GetUserLanguage();

// Microseconds. ReadRealTime never goes back.
TAVRIK_API void Hostinfo_GetTimeOfDay(int64_t* time);
TAVRIK_API int64_t Hostinfo_ReadRealTime();
TAVRIK_API int64_t Hostinfo_GetSystemUpTime();

// For a child between fork and exec: default signal actions, an empty mask, no limit of its own on
// memory, and no descriptors but the first three and the given ones. Gives up I/O ports too, by
// iopl(), which a filter of system calls must allow.
TAVRIK_API void Hostinfo_ResetProcessState(int const* keepDescriptors, int count);
// Runs a program, looked for in PATH, as the user that the calling thread acts as. The raw wait
// status, or 0 without `wait`; -1 on failure.
TAVRIK_API int Hostinfo_Execute(char const* path, char* const* arguments, Bool wait);

TAVRIK_API Bool Hostinfo_TouchBackDoor();
}
