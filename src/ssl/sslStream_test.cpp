/*
 * Exercises the TLS stream against a peer driven directly through OpenSSL, with real sockets
 * between the two and a thread pool that completes the asynchronous calls. Tests mostly shake
 * hands first, then steer the bytes on the wire: records cut in two, forged, floods of tickets, or
 * a peer that stops reading. Results of asynchronous calls, and of calls wrapped in Try, are
 * compared as texts. Peers that must act while our side blocks run on threads of their own, so the
 * order of closing and joining matters. Many tests end the pool themselves, to flush late
 * completions or to look at the log.
 */
#include <gmock/gmock.h>
#include <poll.h>

#include <thread>

#include <tavrik/finally.h>
#include <tavrik/system/clock.h>
#include <tavrik/system/systemFactory.h>

#include "posix/pool/shutdownPatience.h"
#include "posix/socket/testLoopback.h"
#include "ssl/handshakes.h"
#include "ssl/testTlsHost.h"

namespace Tavrik::Ssl {
namespace {

using Lib::TestCertificate;
using System::StreamResult;
using System::Try;
using testing::HasSubstr;
using testing::StartsWith;

constexpr char kCanceled[] = "Operation was canceled";

// The stream interface lacks calls such as WriteSome and WaitReadable, so this casts across to the
// other base class. The cast is to a reference and throws if the object has no such base.
System::StreamBase& BaseOf(Ref<SSLStream> const& stream) {
   return dynamic_cast<System::StreamBase&>(*stream);
}

HandshakeFunctor Tell(StreamResult& result) {
   return
      [done = result.Write()](SSLStream* stream, Exception* error) { done.Invoke(stream, error); };
}

// One Read, so the text may be shorter than asked for. An empty text means that the input has
// ended.
std::string ReadSome(System::Stream& stream, int length = 100) {
   std::string text(length, 0);
   text.resize(stream.Read(text.data(), length));
   return text;
}

class SslStream : public testing::TestWithParam<int> {
protected:
   // We are the client: the server sends tickets.
   SslStream()
      : talk(TestContext(TestKeyStore(nullptr)), TestCertificate::Localhost().NewContext().get()) {
      talk.peer.LimitVersion(GetParam());
      EXPECT_EQ(talk.ShakeAsClient(), "ok");
   }

