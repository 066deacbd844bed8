#pragma once

#include <cstdint>
#include <string>

#include <tavrik/object.h>
#include <tavrik/reader.h>
#include <tavrik/ref.h>
#include <tavrik/service/config.h>
#include <tavrik/writer.h>

namespace Tavrik::System {

class Backtrace;
class Condition;
class File;
class FileHandle;
class FileRoller;
class Impersonator;
class Mutex;
class NamedPipeClientStream;
class NamedPipeServer;
class RWLock;
class SharedLibrary;
class SysCommand;
class TCPClientSocket;
class TCPServerSocket;
class ThreadPool;

// Makes every object that stands for something of the operating system. Each call builds a new
// object; a failure is that object's own exception and leaves `out` as it was.
class TAVRIK_API SystemFactory : public virtual Object {
public:
   virtual void CreateTCPClientSocket(Ref<TCPClientSocket>& out) = 0;
   virtual void CreateTCPServerSocket(Ref<TCPServerSocket>& out) = 0;
   virtual void CreateSimpleMutex(Ref<Mutex>& out) = 0;
   virtual void CreateRWLock(Ref<RWLock>& out) = 0;
   virtual void CreateCondition(Ref<Condition>& out) = 0;
   // A null view gives the pool all its defaults.
   virtual void CreateThreadPool(Service::Config::View* view, Ref<ThreadPool>& out) = 0;
   virtual void CreateConsoleWriter(Ref<Writer>& out) = 0;
   virtual void CreateFileWriter(std::string const& path, bool append, Ref<Writer>& out) = 0;
   virtual void CreateFileReader(std::string const& path, Ref<Reader>& out) = 0;
   virtual void CreateFileRoller(std::string const& directory, std::string const& prefix,
                                 std::string const& separator, std::string const& suffix,
                                 int maxFiles, unsigned flags, Ref<FileRoller>& out) = 0;
   virtual void CreateRolloverLogWriter(std::string const& directory, std::string const& name,
                                        int64_t maxBytes, int files, bool compress,
                                        Ref<Writer>& out) = 0;
   virtual void CreateBacktrace(Ref<Backtrace>& out) = 0;
   virtual void CreateQuickBacktrace(Ref<Backtrace>& out) = 0;
   virtual void CreateSysCommand(Ref<SysCommand>& out) = 0;
   // Completes a relative path now, and follows its links: what changes there later doesn't count.
   virtual void GetFile(std::string const& path, Ref<File>& out) = 0;
   virtual void GetTempDir(Ref<File>& out) = 0;
   virtual void GetFileHandle(std::string const& path, Ref<FileHandle>& out) = 0;
   virtual void GetSharedLibrary(std::string const& path, Ref<SharedLibrary>& out) = 0;
   virtual void CreateNamedPipeClientStream(std::string const& path, bool flag,
                                            Ref<NamedPipeClientStream>& out) = 0;
   virtual void CreateNamedPipeServer(std::string const& path, int flags,
                                      Ref<NamedPipeServer>& out) = 0;
   virtual void CreateImpersonator(Ref<Impersonator>& out) = 0;
};

// The process's factory, made on first use and borrowed.
TAVRIK_API SystemFactory* GetSystemFactory();
// A host program installs its own before the library starts its threads. Null brings the default
// one back.
TAVRIK_API void SetSystemFactory(SystemFactory* factory);

}
