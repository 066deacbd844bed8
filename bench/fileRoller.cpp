// How long all log lines wait while the log goes on to its next file: the old one is compressed
// meanwhile. The argument is its size in KiB.
#include <stdlib.h>

#include <filesystem>
#include <string>

#include <benchmark/benchmark.h>

#include <tavrik/system/fileRoller.h>
#include <tavrik/system/systemFactory.h>

using namespace Tavrik;

static std::string LogText(size_t size) {
   std::string text;
   for (int i = 0; text.size() < size; ++i) {
      text += "[2026-12-24 12:34:56." + std::to_string(100 + i % 900) +
              " 7f00a1b2c3d4 info 'Default'] Connection from 192.168.100." +
              std::to_string(i % 251) + " closed after " + std::to_string(i * 7919 % 100'000) +
              " bytes\n";
   }
   return text;
}

static void Rotate(benchmark::State& state) {
   std::string directory = "/tmp/bench_fileRoller.XXXXXX";
   mkdtemp(directory.data());
   Ref<System::FileRoller> roller;
   System::GetSystemFactory()->CreateFileRoller(
      directory, "agent", "-", ".log", 10, System::FileRoller::Compress | System::FileRoller::Link,
      roller);
   std::string const text = LogText(state.range(0) * 1024);
   Ref<Writer> writer;
   roller->Rotate(writer);
   for (auto _ : state) {
      state.PauseTiming();
      writer->Write(text.data(), int(text.size()));
      state.ResumeTiming();
      roller->Rotate(writer);
   }
   std::filesystem::remove_all(directory);
}
BENCHMARK(Rotate)->Arg(0)->Arg(1024)->Arg(10 * 1024)->UseRealTime()->Unit(benchmark::kMillisecond);
