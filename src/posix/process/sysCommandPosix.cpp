#include "posix/process/sysCommandPosix.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <optional>
#include <sstream>
#include <typeinfo>

#include <tavrik/lib/file.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/systemException.h>

#include "main/logger/defaultLogger.h"
#include "posix/pool/shutdownPatience.h"
#include "posix/pool/threadPool.h"
#include "posix/process/ReaperMgr.h"
#include "posix/process/childProcess.h"
#include "posix/socket/anonPipeStreamPosix.h"
#include "system/factoryParts.h"

namespace Tavrik::System {

// A healthy command may take hours. But a shutdown waits for the workers, so they wait for a child
// only that much longer. Who has less patience keeps it.
class ChildPatience {
public:
   ChildPatience() {
      if (ThreadPoolPosix::GetGroupOfThisThread() && !ShutdownPatience::Exists())
         _own.emplace(15'000'000, ShutdownPatience::WithShutdown);
   }

   bool IsOver() const { return _own && ShutdownPatience::GetLeft(0) == 0; }

private:
   std::optional<ShutdownPatience> _own;
};

// The descriptor itself never blocks: the mode is that of the command's own reads and writes, not
// of those who use the stream.
class SysCommandPosix::Pipe : public AnonPipeStreamPosix {
public:
   using AnonPipeStreamPosix::AnonPipeStreamPosix;

   int Read(char* buffer, int length) override {
      ChildPatience const patience;
      if (IsGivenUp(patience)) throw CanceledException();
      return AnonPipeStreamPosix::Read(buffer, length);
   }

   void Write(char const* buffer, int length) override {
      ChildPatience const patience;
      if (IsGivenUp(patience)) throw CanceledException();
      AnonPipeStreamPosix::Write(buffer, length);
   }

   // One read() or write(), as soon as there is something to move. Returns 0 or the error number.
   template <class Call, class Buffer>
   int Move(Call call, short event, Buffer* buffer, size_t size, int& moved) {
      ChildPatience const patience;
      auto const descriptor = HoldDescriptor();
      if (!descriptor) return EBADF;
      while (!IsGivenUp(patience)) {
         ssize_t const result = call(descriptor->Get(), buffer, size);
         if (result >= 0) {
            moved = int(result);
            return 0;
         }
         if (errno == EINTR) continue;
         if (errno != EAGAIN || !blocking) return errno;
         if (int error = descriptor->Wait(event)) return error;
      }
      return ECANCELED;
   }

