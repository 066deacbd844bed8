#pragma once

#include <string>

#include <tavrik/journal/baseJournal.h>
#include <tavrik/system/nativeMutex.h>

namespace Tavrik::Service {

// Notes the steps of a file operation, so that the next run can undo or finish what a crash has
// interrupted. Each step is on the disk when its call returns. The journal performs none of them.
//
//    auto journal = MakeRef<BasicFileOpsJournal>(logger, tag, nullptr, 0);
//    journal->DirectoryOp("/srv/new", true);
//    ...
//    journal->GetProvider(provider);
//    journal->EndJournal(logger, provider.Get(), true);
//    journal->DelJournal(provider.Get());
//
// After a crash JrnlFilePersistenceProvider::GetJournalFiles lists what was left: reopen each by
// its file's name, read it, and delete it. That would also delete what another process in the same
// directory is still writing, such as a second instance: let one at a time use it. Releasing a
// journal leaves its file. One whose process was killed before the header was written has no steps
// either: reopening it throws, and JrnlFilePersistenceProvider(path, logger, false).DeleteJournal()
// removes it.
//
// A process that is killed while it writes or reads leaves locks with its id: the journal's path
// with ".WRITELOCK", ".READLOCK" or ".MULTILOCK". Where another process has that id when the agent
// starts again, as in a container, the journal can't be used until those files are removed.
//
// Steps and readings may come from any thread. A record has at most 8,192 bytes, that of a string
// field 262,144: a longer step throws "Buffer is too small for serialization", one with an empty
// path or name "Serializing Invalid Journal Entry", and nothing is written.
class TAVRIK_API BasicFileOpsJournal : public BaseJournal, public ObjectImpl {
public:
   using JrnlFileType = Service::JrnlFileType;
   static constexpr bool IS_VALID_FILE_TYPE(int type) {
      return type == kFirstJrnlFileType || type == kSecondJrnlFileType;
   }

   // Starts journaling for the process, in a directory that is made if need be; false when it can't
   // be. Again with the same directory does nothing, with another one it throws. Neither Init nor
   // Exit may overlap with other calls. A journal that outlives Exit can still be written and
   // released.
   static bool Init(std::string const& dir, Logger* logger);
   // False when journaling was not initialised.
   static bool Exit();

   // A new journal, with the application's tag and data in its header. A null logger means Init's.
   BasicFileOpsJournal(Logger* logger, unsigned tag, void* data, unsigned dataLen);
   // Reopens a journal that is not open in this process; steps can be appended at once.
   BasicFileOpsJournal(Logger* logger, std::string const& jrnlId);
   ~BasicFileOpsJournal() override;

   // A reopened journal counts from 0 again.
   EntryInsertionResult AddIntFieldEntry(std::string const& fieldname, unsigned value);
   EntryInsertionResult AddLongFieldEntry(std::string const& fieldname, long long value);
   EntryInsertionResult AddStringFieldEntry(std::string const& fieldname, std::string const& value);
   void DirectoryOp(std::string const& dirpath, bool isCreate);
   void FileOp(JrnlFileType type, std::string const& filepath, bool isCreate);

   void DecRef() override;
   std::string GetJrnlId() const override { return _jrnlId; }
   void GetProvider(Ref<JrnlPersistenceProvider>& provider) const override { provider = _provider; }
   bool GetJournalAsList(RefList<BaseJrnlEntry>& entries) const override;
   bool GetJournalHeader(JrnlHeader** header) const override;
   std::string GetJournalDir() const override;
   Ref<Logger> GetLogger() const override { return _logger; }
   std::string GetJournalType() const override { return "BasicFileOpsJournal"; }
   EntryCreatorMap* GetEntryCreatorMap() const override;
   void SetJrnlId(std::string const& jrnlId) override { _jrnlId = jrnlId; }

   // All eight kinds of entries. Null means this class's own map, which Init fills.
   static void JrnlRegisterEntryCreators(EntryCreatorMap* map);
   static void JrnlUnregisterEntryCreators(EntryCreatorMap* map);

   // Paths are absolute and don't end in "/". A directory counts only when the process may write
   // it, and is made only in one that it may write. `existed` may be null.
   static bool IsRootDir(std::string const& path);
   static bool ParentIsRoot(std::string const& path);
   static bool CreateOneDirectory(std::string const& path, bool* existed);
   static bool CreateDirectoryHierarchy(std::string const& path, bool* existed);
   static std::string ComputeFilepath(std::string const& jrnlId);

private:
   void CreateFile();
   void CheckHeader(std::string const& path) const;
   bool Register();
   // With the registry's lock held.
   void Unregister();
   EntryInsertionResult AppendField(BaseJrnlFieldEntry& entry, std::string const& fieldname,
                                    size_t valueSize, size_t limit);

   Ref<Logger> const _logger;
   std::string _jrnlId;
   std::string _registeredId;

   mutable System::NativeMutex _lock;  // for the provider and the count
   Ref<JrnlPersistenceProvider> _provider;
   uint32_t _fieldCount = 0;
};

}
