#pragma once

#include <cstdint>
#include <filesystem>
#include <list>
#include <string>
#include <vector>

#include <tavrik/journal/basicFileOpsJournal.h>

// What the host and those who try it agree on. A call is
//
//    <Note xmlns="urn:tavrik:soak" user="alice" id="17"/>
//
// and leaves its number in a journal, and under /calls/call/#17/id/ in the database.
namespace Soak {

using namespace Tavrik;
using Journal = Service::BasicFileOpsJournal;
using CallId = int64_t;

constexpr char kNamespace[] = "urn:tavrik:soak";
constexpr char kJournalDirectory[] = "data/journal";

inline std::string ElementOf(CallId id) {
   return "/calls/call/#" + std::to_string(id) + '/';
}

inline void InitJournals() {
   if (!Journal::Init(std::filesystem::absolute(kJournalDirectory), Service::GetDefaultLogger()))
      throw Exception("No directory for the journals");
}

inline std::vector<std::string> ListJournals() {
   std::list<std::string> paths;
   Service::JrnlFilePersistenceProvider::GetJournalFiles(kJournalDirectory, paths);
   return {paths.begin(), paths.end()};
}

// A journal as it was when it was read. JrnlException when it can't be.
struct StoredJournal {
   explicit StoredJournal(std::filesystem::path const& path)
      : journal(MakeRef<Journal>(nullptr, path.filename().string())) {
      RefList<Service::BaseJrnlEntry> entries;
      if (!journal->GetJournalAsList(entries)) throw Service::JrnlException("Damaged journal");
      for (auto const& entry : entries) {
         if (auto* const field = dynamic_cast<Service::JrnlLongFieldEntry*>(entry.Get()))
            calls.push_back(field->GetLongValue());
         hasEnded = entry->GetOp() == Service::JrnlEndEntry::kOp;
      }
   }

   Ref<Journal> journal;
   std::vector<CallId> calls;
   bool hasEnded = false;
};

inline Ref<Service::JrnlPersistenceProvider> ProviderOf(Journal& journal) {
   Ref<Service::JrnlPersistenceProvider> provider;
   journal.GetProvider(provider);
   return provider;
}

}
