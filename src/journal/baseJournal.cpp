#include <tavrik/journal/baseJournal.h>

#include <algorithm>

#include <tavrik/assert.h>
#include <tavrik/formatter.h>
#include <tavrik/system/guard.h>

#include "journal/journalBase.h"
#include "journal/recordBytes.h"

namespace Tavrik::Service {

JournalRegistry& JournalRegistry::Get() {
   static JournalRegistry& registry = *new JournalRegistry;
   return registry;
}

void BaseJournal::GetInt(std::string const& jrnlId, Ref<BaseJournal>& jrnl) {
   JournalRegistry& registry = JournalRegistry::Get();
   TAVRIK_ASSERT(registry.isInitialized);
   Ref<BaseJournal> found;
   {
      System::Guard guard(registry._jrnlMapMutex);
      auto const entry = registry._jrnlMap.find(jrnlId);
      if (entry != registry._jrnlMap.end() && entry->second.references->Read() > 0)
         found.Reset(entry->second.journal);
   }
   jrnl.Swap(found);
}

void AppendEntry(JrnlPersistenceProvider& provider, BaseJrnlEntry& entry, size_t textSize,
                 size_t limit) {
   constexpr size_t kMostBesideTexts = 32;
   std::string record(std::min(limit, kMostBesideTexts + textSize), '\0');
   unsigned used = RecordWriter(record.data(), record.size()).Number<int32_t>(entry.GetOp()).Used();
   used += entry.Serialize(record.data() + used, record.size() - used);
   provider.WriteRecord(record.data(), used);
}

void BaseJournal::EndJournal(Logger* logger, JrnlPersistenceProvider* provider, bool success) {
   JrnlEndEntry entry(logger);
   entry._success = success;
   AppendEntry(*provider, entry);
}

void BaseJournal::InsertUndo(Logger* logger, JrnlPersistenceProvider* provider,
                             EntryInsertionResult& result) {
   JrnlUndoFormerEntry entry(logger);
   entry._formerIndex = result.index;
   AppendEntry(*provider, entry);
}

bool BaseJournal::DelJournal(JrnlPersistenceProvider* provider) {
   TAVRIK_ASSERT(provider);
   if (!provider->DeleteJournal()) throw JrnlException("Failed to delete the journal");
   return true;
}

JrnlHeader BaseJournal::PersistenceRecordToHeader(PersistenceRecord& record) const {
   JrnlHeader header;
   header.Deserialize(record._data.get(), record._dataLen);
   return header;
}

BaseJrnlEntry* BaseJournal::PersistenceRecordToEntry(PersistenceRecord& record) const {
   if (!record._data || record._dataLen < sizeof(int32_t))
      throw JrnlException("Buffer size is too small to have an entry");
   RecordReader in(record._data.get(), record._dataLen);
   EntryCreatorMap const* const creators = GetEntryCreatorMap();
   TAVRIK_ASSERT(creators);
   auto const creator = creators->find(in.Number<int32_t>());
   if (creator == creators->end())
      throw JrnlException("Unknown operation type is encountered. Cannot create entry");
   BaseJrnlEntry* const entry =
      creator->second(GetLogger().Get(), record._data.get() + in.Used(), in.Left());
   TAVRIK_ASSERT(entry);
   return entry;
}

void BaseJournal::RegisterEntryCreator(EntryCreatorMap* map, int op, EntryCreator f) {
   TAVRIK_ASSERT(map && f);
   if (map->emplace(op, f).second) return;
   throw JrnlException(MessageFormatter::ASPrint(
      "An object creator has already been registered for this operation (OP: %1 SIZE: %2)", op,
      map->size()));
}

void BaseJournal::UnregisterEntryCreator(EntryCreatorMap* map, int op) {
   TAVRIK_ASSERT(map);
   if (map->erase(op) == 0) throw JrnlException("Trying to unregister an unexisting entry creator");
}

void BaseJournal::BaseJrnlRegisterEntryCreators(EntryCreatorMap* map) {
   RegisterEntryCreator(map, JrnlUndoFormerEntry::kOp, JrnlUndoFormerEntry::CreateObject);
   RegisterEntryCreator(map, JrnlBeginEntry::kOp, JrnlBeginEntry::CreateObject);
   RegisterEntryCreator(map, JrnlEndEntry::kOp, JrnlEndEntry::CreateObject);
}

void BaseJournal::BaseJrnlUnregisterEntryCreators(EntryCreatorMap* map) {
   for (int op : {JrnlUndoFormerEntry::kOp, JrnlBeginEntry::kOp, JrnlEndEntry::kOp})
      UnregisterEntryCreator(map, op);
}

}
