/*
 * Lets threads and processes wait on a descriptor that becomes readable with the next wake-up.
 * Waiters join the generation that seq counts: a named queue has a FIFO for it, an anonymous one a
 * pipe whose ends share one word. A wake-up moves seq on and writes one byte, which stays unread
 * here, so it shows to everybody who joined. Joining takes several steps, so SyncWaitQ_Add
 * compares seq before and after.
 */
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cinttypes>
#include <cstdio>
#include <cstring>
#include <new>
#include <string>

#include <tavrik/lib/log.h>
#include <tavrik/lib/sync.h>

#include "lib/sync/fifo.h"
#include "posix/descriptor.h"

using Tavrik::Lib::OpenFifo;
using Tavrik::System::Descriptor;

namespace {

// Without descriptors nobody can wait: going on would mean working without the lock.
void CheckForExhaustion() {
   if (errno == ENFILE) {
      Panic("SyncWaitQ: The system limit on the total number of open files has been reached.\n");
   }
   if (errno == EMFILE) {
      Panic("SyncWaitQ: Too many file descriptors are in use by the process.\n");
   }
}

struct Pipe {
   Descriptor readEnd;
   Descriptor writeEnd;

   // Without its ends when none can be made.
   Pipe() {
      int ends[2];
      if (pipe2(ends, O_NONBLOCK | O_CLOEXEC) == 0) {
         readEnd.Reset(ends[0]);
         writeEnd.Reset(ends[1]);
      } else {
         CheckForExhaustion();
      }
   }
   // Takes the ends over, as one word keeps them.
   explicit Pipe(uint64_t ends) : readEnd(int(ends)), writeEnd(int(ends >> 32)) {}

   // The casts to 32 bits keep a negative descriptor from spilling into the other half. Read end 5
   // and write end 6 give 0x600000005.
   uint64_t Release() {
      uint64_t const high = uint32_t(writeEnd.Release());
      return high << 32 | uint32_t(readEnd.Release());
   }
};

bool IsNamed(SyncWaitQ const* queue) {
   return queue->path[0] != '\0';
}

// A precision of 0 prints nothing for generation 0: "q" gives "q.", and generation 26 gives
// "q.1a".
std::string FifoName(SyncWaitQ const* queue, uint64_t generation) {
   char number[20];
   std::snprintf(number, sizeof number, ".%.0" PRIx64, generation);
   // A path that fills its field has no terminator, hence strnlen.
   return std::string(queue->path, strnlen(queue->path, sizeof queue->path)) + number;
}

// What becomes readable when the generation ends.
Descriptor JoinGeneration(SyncWaitQ* queue, uint64_t generation) {
   Descriptor waiter;
   if (IsNamed(queue)) {
      std::string const name = FifoName(queue, generation);
      // The first to join makes the FIFO, and the others get EEXIST and open the same one.
      if (mkfifo(name.c_str(), 0600) == 0 || errno == EEXIST) waiter = OpenFifo(name, O_RDONLY);
   } else {
      // A duplicate of the waiter's own stays open when the wake-up closes the old pipe.
      waiter.Reset(fcntl(int(queue->pipe.Read()), F_DUPFD_CLOEXEC, 0));
   }
   if (!waiter.IsOpen()) CheckForExhaustion();
   return waiter;
}

// For a wake-up that has already been.
Descriptor MakeReadable() {
   Pipe pipe;
   if (!pipe.writeEnd.IsOpen() || write(pipe.writeEnd.Get(), "X", 1) != 1) return Descriptor();
   // The write end goes with the pipe, but the byte already written keeps the read end readable.
   return std::move(pipe.readEnd);
}

bool WakeAnonymous(SyncWaitQ* queue) {
   Pipe next;
   if (!next.readEnd.IsOpen()) return false;
   Pipe const old(queue->pipe.Exchange(next.Release()));
   queue->seq.Add(1);
   // The old read end is still open here, so the write cannot raise SIGPIPE even when all waiters
   // have left.
   ssize_t const written = write(old.writeEnd.Get(), "X", 1);
   if (written == 1) return true;
   Warning("SyncWaitQWakeupAnon: write failed, ret = %zd, errno = %d\n", written, errno);
   return false;
}

// Whoever removes the FIFO of a generation must also wake those who joined in time: for anybody
// else the FIFO is gone.
bool EndNamedGeneration(SyncWaitQ* queue, uint64_t generation) {
   std::string const name = FifoName(queue, generation);
   // For reading too: the last waiter may leave before we write, and that would raise SIGPIPE.
   Descriptor const fifo = OpenFifo(name, O_RDWR);
   // Kept because unlink may change errno.
   int const error = errno;
   unlink(name.c_str());
   if (!fifo.IsOpen()) {
      errno = error;
      CheckForExhaustion();
      // Either nobody joined this generation, or another process removed the FIFO and so has the
      // duty to wake.
      if (error == ENOENT) return true;
      Warning("SyncWaitQWakeUpNamed: open failed, errno = %d\n", error);
      return false;
   }
   ssize_t const written = write(fifo.Get(), "X", 1);
   if (written == 1) return true;
   Warning("SyncWaitQWakeUpNamed: write failed, ret = %zd, errno = %d\n", written, errno);
   return false;
}

}

Bool SyncWaitQ_Init(SyncWaitQ* queue, char const* path) {
   new (queue) SyncWaitQ;
   if (path && *path) {
      size_t const length = std::strlen(path);
      if (length > sizeof queue->path) return false;
      std::memcpy(queue->path, path, length);
   } else {
      Pipe pipe;
      if (!pipe.readEnd.IsOpen()) return false;
      queue->pipe.Exchange(pipe.Release());
   }
   queue->initialized = true;
   return true;
}

void SyncWaitQ_Destroy(SyncWaitQ* queue) {
   if (!queue->initialized) return;
   if (IsNamed(queue)) {
      // It is still there if somebody joined after the last wake-up.
      unlink(FifoName(queue, queue->seq.Read()).c_str());
   } else {
      Pipe const closed(queue->pipe.Read());
   }
   queue->initialized = false;
}

int SyncWaitQ_Add(SyncWaitQ* queue) {
   // Set before seq is read, so that a wake-up from now on does not pass over this waiter.
   queue->waiters.Exchange(1);
   uint64_t const generation = queue->seq.Read();
   Descriptor waiter = JoinGeneration(queue, generation);
   if (queue->seq.Read() == generation) {
      // A wake-up may have cleared the first mark before moving seq on. Without this one the next
      // wake-up would see no waiters and leave us asleep.
      queue->waiters.Exchange(1);
      return waiter.Release();
   }
   // We may have made the FIFO anew after the wake-up removed it, and others may have joined it:
   // end it again for them.
   if (waiter.IsOpen() && IsNamed(queue)) EndNamedGeneration(queue, generation);
   return MakeReadable().Release();
}

Bool SyncWaitQ_Remove(SyncWaitQ* queue, int descriptor) {
   return close(descriptor) == 0 && queue->initialized;
}

Bool SyncWaitQ_WakeUp(SyncWaitQ* queue) {
   if (queue->waiters.Read() == 0) return true;
   // Cleared before seq moves on: a mark set after this belongs to a newcomer and must last until
   // the next wake-up.
   queue->waiters.Exchange(0);
   // Add gives the value from before, which is the generation to end.
   return IsNamed(queue) ? EndNamedGeneration(queue, queue->seq.Add(1)) : WakeAnonymous(queue);
}
