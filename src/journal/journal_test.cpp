/*
 * Checks a journal from both ends: the bytes that its methods leave in a file, and what it makes
 * of bytes that a test has put there. The builders from Number up to Start spell out the stored
 * form without using the journal's own writer, while New, Reopen, End and Steps drive the journal
 * itself. The fixture gives each test a scratch directory and a captured log, and calls Init
 * before it and Exit after it. Further tests hold locks, kill a child process, fill a disk or make
 * a system call fail, and then look at what can still be read.
 */
#include <tavrik/journal/basicFileOpsJournal.h>

#include <fcntl.h>
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>

#include <random>
#include <thread>

#include <tavrik/finally.h>
#include <tavrik/lib/fileLock.h>

#include "journal/journalLock.h"
#include "lib/misc/callFilter.h"
#include "lib/misc/scratchDirectory.h"
#include "main/logger/capturedLog.h"

namespace Tavrik::Service {
namespace {

using namespace std::string_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using Journal = BasicFileOpsJournal;

std::string const kMagic = "ZARVEL.JOURNAL.VER.1.0.";
std::string const kTime = "\x01\x02\x03\x04";

// Little-endian, whatever the machine: 258 becomes the bytes 02 01 00 00.
std::string Number(uint32_t n) {
   return {char(n), char(n >> 8), char(n >> 16), char(n >> 24)};
}
// The length leaves out its own four bytes: "abc" gets a 3 before it and takes 7 bytes in all.
std::string Counted(std::string const& bytes) {
   return Number(bytes.size()) + bytes;
}
// Here the length counts the NUL: "n" is stored with length 2, and an empty text still takes five
// bytes.
std::string Text(std::string const& text) {
   return Counted(text + '\0');
}
// Behind the record's length, the operation lies at byte 4, the time at byte 8 and the fields from
// byte 12.
std::string Entry(int op, std::string const& fields) {
   return Counted(Number(op) + kTime + fields);
}
// 22 bytes in all: 4 for the length, 8 for operation and time, 6 for the name and 4 for the value.
std::string IntField(int value) {
   return Entry(6, Text("n") + Number(value));
}
// The 23 bytes of the magic belong to no record; the header is the first record behind them. Tag 7
// and the data "abc" are what New passes, so that the result can be compared with a file that the
// journal wrote itself.
std::string Start(std::string const& id, uint32_t version = 2) {
   return kMagic +
          Counted(Number(version) + "\x0d\xd0\xb5\xfa" + Number(7) + Counted("abc") + Text(id));
}

// "none" stands for a call that threw nothing, so that one comparison covers both outcomes. Only a
// JrnlException is turned into text; other exceptions pass through to the test.
std::string Failure(auto const& call) try {
   call();
   return "none";
} catch (JrnlException const& error) {
   return error.what();
}

class JournalTest : public testing::Test {
protected:
   // A provider that gets no logger falls back on the default one, and so its lines land in `log`
   // too.
   JournalTest() {
      SetDefaultLogger(log.logger.Get());
      EXPECT_TRUE(Journal::Init(directory.Path(), log.logger.Get()));
   }
   // This body runs before the members are destroyed, so the directory and the log are still there
   // for Exit.
   ~JournalTest() override {
      Journal::Exit();
      SetDefaultLogger(nullptr);
   }

   static Ref<Journal> New() { return MakeRef<Journal>(nullptr, 7, const_cast<char*>("abc"), 3); }
   static Ref<Journal> Reopen(std::string const& id = "j") { return MakeRef<Journal>(nullptr, id); }
   static Ref<JrnlPersistenceProvider> Provider(Ref<Journal> const& journal) {
      Ref<JrnlPersistenceProvider> provider;
      journal->GetProvider(provider);
      return provider;
   }
   // The flag `true` is stored as a 1 in an entry with code 2, which Steps shows as -2.
   void End(Ref<Journal> const& journal) {
      journal->EndJournal(log.logger.Get(), Provider(journal).Get(), true);
   }

   // The value of each int field, and minus the code of each other entry.
   static std::vector<int> Steps(Ref<Journal> const& journal) {
      RefList<BaseJrnlEntry> entries;
      EXPECT_TRUE(journal->GetJournalAsList(entries));
      std::vector<int> steps;
      for (auto const& entry : entries) {
         auto const field = dynamic_cast<JrnlIntFieldEntry*>(entry.Get());
         steps.push_back(field ? field->GetIntValue() : -entry->GetOp());
      }
      return steps;
   }

