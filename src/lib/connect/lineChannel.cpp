/*
 * Exchanges lines that end in CR LF with a daemon or proxy: commands go out together, and replies
 * come back as one or more lines with a numeric code. BeginExchange puts a socket and its SSL
 * record into the handle, and reads and writes go through that record whether or not it is
 * encrypted. A failure on the way drops both, so later commands and reads end with
 * CnxErrorNotConnected until a new exchange begins. After a successful exchange,
 * CnxAuthdConnectionDone or ReleaseControlSocket takes the socket out for other use.
 */
#include "lib/connect/lineChannel.h"

#include <tavrik/lib/err.h>
#include <tavrik/lib/log.h>

#include "lib/connect/sockets.h"
#include "main/logger/loggedText.h"

namespace Tavrik::Connect {

namespace {

constexpr size_t kMaxReply = 1023;

bool FailOverrun(CnxConnection& cnx) {
   return Fail(cnx, CnxErrorMalformedReply, "Buffer overrun while reading from network connection");
}

// After a read or write that has failed.
bool MayRepeat(CnxConnection& cnx, short events, int64_t deadline) {
   // Goes by errno, so nothing may change it between the failed call and this one. EINTR repeats
   // at once; EAGAIN waits for the socket, at most until the deadline.
   return errno == EINTR || (errno == EAGAIN && Await(cnx.control.Get(), events, deadline));
}

bool CnxAuthdWriteStringCRLF(CnxConnection& cnx, std::string_view lines) {
   int64_t const deadline = System::DeadlineAfter(kReplyMicroseconds);
   while (!lines.empty()) {
      ssize_t const written = SSL_Write(cnx.record.get(), lines.data(), lines.size());
      // A result of 0 need not set errno. A leftover EAGAIN would cause a pointless wait, while
      // EPIPE ends the loop with a reason.
      if (written == 0) errno = EPIPE;
      if (written > 0) {
         lines.remove_prefix(written);
      } else if (!MayRepeat(cnx, POLLOUT, deadline)) {
         return Fail(cnx, CnxErrorSocketIo, "Error writing to zarvel-authd socket. Reason: %s",
                     Err_ErrString());
      }
   }
   CnxSetError(cnx, CnxErrorNone);
   return true;
}

// As read(), but stops behind a line feed. A look ahead saves a system call for each byte.
ssize_t ReadWithinLine(CnxConnection& cnx, uint8_t* buffer, size_t room) {
   // A look at the socket would show encrypted bytes here, so the line feed has to be found byte
   // by byte.
   if (cnx.isEncrypted) return SSL_Read(cnx.record.get(), buffer, 1);
   ssize_t const waiting = recv(cnx.control.Get(), buffer, room, MSG_PEEK);
   if (waiting <= 0) return waiting;
   // With "200 ok\r\nXY" waiting, the line feed is at 7 and 8 bytes are read; "XY" stays in the
   // socket. Without a line feed, find() stops at waiting - 1 and the + 1 makes it all that is
   // waiting.
   return SSL_Read(cnx.record.get(), buffer,
                   std::find(buffer, buffer + waiting - 1, '\n') + 1 - buffer);
}

// "230-text" and "230 text".
bool ParseCodedLine(char const* line, int32_t& code, bool& isLast) {
   char* end;
   // Without digits, `end` stays at the start of the line, which the return below refuses.
   code = ParseNumber(line, &end);
   isLast = *end == ' ';
   return end != line && (isLast || *end == '-');
}

}

void BeginExchange(CnxConnection& cnx, Descriptor socket) {
   CnxAuthdCloseConnection(cnx);
   cnx.control = std::move(socket);
   cnx.record.reset(SSL_New(cnx.control.Get(), false));
   cnx.isEncrypted = false;
}

Descriptor ReleaseControlSocket(CnxConnection& cnx) {
   cnx.record.reset();
   MakeBlocking(cnx.control.Get());
   return std::move(cnx.control);
}

void CnxAuthdConnectionDone(CnxConnection& cnx) {
   cnx.connection = ReleaseControlSocket(cnx);
}

void CnxAuthdCloseConnection(CnxConnection& cnx) {
   // The record was made on this socket, so it goes first.
   cnx.record.reset();
   cnx.control.Reset();
}

bool CnxAuthdProtoWriteCommand(CnxConnection& cnx, std::initializer_list<Command> commands,
                               size_t maxLength) {
   if (!cnx.record) return CnxSetError(cnx, CnxErrorNotConnected);
   Lib::Secret lines;
   for (Command const& command : commands) {
      size_t const start = lines.size();
      for (std::string_view piece : command) lines.Append(piece);
      // Searched from this command's start, because the commands before it already end in line
      // breaks of their own.
      if (lines.View().find_first_of("\r\n", start) != std::string_view::npos)
         return Fail(cnx, CnxErrorInvalidArgument, "Line break in an argument");
      if (lines.size() - start > maxLength)
         return Fail(cnx, CnxErrorInvalidArgument, "Command too long");
      lines.Append("\r\n");
   }
   return CnxAuthdWriteStringCRLF(cnx, lines.View());
}

bool CnxAuthdReadStringCRLF(CnxConnection& cnx, size_t maxLength, int64_t deadline,
                            Lib::Secret& line) {
   if (!cnx.record) return CnxSetError(cnx, CnxErrorNotConnected);
   // Two more for CR LF, which maxLength doesn't count. A buffer that is full without a line feed
   // is an overrun.
   Lib::Secret buffer(maxLength + 2);
   size_t length = 0;
   // The last byte is enough to look at, since ReadWithinLine doesn't read past a line feed.
   while (length == 0 || buffer.data()[length - 1] != '\n') {
      if (length == buffer.size()) return FailOverrun(cnx);
      ssize_t const count = ReadWithinLine(cnx, buffer.data() + length, buffer.size() - length);
      if (count == 0) return Fail(cnx, CnxErrorSocketIo, "Connection terminated by server");
      if (count > 0) {
         length += count;
      } else if (!MayRepeat(cnx, POLLIN, deadline)) {
         return Fail(cnx, CnxErrorSocketIo, "Error reading from zarvel-authd socket. Reason: %s",
                     Err_ErrString());
      }
   }
   if (length < 2 || buffer.data()[length - 2] != '\r')
      return Fail(cnx, CnxErrorMalformedReply, "Malformed response from server");
   buffer.Resize(length - 2);
   line = std::move(buffer);
   CnxSetError(cnx, CnxErrorNone);
   return true;
}

bool CnxAuthdProtoReadResponse(CnxConnection& cnx, Reply& reply, int64_t microseconds) {
   // One deadline for the whole reply, however many lines it has.
   int64_t const deadline = System::DeadlineAfter(microseconds);
   reply = {};
   bool isDiscarding = false;
   for (int count = 0; count < kMaxReplyLines; ++count) {
      Lib::Secret line;
      if (!CnxAuthdReadStringCRLF(cnx, kMaxReplyLine, deadline, line)) return false;

      int32_t code = reply.code;
      bool isLast = false;
      // Four spaces continue the line before. Such a line has no code of its own, keeps the
      // reply's, and is never the last.
      bool const isContinuation = count > 0 && line.View().starts_with("    ");
      if (line.size() < 4 || (!isContinuation && !ParseCodedLine(line.c_str(), code, isLast))) {
         return Fail(cnx, CnxErrorMalformedReply, "Badly formed response from zarvel-authd: '%s'",
                     line.c_str());
      }
      if (count > 0 && code != reply.code) {
         return Fail(cnx, CnxErrorMalformedReply,
                     "Error code mismatch in multi-line zarvel-authd response. "
                     "First line error code %d, next line %d.",
                     reply.code, code);
      }
      reply.code = code;

      // Discarded lines are still read up to the last one, or the next reply would begin in the
      // middle of this one. The !isLast below counts the joining LF: after 1000 bytes, a line of
      // 22 still fits with it, and one of 23 fits only as the last.
      if (isDiscarding) {
         Warning("discarded: %s\n", LoggedReply(line.View()).c_str());
      } else if (reply.text.size() + line.size() + !isLast > kMaxReply) {
         Warning("Buffer full, discarding the rest of the data\n");
         Warning("buffer: %s\n", LoggedReply(reply.text.View()).c_str());
         isDiscarding = true;
      } else {
         reply.text.Append(line.View());
         if (!isLast) reply.text.Append('\n');
      }
      if (isLast) return true;
   }
   return FailOverrun(cnx);
}

int32_t ParseNumber(char const* text, char** end) {
   // Clamped rather than cut off: "4294967296" gives 2147483647, where a plain cast would give 0.
   return int32_t(std::clamp<long long>(std::strtoll(text, end, 10), INT32_MIN, INT32_MAX));
}

std::string LoggedReply(std::string_view text) {
   size_t const ticket = text.find(kTicketStart);
   if (ticket == text.npos) return LoggedText(std::string(text));
   // Drops everything behind the prefix, later lines included: "630 Ticket abc" is logged as "630
   // Ticket ...".
   return LoggedText(std::string(text.substr(0, ticket + kTicketStart.size()))) + "...";
}

}
