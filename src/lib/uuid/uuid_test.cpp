#include <tavrik/lib/uuid.h>

#include <fcntl.h>
#include <linux/capability.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstring>
#include <numeric>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "lib/misc/heapText.h"
#include "lib/misc/scratchDirectory.h"
#include "lib/uuid/firmwareTable.h"

using namespace Tavrik::Lib;
using namespace std::string_literals;
using testing::MatchesRegex;

namespace {

char constexpr kText[] = "00 01 02 03 04 05 06 07-08 09 0a 0b 0c 0d 0e 0f";
char constexpr kSpaced[] = "([0-9a-f]{2} ){7}[0-9a-f]{2}-([0-9a-f]{2} ){7}[0-9a-f]{2}";

UuidBytes Counting(uint8_t first = 0) {
   UuidBytes bytes;
   std::iota(bytes.begin(), bytes.end(), first);
   return bytes;
}

std::string Take(char* text) {
   return HeapText(text).get();
}

// A structure of a firmware table and its texts.
std::string Structure(char type, std::string const& data, std::string const& texts) {
   return type + std::string(1, char(data.size() + 4)) + "\0\0"s + data + texts + "\0"s +
          (texts.empty() ? "\0"s : "");
}

std::string System(UuidBytes const& uuid) {
   return Structure(1, "\1\2\3\4" + std::string(uuid.begin(), uuid.end()) + "\6\1\2",
                    "vendor\0name\0"s);
}

std::string const kOther = Structure(0, "\1\2\0\xe0"s, "bios\0"s);
std::string const kEnd = Structure(127, "", "");

}

TEST(WordSizeUuid, TextsConvertBothWays) {
   UuidBytes const bytes = Counting();
   EXPECT_EQ(Take(UUID_ConvertToText(bytes.data())), kText);
   UuidBytes parsed;
   EXPECT_TRUE(UUID_ConvertToBin(parsed.data(), kText));
   EXPECT_EQ(parsed, bytes);
   EXPECT_TRUE(UUID_ConvertToBin(parsed.data(), "0 1 2 3 4 5 6 7- 8 9 A B C D E 0xf and more"));
   EXPECT_EQ(parsed, bytes);

   std::string text = kText;
   EXPECT_EQ(UUID_PackText(text.data(), text.data(), text.size()), text.data());
   EXPECT_STREQ(text.c_str(), "00010203-0405-0607-0809-0a0b0c0d0e0f");
   for (char const* broken : {"", "00 01", "100 01 02 03 04 05 06 07-08 09 0a 0b 0c 0d 0e 0f",
                              "100000001 01 02 03 04 05 06 07-08 09 0a 0b 0c 0d 0e 0f",
                              "00 01 02 03 04 05 06 07 08 09 0a 0b 0c 0d 0e 0f",
                              "00 01 02 03 04 05 06 07-08 09 0a 0b 0c 0d 0e"}) {
      EXPECT_FALSE(UUID_ConvertToBin(parsed.data(), broken)) << broken;
   }
   EXPECT_EQ(parsed, bytes);
}

TEST(Uuid, KindsCarryTheirTags) {
   std::string const random = Take(UUID_CreateRandom());
   EXPECT_THAT(random, MatchesRegex(kSpaced));
   EXPECT_THAT(random, testing::StartsWith("52 "));
   EXPECT_NE(random, Take(UUID_CreateRandom()));

   UuidBytes id;
   ASSERT_TRUE(UUID_ConvertToBin(id.data(), Take(UUID_CreateRandomOrvStyle(7)).c_str()));
   EXPECT_TRUE(UUID_IsUUIDGeneratedByThatOrvd(id.data(), 7));
   EXPECT_FALSE(UUID_IsUUIDGeneratedByThatOrvd(id.data(), 8));

   std::string const place = Take(UUID_Create("/tmp", false));
   EXPECT_THAT(place, testing::StartsWith("51 55 "));
   EXPECT_EQ(Take(UUID_Create("/tmp/../tmp/.", true)), place);
   EXPECT_NE(Take(UUID_Create("/", true)), place);
   EXPECT_NE(Take(UUID_GetHostUUID()), "");
}