   // The empty braces make the end iterator. Lock files count as well, so a test that expects an
   // exact number also notices a lock left behind.
   static ptrdiff_t CountFiles(std::string const& path) {
      return std::distance(std::filesystem::directory_iterator(path), {});
   }

   Lib::ScratchDirectory directory;
   CapturedLog log;
};
using WordSizeJournalTest = JournalTest;
using NativeJournalTest = JournalTest;

TEST_F(WordSizeJournalTest, WritesTheStoredFormat) {
   auto const journal = New();
   EXPECT_EQ(journal->AddIntFieldEntry("n", 258).index, 0u);
   journal->DirectoryOp("/d", true);
   journal->FileOp(JrnlFileType(3), "/f", false);
   // Directory and file steps use up no index: this is the fourth entry in the file, but the undo
   // below is expected to store 1.
   EntryInsertionResult second = journal->AddStringFieldEntry("s", "");
   journal->AddLongFieldEntry("l", -2);
   journal->InsertUndo(log.logger.Get(), Provider(journal).Get(), second);
   End(journal);

   std::string const id = journal->GetJrnlId(), file = directory.Read(id);
   std::string expected = Start(id);
   // The times can't be foretold, so each is copied from the file, 8 bytes into its record, before
   // the comparison. '\0' must be a char here, because the literal "\0" would add nothing to a
   // string. The long -2 is written as its low half and then its high half.
   for (std::string entry :
        {IntField(258), Entry(4, "\1" + Text("/d")), Entry(5, '\0' + Number(3) + Text("/f")),
         Entry(7, Text("s") + Text("")), Entry(8, Text("l") + Number(-2) + Number(-1)),
         Entry(3, Number(1)), Entry(2, "\1")})
      expected += entry.replace(8, 4, file, expected.size() + 8, 4);
   EXPECT_EQ(file, expected);
   EXPECT_EQ(std::filesystem::status(directory / id).permissions(), std::filesystem::perms(0600));

   EXPECT_TRUE(journal->DelJournal(Provider(journal).Get()));
   EXPECT_EQ(CountFiles(directory.Path()), 0);
   EXPECT_EQ(Failure([&] { journal->DelJournal(Provider(journal).Get()); }),
             "Failed to delete the journal");
}

TEST_F(WordSizeJournalTest, ReadsEveryKindOfEntry) {
   // Some values sit at an edge: the flag 0x80 is true because only zero is false, the text with a
   // NUL inside is read as "a", and the halves 0 and 1 make the long 4294967296.
   directory.Write("j", Start("j") + Entry(1, "") + Entry(2, "\x80") + Entry(3, Number(5)) +
                           Entry(4, "\1" + Text("/d")) + Entry(5, '\0' + Number(2) + Text("/f")) +
                           IntField(-7) + Entry(7, Text("s") + Text("a\0b"s)) +
                           Entry(8, Text("l") + Number(0) + Number(1)));
   auto const journal = Reopen();
   RefList<BaseJrnlEntry> entries;
   ASSERT_TRUE(journal->GetJournalAsList(entries));
   for (auto const& entry : entries) {
      EXPECT_EQ(entry->GetTimestamp(), 0x04030201u);
      EXPECT_TRUE(entry->CheckIntegrity());
      entry->PrintEntry();
   }
   std::string expected;
   for (char const* line :
        {"BeginEntry", "EndEntry: success: true", "UndoFormerEntry: 5",
         "DirEntry: dirpath: /d, isCreate: true",
         "FileEntry: filetype: 2, filepath: /f, isCreate: false",
         "FieldEntry: fieldname: n, value: -7", "FieldEntry: fieldname: s, value: a",
         "FieldEntry: fieldname: l, value: 4294967296"})
      expected += "info 'Test'] \t\tPrinting Jrnl"s + line + "\n";
   EXPECT_THAT(log.Lines(), HasSubstr(expected));

   JrnlHeader* header;
   ASSERT_TRUE(journal->GetJournalHeader(&header));
   // GetJournalHeader leaves the header to its caller, who has to delete it.
   std::unique_ptr<JrnlHeader> const owner(header);
   EXPECT_EQ(header->_tag, 7u);
   EXPECT_THAT(header->_data, ElementsAre('a', 'b', 'c'));
}

// Else the torn record's length would swallow what the recovery writes.
TEST_F(JournalTest, AppendsBehindTheLastCompleteRecord) {
   // This record claims 40 bytes behind its length, and an end record takes 13. Written behind a
   // torn piece, the end record would be read as part of the longer one and never be seen.
   std::string const torn = Entry(4, "\1" + Text("/longer/than/an/end/record"));
   std::vector<std::string> tails = {std::string(4096, '\0')};
   // Each cut from nothing up to one byte short of the record. The block of zeros above is another
   // kind of tail: its first length is 0, which also ends the reading.
   for (size_t length = 0; length < torn.size(); ++length) tails.push_back(torn.substr(0, length));
   for (std::string const& tail : tails) {
      SCOPED_TRACE(tail.size());
      directory.Write("j", Start("j") + IntField(1) + tail);
      EXPECT_THAT(Steps(Reopen()), ElementsAre(1));
      End(Reopen());
      EXPECT_THAT(Steps(Reopen()), ElementsAre(1, -2));
   }
}

TEST_F(NativeJournalTest, EveryReportedStepSurvivesAKill) {
   std::minstd_rand random(1);
   for (int round = 0; round < 20; ++round) {
      // The journal that New returns is gone at the end of this statement; while it was open,
      // Reopen would be refused.
      std::string const id = New()->GetJrnlId();
      int reports[2];
      ASSERT_EQ(pipe(reports), 0);
      pid_t const child = fork();
      if (child == 0) {
         auto const journal = Reopen(id);
         for (int step = 0; step < 10'000; ++step) {
            // The number goes into the pipe only after the step has returned, so what the parent
            // reads is never ahead of what the journal has promised.
            journal->AddIntFieldEntry("n", step);
            if (write(reports[1], &step, sizeof step) < 0) break;
         }
         _exit(0);
      }
      // With its own copy of this end open, the parent would never see the pipe end, and the loop
      // that drains it would hang.
      close(reports[1]);
      int last = -1;
      // Waits until the child has finished at least one step, so that the kill falls among the
      // writes and not before them.
      ASSERT_GT(read(reports[0], &last, sizeof last), 0);
      usleep(random() % 3000);
      kill(child, SIGKILL);
      waitpid(child, nullptr, 0);
      while (read(reports[0], &last, sizeof last) > 0) continue;
      close(reports[0]);

      auto const journal = Reopen(id);
      End(journal);
      std::vector<int> const steps = Steps(journal);
      // Steps 0 to `last` and the end entry make last + 2. There may be more, since the kill can
      // fall between a step and its report.
      ASSERT_GE(std::ssize(steps), last + 2);
      for (int i = 0; i + 1 < std::ssize(steps); ++i) ASSERT_EQ(steps[i], i);
      EXPECT_EQ(steps.back(), -2);
   }
}

TEST_F(JournalTest, ARefusedStepChangesNothing) {
   auto const journal = New();
   // The longest path that fits: 8 bytes for operation and time, 1 for the flag, 4 for the text's
   // length, 8178 and the NUL make 8192.
   journal->DirectoryOp(std::string(8178, 'd'), true);
   // Likewise 8 + 6 for the name + 4 + 262125 + 1 = 262144. One more character in either text is
   // refused below.
   journal->AddStringFieldEntry("s", std::string(262125, 'v'));
   std::string const before = directory.Read(journal->GetJrnlId());

   std::string const tooLong = "Buffer is too small for serialization";
   EXPECT_EQ(Failure([&] { journal->DirectoryOp(std::string(8179, 'd'), true); }), tooLong);
   EXPECT_EQ(Failure([&] { journal->AddStringFieldEntry("s", std::string(262126, 'v')); }),
             tooLong);
   EXPECT_EQ(Failure([&] { journal->DirectoryOp("", true); }), "Serializing Invalid Journal Entry");
   {
      // Unless the signal is ignored, a write beyond the limit kills the process instead of
      // failing.
      signal(SIGXFSZ, SIG_IGN);
      rlimit usual;
      getrlimit(RLIMIT_FSIZE, &usual);
      // Lets 10 of the record's 22 bytes through, so the write fails halfway and there is
      // something to take back. The hard limit stays as it is, since the soft one has to be raised
      // again.
      rlimit const halfARecord = {before.size() + 10, usual.rlim_max};
      setrlimit(RLIMIT_FSIZE, &halfARecord);
      Finally const restore([&] { setrlimit(RLIMIT_FSIZE, &usual); });
      EXPECT_EQ(Failure([&] { journal->AddIntFieldEntry("n", 1); }),
                "Failed to write to " + directory / journal->GetJrnlId());
   }
   // Compared inside EXPECT_TRUE, because EXPECT_EQ would print both files, of more than 262144
   // bytes each.
   EXPECT_TRUE(directory.Read(journal->GetJrnlId()) == before);
   // Index 1 follows the string field's 0: the refused steps have used up none.
   EXPECT_EQ(journal->AddIntFieldEntry("n", 2).index, 1u);
   EXPECT_THAT(Steps(journal), ElementsAre(-4, -7, 2));
}

TEST_F(NativeJournalTest, AStepThatCantBeFlushedIsTakenBack) {
   auto const journal = New();
   journal->AddIntFieldEntry("n", 1);
   std::string const path = directory / journal->GetJrnlId();
   std::string const before = directory.Read(journal->GetJrnlId());
   // A seccomp filter can't be taken off again, so the step that has to succeed comes before it.
   // From here on the bytes still reach the file, and only the flush fails.
   if (!Lib::FilterCall(SYS_fdatasync, SECCOMP_RET_ERRNO | EIO))
      GTEST_SKIP() << "needs filters of system calls";
   EXPECT_EQ(Failure([&] { journal->AddIntFieldEntry("n", 2); }), "Failed to write to " + path);
   EXPECT_TRUE(directory.Read(journal->GetJrnlId()) == before);
}

TEST_F(WordSizeJournalTest, ADamagedEntryFailsTheWholeReading) {
   std::string const corrupt = "Record is corrupt -- journal might be corrupt";
   std::string const longText = "Buffer is too small for string deserialization";
   // The damage goes from the outside in: 3 bytes are too few for an operation, 4 hold one but no
   // time, then come fields that are missing, too long or without their NUL. A text of length 0 is
   // corrupt too, since even an empty one has its NUL.
   for (auto const& [record, text] : std::vector<std::pair<std::string, std::string>>{
           {Counted("abc"), "Buffer size is too small to have an entry"},
           {Entry(9, ""), "Unknown operation type is encountered. Cannot create entry"},
           {Counted(Number(6)), corrupt},
           {Entry(1, "x"), corrupt},
           {Entry(2, ""), "Buffer is too small for deserialization"},
           {Entry(3, "abc"), "Buffer is too small to have a valid entry"},
           {Entry(4, "\1" + Number(0)), corrupt},
           {Entry(4, "\1" + Counted("/d")), corrupt},
           {Entry(6, Text("n") + Number(1) + "x"), corrupt},
           {Entry(7, Number(0xffffffff) + "s"), longText},
           {Entry(7, Text("s") + Number(0x7fffffff)), longText}}) {
      SCOPED_TRACE(text);
      directory.Write("j", Start("j") + IntField(1) + record);
      RefList<BaseJrnlEntry> entries;
      EXPECT_FALSE(Reopen()->GetJournalAsList(entries));
      // The sound entry before the damaged one isn't handed out either.
      EXPECT_TRUE(entries.empty());
      // The log keeps the lines of the earlier rounds, so only its end is compared.
      EXPECT_THAT(log.Lines(), testing::EndsWith("Journal failure: " + text + "\n"));
   }
}

TEST_F(WordSizeJournalTest, NoLengthIsTrusted) {
   // The offsets of three lengths, at 23, 39 and 46: the header record's own, that of its data
   // behind length, version, four bytes and tag, and that of the id behind the 7 bytes of "abc".
   size_t const record = kMagic.size(), data = record + 16, id = data + 7;
   // The large values would wrap round in 32-bit sums: 0xffffffff + 4 gives 3, which looks as if
   // it fitted.
   for (uint32_t length : {0u, 0x7fffffffu, 0xffffffebu, 0xffffffffu}) {
      for (size_t offset : {record, data, id}) {
         directory.Write("j", Start("j").replace(offset, 4, Number(length)) + IntField(1));
         EXPECT_NE(Failure([] { Reopen(); }), "none") << offset << " " << length;
      }
      // A bad length in a later record isn't an error but the end of the journal, as with a torn
      // record.
      directory.Write("j", Start("j") + IntField(1) + IntField(2).replace(0, 4, Number(length)));
      EXPECT_THAT(Steps(Reopen()), ElementsAre(1));
   }
}

TEST_F(JournalTest, ReopensOnlyItsOwnJournals) {
   // In the last case the id reads as "j" up to its first NUL and would match, so the NUL itself
   // has to be noticed.
   for (auto const& [content, text] : std::vector<std::pair<std::string, std::string>>{
           {"something else entirely, and long enough", "Not a journal file: " + directory / "j"},
           {kMagic, "Invalid journal file"},
           {Start("j", 3), "Unrecognized journal file"},
           {Start("k"), "Journal ID mismatch: j vs. k"},
           {Start("j\0k"s), "Unexpected character found in the header. Perhaps corrupt journal"}}) {
      directory.Write("j", content);
      EXPECT_EQ(Failure([] { Reopen(); }), text);
   }
   // "j" exists by now, and a path ends at its first NUL, so "j\0" would open that file if the id
   // weren't checked first.
   for (std::string const& id : {""s, ".."s, "../x"s, "j\0"s})
      EXPECT_EQ(Failure([&] { Reopen(id); }), "Invalid journal file");

   auto open = New();
   std::string const id = open->GetJrnlId();
   EXPECT_EQ(Failure([&] { Reopen(id); }), "The journal already exists");
   Ref<BaseJournal> found;
   Journal::GetInt(id, found);
   EXPECT_EQ(found.Get(), open.Get());
   open->SetJrnlId("another");
   open.Reset();
   // `found` still refers to the journal after the Reset above; it lets go only when this lookup
   // leaves it empty. The new id isn't known to the registry, and the old one is free again.
   Journal::GetInt("another", found);
   EXPECT_FALSE(found);
   EXPECT_EQ(Failure([&] { Reopen(id); }), "none");
}

TEST_F(JournalTest, ListsAndDeletesJournalsAlone) {
   directory.Write("j", Start("j"));
   directory.Write("other", "text");
   // Opening a FIFO for reading can block until a writer comes, so the listing has to pass over it
   // unopened.
   mkfifo((directory / "fifo").c_str(), 0600);
   mkdir((directory / "folder").c_str(), 0700);
   std::list<std::string> paths;
   EXPECT_TRUE(JrnlFilePersistenceProvider::GetJournalFiles(directory.Path(), paths));
   EXPECT_THAT(paths, ElementsAre(directory / "j"));
   EXPECT_EQ(log.Lines(), "");

   EXPECT_FALSE(JrnlFilePersistenceProvider(directory / "other", nullptr, false).DeleteJournal());
   // The result is the number of journals that could not be deleted.
   EXPECT_EQ(JrnlFilePersistenceProvider::DeleteJournalFiles(directory.Path()), 0);
   EXPECT_EQ(CountFiles(directory.Path()), 3);
}

// Else the recovery believes that nothing was left.
TEST_F(JournalTest, AListingThatMetAReadErrorSaysSo) {
   // Has a size, and fails every read.
   char const* const unreadable = "/sys/class/net/lo/speed";
   if (access(unreadable, R_OK) != 0) GTEST_SKIP() << "needs /sys";
   // The link brings the unreadable file into the listed directory. The journal beside it must
   // still be listed, although the result is false.
   std::filesystem::create_symlink(unreadable, directory / "unreadable");
   directory.Write("j", Start("j"));
   std::list<std::string> paths;
   EXPECT_FALSE(JrnlFilePersistenceProvider::GetJournalFiles(directory.Path(), paths));
   EXPECT_THAT(paths, ElementsAre(directory / "j"));
}

TEST_F(JournalTest, WaitsForALockThatIsHeld) {
   FileLock_Init(true, 0, 0);  // these can't lock a file that isn't there yet
   Finally const restore([] { FileLock_Init(false, 0, 0); });
   auto const journal = New();
   std::string const path = directory / journal->GetJrnlId();
   // A reader's lock, which a writer has to wait for. The 200 ms are far below the 5 seconds for
   // which JournalLock keeps trying.
   ASSERT_EQ(FileLock_Lock(path.c_str(), true), 1);
   std::atomic<bool> released = false;
   std::jthread const holder([&] {
      usleep(200'000);
      // Set before the unlock, so that whoever gets the lock finds it true. A step that ignored
      // the lock would come back while it is still false.
      released = true;
      FileLock_Unlock(path.c_str(), true);
   });
   journal->AddIntFieldEntry("n", 1);
   EXPECT_TRUE(released);
}

TEST_F(JournalTest, ALockFromBeforeTheSystemsStartIsRemoved) {
   for (char const* lock : {"j.WRITELOCK", "j.READLOCK"}) {
      SCOPED_TRACE(lock);
      directory.Write("j", Start("j") + IntField(1));
      timespec const longAgo[] = {{1000, 0}, {1000, 0}};
      // Process 1 is running, so only the file's age, 1000 seconds after the epoch, tells that the
      // lock is stale.
      utimensat(AT_FDCWD, directory.Write(lock, "1\n").c_str(), longAgo, 0);
      EXPECT_THAT(Steps(Reopen()), ElementsAre(1));
      EXPECT_EQ(CountFiles(directory.Path()), 1);
      // Reading has taken only a reader's lock; writing the end entry needs the other kind.
      EXPECT_EQ(Failure([&] { End(Reopen()); }), "none");
   }
}

// Others take their turn as soon as an old lock is gone.
TEST_F(JournalTest, WaitsAgainBehindAnOldLock) {
   std::string const path = directory.Write("j", Start("j"));
   // Root may signal any process, so it has to become another user first, and that user needs the
   // directory to make lock files in. For root, setuid gives up all its ids for good.
   bool const isNobody = chown(directory.Path().c_str(), 65534, -1) == 0 && setuid(65534) == 0;
   ASSERT_TRUE(isNobody || geteuid() != 0);
   ASSERT_EQ(FileLock_Lock(path.c_str(), false), 1);
   timespec const longAgo[] = {{1000, 0}, {1000, 0}};
   std::string const old = directory.Write("j.MULTILOCK", "1\n");  // a process that we can't signal
   utimensat(AT_FDCWD, old.c_str(), longAgo, 0);
   // If the first try fails at once on the old file, this lock is still held when that file is
   // removed, and the second try has to wait for it.
   std::jthread const other([&] {
      usleep(200'000);
      FileLock_Unlock(path.c_str(), false);
   });
   // A writer may proceed only with the lock held; a lock that can't be made is excused for
   // readers alone.
   EXPECT_TRUE(JournalLock(path, JournalLock::kWrite).MayProceed());
}

// Else a new list, of readers that came just now, could be removed in its place.
TEST_F(JournalTest, AnOldListOfReadersIsRemovedWhileNobodyChangesIt) {
   std::string const path = directory.Write("j", Start("j") + IntField(1));
   std::string const list = directory.Write("j.READLOCK", "1\n");
   timespec const longAgo[] = {{1000, 0}, {1000, 0}};
   utimensat(AT_FDCWD, list.c_str(), longAgo, 0);
   // Stands for another process that is changing the list. This lock file is new, so the reader
   // doesn't remove it as stale but waits for its turn.
   ASSERT_EQ(FileLock_LockGeneric(path.c_str(), ".MULTILOCK", path.c_str(), true, false), 1);
   std::jthread reader([&] { EXPECT_THAT(Steps(Reopen()), ElementsAre(1)); });
   // Long enough for the reader to arrive, and well within its patience of 5 seconds.
   usleep(100'000);
   EXPECT_TRUE(std::filesystem::exists(list));
   FileLock_UnlockGeneric(path.c_str(), ".MULTILOCK", false);
   reader.join();
   EXPECT_FALSE(std::filesystem::exists(list));
}

TEST_F(NativeJournalTest, AFullDiskStopsNoRecovery) {
   // The mount is made in a namespace of its own, and MS_PRIVATE keeps it from spreading to the
   // rest of the system.
   if (unshare(CLONE_NEWNS) != 0 ||
       mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
       mount("none", directory.Path().c_str(), "tmpfs", 0, "size=64k") != 0)
      GTEST_SKIP() << "needs the right to mount";
   Finally const unmount([&] { umount2(directory.Path().c_str(), MNT_DETACH); });
   directory.Write("j", Start("j") + IntField(1));
   // More than the 64k of the file system, so the write stops when nothing is left, not even for a
   // lock file.
   directory.Write("filling", std::string(100'000, 'x'));

   EXPECT_THAT(Failure([] { New(); }),
               testing::StartsWith("Failed to create journal file providerFailed"));
   auto const journal = Reopen();
   EXPECT_THAT(Steps(journal), ElementsAre(1));
   journal->DelJournal(Provider(journal).Get());
   // Only "filling" remains: deleting needs no space, and the failed New has left no file behind.
   EXPECT_EQ(CountFiles(directory.Path()), 1);
}

TEST_F(JournalTest, TheRegistryHandsOutNoJournalThatIsComingOrGoing) {
   std::string const shared = New()->GetJrnlId();
   // Listing the directory takes a descriptor itself, but does so in both counts.
   auto const descriptors = CountFiles("/proc/self/fd");
   std::vector<std::jthread> threads;
   for (int i = 0; i < 8; ++i) {
      threads.emplace_back([&] {
         for (int round = 0; round < 40; ++round) {
            if (round % 20 == 0) New();
            // Eight threads want the same id, and only one can have it at a time; any other error
            // would mean that a journal was met half made or half gone.
            EXPECT_THAT(Failure([&] { Reopen(shared); }),
                        testing::AnyOf("none", "The journal already exists"));
            for (int look = 0; look < 200; ++look) {
               Ref<BaseJournal> found;
               Journal::GetInt(shared, found);
               EXPECT_TRUE(!found || found->GetJrnlId() == shared);
            }
         }
      });
   }
   // Joins the threads, so that the counts below are final.
   threads.clear();
   EXPECT_EQ(CountFiles("/proc/self/fd"), descriptors);
   // Two from each of the 8 threads, in rounds 0 and 20, and the shared one.
   EXPECT_EQ(CountFiles(directory.Path()), 17);
}

TEST_F(JournalTest, StartsAndEndsForTheProcess) {
   Logger* const logger = log.logger.Get();
   // The fixture has called Init already; the same directory again is accepted, another one is
   // not.
   EXPECT_TRUE(Journal::Init(directory.Path(), logger));
   EXPECT_EQ(Failure([&] { Journal::Init("/", logger); }),
             "Journaling is already initialized with a different directory");

   auto const survivor = New();
   // Succeeds although a journal is still open, and only logs how many there are.
   EXPECT_TRUE(Journal::Exit());
   EXPECT_THAT(log.Lines(), HasSubstr("There are 1 unfreed journals"));
   EXPECT_FALSE(Journal::Exit());
   EXPECT_EQ(Failure([] { New(); }), "Journal is not initialized");

   for (std::string const& path : {"relative"s, directory / "a/", directory / "a//b"})
      EXPECT_FALSE(Journal::Init(path, logger)) << path;
   EXPECT_TRUE(Journal::Init(directory / "b/c", logger));
   // rfind looks for the last occurrence, so 0 means that the path begins with the directory and
   // doesn't contain it again.
   EXPECT_EQ(Provider(New())->GetJournalID().rfind(directory / "b/c/"), 0u);
}

// As a service has one below /var/lib.
TEST_F(JournalTest, StartsBelowADirectoryThatIsAnothers) {
   Journal::Exit();
   std::string const own = directory / "own";
   ASSERT_TRUE(std::filesystem::create_directory(own));
   // Set on its own, because the umask may have taken bits from the mode at creation.
   chmod(own.c_str(), 0777);
   chmod(directory.Path().c_str(), 0555);
   // Permissions don't hold root back, so it acts as another user here. Only the effective id
   // changes, which lets the seteuid below undo it.
   ASSERT_EQ(geteuid() == 0 ? seteuid(65534) : 0, 0);
   EXPECT_TRUE(Journal::Init(own + "/new/journal", log.logger.Get()));
   EXPECT_TRUE(Journal::Exit());
   EXPECT_FALSE(Journal::Init(directory / "new", log.logger.Get()));
   // Comes before the chmod, which only the directory's owner or root may do.
   seteuid(getuid());
   chmod(directory.Path().c_str(), 0755);
}

}
}
