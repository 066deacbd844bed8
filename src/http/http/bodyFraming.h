#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "http/http/headFraming.h"

namespace Tavrik::Http {

// Finds the end of a message's body, and its data between the chunk lines, for server, client and
// proxy alike. It is given the bytes behind the head, in pieces of any size. It does no I/O and
// throws nothing.
class BodyFraming {
public:
   // For those who read a body to its end, and don't only pass it on.
   static constexpr size_t kMaxTrailer = 10240;

   struct Rules {
      size_t maxSizeLine;              // with its line end
      size_t maxTrailer = SIZE_MAX;    // all its lines
      size_t maxSizeWidth = SIZE_MAX;  // the digits of a size and the character behind them
      // Blanks and tabs before a size, and a tab behind it.
      bool allowsPadding = false;
      // Other line ends than CR LF are no fault; they only make the body ambiguous.
      bool toleratesLineEnds = false;
   };

   enum class Fault {
      None,
      SizeMissing,    // a blank, ";" or the line's end where the size should begin
      SizeMalformed,  // any other character that has no place in a size
      SizeTooLarge,   // beyond 63 bits, or too wide
      SizeLineTooLong,
      SizeLineEnd,  // a bare CR or LF
      DataEnd,      // anything but CR LF behind a chunk's data
      TrailerTooLong,
      TrailerLineEnd  // a bare CR or LF
   };

   // A new one has ended. `rules` must outlive it.
   explicit BodyFraming(Rules const& rules) : _rules(&rules) {}

   void StartSized(int64_t length);
   void StartChunked();
   // All is data; the user knows when the stream ends.
   void StartUntilClose();
   // Chunks, else the length, else no body.
   void StartRequest(HeadFraming const& head);
   // No body for 1xx, 204, 304 and the answer to HEAD; else chunks, the length, or until the close.
   void StartResponse(HeadFraming const& head, bool answersHead);

   bool IsChunked() const { return _kind == Kind::Chunked; }
   bool RunsUntilClose() const { return _kind == Kind::UntilClose; }

   // Where the next byte falls.
   enum class Part { Data, DataEnd, Size, Extension, Trailer, Ended, Failed };
   Part GetPart() const { return _part; }
   bool HasEnded() const { return _part == Part::Ended; }
   bool HasFailed() const { return _part == Part::Failed; }
   Fault GetFault() const { return _fault; }
   // The character at which it failed.
   char GetFaultyCharacter() const { return _previous; }

   // The bytes of data that come next; 0 at a chunk line and at the end.
   int64_t GetDataLeft() const { return _dataLeft; }
   // They have been taken.
   void TakeData(int64_t count);
   // Takes the chunk lines and the trailer that `input` starts with, up to the next data, the end
   // or a fault. Returns their size.
   size_t TakeFraming(std::string_view input);
   // Takes data and lines alike, up to the end or a fault. Returns their size.
   size_t Skip(std::string_view input);

   // Whether everybody finds the same end. A proxy in front of us that is stricter or more generous
   // must not take part of the body for the next request, or the other way round. The body of an
   // unclear head is ambiguous from its start.
   bool IsUnambiguous() const { return _isUnambiguous; }
   void SetAmbiguous() { _isUnambiguous = false; }

private:
   enum class Kind { Sized, Chunked, UntilClose };

   void Start(Kind kind, Part part, int64_t dataLeft);
   void Enter(Part part);
   void Fail(Fault fault);
   bool Expect(bool strict, Fault fault);
   void Take(char c);
   void TakeDataEnd(char c);
   void TakeSize(char c);
   void TakeExtension(char c);
   void TakeTrailer(char c);

   Rules const* _rules;
   Kind _kind = Kind::Sized;
   Part _part = Part::Ended;
   Fault _fault = Fault::None;
   bool _isUnambiguous = true;
   int64_t _dataLeft = 0;

   // Of the current chunk line or trailer.
   uint64_t _taken = 0;
   int64_t _chunkSize = 0;
   bool _lineIsEmpty = true;
   char _previous = 0;
};

}
