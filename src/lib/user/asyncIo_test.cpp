#include <tavrik/lib/asyncIo.h>

#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <string>
#include <thread>

#include <gtest/gtest.h>

#include "posix/descriptor.h"

using Tavrik::System::Descriptor;

namespace {

struct Connection {
   Connection() {
      int ends[2];
      EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
      near.Reset(ends[0]);
      far.Reset(ends[1]);
   }

   Descriptor near;
   Descriptor far;
};

}

TEST(AsyncIo, ReadsUntilTheLengthTheEndOrTheDeadline) {
   Connection connection;
   char buffer[10];
   int count = 7;
   EXPECT_FALSE(AsyncIO_ReadTimeout(connection.near.Get(), buffer, sizeof buffer, &count, 20));
   EXPECT_EQ(count, 7);
   EXPECT_FALSE(AsyncIO_ReadAllTimeout(connection.near.Get(), buffer, 10, &count, 20));
   EXPECT_EQ(count, 0);

   ASSERT_EQ(write(connection.far.Get(), "12345678901234", 14), 14);
   EXPECT_FALSE(AsyncIO_ReadAllTimeout(connection.near.Get(), buffer, 10, &count, -1));
   EXPECT_TRUE(AsyncIO_ReadAllTimeout(connection.near.Get(), buffer, 10, &count, 1000));
   EXPECT_EQ(std::string(buffer, count), "1234567890");
   connection.far.Reset();
   EXPECT_FALSE(AsyncIO_ReadAllTimeout(connection.near.Get(), buffer, 10, &count, 1000));
   EXPECT_EQ(count, 4);
   EXPECT_TRUE(AsyncIO_WaitReadTimeout(connection.near.Get(), 1000));
   EXPECT_FALSE(AsyncIO_ReadTimeout(connection.near.Get(), buffer, 10, &count, 1000));
   EXPECT_EQ(count, 0);
   EXPECT_TRUE(AsyncIO_ReadAllTimeout(connection.near.Get(), buffer, 0, &count, -1));
}

// A peer that stops reading must not hold up the writer, whatever the descriptor's mode; one that
// leaves must not end the process.
TEST(AsyncIo, WritesKeepTheDeadline) {
   std::string const data(10'000'000, 'x');
   Connection connections[2];
   int ends[2];
   ASSERT_EQ(pipe(ends), 0);
   connections[1].far.Reset(ends[0]);
   connections[1].near.Reset(ends[1]);
   for (auto& [writer, reader] : connections) {
      int count;
      EXPECT_FALSE(
         AsyncIO_WriteAllTimeout(writer.Get(), data.data(), int(data.size()), &count, 50));
      EXPECT_GT(count, 0);
      EXPECT_LT(count, int(data.size()));

      std::string received(data.size() + count, '\0');
      std::thread peer([&received, &reader = reader] {
         int length;
         AsyncIO_ReadAllTimeout(reader.Get(), received.data(), int(received.size()), &length,
                                60'000);
         reader.Reset();
      });
      EXPECT_TRUE(
         AsyncIO_WriteAllTimeout(writer.Get(), data.data(), int(data.size()), nullptr, 60'000));
      peer.join();
      EXPECT_EQ(received.find_first_not_of('x'), received.npos);
      EXPECT_FALSE(AsyncIO_WriteAllTimeout(writer.Get(), "x", 1, &count, 1000));
      EXPECT_EQ(count, 0);
   }
}
