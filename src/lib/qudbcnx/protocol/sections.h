#pragma once

#include <functional>
#include <set>
#include <vector>

#include "lib/qudb/database/database.h"
#include "lib/qudb/database/updateList.h"
#include "lib/qudbcnx/protocol/rows.h"

// What the rows of each section hold. Writers only append to the pipe's output. Readers begin
// behind the header and end behind the section.
namespace Tavrik::Qudb {

enum Section : unsigned {
   kNoSection = 0,
   kPublish = 0x01,    // ends the answer to SUBSCRIBE
   kSubscribe = 0x02,  // paths
   kSchema = 0x04,     // the nodes below the header's path
   kTuples = 0x08,     // updates below the header's path
   kStatus = 0x10,     // a result, in the header
   kEnd = 0x20,        // paths whose subscriptions end
   kVersion = 0x80,
};

Section SectionNamed(std::string_view name);

inline constexpr int kLowestVersion = 1;
inline constexpr int kHighestVersion = 2;
inline constexpr size_t kMaxSubscriptions = 4096;

// -1 for what is no number.
struct Versions {
   int lowest;
   int highest;
};

int QudbCnxSendVersion(IQudbPipe2* pipe);
int ReadVersions(RowReader& reader, Versions& versions);

int QudbCnxSendStatus(IQudbPipe2* pipe, int code);

// SUBSCRIBE and END. Reading makes the paths canonical, and gives QUDB_E_NO_MEMORY for more than a
// connection can have.
using PathSet = std::set<std::string>;
int SendPaths(IQudbPipe2* pipe, char const* section, std::vector<std::string> const& paths);
int ReadPaths(RowReader& reader, PathSet& paths);

// Under the database's lock.
int QudbCnxSendSchema(IQudbPipe2* pipe, QudbDb* db, char const* path);
// `take` finds the row's path in the reader; its first failure ends the section.
int ReadSchema(RowReader& reader, std::function<int(QudbSchemaInfo const&)> const& take);

void WriteTuple(RowWriter& writer, int action, std::string_view relative, uint64_t seq,
                char const* value);
// Gives the updates, which are of instance paths below `base`, in the order of a commit. `tag` goes
// in front of the names of local-array elements.
// 1 when it has stopped after `maxRows`.
int ReadTuples(RowReader& reader, char const* base, std::string_view tag, UpdateList& updates,
               size_t maxRows = SIZE_MAX);

// The reverse, for a path in which all such names begin with the tag.
std::string_view WithoutTag(std::string_view path, std::string_view tag, char* out);

}
