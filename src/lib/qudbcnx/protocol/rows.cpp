/*
 * Turns typed values into the strings of a section and back. Writer and reader both keep their
 * first failure and then skip all further pipe calls, so callers can chain steps and look at the
 * result once. Both also remember the previous row's path, from which the next one is rebuilt, so
 * paths must be read in the order they were written. What comes from a peer is checked for syntax,
 * range and length before use.
 */
#include "lib/qudbcnx/protocol/rows.h"

#include <algorithm>
#include <charconv>

#include "lib/misc/heapText.h"

namespace Tavrik::Qudb {

namespace {

constexpr std::string_view kRowEnd = "\n";

template <class T>
std::optional<T> Parse(std::string_view text, int base) {
   T number;
   auto const [end, error] = std::from_chars(text.begin(), text.end(), number, base);
   // All of the text must be used up: "12x", "" and a number too large for T give null.
   return error == std::errc() && end == text.end() ? std::optional(number) : std::nullopt;
}

struct Digits {
   // The last byte stays 0 as the terminator. The longest texts are 16 hex digits and
   // "-2147483648".
   Digits(auto number, int base) { std::to_chars(text, text + sizeof text - 1, number, base); }
   char text[24] = {};
};

}

std::optional<int> ParseNumber(std::string_view text) {
   return Parse<int>(text, 10);
}

bool ResolveBelow(char const* base, char const* given, char* out) {
   // The empty path stands for `base` itself.
   if (!*given) return Join(out, base);
   if (QudbUtil_GetAbsPath(base, given, out) < 0 || !StartsWith(out, base)) return false;
   return !std::strstr(out, "//") && !std::strstr(out, "/../");
}

RowWriter::RowWriter(IQudbPipe2* pipe, char const* name, char const* argument)
   : _pipe(pipe), _result(pipe ? QUDB_S_OK : QUDB_E_PIPE_BROKEN) {
   Text(name);
   if (argument) Text(argument);
   EndRow();
}

RowWriter& RowWriter::Text(char const* text) {
   // WriteStr may return a positive value for success, which is cut to 0 because the next call
   // goes on only at exactly 0.
   if (_result == QUDB_S_OK) _result = std::min<int>(_pipe->WriteStr(_pipe, text), QUDB_S_OK);
   return *this;
}

RowWriter& RowWriter::Number(int number) {
   return Text(Digits(number, 10).text);
}

RowWriter& RowWriter::Seq(uint64_t seq) {
   return Text(Digits(seq, 16).text);
}

RowWriter& RowWriter::Path(std::string_view relative) {
   // After "a/bc", the path "a/bd" shares 3 bytes and is sent as 3 and "d". The NUL of `_previous`
   // ends the comparison at the latest.
   size_t shared = 0;
   while (shared < relative.size() && relative[shared] == _previous[shared]) ++shared;
   // Joined before writing, as the rest is sent from `_previous`, which ends in a NUL where a
   // string_view need not.
   Join(_previous, relative);
   return Number(int(shared)).Text(_previous + shared);
}

// Text already uses `_pipe` and `_result`, so these must stay declared before `_name`.
RowReader::RowReader(IQudbPipe2* pipe)
   : _pipe(pipe), _result(pipe ? QUDB_S_OK : QUDB_E_PIPE_BROKEN), _name(Text(64)) {
   // A row end in second place means that there is no argument.
   if (std::string second = Text(kMaxText); second != kRowEnd) {
      _argument = std::move(second);
      SkipRestOfRow();
   }
}

int RowReader::Fail(int code) {
   if (_result == QUDB_S_OK) _result = code;
   return _result;
}

// A section lies within what has arrived whole.
bool RowReader::Check(int pipeResult) {
   if (pipeResult >= 0) return true;
   // Running out of strings is thus a malformed section, not a reason to wait.
   Fail(pipeResult == QUDB_E_PIPE_WOULD_BLOCK ? QUDB_E_PIPE_BAD_TOKEN : pipeResult);
   return false;
}

bool RowReader::Read(char* buffer, size_t size) {
   return _result == QUDB_S_OK && Check(_pipe->ReadStr(_pipe, buffer, size));
}

std::string RowReader::Text(size_t limit) {
   char text[kMaxText + 1];
   // The limit excludes the NUL and is capped at kMaxText. After a failure the text is empty too,
   // so only the result tells them apart.
   return Read(text, std::min(limit, kMaxText) + 1) ? text : "";
}

std::string RowReader::AnyText() {
   if (_result < 0) return "";
   char shortText[kMaxText];
   int const result = _pipe->ReadStr(_pipe, shortText, sizeof shortText);
   // A string that didn't fit is still unread, so the pool can fetch it below.
   if (result != QUDB_E_BUFFER_TOO_SMALL) return Check(result) ? shortText : "";

   MemPool heap;
   MemPool_InitOnStdHeap(&heap);
   char* text = nullptr;
   Check(_pipe->AllocReadStr(_pipe, &heap, &text));
   // The temporary lives until the returned string has copied the text.
   return text ? Lib::HeapText(text).get() : "";
}

std::optional<std::string> RowReader::NextRow(size_t limit) {
   std::string first = Text(limit);
   if (_result < 0 || first == kRowEnd) return std::nullopt;
   return first;
}

int RowReader::Number(std::string_view text, int min, int max) {
   auto const number = ParseNumber(text);
   if (number && *number >= min && *number <= max) return *number;
   Fail(QUDB_E_PIPE_BAD_TOKEN);
   // Even a failure returns a number within the range.
   return min;
}

uint64_t RowReader::Seq() {
   auto const seq = Parse<uint64_t>(Text(64), 16);
   if (!seq) Fail(QUDB_E_PIPE_BAD_TOKEN);
   return seq.value_or(0);
}

char const* RowReader::Path() {
   size_t const shared = Number(Text(10), 0);
   // Both checks come before `shared` is used as an offset. In the first row the previous path is
   // empty, so only 0 passes.
   if (shared >= QUDB_MAX_PATH) Fail(QUDB_E_BUFFER_TOO_SMALL);
   if (shared > std::strlen(_path)) Fail(QUDB_E_PIPE_BAD_TOKEN);
   if (_result == QUDB_S_OK) Read(_path + shared, sizeof _path - shared);
   return _path;
}

bool RowReader::Resolve(char const* base, char* out) {
   if (_result == QUDB_S_OK && !ResolveBelow(base, _path, out)) Fail(QUDB_E_BAD_PATH);
   return _result == QUDB_S_OK;
}

int RowReader::EndRow() {
   return AnyText() == kRowEnd ? _result : Fail(QUDB_E_PIPE_BAD_TOKEN);
}

int RowReader::SkipRestOfRow() {
   // Can't loop forever: a missing row end runs into the end of the message, which is a failure.
   while (_result == QUDB_S_OK && AnyText() != kRowEnd) {
   }
   return _result;
}

}
