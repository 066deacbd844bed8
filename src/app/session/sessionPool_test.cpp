/*
 * Tests the session pool through its public interface, against the running clock. The sessions
 * made by the fixture note their id when they close, and GetClosed waits for these notes, so no
 * test sleeps for a fixed time. Setting a session's date is what registers it with the pool it was
 * made with. One derived fixture adds a session to draw tickets from, another runs the long tests
 * with many sessions or threads.
 */
#include <algorithm>
#include <atomic>
#include <set>
#include <thread>

#include <gtest/gtest.h>

#include <tavrik/exception.h>
#include <tavrik/perfCounter/lwStatsBuilder.h>
#include <tavrik/system/clock.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/nativeMutex.h>

#include "app/service/testApp.h"
#include "app/session/testSession.h"
#include "main/lib/installedApp.h"
#include "posix/pool/testPool.h"

namespace Tavrik {
namespace {

// Dates and durations here are in microseconds.
constexpr int64_t kMillisecond = 1000, kHour = 3600'000'000;

int64_t In(int64_t microseconds) {
   return System::GetMonotonicTime() + microseconds;
}

class Sessions : public testing::Test {
protected:
   Sessions() {
      CreateSessionPool(_sessions);
      _app->config = _config.config;
      EXPECT_TRUE(Service::InstallApp(_app.Get()));
   }

   // The pool and its sessions hold each other.
   ~Sessions() override {
      RefList<Session> left;
      if (_sessions) _sessions->GetAllSessions(left);
      for (auto const& session : left) _sessions->UnregisterSession(session->GetId());
   }

   // Notes when it is closed.
   Ref<TestSession> Make() {
      auto session = MakeRef<TestSession>(_sessions.Get());
      // The callback captures the id and not the session, which would otherwise hold itself
      // through its own object.
      session->SetObject("note", MakeRef<TestSessionObject>([this, id = session->GetId()] {
                                    System::Guard guard(_lock);
                                    _closed.push_back(id);
                                 }).Get());
      return session;
   }

   // Waits for that many to be closed.
   std::vector<std::string> GetClosed(size_t count) {
      // The lock is released at the end of each round, before the yield, so that closing sessions
      // can write. The result may be longer than count, and if too few sessions close, this does
      // not return.
      for (;; std::this_thread::yield()) {
         System::Guard guard(_lock);
         if (_closed.size() >= count) return _closed;
      }
   }

   bool IsRegistered(Ref<TestSession> const& session) {
      Ref<Session> found;
      return _sessions->LookupSession(session->GetId(), found) && found == session.Get();
   }

