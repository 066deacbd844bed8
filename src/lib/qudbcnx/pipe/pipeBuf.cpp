/*
 * Buffers one direction of a pipe as strings, each a hexadecimal length, a blank and the bytes,
 * grouped into messages that end with a NUL. A writer appends strings, optionally through deflate,
 * and its owner sends from GetNextBuf and reports progress with MovePos. A reader takes raw input,
 * inflates it if need be, and notes in wholeEnd where the last complete message ends; strings are
 * read only from before that point. Unread or unsent bytes lie between position and used.
 */
#include "lib/qudbcnx/pipe/pipeBuf.h"

#define ZLIB_CONST
#include <zlib.h>

#include <algorithm>
#include <bit>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <new>
#include <optional>
#include <string_view>

#include <tavrik/lib/log.h>

#include "system/log/lineLimit.h"

using Tavrik::System::LineLimit;

namespace {

constexpr size_t kMinSize = 1024;
constexpr size_t kStep = 65536;
// A multiple of kStep, so rounding up never goes past it.
constexpr size_t kMaxSize = 0x7fff0000;
constexpr size_t kMaxLengthDigits = 8;
// With six bytes free or fewer, zlib repeats the mark of a flush.
constexpr size_t kMinZlibRoom = 64;

// Small sizes round up to a power of two and larger ones to a multiple of kStep: 100 gives 1024,
// 1025 gives 2048 and 65537 gives 131072. It also shrinks. If realloc fails, the old buffer stays
// as it was.
bool QudbPipeBufResize(QudbPipeBuf& buf, size_t needed) {
   if (needed > kMaxSize) return false;
   size_t const size = needed < kStep ? std::bit_ceil(std::max(needed, kMinSize))
                                      : (needed + kStep - 1) / kStep * kStep;
   if (size == buf.allocated) return true;
   void* const data = std::realloc(buf.data, size);
   if (!data) return false;
   buf.data = static_cast<char*>(data);
   buf.allocated = size;
   return true;
}

// A large buffer grows by a quarter, or filling it would copy it over and over.
bool MakeRoom(QudbPipeBuf& buf, size_t room) {
   if (buf.allocated - buf.used >= room) return true;
   if (room > kMaxSize) return false;
   // A full buffer of 458752 bytes asks for 573440, which rounds up to 589824, even if only 64
   // more are needed.
   size_t const ample = buf.used > kStep ? std::min(buf.used + buf.used / 4, kMaxSize) : 0;
   return QudbPipeBufResize(buf, std::max(buf.used + room, ample));
}

// Takes in the bytes that have just been put behind the used ones.
int Extend(QudbPipeBuf& buf, size_t length) {
   size_t next = buf.used;
   buf.used += length;
   if (buf.isWriter) return QUDB_S_OK;
   for (;;) {
      auto const nul = static_cast<char*>(std::memchr(buf.data + next, 0, buf.used - next));
      next = nul ? nul - buf.data : buf.used;
      // Only new bytes are searched, but the length counts from the start of the unfinished
      // message, so one that never ends is refused too. With maxMessage 10, ten bytes and a NUL
      // pass, while eleven bytes without one fail.
      if (next - buf.wholeEnd > buf.maxMessage) return QUDB_E_PIPE_READ_FAILED;
      if (!nul) return QUDB_S_OK;
      buf.wholeEnd = ++next;
   }
}

int AddThroughZlib(QudbPipeBuf& buf, std::string_view bytes, int flush) {
   z_stream& stream = *buf.stream;
   stream.next_in = reinterpret_cast<Bytef const*>(bytes.data());
   stream.avail_in = bytes.size();
   // Goes on while input is left or the output was filled, since zlib may then hold more than it
   // could deliver.
   do {
      if (!MakeRoom(buf, kMinZlibRoom)) return QUDB_E_NO_MEMORY;
      size_t const room = buf.allocated - buf.used;
      stream.next_out = reinterpret_cast<Bytef*>(buf.data + buf.used);
      stream.avail_out = room;
      int const status = buf.isWriter ? deflate(&stream, flush) : inflate(&stream, Z_NO_FLUSH);
      if (int const result = Extend(buf, room - stream.avail_out); result < 0) return result;
      // Bytes that follow the end of the compressed stream are an error.
      if (status == Z_STREAM_END) return stream.avail_in ? QUDB_E_PIPE_WRITE_FAILED : QUDB_S_OK;
      // Not a failure: zlib had nothing left to do, as happens when the round before filled its
      // output exactly.
      if (status == Z_BUF_ERROR) break;
      if (status != Z_OK) return QUDB_E_PIPE_WRITE_FAILED;
   } while (stream.avail_in || !stream.avail_out);
   return QUDB_S_OK;
}

int QudbPipeBufAdd(QudbPipeBuf& buf, std::string_view bytes, int flush = Z_NO_FLUSH) {
   if (bytes.empty()) return QUDB_S_OK;
   if (!buf.stream && !MakeRoom(buf, bytes.size())) return QUDB_E_NO_MEMORY;
   // Counts bytes before compression. Deflate may hold them back and leave `used` unchanged, yet
   // the buffer must not pass for empty.
   buf.count += bytes.size();
   if (buf.stream) return AddThroughZlib(buf, bytes, flush);
   return Extend(buf, bytes.copy(buf.data + buf.used, bytes.size()));
}

// The next string, when all of it lies before the end of its message.
std::optional<std::string_view> PeekStr(QudbPipeBuf const& buf, char const* caller) {
   char const* const begin = buf.data + buf.position;
   // The max gives an empty range, not a negative one, when position is already past the last
   // whole message.
   char const* const end = buf.data + std::max(buf.position, buf.wholeEnd);
   uint32_t length = 0;
   auto const [blank, error] =
      std::from_chars(begin, begin + std::min<size_t>(end - begin, kMaxLengthDigits), length, 16);
   if (error != std::errc() || blank == end || *blank != ' ') {
      static constinit LineLimit limit(LineLimit::kSeveral);
      if (limit.IsDue()) Warning("%s: Couldn't parse the string\n", caller);
      return {};
   }
   char const* const text = blank + 1;
   // At least the closing NUL must follow the string: in "5 hello" plus NUL, six bytes remain
   // after the blank, so 5 passes and 6 does not. The search for a NUL keeps a string from running
   // into the next message.
   if (length >= size_t(end - text) || std::memchr(text, 0, length)) return {};
   return std::string_view(text, length);
}

int QudbPipeBufTakeStr(QudbPipeBuf& buf, std::string_view text, char* destination) {
   // Copied first, because `text` points into the buffer, which may be moved and resized below.
   if (destination) destination[text.copy(destination, text.size())] = '\0';
   buf.position = text.data() + text.size() - buf.data;
   // Anything but a NUL here is the next string of the same message.
   if (buf.data[buf.position]) return QUDB_S_OK;

   // The rest moves to the front only when that costs less than reading has.
   size_t const rest = buf.used - ++buf.position;
   // With 100 bytes used, a position of 60 leaves 40 and they move; a position of 30 leaves 70 and
   // they stay.
   if (rest <= buf.position) {
      std::memmove(buf.data, buf.data + buf.position, rest);
      buf.wholeEnd -= buf.position;
      buf.position = 0;
      buf.count = buf.used = rest;
      // Gives memory back after a large message. A failure can be ignored, as the larger buffer is
      // still good.
      QudbPipeBufResize(buf, rest + 1);
   }
   // QUDB_S_FALSE tells the reader that no whole message is left.
   return buf.HasMessage() ? QUDB_S_OK : QUDB_S_FALSE;
}

}

