/*
 * Takes the application through its life, from InitApp through Stop to Exit, with real threads,
 * files, plug-ins and standard streams. A process has one application, and a second InitApp
 * throws, so a test that starts it needs a process in which no other test has done so. Settings
 * come from a scratch file or a TestConfig, and CapturedLog shows what was logged and in which
 * order. Tests that go on to the end call Stop before Exit; promises hold work items and threads
 * at the point that matters.
 */
#include <tavrik/service/app.h>

#include <dlfcn.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <unistd.h>

#include <ctime>
#include <filesystem>
#include <future>
#include <thread>
#include <vector>

#include <gmock/gmock.h>

#include <tavrik/exception.h>
#include <tavrik/lib/uuid.h>
#include <tavrik/service/channel.h>
#include <tavrik/system/threadPool.h>
#include <tavrik/xml/parser.h>

#include "lib/misc/heapText.h"
#include "lib/misc/scratchDirectory.h"
#include "main/logger/capturedLog.h"
#include "posix/pool/testPool.h"
#include "posix/process/testCommand.h"

static bool sAskedForHostId = false;

// Stands before the C library's function: the dynamic linker takes the first definition it finds,
// and RTLD_NEXT asks for the one after it. Callers still get the real number, while the flag tells
// that somebody asked.
long gethostid() {
   sAskedForHostId = true;
   return reinterpret_cast<decltype(&gethostid)>(dlsym(RTLD_NEXT, "gethostid"))();
}

