/*
 * Declares a maker function for each kind of system object that the factory can give out. The
 * result comes back through the last parameter, `out`, typed as an interface such as File or
 * FileHandle, so callers don't depend on the concrete class.
 */
#pragma once

#include <string>

#include <tavrik/system/systemFactory.h>

// What the default system factory hands out. Each function is defined beside the class that it
// makes, so that the factory needs to know none of them.
namespace Tavrik::System::FactoryParts {

void MakeRWLock(Ref<RWLock>& out);
void MakeThreadPool(Service::Config::View* view, Ref<ThreadPool>& out);
void MakeConsoleWriter(Ref<Writer>& out);
void OpenFileWriter(std::string const& path, bool append, Ref<Writer>& out);
void OpenFileReader(std::string const& path, Ref<Reader>& out);
void MakeFileRoller(std::string const& directory, std::string const& prefix,
                    std::string const& separator, std::string const& suffix, int maxFiles,
                    unsigned flags, Ref<FileRoller>& out);
void MakeRolloverLogWriter(std::string const& directory, std::string const& name, int64_t maxBytes,
                           int files, bool compress, Ref<Writer>& out);
void MakeFile(std::string const& path, Ref<File>& out);
// Throws FileIOException when no temporary directory is accessible.
void MakeTempDir(Ref<File>& out);
// The handle comes back closed: the path is only stored, and Open has to be called before data can
// be read or written.
void MakeFileHandle(std::string const& path, Ref<FileHandle>& out);
void MakeSharedLibrary(std::string const& path, Ref<SharedLibrary>& out);
void MakeSysCommand(Ref<SysCommand>& out);
void MakeTCPClientSocket(Ref<TCPClientSocket>& out);
void MakeTCPServerSocket(Ref<TCPServerSocket>& out);
void MakeNamedPipeClientStream(std::string const& path, bool flag, Ref<NamedPipeClientStream>& out);
void MakeNamedPipeServer(std::string const& path, int flags, Ref<NamedPipeServer>& out);
void MakeImpersonator(Ref<Impersonator>& out);

}
