#include "lib/uuid/firmwareTable.h"

#include <fcntl.h>
#include <linux/capability.h>
#include <sys/fsuid.h>
#include <sys/syscall.h>

#include <algorithm>
#include <numeric>
#include <string>

#include "lib/misc/rootRights.h"
#include "posix/descriptor.h"

using Tavrik::System::Descriptor;

namespace Tavrik::Lib {

namespace {

using namespace std::string_view_literals;

enum StructureType : uint8_t { SystemInformation = 1, EndOfTable = 127 };

size_t constexpr kHeaderSize = 4;
size_t constexpr kUuidOffset = 8;

uint8_t ByteAt(std::string_view bytes, size_t offset) {
   return uint8_t(bytes[offset]);
}

uint32_t NumberAt(std::string_view bytes, size_t offset, size_t size) {
   uint32_t number = 0;
   while (size-- > 0) number = number << 8 | ByteAt(bytes, offset + size);
   return number;
}

// Takes one structure with the texts that follow it, which end with two zero bytes. Returns its
// formatted part, empty when the table ends too early.
std::string_view TakeStructure(std::string_view& table) {
   if (table.size() < kHeaderSize) return {};
   size_t const length = ByteAt(table, 1);
   size_t const end = table.find("\0\0"sv, length);
   if (length < kHeaderSize || end == table.npos) return {};
   std::string_view const structure = table.substr(0, length);
   table.remove_prefix(end + 2);
   return structure;
}

std::optional<UuidBytes> UuidOf(std::string_view structure) {
   UuidBytes uuid;
   if (ByteAt(structure, 0) != SystemInformation || structure.size() < kUuidOffset + uuid.size()) {
      return {};
   }
   std::copy_n(structure.begin() + kUuidOffset, uuid.size(), uuid.begin());
   // Vendors who set none leave zeros or ones.
   if (std::all_of(uuid.begin(), uuid.end(), [&](uint8_t byte) { return byte == uuid[0]; })) {
      return {};
   }
   return uuid;
}

// For who isn't root but may change users: the host has the same identifier for such a service too.
// The thread becomes root for its files alone. On the way back it would lose its rights over files.
Descriptor OpenWithRootsFiles(char const* path) {
   __user_cap_header_struct header = {_LINUX_CAPABILITY_VERSION_3, 0};
   __user_cap_data_struct rights[_LINUX_CAPABILITY_U32S_3];
   if (syscall(SYS_capget, &header, rights) != 0 || !(rights[0].effective & 1u << CAP_SETUID))
      return Descriptor();
   auto const user = uid_t(setfsuid(0));
   Descriptor file(open(path, O_RDONLY | O_CLOEXEC));
   setfsuid(user);
   syscall(SYS_capset, &header, rights);
   return file;
}

Descriptor OpenAsRoot(char const* path) {
   RootRights const rights;
   Descriptor file(open(path, O_RDONLY | O_CLOEXEC));
   bool const isRefused = !file.IsOpen() && errno == EACCES && geteuid() != 0;
   return isRefused ? OpenWithRootsFiles(path) : std::move(file);
}

std::string ReadAt(Descriptor const& file, off_t offset, size_t size) {
   std::string bytes(size, '\0');
   size_t filled = 0;
   while (filled < size) {
      ssize_t const count =
         pread(file.Get(), bytes.data() + filled, size - filled, offset + off_t(filled));
      if (count <= 0) break;
      filled += size_t(count);
   }
   bytes.resize(filled);
   return bytes;
}

// Empty when the memory has none.
std::string_view FindEntryPoint(std::string_view memory) {
   size_t constexpr kStep = 16;
   size_t constexpr kSize = 15;
   for (; memory.size() >= kStep; memory.remove_prefix(kStep)) {
      std::string_view const entry = memory.substr(0, kSize);
      if (entry.starts_with("_DMI_") &&
          std::accumulate(entry.begin(), entry.end(), uint8_t(0)) == 0) {
         return entry;
      }
   }
   return {};
}

}

std::optional<UuidBytes> FindSystemUuid(std::string_view table, int structures) {
   std::optional<UuidBytes> uuid;
   for (int count = 0; count != structures; ++count) {
      std::string_view const structure = TakeStructure(table);
      if (structure.empty()) return {};
      if (auto const found = UuidOf(structure)) uuid = found;
      if (structures == kUntilEndMark && ByteAt(structure, 0) == EndOfTable) return uuid;
   }
   return table.empty() ? uuid : std::nullopt;
}

std::optional<UuidBytes> ReadTableUuid(char const* tableFile) {
   size_t constexpr kMaxSize = 1 << 20;
   Descriptor const file = OpenAsRoot(tableFile);
   if (!file.IsOpen()) return {};
   return FindSystemUuid(ReadAt(file, 0, kMaxSize), kUntilEndMark);
}

std::optional<UuidBytes> ReadMemoryUuid(char const* memoryDevice) {
   off_t constexpr kFirst = 0xf0000;
   off_t constexpr kEnd = 0x100000;
   Descriptor const memory = OpenAsRoot(memoryDevice);
   if (!memory.IsOpen()) return {};
   std::string const bios = ReadAt(memory, kFirst, kEnd - kFirst);
   std::string_view const entry = FindEntryPoint(bios);
   if (entry.empty()) return {};
   uint32_t const length = NumberAt(entry, 6, 2);
   uint32_t const address = NumberAt(entry, 8, 4);
   uint32_t const structures = NumberAt(entry, 12, 2);
   std::string const table = ReadAt(memory, off_t(address), length);
   if (length == 0 || table.size() != length) return {};
   return FindSystemUuid(table, int(structures));
}

}
