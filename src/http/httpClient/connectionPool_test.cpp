/*
 * The pool tests run against a scripted server: each makes a pool that keeps one or two idle
 * connections and a specification for the server's port, then takes streams and gives them back.
 * Reuse shows as the same stream coming out again, and AwaitEnded shows from the server's side
 * that a connection was closed. A test holds a Ref to the old stream while it compares, so a new
 * one can't have the same address. The last test sends a whole request through an agent over a
 * named pipe.
 */
#include <gmock/gmock.h>

#include <optional>

#include "http/httpClient/testAgent.h"

namespace Tavrik::Http {

using System::ScopedPool;
using System::Stream;

namespace {

struct TestPool {
   explicit TestPool(int capacity) { CreateHttpConnectionPool(capacity, pool); }

   Ref<Stream> Take(Ref<ConnectionSpec> const& spec) const {
      Ref<Stream> stream;
      pool->GetConnection(spec.Get(), stream);
      return stream;
   }
   Ref<Stream> Return(Ref<Stream> const& stream) const {
      pool->ReturnConnection(stream.Get());
      return stream;
   }
   Ref<System::BindingInfo> Peer(Ref<ConnectionSpec> const& spec) const {
      Ref<System::BindingInfo> local, peer;
      pool->GetBindingInfo(spec.Get(), typeid(System::TCPBindingInfo), local, peer);
      return peer;
   }

   Ref<HttpConnectionPool> pool;
};

void Echo(PeerConnection& peer) {
   for (std::string text; !(text = peer.ReadSome()).empty();) peer.Send(text);
}

}

TEST(HttpConnectionPool, KeepsTheLatestBySpecification) {
   ScopedPool threads;
   ScriptedServer server(Echo);
   TestPool pool(2);
   // The same port but two objects: the pool is expected to tell specifications apart by object,
   // not by content.
   Ref<ConnectionSpec> const a = LocalSpec(server.port), b = LocalSpec(server.port);
   EXPECT_FALSE(pool.Peer(a));
   Ref<Stream> const first = pool.Return(pool.Take(a));
   Ref<Stream> const second = pool.Take(b), third = pool.Take(b);
   EXPECT_NE(second, first);
   EXPECT_TRUE(pool.Peer(a));
   pool.Return(second);
   // The capacity is 2: with first and second idle, the third to come back pushes out first, the
   // oldest.
   pool.Return(third);
   EXPECT_TRUE(server.AwaitEnded(1));  // the first had to go
   EXPECT_FALSE(pool.Peer(a));

   EXPECT_EQ(pool.Return(pool.Take(b)), third);
   EXPECT_EQ(pool.Return(pool.Take(b)), third);
   pool.pool->PurgeConnections(nullptr);
   // The count goes on from 1: the purge closes second and third, which makes 3.
   EXPECT_TRUE(server.AwaitEnded(3));
   EXPECT_TRUE(pool.Peer(b));

   // One that is taken and dropped must not stay open for the sake of its probe.
   pool.Return(pool.Take(a));
   pool.Take(a);
   EXPECT_TRUE(server.AwaitEnded(4));
}

TEST(HttpConnectionPool, DropsWhatSpeaksUnaskedOrOutlivesItsThreadPool) {
   ScriptedServer server(Echo);
   TestPool pool(2);
   Ref<ConnectionSpec> const spec = LocalSpec(server.port);
   std::optional<ScopedPool> threads(std::in_place);
   Ref<Stream> stream = pool.Take(spec);
   // The echo of this byte comes back while the connection is idle, when nobody has asked for it.
   stream->Write("x", 1);
   pool.Return(stream);
   EXPECT_TRUE(server.AwaitEnded(1));
   EXPECT_NE(pool.Take(spec), stream);

   stream = pool.Return(pool.Take(spec));
   // emplace destroys the old thread pool before it makes the new one, and with it goes the watch
   // on the idle connection.
   threads.emplace();
   EXPECT_NE(pool.Take(spec), stream);
}

// The next request is often faster than the workers that watch idle connections.
TEST(HttpConnectionPool, HandsOutNoConnectionThatTheServerHasUsed) {
   ScopedPool threads;
   TestPool pool(1);
   for (bool const closes : {false, true}) {
      ScriptedServer server([closes](PeerConnection& peer) { closes ? void() : Echo(peer); });
      Ref<ConnectionSpec> const spec = LocalSpec(server.port);
      for (int i = 1; i <= 20; i++) {
         Ref<Stream> const stream = pool.Take(spec);
         char byte;
         if (closes) {
            EXPECT_EQ(stream->Read(&byte, 1), 0);
         } else {
            stream->Write("ab", 2);
            // One of the two echoed bytes stays unread, and the next user would take it for its
            // own answer.
            EXPECT_EQ(stream->Read(&byte, 1), 1);
         }
         pool.Return(stream);
         EXPECT_NE(pool.Take(spec), stream);
         EXPECT_TRUE(server.AwaitEnded(i));
      }
   }
}

TEST(HttpConnectionPool, HandsOutNoTimeouts) {
   ScopedPool threads;
   ScriptedServer server([](PeerConnection& peer) {
      while (peer.ReadSome() == "ab") {
         usleep(20000);
         peer.Send("c");
      }
   });
   TestPool pool(1);
   Ref<ConnectionSpec> const spec = LocalSpec(server.port);
   Ref<Stream> const stream = pool.Take(spec);
   // 1000 microseconds against the server's 20000: if the limits stayed on the stream, the read
   // below would time out.
   stream->SetReadTimeout(1000);
   stream->SetWriteTimeout(1000);
   pool.Return(stream);
   // It must be the same stream, as a new one would have no limits to lose.
   ASSERT_EQ(pool.Take(spec), stream);
   stream->Write("ab", 2);
   char byte;
   EXPECT_EQ(stream->Read(&byte, 1), 1);
}

// A new specification may get the address of one that has gone.
TEST(HttpConnectionPool, BindingInformationEndsWithItsSpecification) {
   ScopedPool threads;
   ScriptedServer server([](PeerConnection& peer) { peer.ReadToEnd(); });
   TestPool pool(1);
   for (int i = 0; i < 100; i++) {
      Ref<ConnectionSpec> const spec = LocalSpec(server.port);
      ASSERT_FALSE(pool.Peer(spec));
      // The stream is dropped at once, yet the pool still knows the peer while spec lives.
      pool.Take(spec);
      ASSERT_TRUE(pool.Peer(spec));
   }
}

TEST(HttpConnectionPool, ConnectsToANamedPipe) {
   ScopedPool threads;
   PeerRecord requests;
   std::string const path = testing::TempDir() + "pipe" + std::to_string(getpid());
   ScriptedServer server(path, AnswerOk(&requests));
   Ref<ConnectionSpec> spec;
   CreateNamedPipeConnectionSpec(path, spec);
   EXPECT_EQ(spec->ToString(), "PIPE:" + path);
   TestAgent agent(spec);
   EXPECT_EQ(agent.Ask(), "ok");
   // The specification gives an empty host, and the request still names one.
   EXPECT_THAT(requests.Get(), ElementsAre(testing::HasSubstr("\nHost: localhost\r\n")));
   Ref<System::BindingInfo> local, peer;
   agent->GetBindingInfo(typeid(System::NamedPipeBindingInfo), local, peer);
   EXPECT_TRUE(local && peer);
}

}
