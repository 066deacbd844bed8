#include <gtest/gtest.h>

#include <tavrik/exception.h>
#include <tavrik/reader.h>

using namespace Tavrik;

namespace {

// Hands out its pieces one by one; an empty piece is a read that was interrupted.
class PieceReader : public ObjectImpl, public virtual Reader {
public:
   explicit PieceReader(std::vector<std::string> pieces) : _pieces(std::move(pieces)) {}

   int Read(char* buffer, int length) override {
      if (_next == _pieces.size()) return -1;
      std::string& piece = _pieces[_next];
      size_t count = piece.copy(buffer, length);
      piece.erase(0, count);
      if (piece.empty()) ++_next;
      return int(count);
   }
   void Close() override { closed = true; }

   bool closed = false;

private:
   std::vector<std::string> _pieces;
   size_t _next = 0;
};

std::vector<std::string> Lines(std::vector<std::string> pieces, int bufferSize) {
   Ref<BufferedReader> reader;
   CreateBufferedReader(MakeRef<PieceReader>(std::move(pieces)).Get(), bufferSize, reader);
   std::vector<std::string> lines;
   for (std::string line; reader->ReadLine(&line);) lines.push_back(line);
   return lines;
}

class FailingWriter : public ObjectImpl, public virtual Writer {
public:
   explicit FailingWriter(char const* message) : _message(message) {}
   void Write(char const*, int) override { throw IOException(_message); }
   void Close() override {}

private:
   char const* const _message;
};

}

TEST(StringWriter, KeepsEveryByteUntilClosed) {
   Ref<StringWriter> writer;
   CreateStringWriter(writer);
   writer->Write("ab", 2);
   writer->Write("c\0d", 3);
   EXPECT_EQ(writer->GetLength(), 5);
   EXPECT_EQ(writer->ToString(), std::string("abc\0d", 5));
   writer->Close();
   EXPECT_EQ(writer->GetLength(), 0);
}

TEST(StringReader, ReportsTheEndUntilItGetsANewSource) {
   Ref<StringReader> reader;
   CreateStringReader("abc", reader);
   char buffer[2];
   for (int count : {2, 1, -1, -1}) EXPECT_EQ(reader->Read(buffer, 2), count);
   reader->SetSource("x");
   EXPECT_EQ(reader->Read(buffer, 2), 1);
   EXPECT_EQ(buffer[0], 'x');
}

TEST(BufferedReader, EveryKindOfLineEndEndsOneLine) {
   using Texts = std::vector<std::string>;
   struct {
      Texts pieces, lines;
   } const cases[] = {
      {{"one\r\ntwo\nthree"}, {"one", "two", "three"}},
      {{"a\rb"}, {"a", "b"}},
      {{"\n\r"}, {"", ""}},
      {{"abc\r", "", "\nd"}, {"abc", "d"}},
      {{"longer than the buffer\n"}, {"longer than the buffer"}},
      {{}, {}},
   };
   for (auto const& [pieces, lines] : cases) {
      EXPECT_EQ(Lines(pieces, 4), lines);
      EXPECT_EQ(Lines(pieces, 0), lines);
   }
}

TEST(BufferedReader, ReadGathersWhatWasAskedForAndCloseEndsTheData) {
   auto source = MakeRef<PieceReader>(std::vector<std::string>{"abc", "def", "", "gh", "rest"});
   Ref<BufferedReader> reader;
   CreateBufferedReader(source.Get(), -5, reader);
   char buffer[16];
   ASSERT_EQ(reader->Read(buffer, 7), 7);
   EXPECT_EQ(std::string(buffer, 7), "abcdefg");
   reader->Close();
   EXPECT_TRUE(source->closed);
   EXPECT_EQ(reader->Read(buffer, 16), 1);  // what was buffered
   EXPECT_EQ(reader->Read(buffer, 16), -1);
}

TEST(WriteReadBuffer, ReturnsWhatWasWrittenInAnyPieces) {
   std::string text;
   for (int i = 0; i < 2500; ++i) text += char('a' + i % 23);
   Ref<WriteReadBuffer> buffer;
   CreateWriteReadBuffer(buffer);
   EXPECT_THROW(buffer->Rewind(), InvalidStateException);
   buffer->Write(text.data(), 1024);
   buffer->Write(text.data() + 1024, 1476);
   EXPECT_EQ(buffer->GetSize(), 2500);

   for (int round = 0; round < 2; ++round) {
      std::string read;
      char piece[1000];
      for (int count : {1000, 1000, 500, -1}) {
         ASSERT_EQ(buffer->Read(piece, 1000), count);
         if (count > 0) read.append(piece, count);
      }
      EXPECT_EQ(read, text);
      buffer->Rewind();
   }
   EXPECT_THROW(buffer->Write("x", 1), InvalidStateException);
   EXPECT_EQ(buffer->GetSize(), 2500);
}

TEST(RingBufferWriter, StartsOverWhenAPieceDoesNotFit) {
   Ref<RingBufferWriter> writer;
   CreateRingBufferWriter(10, writer);
   writer->Write("0123456789", 10);
   EXPECT_STREQ(writer->GetBufferStart(), "0123456789**********");
   writer->Write("abc", 3);
   EXPECT_STREQ(writer->GetBufferStart(), "abc**********");
   EXPECT_EQ(writer->GetCurrentWritePointer() - writer->GetBufferStart(), 3);
   EXPECT_THROW(writer->Write("0123456789A", 11), NotSupportedException);
   EXPECT_STREQ(writer->GetBufferStart(), "abc**********");
}

TEST(DoubleWriter, SecondWriterGetsTheDataThatTheFirstRefuses) {
   Ref<StringWriter> text;
   CreateStringWriter(text);
   auto first = MakeRef<FailingWriter>("first"), second = MakeRef<FailingWriter>("second");
   Ref<Writer> both;

   CreateDoubleWriter(first.Get(), text.Get(), both);
   EXPECT_THROW(both->Write("abc", 3), IOException);
   EXPECT_EQ(text->ToString(), "abc");

   CreateDoubleWriter(first.Get(), second.Get(), both);
   try {
      both->Write("abc", 3);
      FAIL();
   } catch (IOException const& error) {
      EXPECT_STREQ(error.what(), "first");
   }

   CreateDoubleWriter(nullptr, text.Get(), both);
   EXPECT_EQ(both, static_cast<Writer*>(text.Get()));
   CreateDoubleWriter(nullptr, nullptr, both);
   EXPECT_EQ(both, nullptr);
}
