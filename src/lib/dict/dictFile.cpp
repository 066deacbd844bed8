/*
 * Loads dictionary files and texts, and writes them back with their layout kept. DictReader turns
 * definitions into entries and also records lines in the dictionary's list, with a pointer to the
 * entry a line defines or null for comments and repeated names. DictWriter walks that list once,
 * copying old lines and then adding entries that have none. When the dictionary holds a key safe,
 * Dictionary_Write makes a clear part followed by an encrypted part, otherwise plain text.
 */
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>

#include <tavrik/lib/err.h>
#include <tavrik/lib/log.h>
#include <tavrik/lib/msg.h>
#include <tavrik/lib/stdIo.h>

#include "lib/dict/dictLine.h"
#include "lib/dict/dictionary.h"
#include "lib/dict/savedFile.h"
#include "lib/misc/heapText.h"

using namespace Tavrik::Lib;

namespace {

Secret LineFor(DictEntry const& entry) {
   // FileText gives the value as a file spells it, and DefinitionLine quotes and escapes it: a
   // true Bool named a becomes a = "TRUE".
   return DefinitionLine(entry.name, entry.value.FileText().View());
}

std::string_view TakeLine(std::string_view& text) {
   std::string_view const line = text.substr(0, text.find('\n'));
   // The newline goes too: "a\nb" yields "a" and leaves "b". A last line without a newline would
   // ask for one byte too many, which min prevents.
   text.remove_prefix(std::min(line.size() + 1, text.size()));
   return line;
}

// Reads the lines of one file or text into a dictionary.
class DictReader {
public:
   DictReader(Dictionary& dict, char const* sourceName, int level)
      : _dict(dict), _sourceName(sourceName), _level(level) {}

   // False when a read error or a broken line ends the reading early, or when a name is defined
   // twice.
   bool ReadStream(FILE* stream);
   // Skips what is no definition. False when there is such a line or a name is defined twice.
   bool ReadText(std::string_view text);
   // Reads on after a broken line.
   void ReadDecrypted(std::string_view text);

private:
   // False, with a message, when the line is neither a definition nor a comment.
   bool AddLine(std::string_view line);
   // False when the line is no definition.
   bool AddDefinition(std::string_view line);