namespace Tavrik::Service {
namespace {

using System::Settings;
using System::TestConfig;

TEST(App, UsageIsAnErrorAndTheApplicationStays) {
   char program[] = "./agent";
   char* arguments[] = {program, nullptr};
   // Caught by hand because EXPECT_THROW would not check the text; ADD_FAILURE reports a start
   // that goes through.
   try {
      InitApp(1, arguments, nullptr);
      ADD_FAILURE();
   } catch (Exception const& error) {
      EXPECT_STREQ(error.what(), "Usage: ./agent <configFile>");
   }
   // The failed start has already put an application in place, so even a start without arguments
   // is refused.
   EXPECT_THROW(InitApp(), AlreadyInitializedException);
   GetApp()->Exit();  // nothing to do, and no crash
}

TEST(App, RunsUntilItIsStopped) {
   Lib::ScratchDirectory const directory;
   std::string program = "./agent",
               file = directory.Write("agent.xml", "<config><plugins/></config>");
   // As in main, the array ends in a null pointer that the count of 2 leaves out. The strings are
   // not const because argv is not.
   char* arguments[] = {program.data(), file.data(), nullptr};
   InitApp(2, arguments, MakeRef<AppInfo>("agent", "1.2.3", 4));
   App* const app = GetApp();
   // Stop may come before Run or during it, and Run has to return either way. The status is set
   // first, so that it is there when Run returns.
   std::thread stopper([=] {
      app->SetExitStatus(3);
      app->Stop();
   });
   app->Run();
   app->Exit();
   // Joined only now, so Exit may overlap the end of Stop, which holds its own reference to the
   // pool.
   stopper.join();
   EXPECT_EQ(app->GetExitStatus(), 3);
   // The pool has gone, so this call returns before it does anything.
   app->Stop();
}

// Else tickets and time stamps would be wrong for years.
TEST(App, KnowsItsHostBeforeDescriptorsRunOut) {
#ifdef __SANITIZE_ADDRESS__
   GTEST_SKIP() << "the sanitizer needs descriptors for its own checks";
#endif
   Lib::ScratchDirectory const directory;
   using namespace std::string_literals;
   // The s suffix keeps the zero bytes; a plain literal would end at the first one when it becomes
   // a std::string.
   std::string const zone = "TZif"s + std::string(35, '\0') +
                            "\1\0\0\0\4"s +                  // one type, 4 characters
                            "\0\0\x0e\x10\0\0"s + "CET\0"s;  // an hour ahead
   // The colon tells the C library that a path to a zone file follows. It has to be set before
   // InitApp, which is to load the zone.
   setenv("TZ", (":" + directory.Write("zone", zone)).c_str(), true);
   sAskedForHostId = false;
   InitApp();
   EXPECT_FALSE(sAskedForHostId) << "a silent name server delays the start";
   rlimit usual;
   getrlimit(RLIMIT_NOFILE, &usual);
   // With a soft limit of 0 no further descriptor can be opened. The hard limit stays, so the
   // usual one can be restored below.
   rlimit const none = {0, usual.rlim_max};
   setrlimit(RLIMIT_NOFILE, &none);
   time_t const start = 0;
   tm local;
   // Time 0 is midnight in UTC, hence 1 o'clock in this zone. A zone that was not loaded in time
   // would give 0.
   EXPECT_EQ(localtime_r(&start, &local)->tm_hour, 1);
   // Asked for while no descriptor is to be had. The later check shows this text when it fails.
   Lib::HeapText const early(UUID_GetHostUUID());
   setrlimit(RLIMIT_NOFILE, &usual);
   EXPECT_STRNE(Lib::HeapText(UUID_GetHostUUID()).get(), "00000000") << early.get();
   GetApp()->Stop();
   GetApp()->Exit();
}

// Else the next file or client gets what is meant for the console.
TEST(NativeApp, LeavesNoStandardStreamClosed) {
   // The environment survives execl, so this mark keeps the second run from starting a third.
   constexpr char kStarted[] = "STARTED_WITHOUT_INPUT";
   if (!getenv(kStarted)) {
      setenv(kStarted, "1", true);
      // The new program inherits the closed descriptor, so its libraries are loaded without a
      // standard input.
      close(STDIN_FILENO);
      execl("/proc/self/exe", "app_test", "--gtest_filter=NativeApp.LeavesNoStandardStreamClosed",
            nullptr);
   }
   auto const getInput = [] {
      std::error_code closed;
      // With an error code, a closed descriptor gives an empty path instead of an exception, and
      // the comparison reports it.
      return std::filesystem::read_symlink("/proc/self/fd/0", closed);
   };
   // Checked before InitApp, so only the loading can have opened it. The second half closes it
   // again and leaves the repair to InitApp.
   EXPECT_EQ(getInput(), "/dev/null") << "when the library is loaded";
   close(STDIN_FILENO);  // as a daemon does
   InitApp();
   EXPECT_EQ(getInput(), "/dev/null");
}

// The host program can tell of it in its log, and go on without settings.
TEST(App, MalformedSettingsComeAfterLoggingAndThePool) {
   Lib::ScratchDirectory const directory;
   // Both elements are left open, which makes the file malformed.
   std::string const file = directory.Write("agent.xml", "<config><plugins>");
   EXPECT_THROW(InitApp(file, directory / "log", "agent", nullptr), Xml::XMLParseException);
   EXPECT_NE(GetApp()->GetThreadPool(), nullptr);
   EXPECT_TRUE(std::filesystem::exists(directory / "log/agent.log"));
}

// A running item reaches the application through plain pointers.
TEST(App, KeepsItsPartsForWorkThatOutlivesExit) {
   // With 0 seconds AwaitPool has max(left, min(0, 1'000'000)) = 0 to wait, so Exit gives up on
   // the blocked item at once.
   TestConfig settings(Settings{{"app/shutdownWaitTimeInSecs", "0"}});
   CapturedLog log;
   InitApp(settings.config, log.logger.Get(), nullptr);
   App* const app = GetApp();
   Ref<ChannelWriter> writer;
   app->CreateChannelWriter("/late", writer);
   Ref<ChannelReader> reader;
   app->CreateChannelReader(
      "/late", [](ChannelReader*, Object*) {}, false, reader);

   std::promise<void> started, exited, finished;
   app->GetThreadPool()->ScheduleWorkItem([&] {
      started.set_value();
      exited.get_future().wait();
      Ref<Config::View> view;
      app->GetConfig()->GetMainView(view);
      EXPECT_TRUE(view->IsSet("app/shutdownWaitTimeInSecs"));
      writer->Post(app, false);
      finished.set_value();
   });
   // The item has to be running before Stop, not just queued. It then waits for `exited`, so all
   // it uses below is used after Exit has returned.
   started.get_future().wait();
   app->Stop();
   app->Exit();
   EXPECT_THAT(log.Lines(), testing::HasSubstr("still running after 0 seconds"));
   exited.set_value();
   finished.get_future().wait();

   reader->Close();
   settings.view->Set("app/shutdownWaitTimeInSecs", -1);
   // The first Exit kept the parts, so this one goes through the same steps again. Now the item
   // has finished, the parts go, and the writer is refused for want of a channel manager.
   app->Exit();
   EXPECT_THROW(app->CreateChannelWriter("/late", writer), InvalidStateException);
}

// Who sets a longer time has healthy commands that need it.
TEST(SoakApp, GivesCommandsAsMuchTimeAsOtherWork) {
   // The command takes 17 seconds: longer than the 15 that hold without a setting, but well within
   // these 60.
   TestConfig settings(Settings{{"app/shutdownWaitTimeInSecs", "60"}});
   InitApp(settings.config, nullptr, nullptr);
   Ref<System::SysCommand> const command = System::MakeShell("sleep 17; echo done");
   ASSERT_TRUE(command->Invoke(false)) << command->GetLastError();
   std::promise<std::string> heard;
   GetApp()->GetThreadPool()->ScheduleWorkItem(
      [&] { heard.set_value(command->ReadLn(System::SysCommand::SC_STDOUT)); });
   std::this_thread::sleep_for(std::chrono::milliseconds(100));  // else it may never begin
   GetApp()->Stop();
   GetApp()->Exit();
   // The item fulfils the promise only when the command has written its line, so a command cut off
   // early would not give this text.
   EXPECT_EQ(heard.get_future().get(), "done\n");
}

// Nobody waits for dedicated threads.
TEST(App, ServesThreadsThatGoOnAfterExit) {
   InitApp();
   App* const app = GetApp();
   std::atomic<bool> exited = false;
   std::promise<void> finished;
   Ref<System::Thread> thread;
   auto const work = [&] {
      for (bool isLast = false; !isLast;) {
         // Read before the calls, not after them: once `exited` is seen, one whole round still
         // runs against the application that Exit has left.
         isLast = exited;
         Ref<Config::View> settings;
         app->GetConfig()->GetMainView(settings);
         app->ToString();
         // Exit can empty the channel manager between any two rounds, so a writer and this
         // exception are both right.
         try {
            Ref<ChannelWriter> writer;
            app->CreateChannelWriter("/late", writer);
         } catch (InvalidStateException const&) {  // the application has gone
         }
      }
      finished.set_value();
   };
   app->GetThreadPool()->CreateDedicatedThread(work, thread);
   app->Stop();
   app->Exit();
   exited = true;
   // The thread uses this function's variables by reference, so the test must not return before
   // the last round.
   finished.get_future().wait();
}

std::string GetTestPlugin() {
   // The link leads to the real program wherever it was started from; the library is expected in
   // the same directory.
   return std::filesystem::read_symlink("/proc/self/exe").replace_filename("libtest_plugin.so");
}

TEST(AppPlugins, LiveFromTheirLoadingToExit) {
   std::string const library = GetTestPlugin();
   std::string const directory = std::filesystem::path(library).parent_path();
   // The entry `off` is tried but not loaded, and the relative path of `webAccess` has to be
   // resolved against the base directory.
   TestConfig settings({{"tavrik/pluginBaseDir", directory},
                        {"plugins/off/enabled", "false"},
                        {"plugins/webAccess/path", "libtest_plugin.so"}});
   CapturedLog log;
   // Without this level the lines about paths could be missing from the text compared below.
   log.logger->SetLevel(Logger::verbose);
   InitApp(settings.config, log.logger.Get(), nullptr);
   GetApp()->Stop();
   GetApp()->Exit();

   std::string const lines = log.Lines();
   // One unbroken block, so the order counts too: the exception out of WaitShutdown is logged, and
   // the plug-in is still destroyed before the pool. The panic line says `test` and not
   // `webAccess`, because the map goes by another name than the settings.
   std::string const expected = "verbose 'Test'] Plugin base directory: " + directory +
                                "\n"
                                "info 'Test'] Trying off\n"
                                "info 'Test'] Trying webAccess\n"
                                "verbose 'Test'] Plugin 1 path: libtest_plugin.so\n"
                                "verbose 'Test'] Plugin 1 absolute path: " +
                                library +
                                "\n"
                                "verbose 'Test'] NotFound, reload: Plugin TavrikPluginEntry "
                                "absolute path: " +
                                library +
                                "\n"
                                "info 'Test'] Init\n"
                                "info 'Test'] Start\n"
                                "info 'Test'] WaitShutdown\n"
                                "panic 'Test'] Waiting for plug-in test: Unhandled exception:\n"
                                "Lost\n"
                                "info 'Test'] Gone before the thread pool\n";
   EXPECT_THAT(lines, testing::HasSubstr(expected));
}

TEST(AppPlugins, SecondOneOfANameEndsTheStart) {
   std::string const library = GetTestPlugin();
   // Two entries lead to one library and so to the same plug-in name. The first stays in the map,
   // and neither is started, since starting comes after all are loaded.
   TestConfig settings({{"plugins/one/path", library}, {"plugins/two/path", library}});
   CapturedLog log;
   EXPECT_THROW(InitApp(settings.config, log.logger.Get(), nullptr), AlreadyExistsException);
   PluginMap plugins;
   GetApp()->GetPlugins(&plugins);
   EXPECT_EQ(plugins.size(), 1);
   EXPECT_THAT(log.Lines(), testing::Not(testing::HasSubstr("Start")));
}

static void ExpectPluginBesideTheProgram() {
   Lib::ScratchDirectory const directory;
   // The name has no slash, as when a shell finds a program through PATH, so it does not tell the
   // directory. The plug-in's path is relative and has to be found all the same.
   std::string program = "agent",
               file = directory.Write("agent.xml",
                                      "<config><plugins><test><path>libtest_plugin.so"
                                      "</path></test></plugins></config>");
   char* arguments[] = {program.data(), file.data(), nullptr};
   InitApp(2, arguments, nullptr);
   PluginMap plugins;
   GetApp()->GetPlugins(&plugins);
   EXPECT_EQ(plugins.size(), 1);
}

// Anybody may have put a library into the working directory.
TEST(AppPlugins, LieBesideAProgramThatWasFoundThroughPath) {
   // Moves away from the build directory, where the library could be found by accident.
   std::filesystem::current_path("/");
   ExpectPluginBesideTheProgram();
}

TEST(AppPlugins, LieBesideTheProgramAlsoWithoutProc) {
   // A mount namespace of its own keeps the rest of the system from losing /proc.
   if (unshare(CLONE_NEWNS) != 0) GTEST_SKIP() << "needs root";
   // Made private first, or the mount below could spread to the namespace that this one was copied
   // from.
   ASSERT_EQ(mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr), 0);
   // An empty file system hides /proc/self/exe, so the program's directory has to be found in
   // another way.
   ASSERT_EQ(mount("none", "/proc", "tmpfs", 0, nullptr), 0);
   ExpectPluginBesideTheProgram();
   umount("/proc");  // a sanitizer looks there at the end
}

// The exception says no more than "Object not found".
TEST(AppPlugins, WithoutAnEntryAreNamedInTheLog) {
   TestConfig settings(Settings{{"plugins/missing/enabled", "true"}});
   CapturedLog log;
   EXPECT_THROW(InitApp(settings.config, log.logger.Get(), nullptr), NotFoundException);
   // The name of the entry point comes from that of the settings' entry: `missing` becomes
   // MissingPluginEntry.
   EXPECT_THAT(log.Lines(), testing::HasSubstr("exports no MissingPluginEntry"));
}

struct RegistersInItsPlace : ObjectImpl {
   // Takes the application's lock and the object's old name, so it works only if the name is free
   // and the lock is not held when the object goes.
   ~RegistersInItsPlace() override { GetApp()->RegisterObject("one", nullptr); }
};

TEST(AppObjectsDeathTest, GoWithTheProcessAfterAnExit) {
   struct Noisy : ObjectImpl {
      ~Noisy() override { std::fputs("destroyed", stderr); }
   };
   // The statement runs in a child process, whose standard error is compared. The order of the two
   // words shows that the object survives Exit and goes during std::exit.
   EXPECT_EXIT(
      {
         InitApp();
         GetApp()->RegisterObject("one", new Noisy);
         GetApp()->Stop();
         GetApp()->Exit();
         std::fputs("exited, ", stderr);
         std::exit(0);
      },
      testing::ExitedWithCode(0), "exited, destroyed");
}

TEST(AppObjects, MayUseTheApplicationWhenTheyGo) {
   InitApp();
   App* const app = GetApp();
   app->RegisterObject("one", new RegistersInItsPlace);
   EXPECT_THROW(app->RegisterObject("one", nullptr), AlreadyExistsException);
   Ref<Object> found;
   EXPECT_TRUE(app->LookupObject("one", found));
   EXPECT_NE(found, nullptr);
   // The miss also drops the reference from the lookup before; else the object would live on after
   // UnregisterObject.
   EXPECT_FALSE(app->LookupObject("two", found));
   EXPECT_EQ(found, nullptr);
   EXPECT_TRUE(app->UnregisterObject("one"));
   // The first call destroyed the object, whose destructor registered a null under the same name.
   // That entry is removed here, and the third call finds nothing.
   EXPECT_TRUE(app->UnregisterObject("one"));
   EXPECT_FALSE(app->UnregisterObject("one"));
}

}
}
