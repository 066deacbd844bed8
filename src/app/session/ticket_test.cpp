/*
 * Tests tickets against a ticket manager and the clock: how many uses they give, how they end with
 * their date, and what one costs that was invalidated without the manager. An owner that has
 * become empty is the sign of the end that the tests wait for.
 */
#include <tavrik/ticket.h>

#include <atomic>
#include <thread>

#include <gtest/gtest.h>

#include <tavrik/exception.h>
#include <tavrik/system/clock.h>

#include "posix/pool/testPool.h"

namespace Tavrik {
namespace {

constexpr int64_t kHour = 3600'000'000;

class TestTicket : public TicketMixin, public System::RWLockableObjectImpl {
public:
   using TicketMixin::TicketMixin;
};

class Tickets : public testing::Test {
protected:
   Tickets() { GetTicketManager(_manager); }

   Ref<TestTicket> Register(int uses, int64_t lifeTime) {
      auto ticket = MakeRef<TestTicket>("me", uses, System::GetMonotonicTime() + lifeTime);
      _manager->RegisterTicket(ticket.Get());
      return ticket;
   }

   static void WaitForEnd(Ref<TestTicket> const& ticket) {
      while (!ticket->GetOwner().empty()) std::this_thread::yield();
   }

   System::ScopedPool _pool;
   Ref<TicketManager> _manager;
};

TEST_F(Tickets, WorkAsOftenAsTheyMay) {
   for (int round = 0; round < 100; ++round) {
      auto const ticket = Register(3, kHour);
      std::string const id = ticket->GetID();
      EXPECT_THROW(_manager->RegisterTicket(ticket.Get()), AlreadyExistsException);
      EXPECT_FALSE(_manager->ValidateTicket("somebody else", id)) << "this has taken one use";

      // Of the 3 uses the wrong owner took one, so just two of the four racing threads can get
      // true.
      std::atomic<int> uses = 0;
      std::vector<std::jthread> threads;
      for (int i = 0; i < 4; ++i)
         threads.emplace_back([&] { uses += _manager->ValidateTicket("me", id); });
      // Joins the threads, so that uses is final when it is read.
      threads.clear();
      ASSERT_EQ(uses, 2);
      EXPECT_EQ(ticket->GetID(), "") << "whoever holds it sees that it has ended";
      EXPECT_THROW(ticket->UseTicket(), TicketExpiredException);
      EXPECT_THROW(_manager->InvalidateTicket(ticket.Get()), NotFoundException);
   }
}

TEST_F(Tickets, EndWithTheirTime) {
   auto const lasting = Register(1, kHour), expired = Register(1, 1000);
   // Now minus a hundred years is long past, so this ticket is over when it is registered.
   auto const neverValid = Register(1, -kHour * 24 * 365 * 100);
   WaitForEnd(expired);
   WaitForEnd(neverValid);
   EXPECT_EQ(lasting->GetOwner(), "me");
   _manager->InvalidateTicket(lasting.Get());
   EXPECT_EQ(lasting->GetOwner(), "");
}

// The manager must find a ticket again that no longer knows its own date.
TEST_F(Tickets, InvalidatedBehindTheManagersBackCostNoProcessorTime) {
   auto const lasting = Register(1, kHour);
   Register(1, 1000)->Invalidate();
   // This one's date is later, so by its end the manager has also come past the date of the
   // invalidated one.
   WaitForEnd(Register(1, 2000));

   auto const processorTime = [] {
      int64_t user, system;
      System::GetCpuTime(user, system);
      return user + system;
   };
   int64_t const before = processorTime();
   std::this_thread::sleep_for(std::chrono::milliseconds(200));
   // Times are in microseconds: a manager that spun through the 200 ms would use about 200'000.
   EXPECT_LT(processorTime() - before, 50'000);
}

}
}
