#pragma once

#include <string>
#include <vector>

#include <tavrik/ref.h>
#include <tavrik/system/mutex.h>

namespace Tavrik::System {

class Stream;

// Runs external programs, one at a time, as child processes with pipes to their standard input,
// output and error. The system factory makes it.
//
// When the thread pool shuts down, its workers wait 15 seconds more for a running child to write or
// read, or as long as "app/shutdownWaitTimeInSecs" says if that is longer. Then that fails, and its
// output counts as ended.
//
// What fails returns false or an empty text, and GetLastError says why. Only a selector that makes
// no sense for the call is an exception.
//
// Any thread may call anything at any time: one can write the child's input while others read its
// output and its errors and a fourth waits for the exit. A command may be let go while its child
// runs; the child goes on.
class TAVRIK_API SysCommand : public virtual LockableObject {
public:
   enum CommandStream {
      SC_STDIN,
      SC_STDOUT,
      SC_STDERR,         // the standard output when Invoke has merged the two
      SC_STDOUT_STDERR,  // only when Invoke has merged the two
   };

   // The program's path, as it stands: no search path applies. InvalidArgumentException when it has
   // 4096 characters or more.
   virtual void SetCommand(std::string const& command) = 0;
   // Sets the program and its arguments from a command line with quotes and backslashes.
   virtual void ParseRawCommand(std::string const& line) = 0;
   virtual std::string GetCommand() = 0;
   // Without the program's name.
   virtual void SetArguments(std::vector<std::string> const& arguments) = 0;
   virtual std::vector<std::string> GetArguments() = 0;
   // All that the child gets, each as NAME=value; empty unless it is set.
   virtual void SetEnvironment(std::vector<std::string> const& environment) = 0;
   virtual std::vector<std::string> GetEnvironment() = 0;
   // "." is this process's own.
   virtual void SetWorkingDirectory(std::string const& directory) = 0;
   virtual std::string GetWorkingDirectory() = 0;

   // Starts the program in a process group of its own. The first one of the process has to be
   // started on a thread that is enlisted in a thread pool; none starts after that pool's shutdown.
   // A program that cannot be executed shows as exit code 127.
   virtual bool Invoke(bool mergeOutput) = 0;
   // Waits for the child's exit; -1 means no limit. When the thread pool shuts down, it only looks.
   // A child whose output nobody reads stops once the pipe is full, and never exits.
   virtual bool WaitForExit(int seconds) = 0;

   // Writes everything.
   virtual bool Write(std::string const& text) = 0;
   // Reads once, or until there are `size` bytes or no more to come. The text ends at the first
   // NUL.
   virtual std::string Read(CommandStream stream, int size, bool readFully) = 0;
   // With its line feed, which only the last line may lack.
   virtual std::string ReadLn(CommandStream stream) = 0;
   // Closing the input lets the child see its end. Not for SC_STDERR.
   virtual void CloseStream(CommandStream stream) = 0;
   // Whether a read has found the end.
   virtual bool EndOfStream(CommandStream stream) = 0;

   // True unless a child is running.
   virtual bool IsDone() = 0;
   // The last child's exit code; 1 when a signal has ended it. False while there is none.
   virtual bool GetStatus(int& exitCode) = 0;
   // Sends SIGTERM to the child and its descendants.
   virtual bool Kill() = 0;
   virtual std::string GetLastError() = 0;
   // Stops collecting exits in the whole process, for good: no command can be run afterwards.
   virtual void ReleaseResources() = 0;

   // The pipes themselves, also for asynchronous use. InvalidStateException before the first start.
   virtual void GetReadStream(CommandStream stream, Ref<Stream>& out) = 0;
   virtual void GetWriteStream(Ref<Stream>& out) = 0;
   // Whether Read, ReadLn and Write wait; at first they do. "Nothing ready to read" is the error
   // when they would have to.
   virtual void SetBlockingState(CommandStream stream, bool blocking) = 0;
   virtual bool GetBlockingState(CommandStream stream) = 0;
};

}