   Dictionary& _dict;
   char const* _sourceName;
   int _level;
   // AddDefinition counts a line before it parses it, so messages number lines from 1.
   int _lineNumber = 0;
   // Once false it stays false, while the reading goes on.
   bool _complete = true;
};

bool DictReader::ReadStream(FILE* stream) {
   for (;;) {
      char* text;
      size_t length;
      // Status 1 is the end of the stream and 0 a read error; otherwise text is a new buffer with
      // one line of the given length.
      int const status = StdIO_ReadNextLine(stream, &text, 0, &length);
      if (status == 1) return _complete;
      if (status == 0) {
         Msg_Append("@&!*@*@(msg.dictionary.read.readError)File \"%s\" line %d: %s.\n", _sourceName,
                    _lineNumber, Err_ErrString());
         return false;
      }
      // Owns the buffer for this pass, so it is released on the early return below as well.
      HeapText const owned(text);
      if (!AddLine({text, length})) return false;
   }
}

bool DictReader::ReadText(std::string_view text) {
   while (!text.empty()) {
      std::string_view line = TakeLine(text);
      // Without this, a = 1 with a Windows line end would get a carriage return in its value, and
      // a quoted value would be no definition at all, because only blanks and a comment may follow
      // the closing quote.
      if (line.ends_with('\r')) line.remove_suffix(1);
      // Comments and blank lines are no definitions either: they make the result false and don't
      // enter the list of lines.
      if (!AddDefinition(line)) _complete = false;
   }
   return _complete;
}

void DictReader::ReadDecrypted(std::string_view text) {
   while (!text.empty()) {
      std::string_view const line = TakeLine(text);
      auto const definition = ParseDefinition(line);
      DictEntry* entry = definition ? _dict.Find(std::string(definition->name).c_str()) : nullptr;
      // A marked entry was set by the program and keeps its value; the decrypted line only gives
      // it a place. With first marked as "2", a decrypted first = 1 is recorded as first = "2".
      if (entry && entry->IsMarked()) {
         ++_lineNumber;
         // An entry whose clear line survived the unlock is already on the list, and the exchange
         // keeps it from getting a second line.
         if (!std::exchange(entry->onLine, true)) _dict.lines.push_back({LineFor(*entry), entry});
      } else if (AddLine(line)) {
         // A successful AddLine has pushed exactly one line, so back() is that line. The flag
         // later keeps comments out of the clear part.
         _dict.lines.back().wasEncrypted = true;
      }
   }
}

bool DictReader::AddLine(std::string_view line) {
   // Must come first even for comments, because it also advances the line number.
   if (AddDefinition(line)) return true;
   if (!IsComment(line)) {
      Msg_Append("@&!*@*@(msg.dictionary.read.syntaxError)File \"%s\" line %d: Syntax error.\n",
                 _sourceName, _lineNumber);
      return false;
   }
   _dict.lines.push_back({Secret(line)});
   return true;
}

bool DictReader::AddDefinition(std::string_view line) {
   ++_lineNumber;
   auto const definition = ParseDefinition(line);
   if (!definition) return false;
   std::string const name(definition->name);
   DictEntry* entry = nullptr;
   // The first definition wins. The repeated line is still recorded, without an entry, so that
   // writing copies it unchanged.
   if (_dict.Find(name.c_str())) {
      Msg_Append(
         "@&!*@*@(msg.dictionary.alreadyDefined)File \"%s\" line %d: Variable `%s' is already "
         "defined.\n",
         _sourceName, _lineNumber, name.c_str());
      _complete = false;
   } else {
      // The value is stored as DictAny text, since a line doesn't tell its type.
      entry = &_dict.Add(name.c_str(), DictValue(DictAny, definition->value.c_str()), _level);
      entry->onLine = true;
   }
   _dict.lines.push_back({Secret(line), entry});
   return true;
}

struct CloseStream {
   void operator()(FILE* stream) const {
      // Standard input belongs to the process and stays open for other readers.
      if (stream != stdin) fclose(stream);
   }
};
using Stream = std::unique_ptr<FILE, CloseStream>;

// Empty, with a message, when the path can't be read.
Stream Open(char const* path) {
   struct stat status;
   if (stat(path, &status) != 0) {
      Msg_Append(
         "@&!*@*@(msg.dictionary.load.statFailed)Unable to get information about file \"%s\": "
         "%s.\n",
         path, Err_ErrString());
      return {};
   }
   // Checked before opening, because fopen can open a directory for reading on Unix, and the error
   // would only show at the first read.
   if (S_ISDIR(status.st_mode)) {
      Msg_Append("@&!*@*@(msg.dictionary.load.isDirectory)\"%s\" is a directory.\n", path);
      return {};
   }
   // The "e" closes the descriptor on exec, so child programs don't inherit it.
   Stream stream(fopen(path, "re"));
   if (!stream) {
      Msg_Append("@&!*@*@(msg.dictionary.load.openFailed)Cannot open file \"%s\": %s.\n", path,
                 Err_ErrString());
   }
   return stream;
}

bool DictionaryLoadFile(Dictionary* dict, char const* path, int level, bool append) {
   bool const isStdin = path && strcmp(path, "-") == 0;
   Stream stream;
   if (path) {
      stream = isStdin ? Stream(stdin) : Open(path);
      if (!stream) return false;
   }
   // Comes after the opening, so a path that can't be opened leaves the dictionary as it was. A
   // null path just empties it, or does nothing when appending.
   if (!append) Dictionary_Clear(dict);
   return !path || DictReader(*dict, isStdin ? "<stdin>" : path, level).ReadStream(stream.get());
}

bool IsWritable(DictEntry const& entry) {
   // A name such as "a b" would not parse back, so its entry is left out with a warning and the
   // others are still written.
   if (IsDefinable(entry.name)) return true;
   Warning("Dictionary variable \"%s\" is not saved: no file can hold its name.\n",
           entry.name.c_str());
   return false;
}

// Lines stay as they are unless their value was changed; new values follow them.
class DictWriter {
public:
   // The position moves through the whole writing and is never set back, so a writer is good for
   // one file.
   explicit DictWriter(Dictionary const& dict) : _dict(dict), _next(dict.lines.begin()) {}

   Secret PlainFile();
   // Marked entries are in both parts: the clear one is for reading only. Warns when it fails.
   std::optional<Secret> EncryptedFile();

private:
   bool AtComment() const {
      return _next != _dict.lines.end() && _next->text.View().starts_with('#');
   }
   void WriteRemainingLines();
   void WriteEntries(bool (*wanted)(DictEntry const&));
   // Never empty.
   Secret Finish();

