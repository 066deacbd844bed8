/*
 * Declares the factory that hands out mutexes, conditions, streams, files and the like on POSIX
 * systems. Callers see only interfaces: a method sets the reference it is given to an object whose
 * class they needn't know. The class adds no data members, so it remembers nothing from one call
 * to the next. Still, some products belong together, as a condition needs a mutex from this
 * factory.
 */
#pragma once

#include <tavrik/system/systemFactory.h>

namespace Tavrik::System {

class SystemFactoryImpl : public virtual SystemFactory, public ObjectImpl {
public:
   void CreateTCPClientSocket(Ref<TCPClientSocket>& out) override;
   void CreateTCPServerSocket(Ref<TCPServerSocket>& out) override;
   void CreateSimpleMutex(Ref<Mutex>& out) override;
   void CreateRWLock(Ref<RWLock>& out) override;
   // Works with mutexes from CreateSimpleMutex; waiting with a Mutex of an unrelated class ends
   // the process.
   void CreateCondition(Ref<Condition>& out) override;
   // `view` may be null; the pool is then set up from the "tavrik/threadPool" view of a scratch
   // configuration.
   void CreateThreadPool(Service::Config::View* view, Ref<ThreadPool>& out) override;
   void CreateConsoleWriter(Ref<Writer>& out) override;
   void CreateFileWriter(std::string const& path, bool append, Ref<Writer>& out) override;
   void CreateFileReader(std::string const& path, Ref<Reader>& out) override;
   void CreateFileRoller(std::string const& directory, std::string const& prefix,
                         std::string const& separator, std::string const& suffix, int maxFiles,
                         unsigned flags, Ref<FileRoller>& out) override;
   void CreateRolloverLogWriter(std::string const& directory, std::string const& name,
                                int64_t maxBytes, int files, bool compress,
                                Ref<Writer>& out) override;
   void CreateBacktrace(Ref<Backtrace>& out) override;
   // Gives the same kind of object as CreateBacktrace.
   void CreateQuickBacktrace(Ref<Backtrace>& out) override;
   void CreateSysCommand(Ref<SysCommand>& out) override;
   void GetFile(std::string const& path, Ref<File>& out) override;
   void GetTempDir(Ref<File>& out) override;
   void GetFileHandle(std::string const& path, Ref<FileHandle>& out) override;
   void GetSharedLibrary(std::string const& path, Ref<SharedLibrary>& out) override;
   void CreateNamedPipeClientStream(std::string const& path, bool flag,
                                    Ref<NamedPipeClientStream>& out) override;
   void CreateNamedPipeServer(std::string const& path, int flags,
                              Ref<NamedPipeServer>& out) override;
   void CreateImpersonator(Ref<Impersonator>& out) override;
};

// The host program's own factory, which may make another kind of file: only its writers know how.
// Null where the default factory is installed, whose files can be written through a safer
// descriptor.
SystemFactory* GetHostsFactory();

}
