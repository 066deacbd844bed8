/*
 * Creates, reopens and registers journals that record directory operations, file operations and
 * named field values. Init must come first: it sets up the directory, default logger and entry
 * creator map that journals draw on, and Exit takes them down. A new journal makes its file,
 * enters the shared registry and only then writes its header; a reopened one has its header
 * checked before it enters. Later calls append entries under the journal's own lock, while the
 * registry has a separate mutex that also covers dropping references.
 */
#include <tavrik/journal/basicFileOpsJournal.h>

#include <algorithm>
#include <ctime>

#include <tavrik/assert.h>
#include <tavrik/finally.h>
#include <tavrik/formatter.h>
#include <tavrik/system/guard.h>

#include "journal/journalBase.h"

namespace Tavrik::Service {

using System::Guard;

namespace {

// Both numbers go into the header of a new journal and must come back unchanged in CheckHeader, so
// changing either makes existing files unreadable here.
constexpr uint32_t kVersion = 2, kJournalType = 0xFAB5D00D;
constexpr size_t kMaxStringRecordSize = 262144;

constinit std::atomic<uint32_t> gUniqueJrnlIdCtr = 0;

// From Init to Exit.
struct Journaling {
   std::string _journalDir;
   Ref<Logger> _defaultLogger;
   BaseJournal::EntryCreatorMap _jrnlEntryCreatorMap;
};

Journaling& GetJournaling() {
   // Allocated once and never deleted, so journals still open during process exit can use it.
   static Journaling& journaling = *new Journaling;
   return journaling;
}

Logger* ChooseLogger(Logger* given) {
   // Both constructors call this in their initializer lists, so without Init they throw before a
   // file is touched.
   if (!JournalRegistry::Get().isInitialized) throw JrnlException("Journal is not initialized");
   return given ? given : GetJournaling()._defaultLogger.Get();
}

bool IsFileName(std::string const& id) {
   // The id becomes the last part of a path in ComputeFilepath: a slash would lead to another
   // directory, and a NUL would cut the path short as a C string.
   return !id.empty() && id != "." && id != ".." && id.find('/') == id.npos &&
          id.find('\0') == id.npos;
}

}

bool BasicFileOpsJournal::Init(std::string const& dir, Logger* logger) {
   TAVRIK_ASSERT(logger);
   Journaling& journaling = GetJournaling();
   if (JournalRegistry::Get().isInitialized) {
      if (dir == journaling._journalDir) return true;
      TAVRIK_LOG(logger, error, "Init: Already initialized with directory %1",
                 journaling._journalDir);
      throw JrnlException("Journaling is already initialized with a different directory");
   }
   if (!CreateDirectoryHierarchy(dir, nullptr)) {
      TAVRIK_LOG(logger, error, "Init: Could not create directory %1", dir);
      return false;
   }
   JrnlRegisterEntryCreators(nullptr);
   journaling._journalDir = dir;
   journaling._defaultLogger.Reset(logger);
   // Set last, since ChooseLogger takes this flag as proof that the logger and the directory are
   // in place.
   JournalRegistry::Get().isInitialized = true;
   TAVRIK_LOG(logger, verbose, "Init: Succeeded with directory = %1", dir);
   return true;
}

bool BasicFileOpsJournal::Exit() {
   JournalRegistry& registry = JournalRegistry::Get();
   if (!registry.isInitialized.exchange(false)) return false;
   GetJournaling()._journalDir.clear();
   Ref<Logger> const logger = std::move(GetJournaling()._defaultLogger);
   size_t unfreed;
   {
      Guard guard(registry._jrnlMapMutex);
      unfreed = registry._jrnlMap.size();
   }
   if (unfreed > 0) {
      TAVRIK_LOG(logger, warning,
                 "[JrnlEntry]: There are %1 unfreed journals. There might be a leak", unfreed);
   }
   TAVRIK_LOG(logger, verbose, "Exit: Succeeded");
   JrnlUnregisterEntryCreators(nullptr);
   return true;
}

void BasicFileOpsJournal::JrnlRegisterEntryCreators(EntryCreatorMap* map) {
   if (!map) map = &GetJournaling()._jrnlEntryCreatorMap;
   BaseJrnlRegisterEntryCreators(map);
   RegisterEntryCreator(map, JrnlDirEntry::kOp, JrnlDirEntry::CreateObject);
   RegisterEntryCreator(map, JrnlFileEntry::kOp, JrnlFileEntry::CreateObject);
   RegisterEntryCreator(map, JrnlIntFieldEntry::kOp, JrnlIntFieldEntry::CreateObject);
   RegisterEntryCreator(map, JrnlLongFieldEntry::kOp, JrnlLongFieldEntry::CreateObject);
   RegisterEntryCreator(map, JrnlStringFieldEntry::kOp, JrnlStringFieldEntry::CreateObject);
}

void BasicFileOpsJournal::JrnlUnregisterEntryCreators(EntryCreatorMap* map) {
   if (!map) map = &GetJournaling()._jrnlEntryCreatorMap;
   BaseJrnlUnregisterEntryCreators(map);
   // Relies on the codes to be removed lying between those of JrnlDirEntry and JrnlLongFieldEntry.
   // A new entry type needs a line in JrnlRegisterEntryCreators and a code in this range, or a
   // removal of its own.
   for (int op = JrnlDirEntry::kOp; op <= JrnlLongFieldEntry::kOp; ++op)
      UnregisterEntryCreator(map, op);
}

BaseJournal::EntryCreatorMap* BasicFileOpsJournal::GetEntryCreatorMap() const {
   return &GetJournaling()._jrnlEntryCreatorMap;
}

std::string BasicFileOpsJournal::GetJournalDir() const {
   return GetJournaling()._journalDir;
}

std::string BasicFileOpsJournal::ComputeFilepath(std::string const& jrnlId) {
   std::string const& journalDir = GetJournaling()._journalDir;
   TAVRIK_ASSERT(!journalDir.empty());
   return journalDir + "/" + jrnlId;
}

BasicFileOpsJournal::BasicFileOpsJournal(Logger* logger, unsigned tag, void* data, unsigned dataLen)
   : _logger(ChooseLogger(logger)) {
   TAVRIK_ASSERT(data || dataLen == 0);
   CreateFile();
   // Before the header: from then on a thread that lists the directory could reopen the file.
   if (!Register()) throw JrnlException("The journal already exists");
   // A constructor that throws gets no destructor call, so a failed header write would leave the
   // registry pointing at a dead journal. Unregister expects the mutex to be held, hence the
   // guard.
   Finally unregister([this] {
      Guard guard(JournalRegistry::Get()._jrnlMapMutex);
      Unregister();
   });

   JrnlHeader header;
   header._version = kVersion;
   header._type = kJournalType;
   header._tag = tag;
   header._data.assign(static_cast<char*>(data), static_cast<char*>(data) + dataLen);
   header._jrnlId = _jrnlId;
   // Five 32-bit numbers (version, type, tag, data length, id length) and the NUL behind the id: 5
   // * 4 + 1 = 21. With 3 bytes of data and the 12-character id 1700000000.0 the buffer has 36
   // bytes.
   constexpr size_t kBesideDataAndId = 21;
   std::string record(std::min(kMaxRecordSize, kBesideDataAndId + dataLen + _jrnlId.size()), '\0');
   _provider->WriteRecord(record.data(), header.Serialize(record.data(), record.size()));
   unregister.Dismiss();
}

// Another process may make the same id in the same second.
void BasicFileOpsJournal::CreateFile() {
   constexpr int kAttempts = 5;
   for (int attempt = 1; !_provider; ++attempt) {
      // Seconds since the epoch, a dot and the counter, such as 1700000000.0. A retry takes the
      // next counter value and thus a new name.
      _jrnlId = std::to_string(uint64_t(time(nullptr))) + "." + std::to_string(gUniqueJrnlIdCtr++);
      std::string const path = ComputeFilepath(_jrnlId);
      try {
         _provider = MakeRef<JrnlFilePersistenceProvider>(path, _logger.Get(), true);
      } catch (JrnlException const& error) {
         TAVRIK_LOG(_logger, error, "Failed to create journal file: %1.", error.what());
         if (attempt < kAttempts) continue;
         TAVRIK_LOG(_logger, error, "Failed to create journal file %1.", path);
         throw JrnlException(std::string("Failed to create journal file provider") + error.what());
      }
   }
}

// Registers as the last step: nothing after it can throw, so the registry needs no clean-up here.
BasicFileOpsJournal::BasicFileOpsJournal(Logger* logger, std::string const& jrnlId)
   : _logger(ChooseLogger(logger)), _jrnlId(jrnlId) {
   if (!IsFileName(jrnlId)) throw JrnlException("Invalid journal file");
   std::string const path = ComputeFilepath(jrnlId);
   CheckHeader(path);
   _provider = MakeRef<JrnlFilePersistenceProvider>(path, _logger.Get(), false);
   if (!Register()) throw JrnlException("The journal already exists");
}

// Through a provider of its own, whose end closes the file.
void BasicFileOpsJournal::CheckHeader(std::string const& path) const {
   JrnlFilePersistenceProvider reader(path, _logger.Get(), false);
   reader.RewindToStart();
   char* data;
   unsigned length;
   bool isEof;
   if (!reader.ReadRecord(&data, &length, &isEof)) throw JrnlException("Invalid journal file");
   PersistenceRecord record(data, length);
   JrnlHeader header = PersistenceRecordToHeader(record);
   if (!header.CheckIntegrity(kVersion, kJournalType))
      throw JrnlException("Unrecognized journal file");
   // The file name and the id inside must agree, so a renamed or copied file is refused.
   if (header._jrnlId != _jrnlId) {
      throw JrnlException(
         MessageFormatter::ASPrint("Journal ID mismatch: %1 vs. %2", _jrnlId, header._jrnlId));
   }
}

// Takes the mutex itself, unlike Unregister. The entry holds plain pointers, so being registered
// does not keep a journal alive. An id already present stays as it is and gives false, on which
// both constructors throw.
bool BasicFileOpsJournal::Register() {
   _registeredId = _jrnlId;
   JournalRegistry& registry = JournalRegistry::Get();
   Guard guard(registry._jrnlMapMutex);
   return registry._jrnlMap.emplace(_jrnlId, JournalRegistry::Entry{this, &_refCount}).second;
}

void BasicFileOpsJournal::Unregister() {
   // Clearing _registeredId matters for the second call, from the destructor: once DecRef has
   // released the mutex, another journal may register under the same id and must not be removed.
   JournalRegistry::Get()._jrnlMap.erase(std::exchange(_registeredId, {}));
}

void BasicFileOpsJournal::DecRef() {
   {
      Guard guard(JournalRegistry::Get()._jrnlMapMutex);
      // The comparison is with the count before the decrement: 2 means another reference remains,
      // 1 means this was the last.
      if (_refCount.Add(-1) > 1) return;
      Unregister();
   }
   // Outside the guarded block, because the destructor locks the same mutex.
   Destroy();
}

// A journal that never had a reference is still registered.
BasicFileOpsJournal::~BasicFileOpsJournal() {
   Guard guard(JournalRegistry::Get()._jrnlMapMutex);
   Unregister();
}

// Finishes a field entry whose value the caller has set. Appending and numbering share one lock,
// so the returned numbers follow the order in the file; an AppendEntry that throws uses up no
// number.
EntryInsertionResult BasicFileOpsJournal::AppendField(BaseJrnlFieldEntry& entry,
                                                      std::string const& fieldname,
                                                      size_t valueSize, size_t limit) {
   entry.SetFieldname(fieldname);
   Guard guard(_lock);
   AppendEntry(*_provider, entry, fieldname.size() + valueSize, limit);
   return {_fieldCount++};
}

EntryInsertionResult BasicFileOpsJournal::AddIntFieldEntry(std::string const& fieldname,
                                                           unsigned value) {
   JrnlIntFieldEntry entry(_logger.Get());
   entry.SetIntValue(value);
   return AppendField(entry, fieldname, 0, kMaxRecordSize);
}

EntryInsertionResult BasicFileOpsJournal::AddLongFieldEntry(std::string const& fieldname,
                                                            long long value) {
   JrnlLongFieldEntry entry(_logger.Get());
   entry.SetLongValue(value);
   return AppendField(entry, fieldname, 0, kMaxRecordSize);
}

EntryInsertionResult BasicFileOpsJournal::AddStringFieldEntry(std::string const& fieldname,
                                                              std::string const& value) {
   JrnlStringFieldEntry entry(_logger.Get());
   entry.SetStringValue(value);
   // The value counts as text, and the larger limit lets it exceed kMaxRecordSize: 10000 bytes
   // would not fit into 8192.
   return AppendField(entry, fieldname, value.size(), kMaxStringRecordSize);
}

void BasicFileOpsJournal::DirectoryOp(std::string const& dirpath, bool isCreate) {
   JrnlDirEntry entry(_logger.Get());
   entry.SetDirpath(dirpath);
   entry.SetIsCreate(isCreate);
   Guard guard(_lock);
   AppendEntry(*_provider, entry, dirpath.size());
}

void BasicFileOpsJournal::FileOp(JrnlFileType type, std::string const& filepath, bool isCreate) {
   JrnlFileEntry entry(_logger.Get(), type);
   entry.SetFilepath(filepath);
   entry.SetIsCreate(isCreate);
   Guard guard(_lock);
   AppendEntry(*_provider, entry, filepath.size());
}

// Adds to entries only after the last record was converted, so a failure leaves the caller's list
// untouched. Conversion runs outside the lock and does not hold up writers. The first record is
// the header: three records give two entries, and no records give true with nothing added.
bool BasicFileOpsJournal::GetJournalAsList(RefList<BaseJrnlEntry>& entries) const try {
   std::list<PersistenceRecord> records;
   {
      Guard guard(_lock);
      if (!_provider->GetLogEntries(records))
         throw JrnlException("Failed to read " + _provider->GetJournalID());
   }
   if (records.empty()) return true;
   PersistenceRecordToHeader(records.front());
   RefList<BaseJrnlEntry> read;
   for (records.pop_front(); !records.empty(); records.pop_front())
      read.emplace_back(PersistenceRecordToEntry(records.front()));
   entries.splice(entries.end(), read);
   return true;
} catch (JrnlException const& error) {
   TAVRIK_LOG(GetJournaling()._defaultLogger, error, "Journal failure: %1", error.what());
   return false;
}

// On true the caller owns the new header and must delete it; on false *header is null.
bool BasicFileOpsJournal::GetJournalHeader(JrnlHeader** header) const try {
   TAVRIK_ASSERT(header);
   *header = nullptr;
   std::list<PersistenceRecord> records;
   Guard guard(_lock);
   _provider->GetLogEntries(records);
   if (records.empty()) return false;
   *header = new JrnlHeader(PersistenceRecordToHeader(records.front()));
   return true;
} catch (JrnlException const&) {
   return false;
}

}
