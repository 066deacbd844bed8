#include "http/http/bodyFraming.h"

#include <algorithm>
#include <limits>

namespace Tavrik::Http {

static constexpr int64_t kMaxSize = std::numeric_limits<int64_t>::max();

void BodyFraming::Start(Kind kind, Part part, int64_t dataLeft) {
   *this = BodyFraming(*_rules);
   _kind = kind;
   _part = part;
   _dataLeft = dataLeft;
}

void BodyFraming::StartSized(int64_t length) {
   Start(Kind::Sized, length > 0 ? Part::Data : Part::Ended, std::max<int64_t>(length, 0));
}

void BodyFraming::StartChunked() {
   Start(Kind::Chunked, Part::Size, 0);
}

void BodyFraming::StartUntilClose() {
   Start(Kind::UntilClose, Part::Data, kMaxSize);
}

void BodyFraming::StartRequest(HeadFraming const& head) {
   if (head.IsChunked())
      StartChunked();
   else
      StartSized(head.length);
   if (head.isUnclear) SetAmbiguous();
}

void BodyFraming::StartResponse(HeadFraming const& head, bool answersHead) {
   if (answersHead || head.status / 100 == 1 || head.status == 204 || head.status == 304)
      StartSized(0);
   else if (head.IsChunked())
      StartChunked();
   else if (head.length >= 0)
      StartSized(head.length);
   else
      StartUntilClose();
   if (head.isUnclear) SetAmbiguous();
}

void BodyFraming::TakeData(int64_t count) {
   if (RunsUntilClose() || count == 0) return;
   _dataLeft -= count;
   if (_dataLeft == 0) Enter(IsChunked() ? Part::DataEnd : Part::Ended);
}

size_t BodyFraming::TakeFraming(std::string_view input) {
   size_t taken = 0;
   while (taken < input.size() && _part != Part::Data && !HasEnded() && !HasFailed())
      Take(input[taken++]);
   return taken;
}

size_t BodyFraming::Skip(std::string_view input) {
   size_t taken = 0;
   while (taken < input.size() && !HasEnded() && !HasFailed()) {
      taken += TakeFraming(input.substr(taken));
      size_t const data = std::min<uint64_t>(input.size() - taken, _dataLeft);
      TakeData(data);
      taken += data;
   }
   return taken;
}

void BodyFraming::Enter(Part part) {
   _part = part;
   _taken = 0;
   _chunkSize = 0;
   _lineIsEmpty = true;
}

void BodyFraming::Fail(Fault fault) {
   Enter(Part::Failed);
   _fault = fault;
   _isUnambiguous = false;
}

// False when it has failed.
bool BodyFraming::Expect(bool strict, Fault fault) {
   if (strict) return true;
   _isUnambiguous = false;
   if (!_rules->toleratesLineEnds) Fail(fault);
   return !HasFailed();
}

void BodyFraming::Take(char c) {
   _taken++;
   switch (_part) {
      case Part::DataEnd:
         TakeDataEnd(c);
         break;
      case Part::Size:
         TakeSize(c);
         break;
      case Part::Extension:
         TakeExtension(c);
         break;
      default:
         TakeTrailer(c);
         break;
   }
   _previous = c;
   // What has used up its room and has not ended can only be too long.
   if (_part == Part::Trailer) {
      if (_taken >= _rules->maxTrailer && _rules->maxTrailer != SIZE_MAX)
         Fail(Fault::TrailerTooLong);
   } else if (_taken >= _rules->maxSizeLine) {
      Fail(Fault::SizeLineTooLong);
   }
}

// CR LF. Who is tolerant understands other line breaks too, more of them or none.
void BodyFraming::TakeDataEnd(char c) {
   bool const isLineBreak = c == '\r' || c == '\n';
   bool const isStrict = _taken > 2 ? !isLineBreak : c == (_taken == 1 ? '\r' : '\n');
   if (!Expect(isStrict, Fault::DataEnd)) return;
   if (!isLineBreak) {
      Enter(Part::Size);
      _taken = 1;
      TakeSize(c);
   } else if (c == '\n' && !_rules->toleratesLineEnds) {
      Enter(Part::Size);
   }
}

static int HexDigit(char c) {
   if (c >= '0' && c <= '9') return c - '0';
   if (c >= 'a' && c <= 'f') return c - 'a' + 10;
   if (c >= 'A' && c <= 'F') return c - 'A' + 10;
   return -1;
}

void BodyFraming::TakeSize(char c) {
   if (_taken > _rules->maxSizeWidth) return Fail(Fault::SizeTooLarge);
   if (int const digit = HexDigit(c); digit >= 0) {
      if (_chunkSize > kMaxSize >> 4) return Fail(Fault::SizeTooLarge);
      _chunkSize = _chunkSize << 4 | digit;
      _lineIsEmpty = false;
      return;
   }
   bool const isBlank = c == ' ' || (c == '\t' && _rules->allowsPadding);
   if (!isBlank && c != ';' && c != '\r' && c != '\n') return Fail(Fault::SizeMalformed);
   if (isBlank) SetAmbiguous();
   if (_lineIsEmpty) {
      if (!isBlank || !_rules->allowsPadding) Fail(Fault::SizeMissing);
      return;
   }
   _part = Part::Extension;
   TakeExtension(c);
}

void BodyFraming::TakeExtension(char c) {
   if (!Expect((c == '\n') == (_previous == '\r'), Fault::SizeLineEnd) || c != '\n') return;
   _dataLeft = _chunkSize;
   Enter(_dataLeft > 0 ? Part::Data : Part::Trailer);
}

// Fields that nobody wants, up to an empty line.
void BodyFraming::TakeTrailer(char c) {
   if (!Expect((c == '\n') == (_previous == '\r'), Fault::TrailerLineEnd)) return;
   if (c == '\n' && _lineIsEmpty) return Enter(Part::Ended);
   if (c != '\r') _lineIsEmpty = c == '\n';
}

}
