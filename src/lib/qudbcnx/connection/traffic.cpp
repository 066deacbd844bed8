// What keeps a connection's pipe moving.

#include "lib/qudb/print/logged.h"
#include "lib/qudbcnx/connection/connection.h"
#include "system/log/lineLimit.h"

namespace Tavrik::Qudb {

using System::LineLimit;

namespace {

// A peer that never stops talking must keep neither a thread nor the connection to itself.
constexpr int kMaxSectionsInTurn = 256;

}

// Idle means that the write side is idle and no send is still initiated; any other mix of the two
// bits counts as sending.
bool Connection::IsSending() const {
   return (_pipe->GetIoState(_pipe) & (QUDB_IO_WRITE_IDLE | QUDB_IO_SEND_INITIATED)) !=
          QUDB_IO_WRITE_IDLE;
}

int Connection::QudbCnxStartSend() {
   if (!_pipe) return QUDB_E_PIPE_BROKEN;
   // What is written during a send stays unsent for now; when the send completes, Pump comes back
   // here for it.
   if (!(_pipe->GetIoState(_pipe) & QUDB_IO_UNSENT) || IsSending()) return QUDB_S_OK;
   _watchdogCount = 0;
   // A positive result only says that the callback will come, so min turns it into QUDB_S_OK and
   // lets failures through.
   return std::min<int>(_pipe->SendInitiate(_pipe, QudbCnxSendDoneCb, Id()), QUDB_S_OK);
}

// Only a negative result closes the connection. QUDB_S_FALSE from Pump means that it has stopped
// for now and will be called again.
int Connection::QudbCnxProcessIo() {
   int const result = Pump();
   if (result >= 0) return result;
   QudbCnxClose(result);
   LookAtElement();
   return result;
}

// Alternates between reading sections, sending what waits and asking for more input, until going
// on would block. It returns QUDB_S_FALSE or a failure, never QUDB_S_OK.
int Connection::Pump() {
   bool const answers = _role == QudbCnx::kPublisher;
   unsigned const accepted =
      kSchema | kTuples | kEnd | (answers ? kSubscribe | kVersion : unsigned{kStatus});
   auto const has = [&](unsigned bit) { return _pipe->GetIoState(_pipe) & bit; };
   // A publisher takes no further section while a send is under way, so its output cannot pile up
   // behind a peer that does not read.
   auto const canRead = [&] { return has(QUDB_IO_READABLE) && !(answers && IsSending()); };

   for (int sections = 0; _pipe;) {
      for (; canRead() && sections < kMaxSectionsInTurn; ++sections) {
         if (int const result = QudbCnxRecvSection(accepted); result < 0) return result;
      }
      if (int const result = IsSending() ? QUDB_S_OK : SendWhatWaits(); result < 0) return result;
      // Sections that can still be read are taken in before a broken pipe ends the loop.
      if (has(QUDB_IO_BROKEN) && !canRead()) break;

      if (canRead()) {
         if (sections < kMaxSectionsInTurn) continue;
         // With 256 sections done and more to read, the turn ends here if the wake-up succeeds.
         // Otherwise this thread starts a new count and carries on itself.
         if (WakeCallServer(Db(), *_record)) return QUDB_S_FALSE;
         sections = 0;
      } else if (has(QUDB_IO_READABLE | QUDB_IO_RECV_INITIATED)) {
         // Either a publisher holds back input until its send is done, or a receive is already
         // initiated. In both cases a callback resumes the work.
         return QUDB_S_FALSE;
      } else {
         // Looking for input may finish a send, whose callback then never comes.
         bool const wasSending = IsSending();
         int const result = _pipe->RecvInitiate(_pipe, QudbCnxRecvDoneCb, Id());
         if (result < 0) return result;
         // If a send did finish, one more round sends what waits, then stops at the receive now
         // initiated. A result of 0 means that input is readable at once.
         if (result > 0 && wasSending == IsSending()) return QUDB_S_FALSE;
      }
   }
   return QUDB_E_PIPE_BROKEN;
}

int Connection::SendWhatWaits() {
   LookAtElement();
   // Checked again because LookAtElement may have closed the pipe.
   if (!_pipe) return QUDB_E_PIPE_BROKEN;
   int const result = WriteWhatWaits();
   return result < 0 ? result : QudbCnxStartSend();
}

int Connection::QudbCnxRecvSection(unsigned accepted, Section* received) {
   RowReader reader(_pipe);
   // A section that this role does not accept masks down to kNoSection and fails like an unknown
   // name, for example kSubscribe at a subscriber.
   auto const section = Section(SectionNamed(reader.Name()) & accepted);
   if (section == kNoSection) reader.Fail(QUDB_E_PIPE_BAD_TOKEN);
   int result = reader.Result();
   if (result >= 0) result = section == kEnd ? ReceiveEnd(reader) : Receive(section, reader);
   if (received && reader.Result() >= 0) *received = section;
   static constinit LineLimit limit(LineLimit::kSeveral);
   if (result < 0 && limit.IsDue()) {
      Warning("QudbCnxRecvSection failed: %s (%d) %s\n", *Logged(reader.Name().c_str()), result,
              Qudb_GetErrorText(result));
   }
   return result;
}

// A subscriber's mount is named by the publisher's path, or else by its mount point.
int Connection::ReceiveEnd(RowReader& reader) {
   PathSet named, ended;
   if (int const result = ReadPaths(reader, named); result < 0) return result;
   // With a subscription from remote /a to local /b, the name /a ends /b. A name that matches no
   // remote stays in `named` and is merged below as a mount point.
   for (Subscription const& each : _subscriptions) {
      if (named.erase(each.remote)) ended.insert(each.local);
   }
   ended.merge(named);
   QudbCnxRemoveSubscriptions(ended, true);
   QudbCnxUpdateMountStateVal();
   return QUDB_S_OK;
}

void Connection::Complete(QudbPipe2CompletionType type) {
   if (!_pipe) return;
   // A wait may have taken the completion while this call was on its way.
   int const result = _pipe->CheckIOCompletion(_pipe, type);
   if (result < 0 && result != QUDB_E_BAD_STATE) QudbCnxClose(result);
   // Runs even when the completion was already taken, since the call that took it may have left
   // input to read or output to send.
   QudbCnxProcessIo();
}

void Connection::QudbCnxRecvDoneCb(void* id) {
   // The pointer is really the connection's id, so a callback for a connection no longer in the
   // table does nothing.
   if (Entered const connection{id}) connection->Complete(QUDB_PIPE2_RECV);
}

// Also runs when only part has gone: the peer is still reading.
void Connection::QudbCnxSendDoneCb(void* id) {
   if (Entered const connection{id}) {
      connection->_watchdogCount = 0;
      connection->Complete(QUDB_PIPE2_SEND);
   }
}

}
