#pragma once

#include <atomic>
#include <memory>
#include <string>

#include <tavrik/system/nativeMutex.h>
#include <tavrik/system/scheduledItem.h>

#include "posix/pool/ioTicket.h"
#include "posix/socket/sharedDescriptor.h"
#include "posix/socket/socketUtil.h"
#include "system/stream/streamBase.h"

namespace Tavrik::System {

enum SocketType { SOCKET_TCP = 1, SOCKET_UNIX = 2, SOCKET_ANON_PIPE = 3 };

// Holds the descriptor of a stream or of a listening socket, or none. Its operations may be called
// with and without the owner's lock, on any thread.
class GenericSocketPosix {
public:
   explicit GenericSocketPosix(SocketType type) : _type(type) {}
   // Takes the descriptor, unless it throws.
   GenericSocketPosix(SocketType type, int descriptor) : _type(type) { Attach(descriptor); }
   ~GenericSocketPosix() { CloseSocket(); }

   // Makes a Unix-domain stream socket. AlreadyInitializedException when there is a descriptor.
   void CreateSocket();
   void Attach(int descriptor);
   void Attach(Socket& socket);
   // Ends the waits of synchronous calls. The descriptor is closed when the last of them has left.
   void CloseSocket();
   void SetReuseAddr();

   // For as long as the result is held, the descriptor stays open; null when there is none.
   std::shared_ptr<SharedDescriptor> HoldDescriptor() const;
   // "Socket(fd=7)"
   std::string ToStringInt() const;

protected:
   SocketType const _type;

private:
   mutable NativeMutex _descriptorLock;  // nothing else is done under it
   std::shared_ptr<SharedDescriptor> _descriptor;
};

// A stream over one descriptor: a TCP connection, a Unix-domain connection or an end of a pipe.
// Synchronous calls try at once and wait in the caller's thread; asynchronous ones leave it to the
// thread pool. Neither keeps the other direction from going on.
class GenericStreamPosix : public StreamBase, public GenericSocketPosix {
public:
   explicit GenericStreamPosix(SocketType type) : GenericSocketPosix(type) {}
   // Connected already.
   GenericStreamPosix(SocketType type, int descriptor)
      : GenericSocketPosix(type, descriptor), _isConnected(true) {}

   void Write(char const* buffer, int length) override;
   size_t WriteSome(std::span<std::string_view const> pieces) override;
   bool WaitWritable(int64_t microseconds) override;
   void AsyncWrite(char const* buffer, int length, WriteFunctor const& done) override;
   int Read(char* buffer, int length) override;
   bool WaitReadable(int64_t microseconds) override;
   void AsyncRead(char* buffer, int length, ReadFunctor const& done) override;
   void Close() override;
   void CloseNoLock() override;
   void EndOutput() override;
   bool HasPeerLeft() override;
   size_t CountUnsent() override;
   std::shared_ptr<SharedDescriptor> HoldDescriptor() override {
      return GenericSocketPosix::HoldDescriptor();
   }

   // Connects the stream. Takes the descriptor, unless it throws.
   void Attach(int descriptor);
   void Attach(Socket& socket);

protected:
   // The descriptor of a connected stream; else NotInitializedException.
   std::shared_ptr<SharedDescriptor> CheckHandle();
   // It has connected itself: most likely it asks, and the peer answers.
   virtual bool IsClient() const { return false; }

   std::atomic<bool> _isConnected = false;  // stays true after Close

private:
   class SyncOperation;

   bool WaitFor(AsyncState& async, int events, int64_t microseconds);
   void ReadCb(ReadFunctor& done, int moved, Exception* error);
   void RegisterWrite(WriteFunctor const& done, char const* buffer, int length);
   void WriteCb(WriteFunctor& done, int moved, char const* buffer, int length, Exception* error);

   IoTicket _readItem;
   IoTicket _writeItem;
};

}
