#include "http/http/charBuffer.h"

#include <algorithm>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include <tavrik/exception.h>

using namespace Tavrik;
using namespace Tavrik::Http;

using Pieces = std::vector<std::string>;

static Pieces Drain(CharBuffer& buffer) {
   Pieces pieces;
   buffer.Write([&](char const* data, int size) { pieces.emplace_back(data, size); });
   return pieces;
}

static std::string Take(CharBuffer& buffer, size_t size) {
   std::string text(size, '?');
   text.resize(buffer.Get(text.data(), size));
   return text;
}

TEST(CharBuffer, FixedTakesWhatFits) {
   FixedCharBuffer buffer(16, 4);
   EXPECT_EQ(buffer.Append("0123456789abcdefghij", 20), 12u);
   EXPECT_EQ(buffer.Append("x", 1), 0u);
   EXPECT_EQ(buffer.Prepend("<head>", 6), 4u);
   EXPECT_EQ(buffer.Prepend("x", 1), 0u);
   buffer.Flip();
   EXPECT_EQ(Take(buffer, 6), "<hea01");
   buffer.Compact();
   EXPECT_EQ(buffer.PrependPosition(), 4u);
   EXPECT_EQ(buffer.Append("xyz", 3), 2u);
   buffer.Flip();
   EXPECT_EQ(Drain(buffer), Pieces{"23456789abxy"});
   EXPECT_EQ(Drain(buffer), Pieces{""});
}

TEST(CharBuffer, DynamicHandsOverItsBlocks) {
   DynamicCharBuffer buffer(8, 2);
   EXPECT_EQ(buffer.Append("0123456789abcdefghij", 20), 20u);
   EXPECT_EQ(buffer.Capacity(), 24u);
   buffer.Flip();
   EXPECT_EQ(Drain(buffer), (Pieces{"012345", "6789abcd", "efghij"}));
   EXPECT_EQ(Drain(buffer), Pieces{});
   buffer.Clear();
   EXPECT_EQ(buffer.Capacity(), 8u);
   EXPECT_EQ(buffer.Limit(), 8u);
}

// Only blocks that were taken whole go, and never those that the reserve needs.
TEST(CharBuffer, DynamicCompactsByBlocks) {
   struct {
      size_t taken, prependPosition, position, capacity;
   } const cases[] = {{7, 9, 20, 24}, {8, 2, 12, 16}, {18, 4, 4, 8}};
   for (auto const& [taken, prependPosition, position, capacity] : cases) {
      SCOPED_TRACE(taken);
      std::string const body = "0123456789abcdefgh";
      DynamicCharBuffer buffer(8, 2);
      buffer.Append(body.data(), body.size());
      buffer.Flip();
      EXPECT_EQ(Take(buffer, taken), body.substr(0, taken));
      buffer.Compact();
      EXPECT_EQ(buffer.PrependPosition(), prependPosition);
      EXPECT_EQ(buffer.Position(), position);
      EXPECT_EQ(buffer.Capacity(), capacity);
      EXPECT_EQ(buffer.Prepend("<<", 2), 2u);
      buffer.Append("more than a block", 17);
      buffer.Flip();
      EXPECT_EQ(Take(buffer, 100), "<<" + body.substr(taken) + "more than a block");
   }
}

TEST(CharBuffer, SizesThatCannotBe) {
   EXPECT_EQ(FixedCharBuffer(0, 0).Append("a", 1), 0u);
   auto const complaint = [](auto create) -> std::string {
      try {
         create();
      } catch (InvalidArgumentException const& error) {
         return error.what();
      }
      return {};
   };
   EXPECT_EQ(complaint([] { FixedCharBuffer(8, 9); }),
             "Invalid argument : Prepend reserve exceeds capacity");
   EXPECT_EQ(complaint([] { DynamicCharBuffer(0, 1); }),
             "Invalid argument : Prepend reserve exceeds allocation size");
   EXPECT_EQ(complaint([] { DynamicCharBuffer(0, 0); }),
             "Invalid argument : Allocation size must be non-zero");
}
