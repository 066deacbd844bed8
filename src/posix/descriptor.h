#pragma once

#include <sys/types.h>
#include <sys/uio.h>
#include <unistd.h>

#include <span>
#include <string>
#include <utility>

namespace Tavrik::System {

// Owns a file descriptor, or none.
class Descriptor {
public:
   static constexpr int kNone = -1;

   explicit Descriptor(int descriptor = kNone) : _descriptor(descriptor) {}
   Descriptor(Descriptor&& other) noexcept : _descriptor(other.Release()) {}
   Descriptor& operator=(Descriptor&& other) noexcept {
      Reset(other.Release());
      return *this;
   }
   ~Descriptor() { Reset(); }

   int Get() const { return _descriptor; }
   bool IsOpen() const { return _descriptor != kNone; }
   int Release() { return std::exchange(_descriptor, kNone); }
   // A failure to close is nobody's concern: the descriptor is gone in any case.
   void Reset(int descriptor = kNone) {
      int const old = std::exchange(_descriptor, descriptor);
      if (old != kNone) close(old);
   }

private:
   int _descriptor;
};

// One read() or write(). On a socket it neither blocks, whatever the descriptor's mode, nor raises
// SIGPIPE.
ssize_t ReadNow(int descriptor, char* buffer, int length);
ssize_t WriteNow(int descriptor, char const* buffer, int length);
ssize_t WriteNow(int descriptor, std::span<iovec> pieces);

// For a socket that is about to be closed: takes what has arrived and nobody will read, without
// waiting and up to a limit. Closing over unread input resets the connection, and the kernel drops
// what it has not sent yet.
void DropArrived(int socket);

// Writes everything, however many calls that takes. Returns 0 or the error number.
int WriteAll(int descriptor, char const* data, int length);

// Whether the file still has this name: another may have taken it since the file was opened.
bool Stands(std::string const& name, Descriptor const& file);

// A descriptor that shares neither locks nor flags with the given one. Not open where the system
// has no /proc.
Descriptor OpenAnew(int descriptor, int access);

bool IsOnNfs(int descriptor);
// Whether a server, or a program that mounts storage, knows better than the system who may do what
// with the file, and how long it is. Also true where the system doesn't tell.
bool IsServed(int descriptor);

// Takes the lock on the file until the descriptor is closed; false when somebody else has it. Where
// the file system can't lock, we do without.
bool TryLock(Descriptor const& file);

// Gives /dev/null to each of descriptors 0 to 2 that is closed: the next file to be opened would
// get its number, and with it what is meant for the console.
void CoverStandardStreams();

// Makes writes to a pipe without a reader fail instead of ending the process. A host program's own
// handler stays.
void IgnoreBrokenPipes();

}
