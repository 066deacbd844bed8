/*
 * Tests the factory's readers and writers against real files and a real pipe. The fixture gives
 * each of its tests a temporary directory, and PipedOutput puts a pipe in the place of descriptor
 * 1, so that a test can read what the console writer sends or take its reader away. Checked are
 * round trips, the exceptions that failures lead to, and a write that signals interrupt.
 */
#include <fcntl.h>

#include <csignal>
#include <thread>

#include <gtest/gtest.h>

#include <tavrik/system/systemException.h>
#include <tavrik/system/systemFactory.h>

#include "posix/descriptor.h"

namespace Tavrik::System {
namespace {

class FilesTest : public testing::Test {
protected:
   FilesTest() {
      char name[] = "/tmp/files_test.XXXXXX";
      directory = mkdtemp(name);
   }
   ~FilesTest() override {
      unlink(Path().c_str());
      // Removes the directory only when it is empty: a test that makes other files than Path() has
      // to delete them itself.
      rmdir(directory.c_str());
   }

   std::string Path() const { return directory + "/file"; }

   void WriteFile(bool append, std::string const& text) {
      Ref<Writer> writer;
      GetSystemFactory()->CreateFileWriter(Path(), append, writer);
      writer->Write(text.data(), int(text.size()));
      // With a length of 0 or less the loop in WriteAll() doesn't start, so neither call may
      // change the file.
      writer->Write("ignored", 0);
      writer->Write("ignored", -1);
      writer->Close();
   }

   std::string ReadFile() {
      Ref<Reader> reader;
      GetSystemFactory()->CreateFileReader(Path(), reader);
      char buffer[100];
      // One read has to bring the whole text, which must therefore fit into the 100 bytes; the
      // next must report the end.
      int const count = reader->Read(buffer, sizeof buffer);
      EXPECT_EQ(reader->Read(buffer, sizeof buffer), -1);
      return std::string(buffer, std::max(count, 0));
   }

   std::string directory;
};

TEST_F(FilesTest, WriterStartsAnewOrAppends) {
   WriteFile(true, "first");
   WriteFile(true, "+second");
   EXPECT_EQ(ReadFile(), "first+second");
   WriteFile(false, "new");
   EXPECT_EQ(ReadFile(), "new");
}

TEST_F(FilesTest, FailuresNameThePath) {
   Ref<Writer> writer;
   std::string const missing = directory + "/missing/file";
   try {
      GetSystemFactory()->CreateFileWriter(missing, false, writer);
      FAIL();
   } catch (FileIONotFoundException const& error) {
      EXPECT_EQ(error.what(), "FileIO error: Could not find file  : " + missing);
      EXPECT_EQ(error.GetPath(), missing);
   }
   // The factory sets the reference only after a successful open.
   EXPECT_EQ(writer, nullptr);

   // /dev/full can be opened, but fails writes with ENOSPC.
   GetSystemFactory()->CreateFileWriter("/dev/full", true, writer);
   EXPECT_THROW(writer->Write("x", 1), FileIONoSpaceException);

   Ref<Reader> reader;
   // A directory can be opened for reading; the error comes with the first read. EISDIR has no
   // exception of its own, hence the plain SystemException.
   GetSystemFactory()->CreateFileReader(directory, reader);
   char buffer[1];
   try {
      reader->Read(buffer, 1);
      FAIL();
   } catch (SystemException const& error) {
      EXPECT_EQ(error.GetErrorCode(), EISDIR);
   }
}

// Standard output replaced by a pipe for as long as it lives.
class PipedOutput {
public:
   PipedOutput() {
      int ends[2];
      EXPECT_EQ(pipe2(ends, O_CLOEXEC), 0);
      readEnd.Reset(ends[0]);
      dup2(ends[1], STDOUT_FILENO);
      // Descriptor 1 is now the pipe's one write end.
      close(ends[1]);
   }
   ~PipedOutput() { dup2(_original.Get(), STDOUT_FILENO); }

   Descriptor readEnd;

private:
   // Initialized before the constructor's body runs, so it still refers to the real output.
   Descriptor _original{dup(STDOUT_FILENO)};
};

// A signal in the middle of a full pipe must not cut a log line.
TEST(NativeConsoleWriter, InterruptedWriteGoesOn) {
   // Without SA_RESTART the kernel doesn't resume a blocked write() after the handler: it returns
   // early.
   struct sigaction action = {};
   action.sa_handler = [](int) {};
   sigaction(SIGUSR1, &action, nullptr);
   Ref<Writer> console;
   GetSystemFactory()->CreateConsoleWriter(console);
   // More than a pipe holds by default (65536 bytes), so the writer has to block.
   std::string const text(300'000, 'x');
   PipedOutput output;

   pthread_t const writing = pthread_self();
   std::string read;
   std::thread reader([&] {
      char buffer[10'000];
      while (read.size() < text.size()) {
         // The first signal can end a write that has moved some bytes, with a short count; the
         // second then meets one that has moved none and fails with EINTR.
         for (int i = 0; i < 2; ++i) {
            pthread_kill(writing, SIGUSR1);
            usleep(200);  // lets the writer come back to the full pipe
         }
         ssize_t const count = ::read(output.readEnd.Get(), buffer, sizeof buffer);
         read.append(buffer, count);
      }
   });
   console->Write(text.data(), int(text.size()));
   reader.join();
   EXPECT_EQ(read, text);
}

TEST(ConsoleWriter, ReaderThatHasGoneIsAnErrorNotTheEnd) {
   Ref<Writer> console;
   GetSystemFactory()->CreateConsoleWriter(console);
   PipedOutput output;
   output.readEnd.Reset();
   // Must not keep the next Write() from reaching the pipe.
   console->Close();
   try {
      console->Write("x", 1);
      FAIL();
   } catch (SystemException const& error) {
      EXPECT_EQ(error.GetErrorCode(), EPIPE);
   }
}

}
}
