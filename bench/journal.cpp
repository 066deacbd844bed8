// The journal beside bare loops on the same disk: that of TMPDIR, else of /var/tmp.
//
//   bench_journal --benchmark_repetitions=5 --benchmark_enable_random_interleaving
//                 --benchmark_report_aggregates_only

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include <tavrik/journal/basicFileOpsJournal.h>
#include <tavrik/service/logWriter.h>

namespace {

using namespace Tavrik;
using namespace Tavrik::Service;

// Times appending to a journal and reading it back, each beside a loop of plain system calls on a
// file with the same kind of records. Every benchmark builds a FilledJournal of its own, which
// sets up a journal in a temporary directory, fills its file directly with a ready-made record and
// removes everything at the end.
constexpr int kManyRecords = 100'000;
// The explicit size keeps the zero bytes, at the first of which a conversion from a plain literal
// would stop.
constexpr std::string_view kIntField("\x12\0\0\0\6\0\0\0time\2\0\0\0n\0\2\1\0\0", 22);

// A journal that has so many int fields, in a directory of its own.
class FilledJournal {
public:
   explicit FilledJournal(int records) {
      char const* const parent = getenv("TMPDIR");
      _directory = std::string(parent ? parent : "/var/tmp") + "/journal.XXXXXX";
      Ref<StringWriter> text;
      CreateStringWriter(text);
      Ref<Logger> logger;
      CreateLogger(text.Get(), "Bench", nullptr, logger);
      // mkdtemp writes the final name into _directory itself, so the destructor removes the right
      // one.
      BasicFileOpsJournal::Init(mkdtemp(_directory.data()), logger.Get());
      journal = MakeRef<BasicFileOpsJournal>(nullptr, 0, nullptr, 0);
      path = BasicFileOpsJournal::ComputeFilepath(journal->GetJrnlId());
      std::ofstream file(path, std::ios::app);
      // Starts at 1 because the journal adds the last record itself: for 100,000 records the loop
      // writes 99,999.
      for (int i = 1; i < records; ++i) file << kIntField;
      // Closing flushes the stream, so these records are in the file before the journal appends
      // its own.
      file.close();
      journal->AddIntFieldEntry("n", 258);
   }
   ~FilledJournal() {
      journal.Reset();
      BasicFileOpsJournal::Exit();
      std::filesystem::remove_all(_directory);
   }

   Ref<BasicFileOpsJournal> journal;
   std::string path;

private:
   std::string _directory;
};

// The argument is only the size at the start; the file grows by a record each round.
void Append(benchmark::State& state) {
   FilledJournal const filled(state.range());
   for (auto _ : state) filled.journal->AddIntFieldEntry("n", 258);
}
BENCHMARK(Append)->Arg(1)->Arg(kManyRecords)->UseRealTime();

void BareAppend(benchmark::State& state) {
   FilledJournal const filled(1);
   int const file = open(filled.path.c_str(), O_WRONLY | O_APPEND);
   for (auto _ : state) {
      // Each round waits for the disk, so the flush is part of the time.
      if (write(file, kIntField.data(), kIntField.size()) < 0 || fdatasync(file) != 0) abort();
   }
   close(file);
}
BENCHMARK(BareAppend)->UseRealTime();

void Read(benchmark::State& state) {
   FilledJournal const filled(kManyRecords);
   for (auto _ : state) {
      RefList<BaseJrnlEntry> entries;
      // The count also proves that the records written by hand are read as entries.
      if (!filled.journal->GetJournalAsList(entries) || entries.size() != kManyRecords) abort();
   }
}
BENCHMARK(Read)->Unit(benchmark::kMillisecond);

void BareRead(benchmark::State& state) {
   constexpr int kMagicSize = 23;
   FilledJournal const filled(kManyRecords);
   for (auto _ : state) {
      int const file = open(filled.path.c_str(), O_RDONLY);
      lseek(file, kMagicSize, SEEK_SET);
      char record[256];
      uint32_t length;
      while (read(file, &length, sizeof length) > 0 && read(file, record, length) > 0) continue;
      close(file);
   }
}
BENCHMARK(BareRead)->Unit(benchmark::kMillisecond);

}
