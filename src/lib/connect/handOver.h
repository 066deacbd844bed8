#pragma once

#include <sys/socket.h>

#include <atomic>
#include <cstdint>

#include "lib/connect/records.h"
#include "system/time/deadline.h"

// A hand-over, on a connection to a listener:
//
//    listener   its process id, an int32_t
//    sender     one zero byte that carries the descriptor
//    sender     five texts with their NULs: user, address, "SSL" or "", "PROXY" or "", session
//    sender     closes
namespace Tavrik::Connect {

constexpr size_t kMaxHandOverTexts = 1023;
constexpr int kHandOverMs = 20'000;

// The message of the second step, to send or to receive into.
struct DescriptorMessage {
   DescriptorMessage() = default;
   DescriptorMessage(DescriptorMessage const&) = delete;

   char byte = 0;
   iovec data = {&byte, 1};
   alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))] = {};
   // All of `control` could have room for a second descriptor.
   msghdr header = {.msg_iov = &data,
                    .msg_iovlen = 1,
                    .msg_control = control,
                    .msg_controllen = CMSG_LEN(sizeof(int))};
};

// The listener's end. It never waits: it takes what has arrived.
class HandOverReceiver {
public:
   enum class Progress { kNeedsMore, kComplete, kRefused };

   // Takes the next sender off a listening socket and greets it. Null, with errno set, for none.
   static std::shared_ptr<HandOverReceiver> Accept(int listener);
   static void WarnOfFailedAccept(int listener);

   explicit HandOverReceiver(System::Descriptor sender);

   // To be called again when the socket is readable, as long as it needs more. Fills the handle of
   // a complete hand-over, and logs why one is refused.
   Progress Receive(CnxConnection& accepted);
   // The same until the end, waiting in this thread.
   bool ReceiveAll(CnxConnection& accepted);

   int GetSocket() const { return _sender.Get(); }
   // When to Abandon it.
   int64_t GetDeadline() const { return _deadline; }
   // Makes the socket readable and Receive refuse. Any thread.
   void Abandon();

private:
   Progress ReceiveDescriptor();
   Progress ReceiveTexts();
   bool Fill(CnxConnection& accepted);

   System::Descriptor const _sender;
   int64_t const _deadline = System::DeadlineAfter(kHandOverMs * int64_t(1000));
   std::atomic<bool> _isAbandoned = false;
   System::Descriptor _handed;
   size_t _length = 0;
   char _texts[kMaxHandOverTexts];
};

}
