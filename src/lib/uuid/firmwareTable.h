#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

// The table in which a machine's firmware describes it (SMBIOS).
namespace Tavrik::Lib {

using UuidBytes = std::array<uint8_t, 16>;

int constexpr kUntilEndMark = -1;
// The system's UUID. Empty when the table has none or isn't made of so many whole structures.
std::optional<UuidBytes> FindSystemUuid(std::string_view table, int structures);

// The same from the kernel's copy of the table and from the computer's memory.
std::optional<UuidBytes> ReadTableUuid(char const* tableFile);
std::optional<UuidBytes> ReadMemoryUuid(char const* memoryDevice);

}
