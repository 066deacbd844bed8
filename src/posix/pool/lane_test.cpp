/*
 * Checks how work is shared between lanes and the queue, first by hand and then in a running pool.
 * The tests of Lane, LanePolicy and PollContainer use one thread and times that are plain numbers,
 * so speed doesn't matter to them. In the BusyLanes tests bytes bounce between socket pairs while
 * chosen items are held at gates. Their waiting loops have no time limit, so a lost item shows as
 * a test that never ends.
 */
#include "posix/pool/lane.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <thread>

#include "posix/pool/lanePolicy.h"
#include "posix/pool/testPool.h"

namespace Tavrik::System {
namespace {

using namespace std::chrono_literals;

class LaneItems : public testing::Test {
protected:
   LaneItems() { lane.Enter(); }

   Ref<Worker> Item(char name, ThreadLabel label = ThreadLabel::Io) {
      return new RegularWork([this, name] { order += name; }, label);
   }
   // An item that the lane hands back is older than the new one, so it has to enter the queue
   // first.
   void Schedule(Ref<Worker> item) {
      Ref<Worker> earlier;
      if (lane.Keep(item, earlier)) return;
      if (earlier) queue.Push(earlier);
      queue.Push(item);
   }
   void RunNext() {
      Ref<Worker> item;
      ASSERT_TRUE(lane.Next(collected, item));
      item->InvokeWork();
   }
   void RunQueue() {
      order += '|';
      while (queue.GetSize() > 0) queue.Pop(queue.GetOrder()[1])->InvokeWork();
   }

