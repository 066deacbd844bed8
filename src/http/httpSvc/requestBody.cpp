/*
 * Steps through the framing of a body one byte at a time, with _part as its state, so a chunk line
 * may be split anywhere between two calls. After StartSized or StartChunked the caller alternates
 * TakeFraming, which stops where data begins, with TakeData, which is told how much of GetDataLeft
 * was used. Sloppy line ends are accepted but recorded through Expect, and that mark lasts until
 * the next start.
 */
#include "http/httpSvc/requestBody.h"

#include <limits>

#include "http/http/header.h"

namespace Tavrik::Http {

void RequestBody::StartSized(int64_t length) {
   *this = {};
   _dataLeft = length;
   if (length > 0) _part = Part::Data;
}

void RequestBody::StartChunked() {
   *this = {};
   _isChunked = true;
   _part = Part::ChunkSize;
}

void RequestBody::TakeData(int64_t count) {
   _dataLeft -= count;
   if (_dataLeft > 0) return;
   _part = _isChunked ? Part::DataEnd : Part::Ended;
   _taken = 0;
   _previous = 0;
}

void RequestBody::Fail(char const* reason) {
   _part = Part::Malformed;
   _isUnambiguous = false;
   throw MalformedHeaderException(reason);
}

size_t RequestBody::TakeFraming(std::string_view input) {
   if (_part == Part::Malformed) Fail("Malformed body");
   size_t taken = 0;
   while (taken < input.size() && _part != Part::Data && !HasEnded()) Take(input[taken++]);
   return taken;
}

void RequestBody::Take(char c) {
   // Counts bytes, not digits, so endless leading zeros fail too: byte 512 of a chunk line passes,
   // byte 513 throws.
   if (++_taken > (_part == Part::Trailer ? kMaxTrailer : kMaxChunkLine))
      Fail("Chunk line or trailer too long");
   switch (_part) {
      case Part::DataEnd:
         // CR LF. Other line breaks, more of them or none are understood too.
         if (c == '\r' || c == '\n') {
            Expect(c == (_taken == 1 ? '\r' : '\n') && _taken <= 2);
            break;
         }
         // After a proper CR LF this is the third byte. It already belongs to the size line, so
         // the count restarts at 1.
         Expect(_taken == 3);
         _part = Part::ChunkSize;
         _taken = 1;
         [[fallthrough]];
      case Part::ChunkSize:
         TakeSizeDigit(c);
         break;
      case Part::ChunkExtension:
         if (c == '\n') {
            Expect(_previous == '\r');
            EndChunkLine();
         } else {
            Expect(_previous != '\r');
         }
         break;
      case Part::Trailer:
         TakeTrailer(c);
         break;
      default:
         break;
   }
   _previous = c;
}

static int HexDigit(char c) {
   if (c >= '0' && c <= '9') return c - '0';
   if (c >= 'a' && c <= 'f') return c - 'a' + 10;
   if (c >= 'A' && c <= 'F') return c - 'A' + 10;
   return -1;
}

void RequestBody::TakeSizeDigit(char c) {
   if (int const digit = HexDigit(c); digit >= 0) {
      // The largest size that can take another digit is 2^59 - 1, which grows to 2^63 - 1 at most.
      if (_chunkSize > std::numeric_limits<int64_t>::max() >> 4) Fail("Chunk too large");
      _chunkSize = _chunkSize << 4 | digit;
      _digits++;
      return;
   }
   if (_digits == 0 || (c != ' ' && c != ';' && c != '\r' && c != '\n'))
      Fail("Malformed chunk size");
   // A blank or a bare LF behind the digits is accepted, but makes the end ambiguous.
   Expect(c == ';' || c == '\r');
   _part = Part::ChunkExtension;
   if (c == '\n') EndChunkLine();
}

void RequestBody::EndChunkLine() {
   _dataLeft = _chunkSize;
   // Size 0 marks the last chunk. As _lineIsEmpty starts out true, a CR LF right behind it ends
   // the body.
   _part = _chunkSize > 0 ? Part::Data : Part::Trailer;
   _taken = 0;
   _chunkSize = 0;
   _digits = 0;
   _lineIsEmpty = true;
}

// Fields that nobody wants, up to an empty line.
void RequestBody::TakeTrailer(char c) {
   if (c == '\n') {
      Expect(_previous == '\r');
      if (_lineIsEmpty) _part = Part::Ended;
      _lineIsEmpty = true;
   } else {
      Expect(_previous != '\r');
      if (c != '\r') _lineIsEmpty = false;
   }
}

}
