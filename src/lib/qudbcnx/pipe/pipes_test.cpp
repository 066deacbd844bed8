/*
 * Runs Ovl and the stream pipe over real descriptors, against a peer that the test plays itself.
 * The first test drives Ovl directly through a kernel pipe. The others share a fixture that wraps
 * a stream pipe in an IQudbPipe2, and check partial messages, lost peers, timeouts and writes
 * larger than the socket's buffer.
 */
#include <fcntl.h>

#include <tavrik/lib/ovl.h>
#include <tavrik/system/clock.h>

#include "lib/qudbcnx/testPeers.h"

namespace Tavrik::Qudb {
namespace {

TEST(WordSizeOvl, RemembersWhatWouldBlockAndSurvivesALostReader) {
   int ends[2];
   ASSERT_EQ(pipe2(ends, O_NONBLOCK | O_CLOEXEC), 0);
   OvlPipe *in, *out;
   Ovl_Init();
   EXPECT_EQ(Ovl_CreatePipe(ends[0], 2, &in), OVL_STATUS_INVALID_ARGUMENT);
   ASSERT_EQ(Ovl_CreatePipe(ends[0], OVL_KIND_DESCRIPTOR, &in), OVL_STATUS_SUCCESS);
   ASSERT_EQ(Ovl_CreatePipe(ends[1], OVL_KIND_DESCRIPTOR, &out), OVL_STATUS_SUCCESS);
   char received[8] = "", sent[] = "abc";
   uint32_t done;
   EXPECT_EQ(Ovl_CheckIoCompletion(in, OVL_READ, &done), OVL_STATUS_NOT_PENDING);
   // Asking for 7 of the 8 bytes leaves the NUL that the comparison below needs.
   EXPECT_EQ(Ovl_StartIo(in, OVL_READ, received, 7, &done), OVL_STATUS_PENDING);
   EXPECT_EQ(Ovl_StartIo(in, OVL_READ, received, 7, &done), OVL_STATUS_ALREADY_PENDING);
   EXPECT_EQ(Ovl_StartIo(out, OVL_WRITE, sent, 3, &done), OVL_STATUS_SUCCESS);
   EXPECT_EQ(Ovl_CheckIoCompletion(in, OVL_READ, &done), OVL_STATUS_SUCCESS);
   EXPECT_STREQ(received, "abc");
   Ovl_DestroyPipe(in);
   // A write to a pipe without readers raises SIGPIPE, which by default ends the process. Getting
   // a status back shows that it didn't.
   EXPECT_EQ(Ovl_StartIo(out, OVL_WRITE, sent, 3, &done), OVL_STATUS_IO_ERROR);
   Ovl_Shutdown();
   EXPECT_EQ(Ovl_StartIo(out, OVL_WRITE, sent, 3, &done), OVL_STATUS_NOT_INITIALIZED);
   Ovl_DestroyPipe(out);
}

class StreamPipe : public testing::Test {
protected:
   StreamPipe() { pipe->AddRef(pipe); }
   ~StreamPipe() override {
      pipe->Release(pipe);
      // Checked after the release, so a registration that outlives the pipe fails the test.
      EXPECT_EQ(poll.Registrations(), 0u);
   }

   static void Ignore(void*) {}

