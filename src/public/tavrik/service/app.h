#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <utility>

#include <tavrik/functor.h>
#include <tavrik/object.h>
#include <tavrik/ref.h>
#include <tavrik/service/config.h>
#include <tavrik/service/logManager.h>
#include <tavrik/service/logger.h>
#include <tavrik/service/plugin.h>
#include <tavrik/system/sharedLibrary.h>

namespace Tavrik {

class SessionPool;

namespace System {
class ThreadPool;
}

}

namespace Tavrik::Service {

class ChannelReader;
class ChannelWriter;

using PluginMap = std::map<std::string, std::pair<Ref<Plugin>, Ref<System::SharedLibrary>>>;

// The root of an agent: one object per process, from which components reach everything that they
// share. Plain pointers are borrowed, and null while the application starts. The logger and the
// thread pool are null again after a complete Exit, while dedicated threads may still be going on.
// Any thread, unless said otherwise.
class TAVRIK_API App : public virtual Object {
public:
   virtual Logger* GetAppLogger() = 0;
   // Null when the host program brought its own logger.
   virtual LogManager* GetAppLogManager() = 0;
   virtual System::ThreadPool* GetThreadPool() = 0;
   virtual Config* GetConfig() = 0;
   virtual SessionPool* GetSessionPool() = 0;

   // Loads a plug-in from a library, or from the program itself when `path` is empty, and files it
   // under its name. AlreadyExistsException when that name is taken.
   virtual void LoadPlugin(std::string const& path, std::string const& entry,
                           Ref<Plugin>& plugin) = 0;
   virtual void GetPlugins(PluginMap* plugins) = 0;

   // Objects that components offer one another by name. AlreadyExistsException when the name is
   // taken; both look-ups say whether it was there. What is still registered after a complete Exit
   // is released when the process ends.
   virtual void RegisterObject(std::string const& name, Object* object) = 0;
   virtual bool UnregisterObject(std::string const& name) = 0;
   virtual bool LookupObject(std::string const& name, Ref<Object>& object) = 0;
   virtual void GetObjects(RefMap<std::string, Object>* objects) = 0;

   // With `tree`, the reader also hears what is posted to channels below the named one. After Exit
   // both throw InvalidStateException.
   virtual void CreateChannelReader(std::string const& name,
                                    Functor<void, ChannelReader*, Object*> const& callback,
                                    bool tree, Ref<ChannelReader>& reader) = 0;
   virtual void CreateChannelWriter(std::string const& name, Ref<ChannelWriter>& writer) = 0;

   // Works for the thread pool until Stop, and to the end of what it is running then: a blocking
   // call of the host program's own there, or system(), still holds it. For the thread that started
   // the application.
   virtual void Run() = 0;
   // What the host program should end with; 0 unless set.
   virtual void SetExitStatus(int status) = 0;
   virtual int GetExitStatus() = 0;
   // Makes Run return. Takes locks: not for signal handlers. Nothing is remembered when there is no
   // thread pool yet, so the thread that waits for signals should begin after InitApp. Block the
   // signals before it: its threads inherit that.
   //
   // HTTP requests whose head has been read are still answered, and no others: the thread pool with
   // its I/O and timers goes on for them, as long as "app/shutdownWaitTimeInSecs" says. What is cut
   // off then is logged.
   virtual void Stop() = 0;
   // Waits for the plug-ins, and for running work as long as "app/shutdownWaitTimeInSecs" says
   // (15). Then it lets go of what start-up made, but for the settings, unless there is still work
   // that may use it: the program may wait for that, call again, or end. After Run, on the same
   // thread.
   //
   // Without a Stop before it, Exit waits that whole time, and for ever when it is negative: a
   // program that ends before it has come to Run calls Stop first. What is still queued then may
   // never run.
   virtual void Exit() = 0;
};

// What the host program says about its product.
class TAVRIK_API AppInfo : public ObjectImpl {
public:
   AppInfo(std::string name, std::string version, uint32_t buildNumber)
      : name(std::move(name)), version(std::move(version)), buildNumber(buildNumber) {}

   std::string const name;
   std::string const version;
   uint32_t const buildNumber;
};

// Borrowed. Throws NotInitializedException before an application was started.
TAVRIK_API App* GetApp();

// Each of these starts the process's application: configuration, logging, thread pool, sessions,
// plug-ins. They are for the host program's main thread, which then calls Run and Exit on the
// application. An application that was started stays, even when starting it failed half-way: every
// further call throws AlreadyInitializedException. Whatever a plug-in throws comes through as well,
// and a QudbError is no std::exception. `info` may be null.
//
// The settings that most agents need, with their defaults:
//
//    log/level                          info, or another one of Logger::LogLevel
//    log/directory, log/name            of the log files; without both there are none
//    log/maxFileSize, log/maxFileNum    5242880 bytes, 10 files
//    log/outputToConsole                true
//    plugins/NAME/path                  a library; none for a plug-in within the program
//    plugins/NAME/enabled               true
//    tavrik/pluginBaseDir               where relative paths of libraries begin: the
//                                       program's directory; without argv the working one
//    tavrik/threadPool/MaxThreads       25
//    workingDir                         stays as it is
//
// Whatever else the file holds is for the host program and its plug-ins: GetApp()->GetConfig().
//
// The console's log goes to descriptor 1, whatever file that is. /dev/null takes the place of each
// of the descriptors 0 to 2 that is closed when the library is loaded or when the application
// starts; don't close them afterwards.
//
// Start the program's own children with SysCommand or system(), and wait for others with waitpid()
// for their ids. Anything else meets what the application has done to the process:
// - While children are collected (see below), pclose() and wait() often find theirs gone and give a
//   wrong result, and waitpid() for any child or a group fails with EPERM.
// - SIGCHLD is blocked and SIGPIPE ignored, also in programs that posix_spawn(), popen() or exec
//   start: give posix_spawn() POSIX_SPAWN_SETSIGMASK and POSIX_SPAWN_SETSIGDEF.
// - What popen() or posix_spawn() start on a thread that impersonates a user can run as root.

// For a program whose one argument is its configuration file; any other number of arguments throws
// an Exception with the usage. The file needs a list of "plugins", which may be empty. Also
// collects the process's children from now on, as SysCommand needs it, unless
// "tavrik/sysCommand/enable" is false.
TAVRIK_API void InitApp(int argc, char** argv, Ref<AppInfo> const& info);
// Logs into `logDir`, with `logName` as the start of the files' names, where the configuration file
// doesn't say otherwise. A malformed file still starts logging and the pool before the exception.
TAVRIK_API void InitApp(std::string const& configFile, std::string const& logDir,
                        std::string const& logName, Ref<AppInfo> const& info);
// With `logger` as the application's and the default logger; null has it made from the settings.
TAVRIK_API void InitApp(std::string const& configFile, Logger* logger, Ref<AppInfo> const& info);
TAVRIK_API void InitApp(Ref<Config>& config, Logger* logger, Ref<AppInfo> const& info);
// Without settings and plug-ins.
TAVRIK_API void InitApp();

// Records the product for the whole process (<tavrik/lib/productState.h>), as starting the
// application does.
TAVRIK_API void SetAppInfo(AppInfo* info);

}
