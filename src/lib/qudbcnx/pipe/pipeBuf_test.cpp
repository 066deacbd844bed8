/*
 * Checks how a pipe buffer frames strings into messages. A writer puts each string's length in hex
 * and a space before its bytes, and ends a message with a NUL. A reader takes bytes in pieces of
 * whatever size and gives strings back only from messages that have arrived whole. Every test
 * drives real buffers through the same three helpers or the C functions beneath them, with and
 * without compression.
 */
#include "lib/qudbcnx/pipe/pipeBuf.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

namespace Tavrik::Qudb {
namespace {

using namespace std::string_literals;

std::string Drain(QudbPipeBuf* writer) {
   // The copy must come first, since the reset empties the buffer.
   std::string bytes(QudbPipeBuf_GetNextBuf(writer), QudbPipeBuf_GetNextUsed(writer));
   QudbPipeBuf_Reset(writer, 0, 0);
   return bytes;
}

// 0 means that a whole message waits, 1 that more bytes are needed.
int Add(OwnedPipeBuf const& reader, std::string const& bytes) {
   return QudbPipeBuf_AddInput(reader.get(), bytes.data(), bytes.size());
}

std::pair<int, std::string> Read(OwnedPipeBuf const& reader, size_t size = 8192) {
   std::string text(size, '\0');
   int const result = QudbPipeBuf_ReadStr(reader.get(), text.data(), size);
   // c_str() cuts the text at its NUL, so that the pair compares the string and not all of `size`.
   // A result of 1 marks the last string of a message.
   return {result, text.c_str()};
}

TEST(WordSizePipeBuf, FramesStringsAndFindsThemHoweverTheyArrive) {
   OwnedPipeBuf const writer(QudbPipeBuf_Alloc(true, false));
   // Eleven bytes give the length "b". A null pointer is written just like the empty text, as "0
   // ".
   for (auto text : {"eleven byte", "", static_cast<char const*>(nullptr)}) {
      QudbPipeBuf_WriteStr(writer.get(), text);
   }
   QudbPipeBuf_WriteEOM(writer.get());
   EXPECT_EQ(Drain(writer.get()), "b eleven byte0 0 \0"s);
   EXPECT_TRUE(QudbPipeBuf_IsEmpty(writer.get()));

   OwnedPipeBuf const reader(QudbPipeBuf_Alloc(false, false));
   EXPECT_EQ(Add(reader, "5 ab"), 1);
   // An octal escape ends after three digits, so a NUL and then the digit 1 or 2 follow here. The
   // second message lacks its last byte and its NUL.
   EXPECT_EQ(Add(reader, "cde\0001 x1 y\0002 z"s), 0);
   // "abcde" needs 6 bytes with its NUL. The failed read consumes nothing, so the next one gets
   // the same string.
   EXPECT_EQ(Read(reader, 5).first, QUDB_E_BUFFER_TOO_SMALL);
   EXPECT_EQ(Read(reader, 6), std::pair(0, "abcde"s));
   EXPECT_EQ(Read(reader), std::pair(0, "x"s));
   EXPECT_EQ(Read(reader), std::pair(1, "y"s));
   EXPECT_EQ(Add(reader, "z\0"s), 0);
   EXPECT_EQ(Read(reader), std::pair(1, "zz"s));
}

TEST(WordSizePipeBuf, TrustsNoLengthBeyondItsMessage) {
   MemPool pool;
   MemPool_InitOnStdHeap(&pool);
   // Among these are lengths that reach past the message's NUL: "5 ab" has only 2 bytes before it,
   // and "2 a" would count the NUL itself.
   for (auto const& bytes : {"7fffffff x\0"s, "ffffffff x\0"s, "000000001 x\0"s, "zz x\0"s, "\0"s,
                             "-1 x\0"s, "1\0"s, "5 ab\0cdef\0"s, "2 a\0"s}) {
      SCOPED_TRACE(bytes.c_str());
      OwnedPipeBuf const reader(QudbPipeBuf_Alloc(false, false));
      ASSERT_EQ(Add(reader, bytes), 0);
      char* text;
      EXPECT_EQ(QudbPipeBuf_AllocReadStr(reader.get(), &pool, &text), QUDB_E_PIPE_READ_FAILED);
      EXPECT_EQ(Read(reader).first, QUDB_E_PIPE_READ_FAILED);
   }
}

TEST(PipeBuf, LimitsEachMessageAfterInflating) {
   for (bool const compress : {false, true}) {
      OwnedPipeBuf const writer(QudbPipeBuf_Alloc(true, compress));
      OwnedPipeBuf const reader(QudbPipeBuf_Alloc(false, compress));
      reader->maxMessage = 100'000;
      auto const pass = [&](size_t size) {
         QudbPipeBuf_WriteStr(writer.get(), std::string(size, 'x').c_str());
         QudbPipeBuf_WriteEOM(writer.get());
         return Add(reader, Drain(writer.get()));
      };
      // Two messages of 90'000 exceed the limit together, but it holds for each alone. A run of
      // one letter deflates to far less than 100'000, so the third fails only if inflated bytes
      // are counted.
      EXPECT_EQ(pass(90'000), 0);
      EXPECT_EQ(pass(90'000), 0);
      EXPECT_EQ(pass(110'000), QUDB_E_PIPE_READ_FAILED);
   }
}

// Some of the sizes fill the reader's or the writer's buffer exactly.
TEST(PipeBuf, CompressedMessagesOfEverySizeComeBackAtOnce) {
   OwnedPipeBuf const writer(QudbPipeBuf_Alloc(true, true));
   OwnedPipeBuf const reader(QudbPipeBuf_Alloc(false, true));
   std::minstd_rand random;
   std::string text;
   while (text.size() < 5000) {
      // Bytes run from 1 to 255, because a 0 would end the string early.
      text += char(1 + random() % 255);
      ASSERT_EQ(QudbPipeBuf_WriteStr(writer.get(), text.c_str()), 0);
      ASSERT_EQ(QudbPipeBuf_WriteEOM(writer.get()), 0);
      ASSERT_EQ(Add(reader, Drain(writer.get())), 0) << text.size();
      ASSERT_EQ(Read(reader), std::pair(1, text));
   }
}

TEST(PipeBuf, RefusesInputAfterTheEndOfACompressedStream) {
   auto const emptyStream = "\x18\x19\x03\0\0\0\0\x01"s;
   OwnedPipeBuf const reader(QudbPipeBuf_Alloc(false, true));
   // The stream is complete but holds no message, hence 1.
   EXPECT_EQ(Add(reader, emptyStream), 1);
   EXPECT_EQ(Add(reader, "more"), QUDB_E_PIPE_WRITE_FAILED);
}

}
}