QudbPipeBuf* QudbPipeBuf_Alloc(Bool isWriter, Bool compress) {
   Tavrik::Qudb::OwnedPipeBuf buf(new (std::nothrow) QudbPipeBuf{.isWriter = bool(isWriter)});
   if (!buf || !QudbPipeBuf_Reset(buf.get(), 0, 0)) return nullptr;
   if (!compress) return buf.release();

   buf->stream = new (std::nothrow) z_stream{};
   // A null stream makes either init return an error, so the test of status covers a failed
   // allocation too. The inflating window of 11 bits is larger than the 9 used for deflating, as
   // it must not be smaller.
   int const status = isWriter ? deflateInit2(buf->stream, 1, Z_DEFLATED, 9, 1, Z_DEFAULT_STRATEGY)
                               : inflateInit2(buf->stream, 11);
   return status == Z_OK ? buf.release() : nullptr;
}

void QudbPipeBuf_Free(QudbPipeBuf* buf) {
   if (!buf) return;
   if (buf->stream) (buf->isWriter ? deflateEnd : inflateEnd)(buf->stream);
   delete buf->stream;
   std::free(buf->data);
   delete buf;
}

// Declares which bytes of the buffer are in use. The position must not exceed `used`, since
// GetNextUsed subtracts one from the other.
Bool QudbPipeBuf_Reset(QudbPipeBuf* buf, uint32_t position, uint32_t used) {
   if (used >= kMaxSize || !QudbPipeBufResize(*buf, size_t(used) + 1)) return false;
   buf->used = used;
   buf->position = position;
   if (position == used) buf->count = 0;
   // After no NUL at all, npos + 1 is 0.
   if (!buf->isWriter) buf->wholeEnd = std::string_view(buf->data, used).rfind('\0') + 1;
   return true;
}

