#include <tavrik/lib/stdIo.h>

#include <cerrno>
#include <memory>
#include <string>

#include <gtest/gtest.h>

#include "lib/misc/heapText.h"

using namespace std::literals;
using Tavrik::Lib::HeapText;

namespace {

struct StdIO : testing::Test {
   void Open(std::string const& content) {
      text = content;
      stream.reset(fmemopen(text.data(), text.size(), "r"));
   }

   int Read(size_t maxLength = 0) {
      char* read = nullptr;
      size_t length = 0;
      int result = StdIO_ReadNextLine(stream.get(), &read, maxLength, &length);
      HeapText owned(read);
      line.assign(read ? read : "", length);
      return result;
   }

   std::string text, line;
   std::unique_ptr<FILE, decltype(&fclose)> stream{nullptr, fclose};
};

}

TEST_F(StdIO, ReadsLinesOfAnyLengthAndContent) {
   // The second line ends where the first buffer does, between its carriage return and line feed.
   std::string const lines[] = {
      "a", std::string(1022, 'x'), "", "nul\0\0inside\xFF"s, std::string(5000, 'y'), "last"};
   Open("a\r\n" + lines[1] + "\r\n\n" + lines[3] + "\n" + lines[4] + "\n" + lines[5]);
   for (auto const& expected : lines) {
      EXPECT_EQ(Read(), 2);
      EXPECT_EQ(line, expected);
   }
   EXPECT_EQ(Read(), 1);
}

TEST_F(StdIO, RefusesToReadOnBeyondTheMaximum) {
   Open(std::string(15, 'a') + "\n" + std::string(3000, 'b') + "\n");
   EXPECT_EQ(Read(10), 2);
   EXPECT_EQ(line, std::string(15, 'a'));
   EXPECT_EQ(Read(1000), 0);
   EXPECT_EQ(errno, E2BIG);
}