   // The order of these members counts. The host is built before the conversation and destroyed
   // after it, and the reference binds to a stream that the conversation must already hold. A test
   // that replaces talk.stream would leave it pointing at the old one.
   TlsHost host;
   TlsConversation talk;
   SSLStream& stream = *talk.stream;
};
// The two versions differ in when tickets come: within the handshake in TLS 1.2, but after it in
// TLS 1.3, where a later read has to digest them.
INSTANTIATE_TEST_SUITE_P(, SslStream, testing::Values(TLS1_2_VERSION, TLS1_3_VERSION));

TEST_P(SslStream, ReadsAndWritesDoNotWaitForEachOther) {
   std::jthread const echo([&] {
      // The loop ends with the empty text that follows stream.Close() below. Without that close,
      // joining this thread at the end of the test would hang.
      for (std::string text; !(text = talk.peer.Read()).empty();) talk.peer.Write(text);
   });
   std::string const sent = RandomBytes(20 << 20);
   std::string received(sent.size(), 0);
   size_t count = 0;
   std::promise<void> whole;
   // Refers to itself to start the next read behind the bytes already received. It stops on an
   // error, at the end of input or when the buffer is full, and the comparison below tells these
   // apart. It has to stay alive until the promise is set.
   System::Stream::ReadFunctor const next = [&](System::Stream*, Exception* error, int length) {
      count += length;
      if (error || !length || count == sent.size()) return whole.set_value();
      stream.AsyncRead(&received[count], int(sent.size() - count), next);
   };
   stream.AsyncRead(received.data(), int(sent.size()), next);
   usleep(50'000);  // the tickets have come by now, and the read waits again

   int const half = int(sent.size() / 2);
   StreamResult written;
   stream.AsyncWrite(sent.data(), half, written.Write());
   EXPECT_EQ(written.Get(), "ok");
   stream.Write(&sent[half], half);
   whole.get_future().wait();
   EXPECT_TRUE(received == sent);
   stream.Close();
   host.pool.End();
}

TEST_P(SslStream, CloseEndsBothDirectionsOnce) {
   std::string const much(4 << 20, 'x');
   char buffer[8];
   StreamResult read, written;
   stream.AsyncRead(buffer, sizeof(buffer), read.Read());
   stream.AsyncWrite(much.data(), int(much.size()), written.Write());
   // These refusals come from the checks before the operation starts, so they don't mark the
   // stream as failed, and the pending read and write go on undisturbed.
   EXPECT_THROW(stream.AsyncRead(buffer, 1, {}), InProgressException);
   EXPECT_THROW(stream.Write("x", 1), InProgressException);
   EXPECT_THROW(stream.DoClientHandshake(), InvalidStateException);
   // Proves that the write is under way. The peer takes no more than this, and the rest of the 4
   // MiB does not fit into the socket's buffers, so the write is still pending when the stream
   // closes.
   EXPECT_FALSE(talk.peer.Read().empty());
   stream.Close();
   EXPECT_EQ(read.Get(), kCanceled);
   EXPECT_EQ(written.Get(), kCanceled);
   EXPECT_THROW(ReadSome(stream), InvalidStateException);
   EXPECT_EQ(stream.ToString(), "SSL(<null>)");
   host.pool.End();
}

TEST_P(SslStream, CloseAndTimeoutEndSynchronousCalls) {
   std::string const much(4 << 20, 'x');
   auto writer =
      std::async(std::launch::async, Try, [&] { stream.Write(much.data(), int(much.size())); });
   // Waits until the writer has really begun. It then stays blocked for want of a reader, so that
   // the read's timeout of 20 ms finds it still waiting and ends it as well.
   EXPECT_FALSE(talk.peer.Read().empty());
   stream.SetReadTimeout(20'000);
   EXPECT_THROW(ReadSome(stream), TimeoutException);
   EXPECT_EQ(writer.get(), kCanceled);
   EXPECT_THAT(host.pool.End(), HasSubstr("Read timeout after approximately"));
}

TEST_P(SslStream, IsReadableOnlyWithAWholeRecord) {
   std::string const first = talk.peer.Encrypt("first");
   stream.AsyncRead(nullptr, 0, [](auto...) {});
   // Ten bytes are the record's head of five and a little of its body. The socket is readable, but
   // OpenSSL can't decrypt anything yet, so the read of no bytes must go on waiting.
   talk.SendRaw(first.substr(0, 10));
   EXPECT_THROW(stream.TimedWaitRead(50'000), TimeoutException);
   talk.SendRaw(first.substr(10) + talk.peer.Encrypt("second"));
   while (Try([&] { stream.WaitRead(); }) == "ok") continue;
   EXPECT_EQ(ReadSome(stream, 5), "first");

   StreamResult readable;  // though the socket is not
   stream.AsyncRead(nullptr, 0, readable.Read());
   EXPECT_EQ(readable.Get(), "0");
   // Takes half of a record. The other half is already decrypted inside OpenSSL, where neither the
   // socket nor our own input shows it; SSL_has_pending makes the next wait succeed at once.
   EXPECT_EQ(ReadSome(stream, 3), "sec");
   EXPECT_TRUE(BaseOf(talk.stream).WaitReadable(0));
   EXPECT_EQ(ReadSome(stream), "ond");
   EXPECT_FALSE(BaseOf(talk.stream).WaitReadable(1000));
   host.pool.End();
}

TEST_P(SslStream, AnswersAPeerThatHasEndedWithoutAnAlert) {
   talk.peer.Write("question");
   // Ends the peer's output without a closing alert. Decrypt reports the end itself once its input
   // is used up, without asking OpenSSL, which would call it an error; so the stream has not
   // failed and can still write.
   shutdown(talk.raw.peer.Get(), SHUT_WR);
   EXPECT_EQ(ReadSome(stream), "question");
   EXPECT_EQ(ReadSome(stream), "");
   EXPECT_EQ(ReadSome(stream), "");
   stream.Write("answer", 6);
   BaseOf(talk.stream).EndOutput();
   EXPECT_EQ(talk.peer.ReadToEnd(), "answer");
   EXPECT_THAT(host.pool.End(), testing::Not(HasSubstr("error")));
}

TEST_P(SslStream, LogsNoAlertAboutItsOwnQuietEnd) {
   BaseOf(talk.stream).EndOutput();
   // OpenSSL keeps its error queue per thread, so what the peer meets here does not get into the
   // queue of the thread that reads below.
   std::thread([&] { EXPECT_EQ(talk.peer.Read(), ""); }).join();  // and sends the alert
   EXPECT_THROW(ReadSome(stream), SSLException);
   EXPECT_THAT(host.pool.End(), testing::Not(HasSubstr("error")));
}

TEST_P(SslStream, ClosingAlertIsTheEnd) {
   __wrap_SSL_shutdown(talk.peer.Get());
   // The second read must not wait on the socket, which is still open. SSL_get_shutdown makes
   // Decrypt ask OpenSSL again, and it repeats that the peer has closed.
   EXPECT_EQ(ReadSome(stream), "");
   EXPECT_EQ(ReadSome(stream), "");
}

TEST_P(SslStream, ForgedRecordFailsTheStreamBehindTheGoodBytes) {
   std::string records = talk.peer.Encrypt("good");
   records += talk.peer.Encrypt("forged");
   // Spoils the last byte of the second record, so that its authentication fails. One Read then
   // decrypts "good", meets the error, keeps it in _readError and returns 4; the next Read throws
   // it.
   records.back() ^= 1;
   talk.SendRaw(records);
   EXPECT_EQ(ReadSome(stream), "good");
   EXPECT_THROW(ReadSome(stream), SSLException);
   StreamResult written;
   stream.AsyncWrite("x", 1, written.Write());
   // The failed read has set _hasFailed, which both directions share. AsyncWrite itself does not
   // throw for this: the functor gets the error.
   EXPECT_EQ(written.Get(), "In error state");
   EXPECT_EQ(talk.peer.Read(), "");  // the alert has come
   host.pool.End();
}

TEST_P(SslStream, AbandonedReadLeavesItsBufferAndTheWritesAlone) {
   // make_unique fills the array with zeros, so a byte written after the timeout would show in the
   // last check. The pool is ended before that check, to let no completion come later.
   auto buffer = std::make_unique<char[]>(8);
   stream.AsyncRead(buffer.get(), 8, {});
   EXPECT_THROW(stream.TimedWaitRead(1000), TimeoutException);
   talk.peer.Write("late");
   stream.Write("still", 5);
   EXPECT_EQ(talk.peer.Read(), "still");
   // Giving up with TimedWaitRead spoils the read direction alone, as the write above shows.
   EXPECT_THROW(ReadSome(stream), InvalidStateException);
   usleep(20'000);
   host.pool.End();
   EXPECT_EQ(buffer[0], 0);
}

TEST_P(SslStream, WriteSomeCountsOnlyWhatIsOut) {
   System::StreamBase& base = BaseOf(talk.stream);
   std::string_view const small[] = {"head", "body"};
   EXPECT_EQ(base.WriteSome(small), 8u);
   EXPECT_EQ(talk.peer.Read(), "headbody");  // one record

   std::string const data = RandomBytes(3 << 20);
   size_t counted = 0;
   std::string received;
   for (int round = 0; round < 4; round++) {
      std::string_view const rest = std::string_view(data).substr(counted);
      // In the first round, the first record joins 7 bytes and 16377 of the second piece. The
      // second record joins the remaining 3623 with 12761 of the third, so Gather has to copy
      // across both seams.
      std::string_view const pieces[] = {rest.substr(0, 7), rest.substr(7, 20000),
                                         rest.substr(20007)};
      size_t const count = base.WriteSome(pieces);
      // Nobody reads during the call, so the socket fills up long before 3 MiB are out.
      ASSERT_LT(count, rest.size());
      counted += count;
      while (received.size() < counted) received += talk.peer.Read();
      // Writes of any size go on with what hasn't been counted.
      stream.Write(&data[counted], 10);
      // Records encrypted ahead already stand for the bytes that follow the counted ones. A caller
      // must therefore go on with the same data, or the count would no longer match what the peer
      // receives.
      stream.AsyncWrite(&data[counted + 10], 10, {});
      stream.WaitWrite();
      counted += 20;
   }
   stream.Close();
   received += talk.peer.ReadToEnd();
   // Up to four records may have been encrypted beyond the count, and some of their bytes sent.
   // The peer may thus get more than was counted, but it must be an unbroken beginning of the
   // data.
   EXPECT_GE(received.size(), counted);
   EXPECT_TRUE(data.starts_with(received));
}

// A client's conversation with a server that sends tickets whenever the test likes.
struct TicketTalk : TlsConversation {
   struct Wrapped : System::GenericStreamPosix {
      using GenericStreamPosix::GenericStreamPosix;
      bool WaitReadable(int64_t microseconds) override {
         looks++;
         return GenericStreamPosix::WaitReadable(microseconds);
      }
      // Atomic, since the pool's threads count while the test reads the number.
      std::atomic<int> looks = 0;
   };

   explicit TicketTalk(size_t ticketSize)
      : TlsConversation(TestContext(TestKeyStore(nullptr)),
                        TestCertificate::Localhost().NewContext().get()) {
      // Replaces the stream made by the base class before any handshake, so that it runs over the
      // counting one. The member `wrapped` is already initialized when this body runs.
      TestContext(TestKeyStore(nullptr))->CreateSSLStream(wrapped.Get(), stream);
      EXPECT_EQ(ShakeAsClient(), "ok");
      // The application data travels inside the ticket, so its size sets the least size of each
      // ticket made from now on.
      std::string const content(ticketSize, 'x');
      TEST_OPENSSL(SSL_SESSION_set1_ticket_appdata)
      (TEST_OPENSSL(SSL_get_session)(peer.Get()), content.data(), content.size());
   }

   std::string NewTickets(int count) {
      return peer.Capture([&] {
         while (count-- > 0) {
            // This call merely schedules a ticket; SSL_do_handshake writes it out. They alternate
            // so that each ticket is written by itself.
            TEST_OPENSSL(SSL_new_session_ticket)(peer.Get());
            TEST_OPENSSL(SSL_do_handshake)(peer.Get());
         }
      });
   }

   // A second descriptor for the same socket. Closing one of them leaves the connection open
   // through the other.
   Ref<Wrapped> const wrapped =
      MakeRef<Wrapped>(System::SOCKET_UNIX, dup(raw.stream->HoldDescriptor()->Get()));
};

// OpenSSL writes nothing in between.
TEST(SslWriting, WaitsForTheRestOfATicket) {
   TlsHost host;
   TicketTalk talk(1000);
   __wrap_SSL_ctrl(talk.peer.Get(), SSL_CTRL_SET_MAX_SEND_FRAGMENT, 512, nullptr);
   for (bool isAsync : {false, true}) {
      std::string const ticket = talk.NewTickets(1);
      ASSERT_GT(ticket.size(), 1000u);  // more than fits in one record
      // A record of 512 bytes takes about 534 on the wire, so 600 bytes hold the first one and a
      // part of the next.
      talk.SendRaw(ticket.substr(0, 600));
      // Not just a check: it feeds the part of the ticket to OpenSSL, which from then on refuses
      // to write.
      EXPECT_FALSE(BaseOf(talk.stream).WaitReadable(0));
      std::string_view const piece = "x";
      EXPECT_EQ(BaseOf(talk.stream).WriteSome({&piece, 1}), 0u);
      // The refused WriteSome has set _heldSince, so this sleeps for the 1 ms left instead of
      // asking the socket, which would be writable at once.
      EXPECT_FALSE(BaseOf(talk.stream).WaitWritable(1000));
      std::jthread const rest([&] {
         usleep(200'000);
         talk.SendRaw(ticket.substr(600));
      });
      if (isAsync) {
         int const before = talk.wrapped->looks;
         StreamResult written;
         talk.stream->AsyncWrite("x", 1, written.Write());
         EXPECT_EQ(written.Get(), "ok");
         // Each pause is as long as the write has been held so far, but at least 10 ms. The looks
         // come at about 0, 10, 20, 40, 80, 160 and 320 ms, so seven; a fixed pause of 10 ms would
         // need some twenty.
         EXPECT_LT(talk.wrapped->looks - before, 10);  // ever more seldom
      } else {
         talk.stream->Write("x", 1);
      }
      EXPECT_EQ(talk.peer.Read(), "x");
   }

   talk.SendRaw(talk.NewTickets(1).substr(0, 600));
   EXPECT_FALSE(BaseOf(talk.stream).WaitReadable(0));
   talk.stream->SetWriteTimeout(5'000'000);
   host.pool->RequestShutdown();
   System::ShutdownPatience const patience(100'000);
   // The pool is shutting down, so the write gives up when the patience of 100 ms is over, well
   // before its own timeout of 5 s.
   EXPECT_THROW(talk.stream->Write("x", 1), CanceledException);
}

// Whoever reads would wait for ever, and use a processor meanwhile.
TEST(SslReading, GivesUpAPeerThatSendsOnlyTickets) {
   TlsHost host;
   TicketTalk talk(60'000);
   // While it is sent much, it may well have much to say, which nobody reads until then.
   std::string const much(1 << 20, 'x');
   std::jthread reader([&] {
      for (size_t size = 0; size < much.size();) size += talk.peer.Read().size();
   });
   // Lowers _idleInput by 1 MiB. The 20 tickets that follow are about 1.2 million bytes, most of
   // which this makes up for.
   talk.stream->Write(much.data(), int(much.size()));
   reader.join();
   std::string flood = talk.NewTickets(20);
   // Records must be sent in the order in which they were encrypted, as TLS numbers them. This one
   // resets the idle count, and the 40 tickets behind it, about 2.4 million bytes, have nothing to
   // offset them.
   flood += talk.peer.Encrypt("data");
   flood += talk.NewTickets(40);

   std::jthread const sender(
      [&] { System::WriteAll(talk.raw.peer.Get(), flood.data(), int(flood.size())); });
   // Runs before the sender is joined, because it is declared later. Both descriptors of our end
   // must be closed, or a sender blocked on a full socket would never return.
   Finally const end([&] {
      talk.stream->Close();
      talk.raw.stream->Close();
   });
   EXPECT_EQ(ReadSome(*talk.stream), "data");
   EXPECT_THROW(ReadSome(*talk.stream), SSLException);
}

// There are more of them than workers, so none is left to complete anything for them.
TEST(SslWorkers, SynchronousCallsInsideCompletionsNeedNoOtherWorker) {
   TlsHost host;
   auto const context = TestServerContext();
   std::string const answer = RandomBytes(1 << 20);
   std::deque<TlsConversation> talks;
   while (talks.size() < 40) ASSERT_EQ(talks.emplace_back(context).ShakeAsServer(), "ok");
   for (TlsConversation& talk : talks) {
      talk.stream->AsyncRead(nullptr, 0, [&](System::Stream* stream, Exception*, int) {
         // The first "?" is there already, but the second is sent only after all 40 reads have
         // been started. Until then each completion that runs blocks its worker here.
         for (int i = 0; i < 2; i++) EXPECT_EQ(ReadSome(*stream, 1), "?");
         stream->Write(answer.data(), int(answer.size()));
         stream->Close();
      });
      talk.peer.Write("?");
   }
   std::vector<std::jthread> readers;
   for (TlsConversation& talk : talks)
      readers.emplace_back([&] {
         talk.peer.Write("?");
         EXPECT_TRUE(talk.peer.ReadToEnd() == answer);
      });
   // Joins the readers, so that each answer has arrived before the pool ends.
   readers.clear();
   host.pool.End();
}

using System::ForeignStream;

// The server's tickets lie unread when the client closes.
TEST(SslClose, WhatHasBeenWrittenArrives) {
   TlsHost host;
   auto const identity = TestCertificate::Localhost().NewContext();
   System::Gate accepted, closed;
   std::promise<size_t> received;
   int port;
   System::TestAcceptor const server(System::BindToFreePort(port), [&](System::Descriptor client) {
      BarePeer peer(client.Get(), identity.get());
      EXPECT_TRUE(peer.Accept());
      accepted.Open();
      // The server reads nothing until the client has closed. TCP may answer a close over unread
      // input with a reset, which can destroy data still under way; the unread tickets would
      // provoke just that.
      closed.Pass();
      received.set_value(peer.ReadToEnd().size());
   });
   Ref<System::TCPClientSocket> socket;
   System::GetSystemFactory()->CreateTCPClientSocket(socket);
   socket->Connect("127.0.0.1", port);
   Ref<SSLStream> stream;
   TestContext(TestKeyStore(nullptr))->CreateSSLStream(socket.Get(), stream);
   stream->DoClientHandshake();
   accepted.Pass();

   std::string const block(1 << 20, 'x');
   std::string_view const piece = block;
   size_t written = 0, count;
   // Goes on until the socket takes less than a whole block, so that its buffers are full at the
   // close.
   do written += count = BaseOf(stream).WriteSome({&piece, 1});
   while (count == block.size());
   stream->Close();
   closed.Open();
   EXPECT_EQ(received.get_future().get(), written);
}

TEST(SslWrapping, TlsRunsOverTlsOverAForeignStream) {
   TlsHost host;
   System::Conversation raw;
   Ref<System::Stream> client = MakeRef<ForeignStream>(raw.stream.Get());
   Ref<System::Stream> server =
      MakeRef<System::GenericStreamPosix>(System::SOCKET_UNIX, raw.peer.Release());
   Ref<System::Mutex> stepLock;
   System::GetSystemFactory()->CreateSimpleMutex(stepLock);
   auto const context = TestServerContext();
   for (int layer = 0; layer < 2; layer++) {
      Ref<SSLStream> connecting, accepting;
      context->CreateSSLStream(client.Get(), connecting);
      context->CreateSSLStream(server.Get(), accepting);
      StreamResult accepted;
      // Has to come first: the client's handshake blocks this thread, while the server's goes on
      // in the pool.
      AsyncServerHandshake(accepting.Get(), stepLock.Get(), Tell(accepted));
      connecting->DoClientHandshake();
      ASSERT_EQ(accepted.Get(), "ok");
      client = connecting, server = accepting;
      // It might have to wait, and those who call this must not.
      std::string_view const piece = "x";
      // Above a foreign stream _base is null, and WriteSome tests that before it encrypts
      // anything. So this "x" leaves no record behind that would turn up in the data below.
      EXPECT_EQ(BaseOf(connecting).WriteSome({&piece, 1}), 0u);
   }
   std::string const data = RandomBytes(1 << 20);
   for (auto const& [from, to] : {std::pair(client, server), {server, client}}) {
      std::jthread const writer([&] { from->Write(data.data(), int(data.size())); });
      std::string received;
      while (received.size() < data.size()) received += ReadSome(*to, 50000);
      EXPECT_TRUE(received == data);
   }
}

// What OpenSSL has found wrong with the certificate must not be taken for the fate of the next
// step.
TEST(SslHandshake, ForgedClientCertificateIsToleratedHoweverItComes) {
   struct DrippingStream : ForeignStream {
      using ForeignStream::ForeignStream;
      int Read(char* buffer, int length) override {
         // Hands out single bytes, so that the handshake takes many steps and an error left over
         // from one could be met in the next. A length of 0 stays 0.
         return ForeignStream::Read(buffer, std::min(length, 1));
      }
   };
   TlsHost host;
   auto const root = TestCertificate::Authority("Root"), own = TestCertificate::Localhost();
   // Has the trusted root's name but is not the trusted certificate, so what it issues looks right
   // by name and fails the check of the signature.
   auto const impostor =
      TestCertificate::SelfSigned({.commonName = "Root", .authority = true, .key = 1});
   auto const context = TestContext(TestKeyStore(&own, {root}), true);
   TlsConversation talk(context, impostor.Issue({}).NewContext().get());
   context->CreateSSLStream(MakeRef<DrippingStream>(talk.raw.stream.Get()).Get(), talk.stream);
   ASSERT_EQ(talk.ShakeAsServer(), "ok");
   EXPECT_FALSE(talk.PeerInfo()->IsCertificateValidated());
}

TEST(SslHandshake, TimeCountsFromTheStart) {
   TlsHost host(System::Settings{{"tavrik/ssl/handshakeTimeoutMs", "200"}});
   auto const context = TestServerContext();
   for (std::string const way : {"synchronous", "foreign", "asynchronous"}) {
      SCOPED_TRACE(way);
      TlsConversation talk(context);
      if (way == "foreign")
         context->CreateSSLStream(MakeRef<ForeignStream>(talk.raw.stream.Get()).Get(), talk.stream);
      // The head of a long record, and its bytes one by one until the server closes.
      std::jthread const trickle([&] {
         // The head announces 0x3f00 = 16128 bytes, which at 20 ms each would take over five
         // minutes. As something keeps arriving, a limit of 200 ms between bytes would not run
         // out; one from the start does. The length 5 is given because the last byte is zero.
         talk.SendRaw(std::string("\x16\x03\x01\x3f\x00", 5));
         while (write(talk.raw.peer.Get(), "\x01", 1) == 1) usleep(20'000);
      });
      int64_t const start = System::GetMonotonicTime();
      StreamResult result;
      if (way == "asynchronous") AsyncServerHandshake(talk.stream.Get(), nullptr, Tell(result));
      EXPECT_EQ(
         way == "asynchronous" ? result.Get() : Try([&] { talk.stream->DoServerHandshake(); }),
         "SSL Exception: The SSL handshake timed out.");
      EXPECT_GE(System::GetMonotonicTime() - start, 200'000);
   }
}

TEST(SslHandshake, CloseEndsIt) {
   TlsHost host(System::Settings{{"tavrik/ssl/handshakeTimeoutMs", "-1"}});
   TlsConversation talk(TestServerContext());
   auto client = std::async(std::launch::async, Try, [&] { talk.stream->DoClientHandshake(); });
   pollfd hello = {talk.raw.peer.Get(), POLLIN};
   // The client's first message shows that the handshake is running. Without this wait, the Write
   // below could come before it.
   ASSERT_EQ(poll(&hello, 1, -1), 1);
   EXPECT_THROW(talk.stream->Write("x", 1), InProgressException);
   talk.stream->Close();
   EXPECT_EQ(client.get(), kCanceled);
}

TEST(SslHandshake, RenegotiationIsRefused) {
   TlsHost host;
   TlsConversation talk(TestServerContext());
   // TLS 1.3 has no renegotiation.
   talk.peer.LimitVersion(TLS1_2_VERSION);
   ASSERT_EQ(talk.ShakeAsServer(), "ok");
   TEST_OPENSSL(SSL_renegotiate)(talk.peer.Get());
   char buffer[8];
   StreamResult read;
   // The request is noticed only by reading. SendAnswers then sends OpenSSL's refusal at once,
   // since no write is pending that could carry it.
   talk.stream->AsyncRead(buffer, sizeof(buffer), read.Read());
   EXPECT_FALSE(talk.peer.Connect());  // it has been told, though we never wrote
   EXPECT_THAT(read.Get(), StartsWith("SSL Exception: "));
   host.pool.End();
}

}
}