   // `peer` and `poll` stand before `pipe`, whose initializer uses both.
   RawPeer peer;
   TestPoll poll;
   IQudbPipe2* const pipe =
      QudbPipe2_AllocOnPipe(QudbPipe_AllocOnStreams(peer.otherEnd.Release(), false), &poll);
};

TEST_F(StreamPipe, ReceivesInPiecesUntilThePeerLeaves) {
   char text[8];
   EXPECT_EQ(pipe->Recv(pipe, 150), QUDB_E_TIMEOUT);
   // The receive that timed out above has left nothing in flight to complete.
   EXPECT_EQ(pipe->CheckIOCompletion(pipe, QUDB_PIPE2_RECV), QUDB_E_BAD_STATE);
   EXPECT_EQ(pipe->RecvInitiate(pipe, Ignore, nullptr), 1);
   EXPECT_EQ(pipe->RecvInitiate(pipe, Ignore, nullptr), QUDB_E_IN_PROGRESS);
   peer.SendBytes("3 a");
   EXPECT_EQ(pipe->CheckIOCompletion(pipe, QUDB_PIPE2_RECV), 1);
   EXPECT_EQ(pipe->ReadStr(pipe, text, sizeof text), QUDB_E_PIPE_WOULD_BLOCK);
   // These 4 bytes complete "abc", end its message and begin another that never ends, so the
   // peer's leaving is noticed only after "abc" has been read.
   peer.SendBytes({"bc\0001", 4});
   peer.socket.Reset();
   EXPECT_EQ(pipe->CheckIOCompletion(pipe, QUDB_PIPE2_RECV), 0);
   EXPECT_EQ(pipe->GetIoState(pipe), QUDB_IO_READABLE | QUDB_IO_WRITE_IDLE);
   EXPECT_EQ(pipe->ReadStr(pipe, text, sizeof text), 1);
   EXPECT_STREQ(text, "abc");
   // The first call reports the loss itself, later ones that the pipe is broken.
   EXPECT_EQ(pipe->Recv(pipe, 1000), QUDB_E_PIPE_READ_FAILED);
   EXPECT_EQ(pipe->Recv(pipe, 1000), QUDB_E_PIPE_BROKEN);
}

// Who sends a byte now and then, and reads nothing, would else hold his caller for as long as he
// likes.
TEST_F(StreamPipe, APeerWithoutProgressEndsTheWait) {
   std::jthread const dripping([&](std::stop_token stop) {
      // About 100 bytes a second. By ProgressDeadline a wait of 300 ms is renewed only after 1 +
      // 300'000 * 364 / 1'000'000 = 110 bytes, and some 30 arrive in that time.
      for (; !stop.stop_requested(); usleep(10'000)) peer.SendBytes("x");
   });
   EXPECT_EQ(pipe->Recv(pipe, 300), QUDB_E_TIMEOUT);
   pipe->WriteStr(pipe, std::string(4 << 20, 'x').c_str());
   EXPECT_EQ(pipe->Send(pipe, 300), QUDB_E_TIMEOUT);
}

// A caller may have less patience than the connections, and a slow line.
TEST_F(StreamPipe, ASlowMessageOutlastsAShortTimeout) {
   std::jthread const slow([&] {
      peer.SendBytes("20000 ");
      // The pieces take at least 1.2 s, longer than the timeout. Each brings 400 bytes, and 365
      // are enough to renew a deadline of 1000 ms.
      for (int i = 0; i < 120; ++i, usleep(10'000)) peer.SendBytes(std::string(400, 'x'));
      peer.SendBytes({"\0001 \n", 5});
   });
   EXPECT_EQ(pipe->Recv(pipe, 1000), 0);
}

// A host program may look for messages between its other work.
TEST_F(StreamPipe, AShortTimeoutIsShort) {
   int64_t const start = System::GetMonotonicTime();
   for (int i = 0; i < 50; ++i) ASSERT_EQ(pipe->Recv(pipe, 1), QUDB_E_TIMEOUT);
   // If each wait slept a full slice of 100 ms, the 50 would take 5 s.
   EXPECT_LT(System::GetMonotonicTime() - start, 2'500'000);
}

TEST_F(StreamPipe, SendsMoreThanTheSocketHolds) {
   std::string const large(4 << 20, 'x');
   pipe->WriteStr(pipe, large.c_str());
   ASSERT_EQ(pipe->SendInitiate(pipe, Ignore, nullptr), 1);
   EXPECT_EQ(pipe->WriteStr(pipe, "early"), QUDB_E_PIPE_WOULD_BLOCK);
   // The reader starts only now, as it would otherwise drain the socket and the send might not
   // stay pending.
   std::jthread const reader([&] {
      EXPECT_TRUE(peer.Receive() == large);
      EXPECT_EQ(peer.Receive(), "next");
   });
   EXPECT_EQ(pipe->WaitSend(pipe, 30000), 0);
   EXPECT_EQ(pipe->WriteStr(pipe, "next"), 0);
   EXPECT_EQ(pipe->Send(pipe, 30000), 0);
}

}
}
