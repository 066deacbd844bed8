#include <tavrik/lib/ioVector.h>

#include <memory>
#include <numeric>
#include <string>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "main/logger/capturedLog.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

uint32_t constexpr kSector = 512;
using Sizes = std::vector<size_t>;

struct Free {
   void operator()(IOVector* vector) const { IOV_Free(vector); }
};
using Vector = std::unique_ptr<IOVector, Free>;

// A vector over one block of memory, cut into pieces.
struct Request {
   Request(uint64_t startSector, Sizes const& sizes)
      : memory(std::accumulate(sizes.begin(), sizes.end(), size_t(0)), '-'),
        vector(IOV_Allocate(sizes.size())) {
      vector->read = true;
      vector->startSector = startSector;
      vector->numBytes = memory.size();
      vector->numSectors = memory.size() / kSector;
      char* next = memory.data();
      for (size_t i = 0; i < sizes.size(); next += sizes[i++])
         vector->entries[i] = {next, sizes[i]};
   }

   std::string memory;
   Vector vector;
};

Sizes SizesOf(Vector const& vector) {
   Sizes sizes;
   for (uint32_t i = 0; i < vector->numEntries; ++i) sizes.push_back(vector->entries[i].iov_len);
   EXPECT_EQ(std::accumulate(sizes.begin(), sizes.end(), size_t(0)), vector->numBytes);
   return sizes;
}

}

TEST(IOVector, SplitsWithinAnEntry) {
   for (auto const& [sectors, head, tail] : std::vector<std::tuple<int, Sizes, Sizes>>{
           {4, {1024, 1024}, {1024}}, {3, {1024, 512}, {512, 1024}}, {6, {1024, 1024, 1024}, {}}}) {
      SCOPED_TRACE(sectors);
      Request request(10, {1024, 1024, 1024});
      Vector first(IOV_Split(request.vector.get(), sectors, kSector));
      EXPECT_EQ(SizesOf(first), head);
      EXPECT_EQ(SizesOf(request.vector), tail);
      EXPECT_EQ(first->startSector, 10u);
      EXPECT_EQ(request.vector->startSector, 10u + sectors);
      EXPECT_EQ(first->numSectors + request.vector->numSectors, 6u);
      // Nothing is lost or doubled between the two.
      IOV_Zero(first.get());
      EXPECT_EQ(request.memory.find('-'), tail.empty() ? std::string::npos : sectors * kSector);
      EXPECT_TRUE(IOV_IsZero(first.get()));
      EXPECT_EQ(IOV_IsZero(request.vector.get()), tail.empty());
   }
}

TEST(IOVector, SplitsAPlaceholderByItsCounts) {
   Request request(0, {0});
   request.vector->entries[0].iov_base = reinterpret_cast<void*>(0xF0F0);
   request.vector->numSectors = 8;
   request.vector->numBytes = 8 * kSector;
   Vector first(IOV_Split(request.vector.get(), 3, kSector));
   EXPECT_EQ(first->numBytes, 3 * kSector);
   EXPECT_EQ(first->entries[0].iov_base, request.vector->entries[0].iov_base);
   EXPECT_EQ(request.vector->numBytes, 5 * kSector);
   EXPECT_EQ(request.vector->startSector, 3u);
}

TEST(IOVector, CopiesAtAnyOffset) {
   Request request(0, {3, 0, 4, 5});
   auto* entries = request.vector->entries;
   EXPECT_EQ(IOV_WriteBufToIovPlus("abcdef", 6, entries, 4, 2), 6u);
   EXPECT_EQ(request.memory, "--abcdef----");
   EXPECT_EQ(IOV_WriteBufToIovPlus("xyz", 3, entries, 4, 11), 1u);
   EXPECT_EQ(IOV_WriteBufToIovPlus("xyz", 3, entries, 4, 12), 0u);
   char text[21] = {};
   EXPECT_EQ(IOV_WriteIovToBufPlus(entries, 4, text, 20, 6), 6u);
   EXPECT_STREQ(text, "ef---x");
   IOV_WriteBufToIov("0123456789abcdef", 16, entries, 4);
   EXPECT_EQ(request.memory, "0123456789ab");
}

TEST(IOVector, CopiesTheSectorsThatBothCover) {
   Tavrik::Service::CapturedLog log;
   Tavrik::Service::SetDefaultLogger(log.logger.Get());
   Request source(0, {1000, 0, 8 * kSector - 1000}), target(4, {100, 8 * kSector - 100});
   std::iota(source.memory.begin(), source.memory.end(), 0);
   EXPECT_EQ(IOV_WriteIovToIov(source.vector.get(), target.vector.get(), 9), 4 * kSector);
   EXPECT_EQ(target.memory, source.memory.substr(4 * kSector) + std::string(4 * kSector, '-'));
   EXPECT_EQ(log.Lines(), "");

   Request next(8, {8 * kSector});
   EXPECT_EQ(IOV_WriteIovToIov(source.vector.get(), next.vector.get(), 9), 0u);
   EXPECT_THAT(log.Lines(), testing::HasSubstr("iov [0:8] and [8:8] - no overlap!\n"));
}

TEST(IOVector, IsZeroLooksAtEveryByte) {
   Request request(0, {5, 7});
   IOV_Zero(request.vector.get());
   EXPECT_TRUE(IOV_IsZero(request.vector.get()));
   for (char& byte : request.memory) {
      byte = 1;
      EXPECT_FALSE(IOV_IsZero(request.vector.get()));
      byte = 0;
   }
}

// Vectors that outgrow the caller's array own another.
TEST(IOVector, DuplicatesIntoTheCallersEntriesIfTheySuffice) {
   Request request(0, {3, 4});
   iovec entries[2];
   IOVector copy;
   for (int room : {1, 2}) {
      IOV_DuplicateStatic(request.vector.get(), room, entries, &copy);
      EXPECT_EQ(copy.entries == entries, room == 2);
      EXPECT_EQ(copy.entries[1].iov_base, request.vector->entries[1].iov_base);
      free(copy.allocEntries);
   }
}
