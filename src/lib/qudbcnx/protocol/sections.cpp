/*
 * Writes and reads the sections that peers exchange: versions, status, path lists, schema and
 * tuples. Each reader takes strings in exactly the order in which its writer puts them, so the two
 * must change together. Readers start after the header, which RowReader has consumed, and leave
 * the first failure in the reader. Tuple paths may hold private elements, marked "##", which get a
 * connection's tag on the way in and lose it again through WithoutTag.
 */
#include "lib/qudbcnx/protocol/sections.h"

#include <algorithm>
#include <span>

#include "lib/qudb/schema/schema.h"

namespace Tavrik::Qudb {

namespace {

// The result points into `text`, which must outlive it.
char const* NullIfEmpty(std::string const& text) {
   return text.empty() ? nullptr : text.c_str();
}

// False when there is no room: the path would name another connection's element.
bool InsertTag(char* path, std::string_view tag) {
   // With the tag "7:", "/##a/##b" becomes "/##7:a/##7:b". The search resumes behind each inserted
   // tag, so a tag is never searched itself. On failure the path may be partly changed.
   for (char* at = path; !tag.empty() && (at = std::strstr(at, "/##"));) {
      at += 3;
      if (std::strlen(path) + tag.size() >= QUDB_MAX_PATH) return false;
      std::memmove(at + tag.size(), at, std::strlen(at) + 1);
      at += tag.copy(at, tag.size());
   }
   return true;
}

}

Section SectionNamed(std::string_view name) {
   static constexpr std::pair<std::string_view, Section> kNames[] = {
      {"TUPLES", kTuples},       {"STATUS", kStatus}, {"PUBLISH", kPublish}, {"SCHEMA", kSchema},
      {"SUBSCRIBE", kSubscribe}, {"END", kEnd},       {"VERSION", kVersion}};
   for (auto const& [known, section] : kNames) {
      if (name == known) return section;
   }
   return kNoSection;
}

int QudbCnxSendVersion(IQudbPipe2* pipe) {
   RowWriter writer(pipe, "VERSION");
   return writer.Number(kLowestVersion).Number(kHighestVersion).EndRow().EndSection();
}

int ReadVersions(RowReader& reader, Versions& versions) {
   // A text that is no number becomes -1 without failing the reader, so the caller has to judge
   // the versions.
   versions.lowest = ParseNumber(reader.Text(16)).value_or(-1);
   versions.highest = ParseNumber(reader.Text(16)).value_or(-1);
   // Further strings in the row are ignored. The EndRow after it reads the empty row that closes
   // the section.
   reader.SkipRestOfRow();
   return reader.EndRow();
}

int QudbCnxSendStatus(IQudbPipe2* pipe, int code) {
   return RowWriter(pipe, "STATUS", std::to_string(code).c_str()).EndSection();
}

int SendPaths(IQudbPipe2* pipe, char const* section, std::vector<std::string> const& paths) {
   RowWriter writer(pipe, section);
   for (std::string const& path : paths) writer.Text(path.c_str()).EndRow();
   return writer.EndSection();
}

int ReadPaths(RowReader& reader, PathSet& paths) {
   while (auto const given = reader.NextRow(RowReader::kMaxText)) {
      PathBuffer path;
      // ResolveBelow would take the empty text for "/" itself.
      if (given->empty() || !ResolveBelow("/", given->c_str(), path))
         return reader.Fail(QUDB_E_BAD_PATH);
      paths.insert(path);
      // Paths that the set held before the call count too. After a failure it keeps what was
      // added.
      if (paths.size() > kMaxSubscriptions) return reader.Fail(QUDB_E_NO_MEMORY);
      reader.SkipRestOfRow();
   }
   return reader.Result();
}

int QudbCnxSendSchema(IQudbPipe2* pipe, QudbDb* db, char const* path) {
   Pool const pool = PoolOf(db);
   PathBuffer buffer;
   std::string_view const root = QudbGetSchemaPath(path, buffer);
   RowWriter writer(pipe, "SCHEMA", path);
   for (SchemaNode const* node : SchemaOf(db).Within(root.data())) {
      // ReadSchema ignores the "0", but NextRow needs a first string to tell a row from the
      // section's end. Cutting off the root leaves a path relative to it, empty for a node at the
      // root.
      writer.Text("0").Path(SchemaOf(db).PathOf(node) + root.size());
      writer.Number(int(node->flags)).Number(int(node->type));
      for (PoolWord text : {node->defaultValue, node->basePath, node->rootPath, node->xrefTarget})
         writer.Text(pool.Text(text));
      // The count must precede the values, since a value may itself be "\n" and so can't mark the
      // end.
      writer.Number(node->numEnumValues);
      for (PoolWord value : std::span(pool.At<PoolWord>(node->enumValues), node->numEnumValues))
         writer.Text(pool.Text(value));
      writer.EndRow();
   }
   return writer.EndSection();
}

int ReadSchema(RowReader& reader, std::function<int(QudbSchemaInfo const&)> const& take) {
   while (reader.NextRow(16)) {
      reader.Path();
      // Flags travel as int, so a set top bit arrives as a negative number and the conversion
      // restores it. Hence no lower bound here.
      uint32_t const flags = reader.Number();
      uint32_t const type = reader.Number(0);
      std::string const defaultValue = reader.AnyText();
      std::string const basePath = reader.Text(RowReader::kMaxText);
      std::string const rootPath = reader.Text(RowReader::kMaxText);
      std::string const xrefTarget = reader.Text(RowReader::kMaxText);
      int const count = reader.Number(0);
      std::string texts;
      // Checking the result ends the loop when the strings run out, however large a count the peer
      // gave.
      for (int i = 0; i < count && reader.Result() == QUDB_S_OK; ++i)
         (texts += reader.AnyText()) += '\0';
      if (reader.EndRow() < 0) break;

      // Pointers are taken only once `texts` is complete, as appending may move it. For "a" and
      // "bc" the offsets are 0 and 2, and 5 ends the loop. An empty value still has its NUL and so
      // its entry.
      std::vector<char const*> values;
      for (size_t at = 0; at < texts.size(); at = texts.find('\0', at) + 1)
         values.push_back(&texts[at]);
      // The wire can't tell the empty text from none, which these two types refuse.
      bool const needsText = type == QUDB_TYPE_ENUM || type == QUDB_TYPE_BINARY;
      int const result =
         take({flags, type, needsText ? defaultValue.c_str() : NullIfEmpty(defaultValue),
               NullIfEmpty(xrefTarget), values.data(), count, NullIfEmpty(basePath),
               NullIfEmpty(rootPath)});
      // The failure makes the next NextRow return null, which ends the loop.
      if (result < 0) reader.Fail(result);
   }
   return reader.Result();
}

void WriteTuple(RowWriter& writer, int action, std::string_view relative, uint64_t seq,
                char const* value) {
   // A null value is written like an empty one, and ReadTuples returns both as null.
   writer.Number(action).Path(relative).Seq(seq).Text(value).EndRow();
}

// Reads up to `maxRows` rows. QUDB_S_FALSE means that this many were read and the section's end
// hasn't been seen; call again with the same reader, which holds the path that the next row builds
// on. With 2 rows and a limit of 2, the first call gives 1 and the second 0.
int ReadTuples(RowReader& reader, char const* base, std::string_view tag, UpdateList& updates,
               size_t maxRows) {
   for (; maxRows > 0; --maxRows) {
      auto const first = reader.NextRow(16);
      if (!first) break;
      int const action = reader.Number(*first, QUDB_OP_GET, QUDB_OP_UNSET);
      reader.Path();
      uint64_t const seq = reader.Seq();
      std::string const value = reader.AnyText();
      PathBuffer path;
      // The row must be complete and its path lie below `base` before anything is appended. A
      // failure here leaves `maxRows` above 0, so the reader's result is returned.
      if (reader.EndRow() < 0 || !reader.Resolve(base, path)) break;
      // Tagged only after resolving, on a copy: the reader's own path must stay as the peer sent
      // it for the next row to share.
      if (!QudbIsInstancePath(path) || !InsertTag(path, tag)) return reader.Fail(QUDB_E_BAD_PATH);
      if (!updates.Append(action, path, seq, NullIfEmpty(value)))
         return reader.Fail(QUDB_E_NO_MEMORY);
   }
   updates.OrderForCommit();
   return maxRows == 0 ? QUDB_S_FALSE : reader.Result();
}

std::string_view WithoutTag(std::string_view path, std::string_view tag, char* out) {
   // Such a path is returned as it is and `out` stays untouched, so the result may point into
   // either.
   if (path.find("##") == path.npos) return path;
   char* end = out;
   while (!path.empty()) {
      // The pieces include their separators, so copying them one after another restores the path.
      std::string_view name = CutBehind(path, 0);
      path.remove_prefix(name.size());
      if (name.starts_with("##")) {
         end = std::fill_n(end, 2, '#');
         // Relies on each "##" name carrying the tag: with "7:", "##7:a" becomes "##a".
         name.remove_prefix(2 + tag.size());
      }
      end += name.copy(end, name.size());
   }
   // The text in `out` has no NUL, so only the view tells its length.
   return {out, end};
}

}
