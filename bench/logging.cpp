// What a log site costs. A well-known logging library stands beside ours where it is installed
// (Debian's libspdlog-dev).
#include <stdlib.h>

#include <filesystem>
#include <string>

#include <benchmark/benchmark.h>

#include <tavrik/service/logWriter.h>
#include <tavrik/system/systemFactory.h>

#if __has_include(<spdlog/spdlog.h>)
#define SPDLOG_FMT_EXTERNAL
#define FMT_HEADER_ONLY
#include <spdlog/sinks/basic_file_sink.h>
#include <spdlog/spdlog.h>
#define HAS_SPDLOG
#endif

using namespace Tavrik;

// With the argument a text of 100 characters.
#define TEXT \
   "Connection from 192.168.100.200 closed after 4711 bytes in 12 requests; its session ends: "
static std::string const sArgument = "0123456789";

// A log file that goes with the program.
static std::string LogFile(char const* name) {
   static struct Directory {
      Directory() { mkdtemp(path.data()); }
      ~Directory() { std::filesystem::remove_all(path); }
      std::string path = "/tmp/bench_logging.XXXXXX";
   } directory;
   return directory.path + "/" + name;
}

static Ref<Service::Logger> MakeLogger() {
   Ref<Writer> writer;
   System::GetSystemFactory()->CreateFileWriter(LogFile("tavrik"), false, writer);
   Ref<Service::Logger> logger;
   Service::CreateLogger(writer.Get(), "Bench", nullptr, logger);
   return logger;
}

static void DisabledSite(benchmark::State& state) {
   static Ref<Service::Logger> const logger = MakeLogger();
   for (auto _ : state) {
      TAVRIK_LOG(logger, trivia, TEXT "%1", sArgument);
      benchmark::ClobberMemory();
   }
}
BENCHMARK(DisabledSite);

static void LineToFile(benchmark::State& state) {
   static Ref<Service::Logger> const logger = MakeLogger();
   for (auto _ : state) TAVRIK_LOG(logger, info, TEXT "%1", sArgument);
}
BENCHMARK(LineToFile)->ThreadRange(1, 8)->UseRealTime();

#ifdef HAS_SPDLOG
static std::shared_ptr<spdlog::logger> MakeSpdlogger(char const* name) {
   auto logger = spdlog::basic_logger_mt(name, LogFile(name));
   logger->set_pattern("[%Y-%m-%d %H:%M:%S.%e %t %l '%n'] %v");
   return logger;
}

// As ours: the line is in the file when the call returns.
static void SpdlogLineToFile(benchmark::State& state) {
   static auto const logger = [] {
      auto made = MakeSpdlogger("flushed");
      made->flush_on(spdlog::level::info);
      return made;
   }();
   for (auto _ : state) logger->info(TEXT "{}", sArgument);
}
BENCHMARK(SpdlogLineToFile)->ThreadRange(1, 8)->UseRealTime();

// With that library's buffer, whose lines are lost when the process dies.
static void SpdlogLineToBuffer(benchmark::State& state) {
   static auto const logger = MakeSpdlogger("buffered");
   for (auto _ : state) logger->info(TEXT "{}", sArgument);
}
BENCHMARK(SpdlogLineToBuffer)->ThreadRange(1, 8)->UseRealTime();
#endif
