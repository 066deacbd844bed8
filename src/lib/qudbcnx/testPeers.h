/*
 * Gives tests two kinds of peer: a RawPeer that speaks the wire format by hand over a socket pair,
 * and a TestPeer, a whole database served by its own poll threads. AddConnection joins them to the
 * code under test: it wraps one end of a pair in a pipe and adds that to a database as publisher
 * or subscriber. ConnectTo uses it twice, once for each end, so that two databases talk to each
 * other.
 */
#pragma once

#include <sys/socket.h>

#include <algorithm>

#include <tavrik/lib/qudb/connection.h>

#include "lib/qudb/testDatabase.h"
#include "lib/qudb/testPoll.h"
#include "posix/socket/testInput.h"
#include "posix/thread/testWait.h"

namespace Tavrik::Qudb {

// Frames "a|b|;" as the strings a, b and the row end; "." ends the message.
inline std::string Framed(std::string_view words) {
   // Each word becomes its length in hex, a space and its bytes, so "ab|;" gives "2 ab1 \n": the
   // row end is an ordinary string of one byte. The message end is a bare NUL without a length.
   std::string bytes;
   // The bound is inclusive, so an empty last word still counts: "a|" gives "1 a0 ".
   for (size_t start = 0; start <= words.size();) {
      size_t const end = std::min(words.find('|', start), words.size());
      std::string const word(words.substr(start, end - start));
      char length[16];
      std::snprintf(length, sizeof length, "%zx ", word.size());
      bytes += word == "." ? std::string(1, '\0') : length + (word == ";" ? "\n" : word);
      start = end + 1;
   }
   return bytes;
}

// For tests: one end of a socket pair, driven by hand.
class RawPeer {
public:
   RawPeer() {
      int ends[2];
      socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends);
      socket.Reset(ends[0]);
      otherEnd.Reset(ends[1]);
      _input = System::TestInput(ends[0]);
      // After 30 seconds without input a read fails with EAGAIN, so a peer that stays silent can't
      // hang the test.
      timeval const limit = {30};
      setsockopt(ends[0], SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
   }

   void SendBytes(std::string_view bytes) const {
      // Without MSG_NOSIGNAL, a peer that has already closed its end would kill the test process
      // with SIGPIPE.
      send(socket.Get(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
   }
   void Send(std::string const& words) const { SendBytes(Framed(words + "|.")); }

   // The next message as Framed takes it, without the "|."; "closed" or "silent" when none comes.
   std::string Receive() {
      // End of file leaves errno alone, so an old EAGAIN would make "closed" look like "silent".
      errno = 0;
      std::string message = _input.ReadThrough({"\0", 1});
      if (!message.ends_with('\0')) return errno == EAGAIN ? "silent" : "closed";
      std::string words;
      // strtoul stops at the space behind the length, hence the 1 that is added to reach the bytes
      // and again to pass them. The NUL where a length would begin ends the loop.
      for (char* at = message.data(); *at;) {
         size_t const length = std::strtoul(at, &at, 16);
         std::string const word(at + 1, length);
         words += (word == "\n" ? ";" : word) + "|";
         at += length + 1;
      }
      // Drops the last bar. For an empty message the count wraps to the largest size_t, and substr
      // still gives an empty string.
      return words.substr(0, words.size() - 1);
   }
   std::string Ask(std::string const& words) {
      Send(words);
      return Receive();
   }

   System::Descriptor socket;
   System::Descriptor otherEnd;

private:
   System::TestInput _input;
};

// TestPeer installs this as its context's wait function. The count falls by 1 a call, however long
// the sleep really took, and stops at 0 instead of wrapping.
inline int WaitBriefly(uint32_t* remaining) {
   usleep(1000);
   *remaining -= std::min(*remaining, 1u);
   return 1;
}

// The pipe takes over the descriptor. `path` is set on failure too, to whatever the call has left
// in the buffer.
inline int AddConnection(QudbDb* db, bool isPublisher, System::Descriptor end, IQudbPoll* poll,
                         std::string* path = nullptr, unsigned flags = 0) {
   char text[QUDB_MAX_PATH] = "";
   QudbPipe* const pipe = QudbPipe_AllocOnStreams(end.Release(), false);
   int const result = Qudb_AddConnectionEx(db, isPublisher, pipe, poll, "peer", flags, text);
   if (path) *path = text;
   return result;
}

// For tests: a TestDatabase with a poll object that runs by itself, and the mount points /m/, /n/.
class TestPeer : public TestDatabase {
public:
   // The mount points and the wait function are in place before the poll's threads start.
   explicit TestPeer(int threads = 2, MemPool* pool = nullptr) : TestDatabase(pool) {
      EXPECT_EQ(QudbDeclaration(db).Tuple("m").Tuple("n").Finish(), 0);
      Qudb_SetCtxParam(ctx, QUDB_CTXPARAM_WAIT_FN, uintptr_t(WaitBriefly));
      poll.Start(threads);
   }
   // The poll stops before the database shuts down. Whatever still holds a reference to the poll
   // or a registration after that fails the test.
   ~TestPeer() {
      poll.Stop();
      EXPECT_EQ(Qudb_Shutdown(db), 0);
      EXPECT_EQ(poll.references, 0);
      EXPECT_EQ(poll.Registrations(), 0u);
   }

   // These return the connection's path.
   std::string Serve(System::Descriptor end) {
      std::string path;
      EXPECT_EQ(AddConnection(db, true, std::move(end), &poll, &path), 0);
      return path;
   }
   // The RawPeer serves only as a source of two connected sockets; both are moved out of it, one
   // to each database.
   std::string ConnectTo(TestPeer& publisher, unsigned flags = 0) {
      RawPeer pair;
      publisher.Serve(std::move(pair.otherEnd));
      std::string path;
      EXPECT_EQ(AddConnection(db, false, std::move(pair.socket), &poll, &path, flags), 0);
      return path;
   }

   int Mount(std::string const& connection, char const* remote, char const* local) const {
      return Qudb_Mount(ctx, connection.c_str(), remote, local, 30000);
   }
   // Updates arrive on the poll's threads, so the value is awaited, not read once.
   bool Sees(std::string const& path, std::string const& value) const {
      return Eventually([&] { return Get(path) == value; });
   }

   TestPoll poll;
};

// Without the base, so that a copy compares equal, sequence numbers included.
inline std::string Contents(TestPeer const& peer, std::string const& base) {
   // With the bases "/m/" and "/n/", the paths "/m/a" and "/n/a" both become "a". The base must
   // not be empty: an empty string is found every time, and the loop would not end.
   std::string text = peer.Tuples(base.c_str());
   for (size_t at; (at = text.find(base)) != text.npos;) text.erase(at, base.size());
   return text;
}

}