Bool QudbPipeBuf_IsEmpty(QudbPipeBuf const* buf) {
   return buf->count == 0;
}

int QudbPipeBuf_WriteStr(QudbPipeBuf* buf, char const* text) {
   std::string_view const bytes = text ? text : "";
   // This limit also ensures that the length fits into eight hexadecimal digits.
   if (bytes.size() > kMaxSize) return QUDB_E_NO_MEMORY;
   char header[kMaxLengthDigits + 1];
   char* end = std::to_chars(header, header + kMaxLengthDigits, bytes.size(), 16).ptr;
   *end++ = ' ';
   // "hello" becomes "5 hello", and a text of 26 bytes starts with "1a ". A null text is written
   // as an empty one.
   int const result = QudbPipeBufAdd(*buf, {header, end});
   return result < 0 ? result : QudbPipeBufAdd(*buf, bytes);
}

int QudbPipeBuf_WriteEOM(QudbPipeBuf* buf) {
   // The flush drives out what deflate still holds, so the peer can read this message without
   // waiting for the next.
   return QudbPipeBufAdd(*buf, {"", 1}, Z_SYNC_FLUSH);
}

char* QudbPipeBuf_GetNextBuf(QudbPipeBuf* buf) {
   return buf->data + buf->position;
}

uint32_t QudbPipeBuf_GetNextUsed(QudbPipeBuf const* buf) {
   return buf->used - buf->position;
}

void QudbPipeBuf_MovePos(QudbPipeBuf* buf, uint32_t sent) {
   buf->position += sent;
}

int QudbPipeBuf_AddInput(QudbPipeBuf* buf, void const* bytes, uint32_t length) {
   size_t const wholeEnd = buf->wholeEnd;
   int const result = QudbPipeBufAdd(*buf, {static_cast<char const*>(bytes), length});
   if (result < 0) return result;
   // QUDB_S_OK means that this input completed at least one message; QUDB_S_FALSE asks for more.
   return buf->wholeEnd > wholeEnd ? QUDB_S_OK : QUDB_S_FALSE;
}

int QudbPipeBuf_ReadStr(QudbPipeBuf* buf, char* buffer, size_t size) {
   auto const text = PeekStr(*buf, "QudbPipeBuf_ReadStr");
   if (!text) return QUDB_E_PIPE_READ_FAILED;
   // The terminator needs room too, so "hello" takes a size of 6. The string stays unread, and the
   // caller can try again with a larger buffer.
   if (text->size() >= size) return QUDB_E_BUFFER_TOO_SMALL;
   return QudbPipeBufTakeStr(*buf, *text, buffer);
}

int QudbPipeBuf_AllocReadStr(QudbPipeBuf* buf, MemPool* pool, char** text) {
   *text = nullptr;
   auto const next = PeekStr(*buf, "QudbPipeBuf_AllocReadStr");
   if (!next) return QUDB_E_PIPE_READ_FAILED;
   // An empty string succeeds with *text left null. When Malloc fails, the string stays unread.
   if (!next->empty()) {
      *text = static_cast<char*>(pool->Malloc(pool, next->size() + 1));
      if (!*text) return QUDB_E_NO_MEMORY;
   }
   return QudbPipeBufTakeStr(*buf, *next, *text);
}
