#pragma once

#include <climits>
#include <optional>
#include <string>
#include <string_view>

#include <tavrik/lib/qudb/pipe.h>

#include "lib/qudb/paths/paths.h"

// What peers say is made of sections: a header row, data rows, and an empty row. A row is strings
// and then "\n". A value may be that very text, so rows are read by position. A path in a row is
// the number of bytes that it shares with the previous row's, and the rest.
//
// A reader or writer serves one section. After its first failure it does nothing more.
namespace Tavrik::Qudb {

// Null unless all of the text is a decimal number.
std::optional<int> ParseNumber(std::string_view text);

// The path that `given` names, if that is `base` or lies below it and has no empty or ".." part.
bool ResolveBelow(char const* base, char const* given, char* out);

class RowWriter {
public:
   // Writes the header. Without a pipe the result is QUDB_E_PIPE_BROKEN.
   RowWriter(IQudbPipe2* pipe, char const* name, char const* argument = nullptr);

   RowWriter& Text(char const* text);
   RowWriter& Number(int number);
   RowWriter& Seq(uint64_t seq);
   RowWriter& Path(std::string_view relative);
   RowWriter& EndRow() { return Text("\n"); }

   // 0 or the first failure.
   int EndSection() { return EndRow()._result; }

private:
   IQudbPipe2* const _pipe;
   int _result;
   PathBuffer _previous = "";
};

class RowReader {
public:
   static constexpr size_t kMaxText = 256;

   // Reads the header.
   explicit RowReader(IQudbPipe2* pipe);

   std::string const& Name() const { return _name; }
   std::string const& Argument() const { return _argument; }

   // 0 or the first failure: the pipe's, QUDB_E_BUFFER_TOO_SMALL for a text above its limit,
   // QUDB_E_BAD_PATH, or QUDB_E_PIPE_BAD_TOKEN.
   int Result() const { return _result; }

   // The first string of the next row; null at the end of the section, and after a failure.
   std::optional<std::string> NextRow(size_t limit);

   std::string Text(size_t limit);
   std::string AnyText();
   int Number(int min = INT_MIN, int max = INT_MAX) { return Number(Text(64), min, max); }
   int Number(std::string_view text, int min = INT_MIN, int max = INT_MAX);
   uint64_t Seq();
   // The row's own path, which is relative.
   char const* Path();
   // Where that path leads from `base`: there or below it.
   bool Resolve(char const* base, char* out);

   // These two return the result.
   int EndRow();
   int SkipRestOfRow();

   int Fail(int code);

private:
   bool Read(char* buffer, size_t size);
   bool Check(int pipeResult);

   IQudbPipe2* const _pipe;
   int _result;
   std::string _name;
   std::string _argument;
   char _path[QUDB_MAX_PATH + 1] = "";
};

}
