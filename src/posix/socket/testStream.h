/*
 * Gives stream tests their fixtures: a connected pair with a bare descriptor at one end, a wrapper
 * that hides a stream's concrete type, and helpers that turn outcomes into text. The result
 * classes hand out functors that fulfil a promise, and Get blocks until that has happened. Each
 * result object serves one completion and one Get, and must outlive the operation, because its
 * functors point back to it.
 */
#pragma once

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/socket.h>

#include <functional>
#include <future>
#include <string>
#include <thread>

#include <tavrik/system/serverSocket.h>
#include <tavrik/system/stream.h>

#include "posix/socket/anonPipeStreamPosix.h"

// For tests of streams.
namespace Tavrik::System {

// A stream, and its peer's end as a bare descriptor.
struct Conversation {
   explicit Conversation(SocketType type = SOCKET_UNIX, bool reading = true) {
      int ends[2];
      if (type == SOCKET_ANON_PIPE) {
         EXPECT_EQ(pipe2(ends, O_CLOEXEC), 0);
         // A pipe goes one way: ends[0] reads and ends[1] writes. With reading true the stream
         // gets ends[0] and the peer ends[1]; with false they swap.
         stream = MakeRef<AnonPipeStreamPosix>(ends[!reading]);
         peer.Reset(ends[reading]);
      } else {
         EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
         // A socket pair works in both directions, so reading plays no part here.
         stream = MakeRef<GenericStreamPosix>(type, ends[0]);
         peer.Reset(ends[1]);
      }
   }

   // Everything until the end.
   std::string ReadPeer() const {
      std::string all;
      char buffer[65536];
      // Blocks until the stream's end is closed; a read error also ends the loop, with what has
      // come so far.
      for (ssize_t count; (count = read(peer.Get(), buffer, sizeof(buffer))) > 0;)
         all.append(buffer, count);
      return all;
   }

   Ref<GenericStreamPosix> stream;
   Descriptor peer;
};

// Knows nothing but the public interface. Nobody gets to see what it wraps.
class ForeignStream : public ObjectImpl, public virtual Stream {
public:
   explicit ForeignStream(Stream* inner) : _inner(inner) {}
   void Write(char const* data, int length) override { _inner->Write(data, length); }
   void AsyncWrite(char const* data, int length, WriteFunctor const& done) override {
      // A null functor is passed on as it is. Wrapped in the lambda it would no longer be null,
      // and the inner stream could not tell the difference.
      if (done.IsNull()) return _inner->AsyncWrite(data, length, done);
      _inner->AsyncWrite(data, length,
                         [self = Ref<Stream>(this), done = WriteFunctor(done)](
                            Stream*, Exception* error) { done.Invoke(self.Get(), error); });
   }
   void WaitWrite() override { _inner->WaitWrite(); }
   void TimedWaitWrite(int64_t time) override { _inner->TimedWaitWrite(time); }
   int Read(char* buffer, int length) override { return _inner->Read(buffer, length); }
   void AsyncRead(char* buffer, int length, ReadFunctor const& done) override {
      if (done.IsNull()) return _inner->AsyncRead(buffer, length, done);
      _inner->AsyncRead(
         buffer, length,
         [self = Ref<Stream>(this), done = ReadFunctor(done)](
            Stream*, Exception* error, int count) { done.Invoke(self.Get(), error, count); });
   }
   int WaitRead() override { return _inner->WaitRead(); }
   int TimedWaitRead(int64_t time) override { return _inner->TimedWaitRead(time); }
   bool HasWriteCompleted() override { return _inner->HasWriteCompleted(); }
   bool HasReadCompleted() override { return _inner->HasReadCompleted(); }
   void SetWriteTimeout(int64_t time) override { _inner->SetWriteTimeout(time); }
   void SetReadTimeout(int64_t time) override { _inner->SetReadTimeout(time); }
   void Close() override { _inner->Close(); }
   void GetBindingInfo(std::type_info const&, Ref<BindingInfo>&, Ref<BindingInfo>&) override {}

private:
   Ref<Stream> const _inner;
};

// "ok" or the error.
inline std::string Try(std::function<void()> const& operation) {
   try {
      operation();
      return "ok";
   } catch (Exception const& error) {
      // Only the library's exceptions become text; others pass through to the test.
      return error.what();
   }
}

// What a stream's completion has brought: "ok", the number of bytes, or the error.
class StreamResult {
public:
   Stream::ReadFunctor Read() {
      return [this](Stream*, Exception* error, int count) {
         _text.set_value(error ? error->what() : std::to_string(count));
      };
   }
   Stream::WriteFunctor Write() {
      return [this](Stream*, Exception* error) { _text.set_value(error ? error->what() : "ok"); };
   }
   std::string Get() { return _text.get_future().get(); }

private:
   std::promise<std::string> _text;
};

// What an accept or a connect has come to: "ok" or the error. Never in the caller's thread.
class EndpointResult {
public:
   ServerSocket::AcceptFunctor Accept() {
      return [this](ServerSocket*, Exception* error, Stream* accepted) {
         // Exactly one of error and stream must be set.
         EXPECT_EQ(!error, !!accepted);
         Set(error, accepted);
      };
   }
   template <class Client>
   Functor<void, Client*, Exception*> Connect() {
      return [this](Client* client, Exception* error) { Set(error, client); };
   }
   std::string Get() { return _text.get_future().get(); }

   Ref<Stream> stream;

private:
   void Set(Exception* error, Stream* result) {
      // The functor must not run inside the call that started the operation; _caller is the thread
      // that made this object, so that thread should start it too.
      EXPECT_NE(std::this_thread::get_id(), _caller);
      // The stream is stored before the promise is fulfilled, so whoever returns from Get can read
      // it without a lock. After a failed accept it is null.
      stream = result;
      _text.set_value(error ? error->what() : "ok");
   }

   std::thread::id const _caller = std::this_thread::get_id();
   std::promise<std::string> _text;
};

}
