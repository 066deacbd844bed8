#pragma once

#include <cstdint>
#include <map>
#include <string>

#include <tavrik/journal/entries.h>
#include <tavrik/journal/persistenceProvider.h>

namespace Tavrik::Service {

// Names a field entry: its number among those that one journal object has appended, from 0.
struct EntryInsertionResult {
   uint32_t index;
};

// What every kind of journal offers. Failures are JrnlExceptions.
class TAVRIK_API BaseJournal : public virtual Object {
public:
   using EntryCreator = BaseJrnlEntry* (*)(Logger* logger, char* data, unsigned len);
   // By operation code. Not to be changed while a journal is read.
   using EntryCreatorMap = std::map<int, EntryCreator>;

   virtual std::string GetJrnlId() const = 0;
   virtual void GetProvider(Ref<JrnlPersistenceProvider>& provider) const = 0;
   // Appends all entries in their order. False, with the reason in the log and the list as it was,
   // when the journal is damaged or could not be read to its end.
   virtual bool GetJournalAsList(RefList<BaseJrnlEntry>& entries) const = 0;
   // The caller deletes the header. False and null when there is none that can be read.
   virtual bool GetJournalHeader(JrnlHeader** header) const = 0;
   virtual std::string GetJournalDir() const = 0;
   virtual Ref<Logger> GetLogger() const = 0;
   virtual std::string GetJournalType() const = 0;
   virtual EntryCreatorMap* GetEntryCreatorMap() const = 0;
   // Changes neither the storage nor what GetInt finds.
   virtual void SetJrnlId(std::string const& jrnlId) = 0;

   // These three use their arguments alone, usually the journal's own logger and provider, and take
   // no lock: they must not overlap with any other call on the journal.
   //
   // Deletes the storage, not the object. Returns true or throws.
   virtual bool DelJournal(JrnlPersistenceProvider* provider);
   virtual void EndJournal(Logger* logger, JrnlPersistenceProvider* provider, bool success);
   virtual void InsertUndo(Logger* logger, JrnlPersistenceProvider* provider,
                           EntryInsertionResult& result);

   JrnlHeader PersistenceRecordToHeader(PersistenceRecord& record) const;
   // The caller's first Ref owns the entry.
   BaseJrnlEntry* PersistenceRecordToEntry(PersistenceRecord& record) const;

   // They throw for a code that is, or isn't, in the map.
   static void RegisterEntryCreator(EntryCreatorMap* map, int op, EntryCreator f);
   static void UnregisterEntryCreator(EntryCreatorMap* map, int op);
   // The entries that every kind understands: begin, end and undo.
   static void BaseJrnlRegisterEntryCreators(EntryCreatorMap* map);
   static void BaseJrnlUnregisterEntryCreators(EntryCreatorMap* map);

   // The journal of this id that a Ref of this process holds; else empty. Any thread, while
   // journaling is initialised.
   static void GetInt(std::string const& jrnlId, Ref<BaseJournal>& jrnl);

protected:
   ~BaseJournal() = default;
};

}