   Lane lane;
   RefVector<Worker> collected = {Item('a'), Item('b')};
   WorkQueue queue;
   std::string order;
};

TEST_F(LaneItems, OneScheduledItemRunsNextAndSeveralGoToTheQueueInOrder) {
   RunNext();
   Schedule(Item('1'));
   RunNext();
   // The lane keeps 2, but gives it back when 3 comes, and refuses 4 as well; so b runs next and
   // the queue gets all three.
   for (char name : {'2', '3', '4'}) Schedule(Item(name));
   RunNext();
   RunQueue();
   EXPECT_EQ(order, "a1b|234");
}

TEST_F(LaneItems, AnItemThatSchedulesItselfDoesNotStarveTheOthers) {
   RunNext();
   for (int i = 0; i < 100 && order.back() != 'b'; i++) {
      Schedule(Item('1'));
      RunNext();
   }
   EXPECT_EQ(order.back(), 'b');
}

TEST_F(LaneItems, AStuckDriverLosesAllButHisItem) {
   RunNext();
   Schedule(Item('1', ThreadLabel::Task));
   RunNext();
   Schedule(Item('2'));
   // The label is that of item 1, the last one begun. Item 2, kept but not begun, enters the queue
   // ahead of b.
   EXPECT_EQ(lane.Vacate(), ThreadLabel::Task);
   lane.MoveItems(queue);
   Schedule(Item('3'));
   Ref<Worker> item;
   EXPECT_FALSE(lane.Next(collected, item));
   RunQueue();
   EXPECT_EQ(order, "a1|2b3");
}

TEST(LanePolicy, LanesPayForManyQuickItemsOnly) {
   // The flood takes 9000 / 300 = 30 us an item and fills 90% of the period. The slow items fill
   // as much, but take 75 us each.
   for (auto const& [name, tally, workers, pays] :
        std::vector<std::tuple<char const*, Lane::Tally, int, bool>>{
           {"a flood", {.events = 300, .items = 300, .busy = 9000, .stalls = 1}, 1, true},
           {"quiet", {.events = 30, .items = 30, .busy = 300}, 1, false},
           {"slow items", {.events = 120, .items = 120, .busy = 9000}, 1, false},
           {"some block", {.events = 300, .items = 300, .busy = 3000, .stalls = 4}, 1, false},
           {"processors to spare", {.events = 300, .items = 300, .busy = 9000}, 3, false}}) {
      LanePolicy policy(1, workers);
      policy.Opened();
      policy.EndPeriod(1'000'000);
      EXPECT_EQ(policy.Pays({&tally, 1}, 0, 10'000, false), pays) << name;
   }
}

TEST(LanePolicy, LanesGiveWayToAQueueThatFallsBehind) {
   LanePolicy policy(1, 1);
   policy.Opened();
   WorkQueue queue;
   auto paysAt = [&](int64_t time) {
      Lane::Tally const flood = {.events = 300, .items = 300, .busy = 3000};
      policy.EndPeriod(time);
      return policy.Pays({&flood, 1}, 0, 10'000, queue.CheckForBacklog());
   };
   queue.Push(new RegularWork({}));
   EXPECT_TRUE(paysAt(10'000));
   EXPECT_TRUE(paysAt(20'000)) << "it may be from before they opened";
   // One item comes and one goes: the queue is as long as before, but has moved since the last
   // check. Before the final check nothing moves.
   queue.Push(new RegularWork({}));
   queue.Pop(ThreadLabel::Task);
   EXPECT_TRUE(paysAt(1'000'000)) << "never empty, but it keeps up";
   EXPECT_FALSE(paysAt(1'010'000));
}

TEST(LanePolicy, OnlyABacklogIsMoved) {
   std::vector<Lane::Tally> tallies = {{500, 500}, {}, {100, 100}};
   EXPECT_FALSE(LanePolicy::Balance(tallies)) << "one busy connection would move for ever";
   tallies[2] = {10, 400};
   auto const move = LanePolicy::Balance(tallies);
   ASSERT_TRUE(move);
   EXPECT_EQ(std::pair(move->from, move->to), std::pair(2, 1));
}

// A connection that falls silent in a lane has to be heard when the lanes are long closed.
TEST(PollContainer, ALaneIsHeardByItselfOrByAll) {
   SocketPair pair;
   ASSERT_EQ(write(pair.ends[1], "x", 1), 1);
   Ref<PollContainer> const container(new PollContainer(2));
   // The byte is never read, so the descriptor is ready at each registration, which is good for
   // one report. DoPoll goes first, and what it takes the lanes no longer have.
   auto whoHears = [&](int lane) {
      container->AddIoWorker(new Poller(pair.ends[0], {}), container->MakeNumber(), lane);
      RefVector<Worker> all, lanes[2];
      container->DoPoll(all, 0);
      for (int i : {0, 1}) container->PollLane(i, lanes[i], 0);
      return std::vector{all.size(), lanes[0].size(), lanes[1].size()};
   };
   using testing::ElementsAre;
   container->SetLanesApart(true);
   EXPECT_THAT(whoHears(0), ElementsAre(1, 0, 0)) << "it is new";
   // The first registration finds the descriptor unknown and sets its count back to 0, the next
   // three are counted, and the fifth is the first to enter a lane.
   for (int i = 0; i < 20; i++) whoHears(0);
   EXPECT_THAT(whoHears(0), ElementsAre(0, 1, 0));
   EXPECT_THAT(whoHears(1), ElementsAre(0, 0, 1));
   EXPECT_THAT(whoHears(PollContainer::kAnyLane), ElementsAre(0, 0, 1));
   container->SetLanesApart(false);
   EXPECT_THAT(whoHears(1), ElementsAre(1, 0, 0));
}

// Bytes go to and fro in open lanes. Each is answered by a task, as a SOAP call is.
class BusyLanes : public testing::Test {
protected:
   static constexpr int kTasks = 10, kIoItems = 23, kPairs = kIoItems + 9;

   BusyLanes() {
      LanePolicy::_isEager = true;
      for (Pair& pair : _pairs) {
         for (int fd : pair.ends) Await(pair, fd);
         EXPECT_EQ(write(pair.ends[0], "x", 1), 1);
      }
      AwaitLanes();
   }
   ~BusyLanes() override {
      pool.End();
      LanePolicy::_isEager = false;
   }

   // Only in a lane does a task always run on the thread that has scheduled it.
   void AwaitLanes() {
      _stayed = 0;
      while (_stayed < 300) std::this_thread::sleep_for(1ms);
   }

   // Until so many pairs have been served anew. Each has only one byte, which is easily lost.
   void AwaitPairs(int count) {
      for (Pair& pair : _pairs) pair.answers = 0;
      // An answer that was under way when the counts were cleared may still add one, so one is not
      // enough.
      while (std::ranges::count_if(_pairs, [](Pair& pair) { return pair.answers > 1; }) < count)
         std::this_thread::sleep_for(1ms);
   }

   // The next so many items of a group wait at the gate.
   struct Blockers {
      void Pass() {
         if (wanted-- <= 0) return;
         blocked++;
         gate.Pass();
      }
      void Block(int count) {
         wanted = count;
         while (blocked < count) std::this_thread::sleep_for(1ms);
      }
      // Falls with each item that comes by, even when none is to be held, so it runs far below
      // zero until it is set anew.
      std::atomic<int64_t> wanted = 0;
      std::atomic<int> blocked = 0;
      Gate gate;
   };

   Blockers io, tasks, queued;
   std::atomic<bool> schedulesTwo = false;

private:
   struct Pair : SocketPair {
      std::atomic<int> answers = 0;
   };

   // The byte goes round without end: a readable descriptor schedules a task, which sends the byte
   // back and only then registers the descriptor again. Registered before the read, it would be
   // reported for the same byte.
   void Await(Pair& pair, int fd) {
      Ref<ScheduledItem> handle;
      auto readable = [this, &pair, fd] {
         io.Pass();
         pool->ScheduleWorkItem([this, &pair, fd, from = std::this_thread::get_id()] {
            tasks.Pass();
            _stayed = from == std::this_thread::get_id() ? _stayed + 1 : 0;
            char byte;
            if (read(fd, &byte, 1) != 1 || write(fd, &byte, 1) != 1) ADD_FAILURE();
            pair.answers++;
            Await(pair, fd);
         });
         // With a second item the lane keeps neither: the first is handed back, and both go
         // through the queue.
         if (schedulesTwo) pool->ScheduleWorkItem([] {});
      };
      try {
         pool->SchedulePollable(readable, fd, handle);
      } catch (InvalidStateException const&) {  // the test is over
      }
   }

   std::array<Pair, kPairs> _pairs;
   std::atomic<int> _stayed = 0;

protected:
   // Declared last and so destroyed first, as its items use the pairs and counters above.
   ScopedPool pool;
};

// Blocked drivers must leave their lanes, and the lanes their room; none of it may be lost or won.
TEST_F(BusyLanes, EachGroupFillsUpToItsLimitAndNoFurther) {
   for (auto [group, limit] : {std::pair(&tasks, kTasks), {&io, kIoItems}}) {
      group->Block(limit);
      group->wanted = 1;
      std::this_thread::sleep_for(50ms);
      EXPECT_EQ(group->blocked, limit);
      group->wanted = 0;
      group->gate.Open();
      AwaitLanes();
   }
}

// No driver gets stuck here: the queue's items have to ask for the room.
TEST_F(BusyLanes, QueuedItemsGetTheRoomOfTheLanes) {
   queued.wanted = kIoItems;
   for (int i = 0; i < kIoItems; i++)
      pool->ScheduleIOCompletion(nullptr, 0, [this](Exception*, int) { queued.Pass(); });
   while (queued.blocked < kIoItems) std::this_thread::sleep_for(1ms);
   queued.gate.Open();
}

TEST_F(BusyLanes, NothingIsLostOnTheWayToTheQueue) {
   schedulesTwo = true;
   AwaitPairs(kPairs);
   schedulesTwo = false;
   for (int i = 0; i < 10; i++) {
      AwaitLanes();
      pool->DismissLentThreads();  // closes the lanes for a moment
   }
   AwaitPairs(kPairs);

   AwaitLanes();
   // Each held item keeps the only byte of its pair, so 32 - 22 = 10 pairs are left to be served.
   io.Block(kIoItems - 1);  // then they stay closed
   AwaitPairs(kPairs - io.blocked);
   io.gate.Open();
}

// Drivers that block in the one group keep no room in the other.
TEST_F(BusyLanes, BlockedCompletionsLeaveRoomForTasks) {
   // Goes two beyond the ten places for tasks: if each held item still took one of them, none
   // would be left for the tasks below. AwaitLanes has each item block in an open lane.
   for (int count = 1; count <= kTasks + 2; count++) {
      AwaitLanes();
      io.wanted = 1;
      while (io.blocked < count) std::this_thread::sleep_for(1ms);
   }
   tasks.Block(kTasks);
   tasks.gate.Open();
   io.gate.Open();
}

}
}
