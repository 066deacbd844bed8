#include "app/channel/channelManager.h"

#include <gmock/gmock.h>

#include <array>
#include <atomic>
#include <cstdio>
#include <mutex>
#include <sstream>
#include <thread>

#include <tavrik/exception.h>
#include <tavrik/system/impersonator.h>
#include <tavrik/system/systemFactory.h>

#include "posix/pool/testPool.h"

namespace Tavrik::Service {
namespace {

using testing::ElementsAre;
using testing::MatchesRegex;

struct Message : ObjectImpl {
   explicit Message(int thread, int number = 0) : thread(thread), number(number) {}
   int const thread;
   int const number;
};

class ChannelTest : public testing::Test {
protected:
   Ref<ChannelReader> Listen(std::string const& channel, bool tree,
                             ChannelManager::Callback const& callback) {
      Ref<ChannelReader> reader;
      manager->CreateChannelReader(channel, callback, tree, reader);
      return reader;
   }
   // What the reader hears goes into `heard`, under the given name.
   Ref<ChannelReader> Listen(std::string const& channel, bool tree, std::string const& name) {
      return Listen(channel, tree, [this, name](ChannelReader*, Object* message) {
         std::lock_guard guard(mutex);
         heard.push_back(name + std::to_string(dynamic_cast<Message&>(*message).number));
      });
   }
   Ref<ChannelWriter> OpenWriter(std::string const& channel) {
      Ref<ChannelWriter> writer;
      manager->CreateChannelWriter(channel, writer);
      return writer;
   }

   // An open reader would keep itself and the manager alive.
   void Close(std::initializer_list<Ref<ChannelEndpoint>> endpoints) {
      for (Ref<ChannelEndpoint> const& endpoint : endpoints) endpoint->Close();
   }

   // Once all that was posted has been delivered.
   std::vector<std::string> Heard() {
      while (manager->ToString().find(" numTriggered=0\n") == std::string::npos)
         std::this_thread::yield();
      std::lock_guard guard(mutex);
      return std::exchange(heard, {});
   }

   // The channel above each, as the manager's text has it.
   std::map<std::string, std::string> GetParents() {
      std::map<std::string, std::string> names = {{"0", "none"}}, parents;
      std::istringstream text(manager->ToString());
      for (std::string line; std::getline(text, line);) {
         char address[32], name[32], parent[32];
         if (sscanf(line.c_str(), "[%*[^:]:%31[^]]] name=%31s parent=%31s", address, name, parent) <
             3)
            continue;
         names[address] = name;
         parents[name] = parent;
      }
      for (auto& [name, parent] : parents) parent = names[parent];
      return parents;
   }