TEST(Uuid, OnlyASoundFirmwareTableNamesTheHost) {
   UuidBytes const uuid = Counting(0xf0);
   UuidBytes unset;
   unset.fill(0xff);
   std::string const table = kOther + System(uuid) + kEnd;
   EXPECT_EQ(FindSystemUuid(table, 3), uuid);
   EXPECT_EQ(FindSystemUuid(table + "rest", kUntilEndMark), uuid);
   EXPECT_EQ(FindSystemUuid(table, 2), std::nullopt);
   EXPECT_EQ(FindSystemUuid(table, 4), std::nullopt);
   EXPECT_EQ(FindSystemUuid(kOther + System(unset) + kEnd, 3), std::nullopt);
   for (size_t size = 0; size < table.size(); ++size) {
      std::string const cut = table.substr(0, size);
      EXPECT_EQ(FindSystemUuid(cut, kUntilEndMark), std::nullopt) << size;
   }
}

TEST(Uuid, TheTableIsFoundInMemory) {
   UuidBytes const uuid = Counting(1);
   std::string const table = kOther + System(uuid) + kEnd;
   uint32_t const address = 0xe1234;
   std::string memory(0x100000, '\0');
   std::string entry = "_DMI_\0"s + char(table.size()) + '\0' +
                       std::string(reinterpret_cast<char const*>(&address), 4) + "\3\0\x24"s;
   entry[5] = char(-std::accumulate(entry.begin(), entry.end(), 0));
   memory.replace(0xffff0, entry.size(), entry);
   memory.replace(0xf0010, 5, "_DMI_");
   memory.replace(address, table.size(), table);
   ScratchDirectory const directory;
   EXPECT_EQ(ReadMemoryUuid(directory.Write("memory", memory).c_str()), uuid);
   EXPECT_EQ(ReadTableUuid(directory.Write("table", table).c_str()), uuid);
   EXPECT_EQ(ReadMemoryUuid(directory.Write("memory", memory.substr(0, 0xffff0)).c_str()),
             std::nullopt);
   EXPECT_EQ(ReadTableUuid((directory / "none").c_str()), std::nullopt);
}

// The service keeps its rights: it may need them to listen, for instance.
TEST(Uuid, TheRightToChangeUsersIsEnoughToReadTheTable) {
   if (geteuid() != 0) GTEST_SKIP() << "needs root";
   UuidBytes const uuid = Counting(1);
   ScratchDirectory const directory;
   std::string const path = directory.Write("table", kOther + System(uuid) + kEnd);
   ASSERT_TRUE(chmod(path.c_str(), 0400) == 0 && chmod(directory.Path().c_str(), 0755) == 0);
   ASSERT_TRUE(prctl(PR_SET_KEEPCAPS, 1) == 0 && setuid(1000) == 0);
   EXPECT_EQ(ReadTableUuid(path.c_str()), std::nullopt);

   __user_cap_header_struct header = {_LINUX_CAPABILITY_VERSION_3, 0};
   uint32_t const rights = 1u << CAP_SETUID | 1u << CAP_CHOWN | 1u << CAP_NET_BIND_SERVICE;
   __user_cap_data_struct data[_LINUX_CAPABILITY_U32S_3] = {{rights, rights, 0}};
   ASSERT_EQ(syscall(SYS_capset, &header, data), 0);
   EXPECT_EQ(ReadTableUuid(path.c_str()), uuid);
   ASSERT_EQ(syscall(SYS_capget, &header, data), 0);
   EXPECT_EQ(data[0].effective, rights);
   EXPECT_EQ(open(path.c_str(), O_RDONLY), -1) << "an ordinary user again";
}
