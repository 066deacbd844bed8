/*
 * Checks over loopback that failures come with the right number and step, and that accepted
 * connections notice a vanished peer. Both tests listen on port 0, so they don't depend on a fixed
 * port being free.
 */
#include <tavrik/lib/sockets.h>

#include <fcntl.h>
#include <gtest/gtest.h>

#include "posix/socket/testLoopback.h"

using namespace Tavrik::System;

TEST(Sockets, FailuresNameTheirStepAndHaveANumber) {
   int port = 0, listening, other;
   char const* text = nullptr;
   ASSERT_EQ(Sockets_Listen(&port, &text, &listening), 0);
   EXPECT_GT(port, 0);
   EXPECT_EQ(fcntl(listening, F_GETFD), FD_CLOEXEC);
   // `port` now holds the number that the system chose, and the first socket still listens there.
   EXPECT_EQ(Sockets_Listen(&port, &text, &other), EADDRINUSE);
   EXPECT_STREQ(text, "bind");

   EXPECT_EQ(Sockets_Connect("", port, &text, &other), EHOSTUNREACH);
   EXPECT_STREQ(text, "Host address lookup failed");
   // The socket is non-blocking, so connect returns before the handshake is done. That counts as a
   // failure, and no descriptor comes back.
   EXPECT_EQ(Sockets_Connect("127.0.0.1", port, &text, &other), EINPROGRESS);
   EXPECT_STREQ(text, "Failed to connect");
   EXPECT_EQ(other, -1);

   Sockets_Close(listening);
   // Nothing has been opened since the close, so the old number is still unused.
   EXPECT_EQ(Sockets_Accept(listening, &other), EBADF);
}

TEST(Sockets, AnAcceptedOneNoticesThatItsPeerVanishes) {
   int port = 0, listening, accepted;
   char const* text = nullptr;
   ASSERT_EQ(Sockets_Listen(&port, &text, &listening), 0);
   Descriptor const listener(listening), client = NewTcpSocket();
   ASSERT_TRUE(ConnectToLoopback(client.Get(), port));
   ASSERT_EQ(Sockets_Accept(listening, &accepted), 0);
   // The temporary Descriptor keeps the connection open until the check has returned.
   EXPECT_TRUE(NoticesVanishedPeer(Descriptor(accepted).Get()));
}