   Dictionary const& _dict;
   std::list<DictLine>::const_iterator _next;
   Secret _text;
   bool _needsGap = false;  // before the next entry
};

Secret DictWriter::PlainFile() {
   for (; AtComment(); ++_next) AppendLine(_next->text.View(), _text);
   if (_next == _dict.lines.end()) WriteEntries([](DictEntry const& e) { return e.header; });
   WriteRemainingLines();
   WriteEntries([](DictEntry const& e) { return e.IsNew() && !e.header; });
   return Finish();
}

std::optional<Secret> DictWriter::EncryptedFile() {
   // A comment isn't given away because the lines before it were removed.
   for (; AtComment() && !_next->wasEncrypted; ++_next) AppendLine(_next->text.View(), _text);
   // Header entries come first, then the other clear ones; the second condition excludes the first
   // group, so no entry is written twice here.
   WriteEntries([](DictEntry const& e) { return e.header; });
   WriteEntries([](DictEntry const& e) { return e.clearText && !e.header; });
   // What was collected so far is the clear part. The text starts anew for the part to be
   // encrypted.
   Secret file = std::exchange(_text, {});

   WriteRemainingLines();
   WriteEntries([](DictEntry const& e) { return e.IsNew(); });
   // Finish supplies at least a newline, so there is something to encrypt even without entries. On
   // failure the partly built file is dropped.
   if (!DictionaryEncryptData(_dict.keys, Finish().View(), file)) return {};
   return file;
}

void DictWriter::WriteRemainingLines() {
   for (; _next != _dict.lines.end(); ++_next) {
      DictEntry const* entry = _next->entry;
      // Only a changed value at the explicit level rewrites its line, which loses the line's own
      // spacing and trailing comment. Other lines are copied byte for byte.
      bool const changed = entry && entry->modified && entry->level == DictExplicit;
      AppendLine(changed ? LineFor(*entry).View() : _next->text.View(), _text);
      // The last line decides: entries that follow are set off by a blank line unless the text
      // already ends with one.
      _needsGap = !_next->text.empty();
   }
}

void DictWriter::WriteEntries(bool (*wanted)(DictEntry const&)) {
   for (DictEntry const& entry : _dict.entries) {
      if (!wanted(entry) || !IsWritable(entry)) continue;
      // The exchange puts the gap before the first entry only, and not at all if none is written.
      if (std::exchange(_needsGap, false)) AppendLine("", _text);
      AppendLine(LineFor(entry).View(), _text);
   }
}

Secret DictWriter::Finish() {
   if (_text.empty()) AppendLine("", _text);
   return std::move(_text);
}

// The formats take the path first and the error text second, the order in which Dictionary_Write
// passes them.
char const* Describe(SaveStep step) {
   switch (step) {
      case SaveStep::Open:
         return "@&!*@*@(msg.dictionary.open)Cannot open configuration file \"%s\": %s.\n";
      case SaveStep::Write:
         return "@&!*@*@(msg.dictionary.write)Error writing to configuration file \"%s\": %s.\n";
      case SaveStep::Close:
         return "@&!*@*@(msg.dictionary.close)Error closing configuration file \"%s\": %s.\n";
   }
   NotReached();
}

}

void Tavrik::Lib::ReadDecrypted(Dictionary& dict, std::string_view text, int level) {
   DictReader(dict, "<encrypted>", level).ReadDecrypted(text);
}

Bool Dictionary_Load(Dictionary* dict, char const* path, int level) {
   return DictionaryLoadFile(dict, path, level, false);
}

Bool Dictionary_Append(Dictionary* dict, char const* path, int level) {
   return DictionaryLoadFile(dict, path, level, true);
}

Bool Dictionary_LoadFromBuffer(Dictionary* dict, char const* text, int level, Bool append) {
   // Null text without append leaves an empty dictionary and counts as success.
   if (!append) Dictionary_Clear(dict);
   return !text || DictReader(*dict, "<text>", level).ReadText(text);
}

Bool Dictionary_Write(Dictionary* dict, char const* path) {
   DictWriter writer(*dict);
   // The content is complete before the file is touched, so failed encryption leaves the old file
   // in place.
   auto const content = dict->keys.safe ? writer.EncryptedFile() : writer.PlainFile();
   if (!content) return false;
   auto const failure = SaveFile(path, content->View());
   if (!failure) return true;
   Msg_Append(Describe(failure->step), path, Err_Errno2String(failure->error));
   return false;
}

void Dictionary_SetFileHeader(char const* const* headerLines, Dictionary* dict) {
   AssertBug(dict, 0);
   std::list<DictLine> header;
   for (; *headerLines; ++headerLines) header.push_back({Secret(*headerLines)});
   auto const sameText = [](DictLine const& a, DictLine const& b) {
      return a.text.View() == b.text.View();
   };
   // The header counts as present only if the first lines equal it one by one. Otherwise all of it
   // goes in front and the old lines stay: header A, B before lines A, C gives A, B, A, C.
   auto const [missing, line] =
      std::mismatch(header.begin(), header.end(), dict->lines.begin(), dict->lines.end(), sameText);
   if (missing != header.end()) dict->lines.splice(dict->lines.begin(), header);
}
