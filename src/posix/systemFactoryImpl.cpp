/*
 * Makes the system objects of the POSIX platform and hands each back through `out`. Mutexes,
 * conditions and backtraces are built here from their concrete classes; everything else goes on to
 * FactoryParts, so this code needs no header of those classes. MakeRWLock, for one, is defined
 * next to RWLockImpl. CreateThreadPool alone does more than that: it finds a configuration when
 * the caller gives none.
 */
#include "posix/systemFactoryImpl.h"

#include <tavrik/exception.h>

#include "posix/backtracePosix.h"
#include "posix/thread/conditionPosix.h"
#include "posix/thread/mutexImpl.h"
#include "system/factoryParts.h"

namespace Tavrik::System {

// A ConditionPosix can wait only with this class of mutex: it casts to MutexImpl and ends the
// process when that fails.
void SystemFactoryImpl::CreateSimpleMutex(Ref<Mutex>& out) {
   out = MakeRef<MutexImpl>();
}
void SystemFactoryImpl::CreateCondition(Ref<Condition>& out) {
   out = MakeRef<ConditionPosix>();
}
void SystemFactoryImpl::CreateRWLock(Ref<RWLock>& out) {
   FactoryParts::MakeRWLock(out);
}

void SystemFactoryImpl::CreateThreadPool(Service::Config::View* view, Ref<ThreadPool>& out) {
   if (view) return FactoryParts::MakeThreadPool(view, out);
   Ref<Service::Config> config;
   // Without a caller's view the pool gets one from a scratch configuration. Both references live
   // until MakeThreadPool has returned, so the bare pointer stays valid during the call.
   Service::CreateScratchConfig(config);
   Ref<Service::Config::View> defaults;
   config->GetView("tavrik/threadPool", defaults);
   FactoryParts::MakeThreadPool(defaults.Get(), out);
}

void SystemFactoryImpl::CreateConsoleWriter(Ref<Writer>& out) {
   FactoryParts::MakeConsoleWriter(out);
}
void SystemFactoryImpl::CreateFileWriter(std::string const& path, bool append, Ref<Writer>& out) {
   FactoryParts::OpenFileWriter(path, append, out);
}
void SystemFactoryImpl::CreateFileReader(std::string const& path, Ref<Reader>& out) {
   FactoryParts::OpenFileReader(path, out);
}

void SystemFactoryImpl::CreateBacktrace(Ref<Backtrace>& out) {
   out = Ref<Backtrace>(new BacktracePosix());
}
// Builds the same object as CreateBacktrace, so a change to one of them leaves the two different.
void SystemFactoryImpl::CreateQuickBacktrace(Ref<Backtrace>& out) {
   out = Ref<Backtrace>(new BacktracePosix());
}

void SystemFactoryImpl::CreateTCPClientSocket(Ref<TCPClientSocket>& out) {
   FactoryParts::MakeTCPClientSocket(out);
}
void SystemFactoryImpl::CreateTCPServerSocket(Ref<TCPServerSocket>& out) {
   FactoryParts::MakeTCPServerSocket(out);
}
// The client takes a bool and the server an int of flags; neither is looked at here.
void SystemFactoryImpl::CreateNamedPipeClientStream(std::string const& path, bool flag,
                                                    Ref<NamedPipeClientStream>& out) {
   FactoryParts::MakeNamedPipeClientStream(path, flag, out);
}
void SystemFactoryImpl::CreateNamedPipeServer(std::string const& path, int flags,
                                              Ref<NamedPipeServer>& out) {
   FactoryParts::MakeNamedPipeServer(path, flags, out);
}
// Four strings stand side by side, so a swapped pair would still compile; keep to the order of
// MakeFileRoller.
void SystemFactoryImpl::CreateFileRoller(std::string const& directory, std::string const& prefix,
                                         std::string const& separator, std::string const& suffix,
                                         int maxFiles, unsigned flags, Ref<FileRoller>& out) {
   FactoryParts::MakeFileRoller(directory, prefix, separator, suffix, maxFiles, flags, out);
}
// `maxBytes` and `files` convert to each other silently, so their order matters in the same way.
void SystemFactoryImpl::CreateRolloverLogWriter(std::string const& directory,
                                                std::string const& name, int64_t maxBytes,
                                                int files, bool compress, Ref<Writer>& out) {
   FactoryParts::MakeRolloverLogWriter(directory, name, maxBytes, files, compress, out);
}
void SystemFactoryImpl::CreateSysCommand(Ref<SysCommand>& out) {
   FactoryParts::MakeSysCommand(out);
}
void SystemFactoryImpl::GetFile(std::string const& path, Ref<File>& out) {
   FactoryParts::MakeFile(path, out);
}
void SystemFactoryImpl::GetTempDir(Ref<File>& out) {
   FactoryParts::MakeTempDir(out);
}
void SystemFactoryImpl::GetFileHandle(std::string const& path, Ref<FileHandle>& out) {
   FactoryParts::MakeFileHandle(path, out);
}
void SystemFactoryImpl::GetSharedLibrary(std::string const& path, Ref<SharedLibrary>& out) {
   FactoryParts::MakeSharedLibrary(path, out);
}
void SystemFactoryImpl::CreateImpersonator(Ref<Impersonator>& out) {
   FactoryParts::MakeImpersonator(out);
}

}
