#pragma once

#include <atomic>
#include <cstdint>
#include <utility>

#include <tavrik/system/nativeMutex.h>
#include <tavrik/system/sysCommand.h>

namespace Tavrik::System {

// All of a command that does not depend on the operating system.
//
// The object's own lock guards the record of what to run and is held while a child is started, but
// never while anybody waits. Each pipe has a lock for its readers or writers. State, counters and
// flags are atomic.
class SysCommandBase : public SysCommand, public LockableObjectImpl {
public:
   enum ProcessingState { SC_FAILED, SC_IDLE, SC_RUNNING };

   void SetCommand(std::string const& command) override;
   void ParseRawCommand(std::string const& line) override;
   std::string GetCommand() override;
   void SetArguments(std::vector<std::string> const& arguments) override;
   std::vector<std::string> GetArguments() override;
   void SetEnvironment(std::vector<std::string> const& environment) override;
   std::vector<std::string> GetEnvironment() override;
   void SetWorkingDirectory(std::string const& directory) override;
   std::string GetWorkingDirectory() override;

   bool Write(std::string const& text) override;
   std::string Read(CommandStream stream, int size, bool readFully) override;
   std::string ReadLn(CommandStream stream) override;
   void CloseStream(CommandStream stream) override;
   bool EndOfStream(CommandStream stream) override { return Eof(stream); }
   void SetBlockingState(CommandStream stream, bool blocking) override {
      SetBlockingStateInt(stream, blocking);
   }
   bool GetBlockingState(CommandStream stream) override { return GetBlockingStateInt(stream); }

   bool IsDone() override { return _procState != SC_RUNNING; }
   bool GetStatus(int& exitCode) override;
   bool Kill() override;
   std::string GetLastError() override;
   void ReleaseResources() override { ReleaseResourcesInt(); }

   std::string ToString() override;

protected:
   static char const sDefaultWorkingDir[];
   static char const sNoError[];

   // One read of an output stream; sets its end-of-stream flag when there is no more to come.
   virtual bool ReadInt(CommandStream stream, char* buffer, int size, int& count) = 0;
   virtual void CloseInt(CommandStream stream) = 0;
   virtual bool WriteInt(std::string const& text) = 0;
   virtual bool KillInt() = 0;
   virtual void SetBlockingStateInt(CommandStream stream, bool blocking) = 0;
   virtual bool GetBlockingStateInt(CommandStream stream) = 0;
   virtual void ReleaseResourcesInt() = 0;
   virtual unsigned MaxPathLengthAllowed() const = 0;

   void SetLastError(std::string text);
   // For the caller to return: false.
   bool Fail(std::string error) {
      SetLastError(std::move(error));
      return false;
   }
   // The stream whose pipe carries this one.
   CommandStream PipeOf(CommandStream stream) const;
   std::atomic<bool>& Eof(CommandStream stream);

   // Under the object's lock.
   std::string _command;
   std::vector<std::string> _arguments;
   std::vector<std::string> _environment;
   std::string _workingDir = sDefaultWorkingDir;

   std::atomic<ProcessingState> _procState = SC_IDLE;
   std::atomic<int> _exitCode = 1;
   std::atomic<bool> _mergeOutput = false;
   std::atomic<bool> _invokeCalled = false;
   std::atomic<uint16_t> _timesRun = 0;
   std::atomic<uint16_t> _ioxs = 0;
   std::atomic<int64_t> _bytesRX = 0;
   std::atomic<int64_t> _bytesTX = 0;

private:
   NativeMutex& GetLock(CommandStream stream);

   std::atomic<bool> _eof[2] = {};  // of the standard output and the standard error
   NativeMutex _streamLocks[3];
   NativeMutex _lastErrorLock;
   std::string _lastError = sNoError;
};

}
