#pragma once

#include <poll.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <utility>

#include <tavrik/exception.h>
#include <tavrik/functor.h>
#include <tavrik/object.h>
#include <tavrik/ref.h>

// What the thread pool runs. The pool makes an item for one run, and lets it go right after that,
// together with its functor and all that the functor holds.
namespace Tavrik::System {

// How many items run at once is limited for each group apart. Ticks end what the other two may be
// full of, so they have a group of their own, which goes first.
enum class ThreadLabel { Io, Task, Tick };
constexpr int kThreadLabelCount = 3;

class Worker : public ObjectImpl {
public:
   explicit Worker(ThreadLabel label) : _label(label) {}
   // Calls the item's functor. What the functor throws reaches the caller.
   virtual void InvokeWork() = 0;

   ThreadLabel const _label;

private:
   friend class WorkQueue;

   Ref<Worker> _next;  // behind it in the queue
   int64_t _arrival = 0;
};

class RegularWork : public Worker {
public:
   explicit RegularWork(Functor<void> const& functor, ThreadLabel label = ThreadLabel::Task)
      : Worker(label), _functor(functor) {}
   void InvokeWork() override { _functor.Invoke(); }

private:
   Functor<void> const _functor;
};

class TimedWorker : public RegularWork {
public:
   // The due time is one of the monotonic clock, in microseconds.
   TimedWorker(Functor<void> const& functor, int64_t dueTime, ThreadLabel label)
      : RegularWork(functor, label), _dueTime(dueTime) {}

   int64_t const _dueTime;
};

class IOCompletion : public Worker {
public:
   IOCompletion(std::unique_ptr<Exception> error, int value,
                Functor<void, Exception*, int> const& functor)
      : Worker(ThreadLabel::Io), _error(std::move(error)), _value(value), _functor(functor) {}
   void InvokeWork() override { _functor.Invoke(_error.get(), _value); }

private:
   std::unique_ptr<Exception> const _error;
   int const _value;
   Functor<void, Exception*, int> const _functor;
};

// One registration of a descriptor for one direction. Its I/O is done at once, if TryIo can, or
// else by ProcessIo when the descriptor is ready; if it is cancelled before that,
// ProcessCancellation is called instead. Then it runs as an item.
class IoWorker : public Worker {
public:
   // `events` is POLLIN or POLLOUT.
   IoWorker(int handle, int events) : Worker(ThreadLabel::Io), _handle(handle), _events(events) {}
   // None of these blocks or throws. ProcessIo gets the events that were reported, as those of
   // poll().
   virtual bool TryIo() { return false; }
   // Where TryIo can't: whether it is worth a try when the descriptor is new to the pool.
   virtual bool TryFirstIo() { return false; }
   virtual void ProcessIo(int revents) = 0;
   virtual void ProcessCancellation() { SetCanceled(); }
   void InvokeWork() override;
   // Whether it waits for bytes to read.
   virtual bool IsReader() const { return _events == POLLIN; }

   int const _handle;
   int const _events;
   // For the container: who is to report it. The kernel can't watch a file.
   enum class Watcher { NobodyYet, Kernel, Container };
   std::atomic<Watcher> _watcher = Watcher::NobodyYet;

protected:
   // ProcessIo, if the descriptor is ready now.
   bool ProcessIoIfReady();
   void SetCanceled() { _error = kCanceled; }
   void SetError(int error) { _error = error; }
   void SetSocketErrorFromMask(int revents);
   // Null when there was no error.
   std::unique_ptr<Exception> MakeException() const;
   // Calls the functor.
   virtual void Complete(Exception* error) = 0;

private:
   static constexpr int kCanceled = -1;

   // An exception takes its back trace, which would hold up a whole pass: that keeps numbers.
   int _error = 0;
   int _unexplainedEvents = 0;
};

// Moves bytes between the descriptor and the caller's buffer, in one system call.
class NormalIo : public IoWorker {
public:
   using Completion = Functor<void, int, void*, int, Exception*>;

   NormalIo(int handle, int events, Completion functor, char* buffer, int length)
      : IoWorker(handle, events), _buf(buffer), _bufLen(length), _functor(std::move(functor)) {}
   void ProcessIo(int revents) override;

protected:
   void Complete(Exception* error) override {
      _functor.Invoke(_bufProcessed, _buf, _bufLen, error);
   }
   // Returns the number of bytes, or -1 with errno.
   virtual ssize_t Transfer() = 0;
   virtual char const* GetName() const = 0;
   // Takes what Transfer has returned.
   void SetResult(int revents, ssize_t moved);

   char* const _buf;
   int const _bufLen;

private:
   int _bufProcessed = 0;
   Completion const _functor;
};

class HandleReader : public NormalIo {
public:
   HandleReader(int handle, Completion functor, char* buffer, int length)
      : NormalIo(handle, POLLIN, std::move(functor), buffer, length) {}
   // A client's first request is often there before its connection has been accepted.
   bool TryFirstIo() override { return ProcessIoIfReady(); }

protected:
   ssize_t Transfer() override;
   char const* GetName() const override { return "HandleReader"; }
};

class HandleWriter : public NormalIo {
public:
   HandleWriter(int handle, Completion functor, char const* buffer, int length)
      : NormalIo(handle, POLLOUT, std::move(functor), const_cast<char*>(buffer), length) {}
   // Most writes fit into the socket's buffer.
   bool TryIo() override;

   // Makes every write a partial one, so that callers show whether they can take it.
   static std::atomic<bool> _stressPartialWrites;

protected:
   ssize_t Transfer() override;
   char const* GetName() const override { return "HandleWriter"; }

private:
   ssize_t Send() const;
   int GetCount() const;
};

// Reports that a socket has got somewhere; the caller does the rest.
class SocketWatcher : public IoWorker {
public:
   using Completion = Functor<void, Exception*>;

   SocketWatcher(int handle, int events, Completion const& functor)
      : IoWorker(handle, events), _functor(functor) {}
   void ProcessIo(int revents) override;

protected:
   void Complete(Exception* error) override { _functor.Invoke(error); }
   virtual char const* GetName() const = 0;

private:
   Completion const _functor;
};

// Waits for a connection to a listening socket.
class Acceptor : public SocketWatcher {
public:
   Acceptor(int handle, Completion const& functor) : SocketWatcher(handle, POLLIN, functor) {}
   // Under load the next connection waits already.
   bool TryIo() override { return ProcessIoIfReady(); }
   bool IsReader() const override { return false; }

protected:
   char const* GetName() const override { return "Acceptor"; }
};

// Waits for the outcome of a connect that is under way.
class Connector : public SocketWatcher {
public:
   Connector(int handle, Completion const& functor) : SocketWatcher(handle, POLLOUT, functor) {}

protected:
   char const* GetName() const override { return "Connector"; }
};

// Waits until a descriptor becomes readable. A cancelled one does not call its functor.
class Poller : public IoWorker {
public:
   Poller(int handle, Functor<void> const& functor) : IoWorker(handle, POLLIN), _functor(functor) {}
   void ProcessIo(int) override {}
   void ProcessCancellation() override { _canceled = true; }

private:
   void Complete(Exception*) override {
      if (!_canceled) _functor.Invoke();
   }

   Functor<void> const _functor;
   bool _canceled = false;
};

}
