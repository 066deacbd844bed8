/*
 * Takes an open descriptor and up to five texts about it from another process over a local socket,
 * in steps that a poll loop can repeat. The constructor greets the sender with this process's id;
 * after that Receive goes on from where _handed and _length say the last call stopped, first with
 * the descriptor, then with the texts up to the sender's close. Fill moves the result into the
 * caller's handle at the very end, so a refused hand-over leaves that handle as it was.
 */
#include "lib/connect/handOver.h"

#include <tavrik/lib/asyncIo.h>
#include <tavrik/lib/err.h>
#include <tavrik/lib/log.h>

#include "lib/connect/sockets.h"

namespace Tavrik::Connect {

using Progress = HandOverReceiver::Progress;

std::shared_ptr<HandOverReceiver> HandOverReceiver::Accept(int listener) {
   Descriptor sender(accept4(listener, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
   return sender.IsOpen() ? std::make_shared<HandOverReceiver>(std::move(sender)) : nullptr;
}

void HandOverReceiver::WarnOfFailedAccept(int listener) {
   Warning("Could not accept connection on %d: %s\n", listener, Err_ErrString());
}

HandOverReceiver::HandOverReceiver(Descriptor sender) : _sender(std::move(sender)) {
   int32_t const process = getpid();
   if (send(_sender.Get(), &process, sizeof process, MSG_NOSIGNAL) != sizeof process) Abandon();
}

void HandOverReceiver::Abandon() {
   // The flag comes before the shutdown: a Receive that the shutdown wakes must already see it.
   _isAbandoned = true;
   shutdown(_sender.Get(), SHUT_RDWR);
}

Progress HandOverReceiver::Receive(CnxConnection& accepted) {
   if (_isAbandoned) return Progress::kRefused;
   // An open _handed means that an earlier call got the descriptor. Another recvmsg() would
   // swallow the first bytes of the texts.
   Progress progress = _handed.IsOpen() ? Progress::kComplete : ReceiveDescriptor();
   if (progress == Progress::kComplete) progress = ReceiveTexts();
   if (progress != Progress::kComplete) return progress;
   // The end that Abandon makes is not the sender's.
   return !_isAbandoned && Fill(accepted) ? Progress::kComplete : Progress::kRefused;
}

bool HandOverReceiver::ReceiveAll(CnxConnection& accepted) {
   while (Await(_sender.Get(), POLLIN, _deadline)) {
      Progress const progress = Receive(accepted);
      if (progress != Progress::kNeedsMore) return progress == Progress::kComplete;
   }
   return false;
}

Progress HandOverReceiver::ReceiveDescriptor() {
   DescriptorMessage message;
   if (recvmsg(_sender.Get(), &message.header, MSG_CMSG_CLOEXEC) < 0)
      return errno == EAGAIN || errno == EINTR ? Progress::kNeedsMore : Progress::kRefused;
   cmsghdr const* const control = CMSG_FIRSTHDR(&message.header);
   if (control && control->cmsg_len == CMSG_LEN(sizeof(int)) && control->cmsg_level == SOL_SOCKET &&
       control->cmsg_type == SCM_RIGHTS) {
      int descriptor;
      std::memcpy(&descriptor, CMSG_DATA(control), sizeof descriptor);
      // Owned before the check for truncation, so that a refusal closes the descriptor instead of
      // leaking it.
      _handed.Reset(descriptor);
      if (!(message.header.msg_flags & MSG_CTRUNC)) return Progress::kComplete;
   }
   Log("CnxAcceptConnection: Could not receive fd on %d: invalid control message\n", _sender.Get());
   return Progress::kRefused;
}

Progress HandOverReceiver::ReceiveTexts() {
   // Ends at the sender's close or with a full buffer, whichever comes first; bytes beyond 1023
   // stay unread.
   while (_length < sizeof _texts) {
      ssize_t const count = read(_sender.Get(), _texts + _length, sizeof _texts - _length);
      if (count < 0 && (errno == EAGAIN || errno == EINTR)) return Progress::kNeedsMore;
      if (count <= 0) break;
      _length += count;
   }
   return Progress::kComplete;
}

bool HandOverReceiver::Fill(CnxConnection& accepted) {
   // The last text may lack its NUL: "bob\0local" gives "bob", then "local", where min() removes 5
   // characters instead of 6, then nullopt.
   auto next = [left = std::string_view(_texts, _length)]() mutable -> OptionalText {
      if (left.empty()) return std::nullopt;
      std::string text(left.substr(0, left.find('\0')));
      left.remove_prefix(std::min(text.size() + 1, left.size()));
      return text;
   };
   OptionalText user = next(), address = next();
   if (!AsyncIO_MakeNonBlocking(_handed.Get())) {
      Warning("Could not make %d non-blocking: %s\n", _handed.Get(), Err_ErrString());
      return false;
   }
   // The texts come in a fixed order, so an address implies that there was a user before it.
   if (!address) {
      Log("Cnx: No username or IP address received from peer.\n");
      return false;
   }
   if (!SwitchOn(_handed.Get(), SOL_SOCKET, SO_KEEPALIVE)) {
      Warning("CnxHandleConnection: Cnx posix unable to set socket option to keepalive:  %s\n",
              Err_ErrString());
   }
   accepted.connection = std::move(_handed);
   accepted.userName = std::move(user);
   accepted.ipAddress = std::move(address);
   accepted.isSslRequired = next() == "SSL";
   accepted.usedProxyCommand = next() == "PROXY";
   accepted.sessionId = next();
   return true;
}

}