   System::ScopedPool pool;
   Ref<ChannelManager> manager = MakeRef<ChannelManager>();
   std::mutex mutex;
   std::vector<std::string> heard;
};

// Every reader hears what is for it once, and in its turn.
TEST_F(ChannelTest, AMessageReachesItsReadersInOrder) {
   std::vector<Ref<ChannelReader>> readers = {
      Listen("/", true, "root tree "),   Listen("/", false, "root "),
      Listen("/a", true, "a tree "),     Listen("/a", false, "a "),
      Listen("/a/b/", true, "ab tree "), Listen("/a/b", false, "ab "),
      Listen("/a/b", false, "ab' "),     Listen("/a/b/c/d", false, "abcd "),
      Listen("/ab", true, "not below ")};
   EXPECT_EQ(readers[5]->GetName(), "/a/b/");

   auto post = [this](std::string const& channel, bool subtree) {
      Ref<ChannelWriter> const writer = OpenWriter(channel);
      writer->Post(new Message(0), subtree);
      writer->Close();
      return Heard();
   };
   EXPECT_THAT(post("/a/b", false),
               ElementsAre("ab 0", "ab' 0", "ab tree 0", "a tree 0", "root tree 0"));
   EXPECT_THAT(post("/a/b/c", false), ElementsAre("ab tree 0", "a tree 0", "root tree 0"));
   // Channels have passes of their own: there is an order only within each.
   EXPECT_THAT(post("/a/b", true),
               testing::UnorderedElementsAre("ab 0", "ab' 0", "ab tree 0", "abcd 0", "a tree 0",
                                             "root tree 0"));

   readers[5]->Close();
   readers[2]->Close();
   EXPECT_THAT(post("/a/b", false), ElementsAre("ab' 0", "ab tree 0", "root tree 0"));
   for (Ref<ChannelReader> const& reader : readers) reader->Close();
}

// A channel that lost its place in the tree would cut off the tree readers above it.
TEST_F(ChannelTest, ChannelsComeAndGoBetweenOthers) {
   using Parents = std::map<std::string, std::string>;
   Ref<ChannelWriter> const low = OpenWriter("/x/y/z"), top = OpenWriter("/"),
                            beside = OpenWriter("/xx");
   EXPECT_EQ(GetParents(), (Parents{{"/", "none"}, {"/x/y/z/", "/"}, {"/xx/", "/"}}));
   Ref<ChannelWriter> const middle = OpenWriter("/x");
   EXPECT_EQ(GetParents(),
             (Parents{{"/", "none"}, {"/x/", "/"}, {"/x/y/z/", "/x/"}, {"/xx/", "/"}}));
   top->Close();
   EXPECT_EQ(GetParents(), (Parents{{"/x/", "none"}, {"/x/y/z/", "/x/"}, {"/xx/", "none"}}));
   middle->Close();
   EXPECT_EQ(GetParents(), (Parents{{"/x/y/z/", "none"}, {"/xx/", "none"}}));
   Close({low, beside});
}

TEST_F(ChannelTest, TheTextTellsOfEveryChannel) {
   std::string const object = "\\[[^]:]+:0x[0-9a-f]+\\]";
   EXPECT_THAT(manager->ToString(),
               MatchesRegex(object + " generation=0 createGeneration=0 numTriggered=0\n"));
   Ref<ChannelReader> const tree = Listen("/a", true, ""), plain = Listen("/a", false, "");
   Ref<ChannelReader> const below = Listen("/a/b", false, "");
   Ref<ChannelWriter> const writer = OpenWriter("/a");
   EXPECT_THAT(
      manager->ToString(),
      MatchesRegex(object + " generation=0 createGeneration=3 numTriggered=0\n" +  //
                   object + " name=/a/ parent=0 numReaders=1 numTreeReaders=1 numWriters=1\n" +
                   object +
                   " name=/a/b/ parent=0x[0-9a-f]+ numReaders=1 numTreeReaders=0 numWriters=0\n"));
   writer->Post(new Message(0), false);
   Heard();
   Close({tree, plain, below, writer});
   EXPECT_THAT(manager->ToString(),
               MatchesRegex(object + " generation=3 createGeneration=3 numTriggered=0\n"));
}

TEST_F(ChannelTest, WhatCantBeDoneIsRefused) {
   for (std::string const name : {"", "a", "a/"}) {
      EXPECT_THROW(OpenWriter(name), InvalidArgumentException);
      EXPECT_THROW(Listen(name, false, ""), InvalidArgumentException);
   }
   Ref<ChannelWriter> const writer = OpenWriter("/a");
   writer->Close();
   writer->Close();
   EXPECT_THROW(writer->Post(nullptr, false), InvalidStateException);
}

// The message of a thread without a pool waits for the next one, and is not for readers that came
// later.
TEST_F(ChannelTest, AMessageIsForReadersThatWereThere) {
   Ref<ChannelReader> const first = Listen("/a", false, "first ");
   Ref<ChannelWriter> const writer = OpenWriter("/a");
   std::thread([&] {
      EXPECT_THROW(writer->Post(new Message(0, 1), false), WrongThreadException);
   }).join();
   Ref<ChannelReader> const second = Listen("/a", false, "second ");
   writer->Post(new Message(0, 2), false);
   EXPECT_THAT(Heard(), ElementsAre("first 1", "first 2", "second 2"));
   Close({first, second, writer});
}

TEST_F(ChannelTest, AReaderThatThrowsDisturbsNobody) {
   Ref<ChannelReader> const bad =
      Listen("/a", false, [](ChannelReader*, Object*) { throw InvalidStateException("my fault"); });
   Ref<ChannelReader> const good = Listen("/a", false, "good ");
   Ref<ChannelWriter> const writer = OpenWriter("/a");
   writer->Post(new Message(0, 1), false);
   writer->Post(new Message(0, 2), false);
   EXPECT_THAT(Heard(), ElementsAre("good 1", "good 2"));
   Close({bad, good, writer});
   EXPECT_THAT(pool.End(), testing::HasSubstr("channel /a/: Unhandled exception:\nmy fault"));
}

// One work item calls many readers: none may get the user of the one before it.
TEST_F(ChannelTest, AReaderKeepsItsUserToItself) {
   if (getuid() != 0) GTEST_SKIP() << "needs root";
   Ref<System::Impersonator> impersonator;
   System::GetSystemFactory()->CreateImpersonator(impersonator);
   Ref<ChannelReader> const forgetful = Listen("/a", false, [&](ChannelReader*, Object*) {
      impersonator->Impersonate("nobody", nullptr);
      throw InvalidStateException();
   });
   std::promise<uid_t> user;
   Ref<ChannelReader> const next =
      Listen("/a", false, [&](ChannelReader*, Object*) { user.set_value(geteuid()); });
   Ref<ChannelWriter> const writer = OpenWriter("/a");
   writer->Post(nullptr, false);
   EXPECT_EQ(user.get_future().get(), 0u);
   Close({forgetful, next, writer});
   EXPECT_THAT(pool.End(),
               testing::HasSubstr("Reader of channel /a/ ended while it was acting as"));
}

// Whoever hears something and answers lives as long as its reader. With it here goes the last
// endpoint, and with that the manager, all from within one call of Close.
TEST_F(ChannelTest, ASubscriberClosesItsWriterWhenItEnds) {
   struct Subscriber : ObjectImpl {
      explicit Subscriber(std::promise<void>& ended) : ended(ended) {}
      ~Subscriber() override {
         writer->Close();
         writer.Reset();
         ended.set_value();
      }
      void Hear(ChannelReader* reader, Object* message) {
         writer->Post(message, false);
         reader->Close();
      }
      std::promise<void>& ended;
      Ref<ChannelWriter> writer = nullptr;
   };
   for (bool const closesItself : {false, true}) {
      SCOPED_TRACE(closesItself);
      manager = MakeRef<ChannelManager>();
      std::promise<void> ended;
      auto subscriber = MakeRef<Subscriber>(ended);
      subscriber->writer = OpenWriter("/a/b");
      Ref<ChannelWriter> const writer = closesItself ? OpenWriter("/a") : Ref<ChannelWriter>();
      Ref<ChannelReader> reader = Listen("/a", true, MakeFunctor(subscriber, &Subscriber::Hear));
      subscriber.Reset();
      manager.Reset();
      if (closesItself) {
         reader.Reset();
         writer->Post(new Message(0), false);
         writer->Close();
      } else {
         reader->Close();
      }
      ended.get_future().wait();
   }
}

constexpr int kPostingThreads = 8;

// Notices what must not happen to a reader. One reader's calls exclude one another, so it needs no
// lock.
struct Observer : ObjectImpl {
   ~Observer() override {
      EXPECT_EQ(disorders, 0);
      EXPECT_LE(callsAfterClose, 1);  // one may be under way
   }
   void Hear(ChannelReader*, Object* object) {
      auto const& message = dynamic_cast<Message&>(*object);
      int& last = numbers[message.thread];
      if (message.number <= last) disorders++;
      last = message.number;
      calls++;
      if (closed) callsAfterClose++;
   }
   std::array<int, kPostingThreads> numbers = {};
   int calls = 0;
   int disorders = 0;
   int callsAfterClose = 0;
   std::atomic<bool> closed = false;
};

TEST_F(ChannelTest, NothingIsLostOrOvertakenWhileReadersComeAndGo) {
   constexpr int kMessagesOfEach = 100'000 / kPostingThreads;
   auto const all = MakeRef<Observer>();
   Ref<ChannelReader> const reader = Listen("/a", true, MakeFunctor(all, &Observer::Hear));

   std::atomic<int> posting = kPostingThreads;
   std::vector<std::thread> threads;
   for (int thread = 0; thread < kPostingThreads; ++thread)
      threads.emplace_back([&, thread] {
         pool->EnlistThisThread();
         Ref<ChannelWriter> const writer = OpenWriter("/a/b");
         for (int i = 1; i <= kMessagesOfEach; ++i) writer->Post(new Message(thread, i), false);
         writer->Close();
         posting--;
         pool->DelistThisThread();
      });
   for (bool const tree : {true, false})
      threads.emplace_back([&, tree] {
         while (posting > 0) {
            auto const observer = MakeRef<Observer>();
            Ref<ChannelReader> const guest =
               Listen(tree ? "/a" : "/a/b", tree, MakeFunctor(observer, &Observer::Hear));
            std::this_thread::yield();
            guest->Close();
            observer->closed = true;
         }
      });
   for (std::thread& thread : threads) thread.join();
   Heard();
   EXPECT_EQ(all->calls, kPostingThreads * kMessagesOfEach);
   reader->Close();
}

}
}
