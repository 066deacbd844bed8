#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace Tavrik::Http {

// Finds the end of a request's body, and its data between the chunk lines. It is given the bytes
// behind the head, in pieces of any size, and does no I/O.
class RequestBody {
public:
   static constexpr size_t kMaxChunkLine = 512;
   static constexpr size_t kMaxTrailer = 10240;

   // A new one has ended.
   void StartSized(int64_t length);
   void StartChunked();

   bool HasEnded() const { return _part == Part::Ended; }
   // The bytes of data that come next; 0 at a chunk line and at the end.
   int64_t GetDataLeft() const { return _dataLeft; }
   // They have been taken.
   void TakeData(int64_t count);

   // Takes the chunk lines and the trailer that `input` starts with, up to the next data or the
   // end. Returns their size. Throws MalformedHeaderException when they are none or too long, and
   // from then on.
   size_t TakeFraming(std::string_view input);

   // Whether everybody finds the same end. A proxy in front of us that is stricter or more generous
   // must not take part of the body for the next request, or the other way round.
   bool IsUnambiguous() const { return _isUnambiguous; }
   void SetAmbiguous() { _isUnambiguous = false; }

private:
   enum class Part { Data, DataEnd, ChunkSize, ChunkExtension, Trailer, Ended, Malformed };

   [[noreturn]] void Fail(char const* reason);
   void Take(char c);
   void TakeSizeDigit(char c);
   void EndChunkLine();
   void TakeTrailer(char c);
   void Expect(bool strict) { _isUnambiguous = _isUnambiguous && strict; }

   Part _part = Part::Ended;
   bool _isChunked = false;
   bool _isUnambiguous = true;
   int64_t _dataLeft = 0;

   // Of the current chunk line or trailer.
   size_t _taken = 0;
   int64_t _chunkSize = 0;
   int _digits = 0;
   char _previous = 0;
   bool _lineIsEmpty = true;
};

}