   // _lock and _closed are declared before the pools, so they are destroyed after them and late
   // closings can still write.
   System::NativeMutex _lock;
   std::vector<std::string> _closed;
   System::ScopedPool _pool;
   Ref<SessionPool> _sessions;
   System::TestConfig _config{{}};
   Ref<Service::TestApp> _app = MakeRef<Service::TestApp>();
};

TEST_F(Sessions, EndWithTheirDateOrWhenUnregistered) {
   auto const expiring = Make(), lasting = Make();
   lasting->SetExpirationDate(System::InfiniteTimeDuration);
   expiring->SetExpirationDate(In(kHour));
   expiring->SetExpirationDate(In(kMillisecond));
   EXPECT_EQ(GetClosed(1), std::vector{expiring->GetId()});
   EXPECT_FALSE(IsRegistered(expiring));

   EXPECT_TRUE(IsRegistered(lasting));
   EXPECT_TRUE(_sessions->UnregisterSession(lasting->GetId()));
   EXPECT_TRUE(lasting->IsClosed());
   EXPECT_FALSE(_sessions->UnregisterSession(lasting->GetId()));
   lasting->SetExpirationDate(In(kHour));
   EXPECT_FALSE(IsRegistered(lasting));
}

// The new date is stored before the pool hears of it.
TEST_F(Sessions, StayOpenWhileTheirNewDateIsOnItsWayToThePool) {
   class MovedSession : public TestSession {
      // The first call comes from RegisterSession, which files the session under 0. The second
      // comes from the reaper, which sees an hour from now and files it again.
      long long GetExpirationDate() override { return _wasFiled.exchange(true) ? In(kHour) : 0; }
      std::atomic<bool> _wasFiled = false;
   };
   auto const moved = MakeRef<MovedSession>();
   _sessions->RegisterSession(moved.Get());
   Make()->SetExpirationDate(In(kMillisecond));
   // The reaper takes out all that is due before it closes any, so once the other session has
   // closed, the date of moved has been looked at.
   GetClosed(1);
   EXPECT_FALSE(moved->IsClosed());
   EXPECT_TRUE(IsRegistered(moved));
}

// Their date no longer counts: one that never comes would keep them for good.
TEST_F(Sessions, LeaveThePoolOnceClosedWhereverTheirDateIsMoved) {
   auto const closed = Make();
   std::thread([&] {
      // The session is filed before the missing thread pool makes the call throw, so it stays
      // registered under a date that is soon past.
      EXPECT_THROW(closed->SetExpirationDate(In(0)), WrongThreadException);
   }).join();
   closed->CloseSession();
   closed->SetExpirationDate(System::InfiniteTimeDuration);
   EXPECT_TRUE(IsRegistered(closed));
   Make()->SetExpirationDate(In(kMillisecond));
   GetClosed(2);
   EXPECT_FALSE(IsRegistered(closed));
}

// Neither a thread without a pool nor the failure of an object may keep sessions alive.
TEST_F(Sessions, OfOneDateEndInTheOrderOfTheirIdsWhateverGoesWrong) {
   std::vector<std::string> ids;
   int64_t const date = In(0);
   std::thread([&] {
      for (int i = 0; i < 3; ++i) {
         auto const session = Make();
         auto const fail = [] { throw Exception("broken"); };
         session->SetObject("failing", MakeRef<TestSessionObject>(fail).Get());
         EXPECT_THROW(session->SetExpirationDate(date), WrongThreadException);
         ids.push_back(session->GetId());
      }
      EXPECT_NO_THROW(Make()->SetExpirationDate(System::InfiniteTimeDuration)) << "needs no timer";
   }).join();
   // This thread has a pool. The session is due only in an hour, but scheduling also covers the
   // three that were filed without a timer.
   Make()->SetExpirationDate(In(kHour));
   std::sort(ids.begin(), ids.end());
   EXPECT_EQ(GetClosed(3), ids);
}

TEST_F(Sessions, AreListedByUserAndCounted) {
   auto const anonymous = Make(), known = Make();
   known->SetAuthData(MakeRef<TestSessionObject>([] {}, "ann").Get());
   for (auto const& session : {anonymous, known}) session->SetExpirationDate(In(kHour));
   std::string ticket;
   EXPECT_TRUE(_sessions->AcquireSessionTicket(known->GetId(), ticket));

   // Starts with one entry to show that matches are appended. The empty name adds nothing, since
   // anonymous has no authentication data.
   RefList<Session> found = {anonymous};
   _sessions->GetSessionsForUser("ann", found);
   _sessions->GetSessionsForUser("", found);
   EXPECT_EQ(found, (RefList<Session>{anonymous, known}));

   PerfCounter::LwStatsBuilderImpl builder;
   _sessions->GetStats(builder);
   long long total = 0;
   EXPECT_TRUE(builder.GetTotalCount("/SessionPool/NumSessions", total));
   EXPECT_EQ(total, 2);
   std::string const key = "/SessionPool/Session/Id='" + known->GetId() +
                           "'/Username='ann'/SessionTicket/OutstandingTickets";
   EXPECT_TRUE(builder.GetTotalCount(key.c_str(), total)) << key;
   EXPECT_EQ(total, 1);
}

class SessionTickets : public Sessions {
protected:
   SessionTickets() { _session->SetExpirationDate(In(kHour)); }

   // Gives "unchanged" when the pool refuses, as it then leaves the text alone.
   std::string Acquire() {
      std::string ticket = "unchanged";
      _sessions->AcquireSessionTicket(_session->GetId(), ticket);
      return ticket;
   }

   bool Use(std::string const& ticket) {
      Ref<Session> session;
      return _sessions->UseSessionTicket(ticket, session) && session == _session.Get();
   }