   std::atomic<bool> blocking = true;

private:
   // Also when there always is something to move. What an ended child has left can still be read.
   bool IsGivenUp(ChildPatience const& patience) { return patience.IsOver() && !HasPeerLeft(); }
};

namespace {

char const kUnusable[] = "Initialization Error  - Resource issues during object construction";
char const kNothingReady[] = "Nothing ready to read";

Ref<Service::Logger> MakeLogger() {
   Ref<Service::Logger> logger;
   if (auto const root = Service::HoldDefaultLogger())
      root->CreateLogger("SysCommandPosix", logger);
   return logger;
}

// The first three numbers are the child's standard streams.
int MoveAboveStandardStreams(Descriptor& descriptor) {
   if (descriptor.Get() > 2) return 0;
   Descriptor moved(fcntl(descriptor.Get(), F_DUPFD_CLOEXEC, 3));
   if (!moved.IsOpen()) return errno;
   descriptor = std::move(moved);
   return 0;
}

// Returns 0 or the error number.
int MakePipe(Descriptor& reading, Descriptor& writing) {
   int ends[2];
   if (pipe2(ends, O_CLOEXEC) != 0) return errno;
   reading.Reset(ends[0]);
   writing.Reset(ends[1]);
   int const error = MoveAboveStandardStreams(reading);
   return error ? error : MoveAboveStandardStreams(writing);
}

std::vector<char*> PointersTo(std::vector<std::string>& texts) {
   std::vector<char*> pointers;
   for (std::string& text : texts) pointers.push_back(text.data());
   pointers.push_back(nullptr);
   return pointers;
}

}

void FactoryParts::MakeSysCommand(Ref<SysCommand>& out) {
   out = MakeRef<SysCommandPosix>();
}

SysCommandPosix::SysCommandPosix() : _log(MakeLogger()) {}

SysCommandPosix::SysCommandPosix(int pid) : SysCommandPosix() {
   _pid = pid;
   _invokeCalled = true;
   _procState = SC_RUNNING;
   ReaperMgr::SetMapEntry(this);
}

SysCommandPosix::~SysCommandPosix() {
   ReaperMgr::RemoveMapEntry(this);
}

bool SysCommandPosix::Invoke(bool mergeOutput) {
   Pipes previous;  // somebody else may still read them
   Guard guard(*this);
   std::string error = FindObstacle();
   if (error.empty()) {
      SwapPipes(previous);
      error = Start(mergeOutput);
   }
   SetLastError(error.empty() ? sNoError : error);
   return error.empty();
}

// Why no program can be started; else empty.
std::string SysCommandPosix::FindObstacle() const {
   if (_procState == SC_FAILED) return kUnusable;
   if (_procState == SC_RUNNING)
      return "Sequence Error  - Invoke() in process or WaitForExit() not called yet";
   // As the user that the thread acts as: so will the child.
   if (eaccess(_command.c_str(), X_OK) != 0)
      return "Application Error  - Invoke() command must exist/be executable: \"" + _command + '"';
   if (_workingDir == sDefaultWorkingDir) return {};
   if (!File_IsDirectory(_workingDir.c_str()))
      return "Application Error - Unable to find working directory : " + _workingDir;
   if (eaccess(_workingDir.c_str(), R_OK | X_OK) != 0)
      return "Application Error - Working directory is not accessible: " + _workingDir;
   return {};
}

// Returns the error, or an empty text.
std::string SysCommandPosix::Start(bool mergeOutput) {
   if (!ReaperMgr::InitializeReaper()) {
      _procState = SC_FAILED;
      TAVRIK_LOG(_log, error, "%1", ReaperMgr::GetLastError());
      return "InitialzeReaper:" + ReaperMgr::GetLastError();
   }

   Pipes pipes;
   Descriptor childEnds[3];
   for (int i = SC_STDIN; i <= (mergeOutput ? SC_STDOUT : SC_STDERR); ++i) {
      Descriptor ownEnd;
      bool const input = i == SC_STDIN;
      if (int error = input ? MakePipe(childEnds[i], ownEnd) : MakePipe(ownEnd, childEnds[i])) {
         static char const* const names[] = {"stdin", "stdout", "stderr"};
         return std::string("Resource error - File Descriptor ") + names[i] + " - Error " +
                GetErrorMessage(error);
      }
      pipes[i] = MakeRef<Pipe>(ownEnd.Get());
      ownEnd.Release();
   }

   pid_t const child = Launch({childEnds[SC_STDIN].Get(), childEnds[SC_STDOUT].Get(),
                               childEnds[mergeOutput ? SC_STDOUT : SC_STDERR].Get()});
   if (child == -1) {
      std::string const reason = GetErrorMessage(errno);
      _procState = SC_FAILED;
      TAVRIK_LOG(_log, error, "Failed to fork '%1': %2", _command, reason);
      return "Resource error - Process Creation - Error: " + reason;
   }
   TAVRIK_LOG(_log, trivia, "fork '%1', pid %2", _command, child);

   _mergeOutput = mergeOutput;
   Eof(SC_STDOUT) = false;
   Eof(SC_STDERR) = false;
   SwapPipes(pipes);
   _exitCode = 1;
   _invokeCalled = true;
   ++_timesRun;
   _pid = child;
   _procState = SC_RUNNING;
   ReaperMgr::SetMapEntry(this);
   return {};
}

pid_t SysCommandPosix::Launch(std::array<int, 3> const& descriptors) {
   std::vector<char*> arguments = PointersTo(_arguments);
   arguments.insert(arguments.begin(), _command.data());
   std::vector<char*> const environment = PointersTo(_environment);
   ReaperMgr::Forks();
   return StartChild(
      {.path = _command.c_str(),
       .arguments = arguments.data(),
       .environment = environment.data(),
       .directory = _workingDir == sDefaultWorkingDir ? nullptr : _workingDir.c_str(),
       .descriptors = descriptors,
       .ownGroup = true});
}

bool SysCommandPosix::WaitForExit(int seconds) {
   int child;
   {
      Guard guard(*this);
      if (_procState == SC_FAILED) return Fail(kUnusable);
      if (!_invokeCalled)
         return Fail("Invoke() was not called or did not complete, " + GetLastError());
      child = _pid;
   }
   if (ReaperMgr::AwaitStatus(this, child, seconds < 0 ? -1 : seconds * int64_t{1000000}))
      return true;
   if (ReaperMgr::IsStopped())
      return Fail("System Error  - Unexpected shutdown down in reaper, " +
                  ReaperMgr::GetLastError());
   return Fail("Timeout occured after " + std::to_string(seconds) + " seconds");
}

bool SysCommandPosix::IsDone() {
   if (ReaperMgr::IsStopped()) ReaperMgr::AwaitStatus(this, _pid, 0);  // nobody else looks any more
   return SysCommandBase::IsDone();
}

void SysCommandPosix::SetStatus(int waitStatus) {
   _exitCode = WIFEXITED(waitStatus) ? WEXITSTATUS(waitStatus) : 1;
   _procState = SC_IDLE;
}

Ref<SysCommandPosix::Pipe> SysCommandPosix::GetPipe(CommandStream stream) const {
   if (stream < SC_STDIN || stream > SC_STDOUT_STDERR) {
      TAVRIK_LOG(Service::HoldDefaultLogger(), error, "%1: on invalid streamType %2, ignored.",
                 "TypeToStream", int(stream));
      return {};
   }
   Guard guard(_pipesLock);
   return _pipes[PipeOf(stream)];
}

void SysCommandPosix::SwapPipes(Pipes& pipes) {
   Guard guard(_pipesLock);
   _pipes.swap(pipes);
}

void SysCommandPosix::GetReadStream(CommandStream stream, Ref<Stream>& out) {
   if (stream == SC_STDIN) {
      SetLastError("invalid argument to GetReadStream");
      throw InvalidArgumentException();
   }
   Ref<Pipe> const pipe = GetPipe(stream);
   if (!pipe) {
      SetLastError("invalid state in GetReadStream");
      throw InvalidStateException();
   }
   out = pipe;
}

void SysCommandPosix::GetWriteStream(Ref<Stream>& out) {
   Ref<Pipe> const pipe = GetPipe(SC_STDIN);
   if (!pipe) {
      SetLastError("invalid state in GetWriteStream");
      throw InvalidStateException();
   }
   out = pipe;
}

bool SysCommandPosix::ReadInt(CommandStream stream, char* buffer, int size, int& count) {
   count = 0;
   Ref<Pipe> const pipe = GetPipe(stream);
   int const error = pipe ? pipe->Move(read, POLLIN, buffer, size, count) : EBADF;
   bool const isEnd = error == 0 && count == 0;
   if (isEnd || error == ECANCELED) {  // many read on until the end
      Guard guard(_pipesLock);
      if (_pipes[PipeOf(stream)] == pipe) Eof(stream) = true;  // not when it was an earlier child's
   }
   if (isEnd) return false;
   ++_ioxs;
   _bytesRX += count;
   if (error == 0) return true;
   if (error == EAGAIN) return Fail(kNothingReady);
   return Fail("read() failed errno:" + std::to_string(error) + ' ' + GetErrorMessage(error));
}

bool SysCommandPosix::WriteInt(std::string const& text) {
   Ref<Pipe> const pipe = GetPipe(SC_STDIN);
   for (size_t done = 0; done < text.size();) {
      int count = 0;
      int const error =
         pipe ? pipe->Move(write, POLLOUT, text.data() + done, text.size() - done, count) : EBADF;
      if (error == EAGAIN) return Fail(kNothingReady);
      if (error != 0) {
         std::string const reason = GetErrorMessage(error);
         TAVRIK_LOG(Service::HoldDefaultLogger(), error, "%1: write() failed errno %2, %3",
                    "WriteInt", error, reason);
         return Fail("Write failed reason" + reason);
      }
      done += count;
      ++_ioxs;
      _bytesTX += count;
   }
   return true;
}

void SysCommandPosix::CloseInt(CommandStream stream) {
   Ref<Pipe> closed = GetPipe(stream);
   if (!closed) return;
   closed->Close();
   Ref<Pipe> released;
   Guard guard(_pipesLock);
   if (_pipes[PipeOf(stream)] == closed) released.Swap(_pipes[PipeOf(stream)]);
}

bool SysCommandPosix::KillInt() {
   int const error = ReaperMgr::KillChild(this);
   if (error != 0 && error != ESRCH)
      TAVRIK_LOG(_log, error, "%1: killpg(%2) failed, error:%3 detail:%4", "KillInt", GetPid(),
                 error, GetErrorMessage(error));
   return error == 0;
}

void SysCommandPosix::SetBlockingStateInt(CommandStream stream, bool blocking) {
   Ref<Pipe> const pipe = GetPipe(stream);
   if (!pipe) {
      SetLastError("invalid argument to SetBlockingStateInt");
      throw InvalidArgumentException();
   }
   pipe->blocking = blocking;
}

bool SysCommandPosix::GetBlockingStateInt(CommandStream stream) {
   Ref<Pipe> const pipe = GetPipe(stream);
   if (!pipe) throw InvalidArgumentException();
   return pipe->blocking;
}

void SysCommandPosix::ReleaseResourcesInt() {
   ReaperMgr::ShutdownSigHandler();
}

std::string SysCommandPosix::ToString() {
   std::ostringstream descriptors, streams;
   for (auto const& [stream, name] :
        {std::pair(SC_STDIN, "_in"), std::pair(SC_STDOUT, "_out"), std::pair(SC_STDERR, "_err")}) {
      Ref<Pipe> const pipe = GetPipe(stream);
      auto const descriptor = pipe ? pipe->HoldDescriptor() : nullptr;
      descriptors << "), " << name << '(' << (descriptor ? descriptor->Get() : Descriptor::kNone);
      streams << "), " << name << "Stream(" << (pipe ? pipe->ToString() : "<null>");
   }
   std::ostringstream text;
   text << "OBJ: " << typeid(SysCommandPosix*).name() << " @" << static_cast<void*>(this)
        << " { MAXPATHLEN(" << MaxPathLengthAllowed() << descriptors.str() << streams.str()
        << "), _pid(" << GetPid() << "), " << ReaperMgr::Report() << SysCommandBase::ToString()
        << '}';
   return text.str();
}

}
