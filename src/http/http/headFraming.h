#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>

// What a message's head says about the end of its body. Server, client and proxy all ask here:
// where two of them read a head differently, a body can pass for the next message. Nothing here
// allocates or throws. A head's lines end with CR LF; the empty line behind them may be left out.
namespace Tavrik::Http {

struct HeadFraming {
   // The transfer codings.
   enum class Coding { None, Identity, Chunked, ChunkedAfterOthers, Other };

   bool IsChunked() const {
      return coding == Coding::Chunked || coding == Coding::ChunkedAfterOthers;
   }

   int64_t length = -1;  // -1: none is announced, or there is a `fault`
   Coding coding = Coding::None;

   // Others may find another end. So it is with a bare CR or LF, a folded line, a line without a
   // colon, white space in or around a name, a length that isn't plain digits, a length beside a
   // coding, more than one field of codings, a coding before HTTP/1.1, a request whose last coding
   // isn't "chunked", a response without a status, and with every `fault`.
   bool isUnclear = false;
   // Why not even a generous reader finds the end: a length that is no number, negative or beyond
   // 63 bits, or fields that contradict each other.
   char const* fault = nullptr;

   // The sender will close behind this message: it says "close", or it is older than HTTP/1.1 and
   // doesn't say "keep-alive".
   bool closes = false;

   int status = 0;  // of a response; 0 when its first line has none
};

HeadFraming ScanRequestHead(std::string_view head);
HeadFraming ScanResponseHead(std::string_view head);
// For a head without its first line.
HeadFraming ScanFields(std::string_view fields);

// Whether `text` has a CR or LF outside a CR LF pair. A CR at its end may still get its LF. For a
// head that arrives in pieces, `from` is the size that it had at the last call.
bool HasBareLineBreak(std::string_view text, size_t from = 0);

// A field with the lines that continue it, as it stands in the head: nothing is trimmed.
struct FieldText {
   std::string_view name, value;
   bool hasColon;  // else all is the name
};
// Takes the first field off `fields`, which must not be empty.
FieldText TakeField(std::string_view& fields);
// The trimmed value of the first field with this name, in any letter case. `head` has its first
// line.
std::optional<std::string_view> FindFieldInHead(std::string_view head, std::string_view name);

}