   Ref<TestSession> _session = Make();
};

TEST_F(SessionTickets, WorkOnce) {
   for (int round = 0; round < 100; ++round) {
      std::string const ticket = Acquire();
      std::atomic<int> uses = 0;
      std::vector<std::jthread> threads;
      for (int i = 0; i < 4; ++i) threads.emplace_back([&] { uses += Use(ticket); });
      // Joins the threads, so the count is final. Only one of the four can take the ticket out of
      // the pool's map.
      threads.clear();
      ASSERT_EQ(uses, 1);
   }
}

TEST_F(SessionTickets, EndWithTheirSession) {
   std::string const ticket = Acquire();
   // Closed directly and not through the pool, so it stays registered while its tickets go.
   _session->CloseSession();
   EXPECT_TRUE(IsRegistered(_session));
   EXPECT_FALSE(Use(ticket));
   EXPECT_EQ(Acquire(), "unchanged");
   _sessions->UnregisterSession(_session->GetId());
   EXPECT_EQ(Acquire(), "unchanged");
}

TEST_F(SessionTickets, EndWithTheirTime) {
   _config.view->Set("tavrik/sessionTicketTimeoutSeconds", 0);
   std::string const ticket = Acquire();
   // The ticket leaves the pool's map before it leaves the session's set, so once 0 are
   // outstanding it can no longer be used.
   for (long long outstanding = 1; outstanding > 0;) {
      PerfCounter::LwStatsBuilderImpl builder;
      _session->GetStats(builder);
      ASSERT_TRUE(builder.GetTotalCount("/SessionTicket/OutstandingTickets", outstanding));
   }
   EXPECT_FALSE(Use(ticket));
}

// A session that only the pool has held closes in the pool's own destructor.
TEST_F(SessionTickets, MayOutliveThePool) {
   auto session = MakeRef<TestSession>();
   _sessions->RegisterSession(session.Get());
   std::string ticket;
   EXPECT_TRUE(_sessions->AcquireSessionTicket(session->GetId(), ticket));
   std::atomic<bool> closed = false;
   session->SetObject("closed", MakeRef<TestSessionObject>([&] { closed = true; }).Get());
   session.Reset();
   // This session was made with the pool and holds it, so it has to go before the pool can end.
   _sessions->UnregisterSession(_session->GetId());
   _session.Reset();
   _sessions.Reset();
   // The ticket's timer holds a reference to the session pool too, so resetting _sessions alone
   // need not end it.
   _pool.End();
   EXPECT_TRUE(closed);
}

class SoakSessions : public Sessions {};

TEST_F(SoakSessions, ThousandsExpireWithinASecond) {
   constexpr int kSessions = 10'000, kSecond = 1000'000;
   std::set<std::string> ids;
   int64_t const start = In(kSecond / 2);
   for (int i = 1; i <= kSessions; ++i) {
      auto const session = Make();
      ids.insert(session->GetId());
      // The dates lie 1'000'000 / 10'000 = 100 microseconds apart, and the last is one second
      // after start.
      session->SetExpirationDate(start + i * (kSecond / kSessions));
   }
   auto const closed = GetClosed(kSessions);
   RecordProperty("lateByMicroseconds", std::to_string(-start - kSecond + In(0)));
   // A session closed twice would make the list longer than the set.
   EXPECT_EQ(closed.size(), ids.size());
   EXPECT_EQ(std::set(closed.begin(), closed.end()), ids);
}

TEST_F(SoakSessions, AreNeverClosedEarlyWhileThreadsMoveTheirDate) {
   auto const session = Make(), last = Make();
   std::vector<std::jthread> threads;
   for (int i = 0; i < 8; ++i) {
      threads.emplace_back([&] {
         _pool->EnlistThisThread();
         for (int moves = 0; moves < 20'000; ++moves) {
            session->SetExpirationDate(In(500 * kMillisecond));
            // Each thread ends on this date, so whichever thread comes last leaves the session an
            // hour.
            session->SetExpirationDate(In(kHour));
         }
         _pool->DelistThisThread();
      });
   }
   threads.clear();
   // This is later than any 500 millisecond date set above, so if one of those were still in
   // force, session would close first.
   last->SetExpirationDate(In(600 * kMillisecond));
   EXPECT_EQ(GetClosed(1), std::vector{last->GetId()});
   EXPECT_FALSE(session->IsClosed());
   EXPECT_TRUE(IsRegistered(session));
}

}
}
