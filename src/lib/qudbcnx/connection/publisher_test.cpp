/*
 * Plays a peer against a publisher and compares the text that comes back. In it "|" parts the
 * fields and ";" is a line break, which ends a row; an empty row ends the section. A tuple's row
 * has the action, the number of characters shared with the path before, the rest of the path, the
 * sequence number and the value. The fixture's Ask runs the poll object by hand until it is idle,
 * so the steps keep their order; tests that call poll.Start must allow for what happens meanwhile.
 */
#include "lib/qudbcnx/testPeers.h"

namespace Tavrik::Qudb {
namespace {

using namespace std::string_literals;
using testing::EndsWith;

constexpr char kOk[] = "STATUS|0|;|;";

// Its poll object runs only when a test says so, or after Start.
class Publishing : public testing::Test {
protected:
   Publishing() { path = publisher.Serve(std::move(peer.otherEnd)); }

   std::string Ask(std::string const& words) {
      peer.Send(words);
      while (publisher.poll.Run()) {
      }
      return peer.Receive();
   }

   TestPeer publisher{0};
   RawPeer peer;
   std::string path;
};
using WordSizePublishing = Publishing;

TEST_F(WordSizePublishing, GreetsAndShowsSchemaAndReadableValues) {
   // One byte at a time, with a run after each: the message has to be put together from partial
   // reads.
   for (char const byte : Framed("VERSION|;|1|2|;|;|.")) {
      peer.SendBytes({&byte, 1});
      publisher.poll.Run();
   }
   EXPECT_EQ(peer.Receive(), "VERSION|;|1|2|;|;|STATUS|0|;|;");

   publisher.Set({{"/a/secret", "7"}, {"/a/text", "\n"}, {"/a/x", "1"}, {"/a/y", "2"}});
   Qudb_Unset(publisher.ctx, "/a/y");
   std::string const answer = Ask("SUBSCRIBE|;|/a/|;|;");
   EXPECT_THAT(answer, testing::StartsWith("SCHEMA|/a/|;|0|0||7|0|||||0|;|0|0|bytes/|7|7|"));
   // /a/secret is missing because the peer may not read it. /a/y comes as an unset with the number
   // 2, since its set had 1. The first ";" after "text/|1|" is the value itself, a line break.
   EXPECT_THAT(answer,
               EndsWith("TUPLES|/a/|;|1|0|text/|1|;|;|1|0|x/|1|1|;|2|0|y/|2||;|;|PUBLISH|;|;"));

   // A second subscription of the path is answered, but doesn't double the changes.
   EXPECT_EQ(Ask("SUBSCRIBE|;|/a/|;|;"), answer);
   QudbDeclaration(publisher.db, "/a/").Tuple("late", QUDB_TYPE_STR).Finish();
   publisher.Set({{"/a/late", "v"}, {"/a/secret", "8"}});
   EXPECT_EQ(Qudb_FlushConnection(publisher.db, path.c_str()), 0);
   EXPECT_EQ(peer.Receive(), "SCHEMA|/a/late/|;|0|0||1|1|||||0|;|;|TUPLES|/a/|;|1|0|late/|1|v|;|;");
   EXPECT_EQ(publisher.Get(path + "user"), "peer");
   EXPECT_EQ(publisher.Get(path + "type/pub/mountState/val/path/#1/local"), "/a/");

   // END gets no answer of its own; the one status is for the empty commit. The same commit after
   // the next change shows that /a/x is no longer reported.
   EXPECT_EQ(Ask("END|;|/a/|;|;|TUPLES|/a/|;|;"), kOk);
   publisher.Set({{"/a/x", "3"}});
   EXPECT_EQ(Ask("TUPLES|/a/|;|;"), kOk);
}

TEST_F(Publishing, JudgesWritesAndStaysOpen) {
   // Each case builds on those before. The first leaves x at number 1, so another 1 is stale (-20)
   // and 2 is next; the action 0 in the last case names 2 and leaves the value at 5.
   for (auto const& [rows, status] :
        std::vector<std::pair<std::string, int>>{{"1|0|x/|1|5|;|1|0|text/|1|;|;", 0},
                                                 {"1|0|x/|1|5|;", -20},
                                                 {"1|0|x/|2|x|;", -11},
                                                 {"1|0|secret/|1|5|;", -37},
                                                 {"1|0|none/|1|5|;", -2},
                                                 {"0|0|x/|2||;|1|0|y/|1|6|;", 0}}) {
      EXPECT_EQ(Ask("TUPLES|/a/|;|" + rows + "|;"), "STATUS|" + std::to_string(status) + "|;|;");
   }
   EXPECT_EQ(publisher.Get("/a/x") + publisher.Get("/a/y") + publisher.Get("/a/text"), "56\n");
}

TEST_F(Publishing, SendsThePresentStateOfWhatHasChanged) {
   publisher.Set({{"/a/y", "1"}, {"/car/#1/x", "1"}, {"/car/#1/y", "1"}});
   Ask("SUBSCRIBE|;|/a/|;|/car/|;|;");
   publisher.Set({{"/a/x", "1"}, {"/a/x", "2"}, {"/car/count", "3"}});
   Qudb_Unset(publisher.ctx, "/car/#1");
   publisher.Set({{"/car/#1/y", "4"}, {"/car/#1/wheel/#2", "5"}});
   Qudb_Unset(publisher.ctx, "/car/#1/y");
   // The history goes with an element that is mounted here.
   QudbUpdateInfo forgetting = {.action = QUDB_OP_UNSET, .path = "/a/"};
   ASSERT_EQ(QudbDbCommitUpdatesLocally(publisher.db, &forgetting, 0), 0);
   ASSERT_EQ(Qudb_FlushConnection(publisher.db, path.c_str()), 0);
   // Of the two values of /a/x only the last is sent. /car/#1/y counted from 1 again after its
   // element went, so its unset has 2; it follows in a section of its own, after the one that
   // removes #1.
   EXPECT_EQ(peer.Receive(),
             "TUPLES|/car/|;|2|0|#1/|1||;|2|3|x/|2||;|1|0|count/|1|3|;|1|0|#1/wheel/#2/|1|5|;|;|"
             "TUPLES|/car/|;|2|0|#1/y/|2||;|;|TUPLES|/a/|;|1|0|x/|0|2|;|1|0|y/|0|1|;|;");
}

TEST_F(Publishing, LogsOnlyTheBeginningOfAHugeStaleCommit) {
   // /a/x has no value yet, so 9 is out of order. Each further row shares both characters of "x/"
   // and so names the same path.
   std::string rows = "1|0|x/|9|5|;|";
   for (int i = 0; i < 2000; ++i) rows += "0|2||1||;|";
   EXPECT_EQ(Ask("TUPLES|/a/|;|" + rows + ";"), "STATUS|-20|;|;");
   EXPECT_EQ(std::ranges::count(publisher.log.Lines(), '\n'), 101);
}

TEST_F(Publishing, NeverSendsAnOlderChangeAfterTheAnswer) {
   Ask("SUBSCRIBE|;|/a/|;|;");
   publisher.Set({{"/a/x", "1"}});
   EXPECT_EQ(Ask("TUPLES|/a/|;|1|0|x/|2|2|;|;"), kOk) << "the change of 1 is dropped";
}

TEST_F(Publishing, SendsWhatIsPendingBeforeARefusal) {
   Ask("SUBSCRIBE|;|/a/|;|;");
   publisher.Set({{"/a/x", "1"}});
   peer.Send("TUPLES|/a/|;|1|0|x/|1|2|;|;");
   publisher.poll.Start();
   std::string heard = peer.Receive();
   // Once started, the poll object may send the change before it reads the commit. The change then
   // arrives alone, and the two texts are joined.
   if (!heard.ends_with("STATUS|-20|;|;")) heard += "|" + peer.Receive();
   EXPECT_EQ(heard, "TUPLES|/a/|;|1|0|x/|1|1|;|;|STATUS|-20|;|;");
}

TEST_F(Publishing, KeepsLocalArraysApart) {
   RawPeer other;
   publisher.Serve(std::move(other.otherEnd));
   publisher.poll.Start();
   // Both peers write ##1/x with the number 1. Without a tag from each connection's path the
   // second would be stale.
   EXPECT_EQ(other.Ask("TUPLES|/car/|;|1|0|##1/x/|1|7|;|;"), kOk);
   EXPECT_EQ(peer.Ask("TUPLES|/car/|;|1|0|##1/x/|1|5|;|1|4|y/|1|6|;|;"), kOk);
   EXPECT_EQ(publisher.Get("/car/##" + std::string(LastComponent(path).substr(1)) + "_1/y"), "6");
   EXPECT_THAT(peer.Ask("SUBSCRIBE|;|/car/|;|;"),
               EndsWith("TUPLES|/car/|;|1|0|##1/x/|1|5|;|1|4|y/|1|6|;|;|PUBLISH|;|;"));
}

TEST_F(Publishing, ClosesOnWhatIsMalformedAndServesTheOthers) {
   publisher.poll.Start();
   std::string many = "SUBSCRIBE|;|";
   for (int i = 0; i <= 4096; ++i) many += "/car/#" + std::to_string(i) + "/|;|";
   auto const framed = [](std::string const& words) { return Framed(words + "|."); };
   // Null stands for a close without a last word. The s suffix keeps the zero bytes, at which a
   // plain literal would end.
   for (auto const& [bytes, lastWords] : std::vector<std::pair<std::string, char const*>>{
           {"7fffffff x\0"s, nullptr},
           {"zz x\0"s, nullptr},
           {"5 ab\0cdef"s + std::string(1015, 'g'), nullptr},
           {framed("FOO|;|;"), nullptr},
           {framed("STATUS|0|;|;"), nullptr},
           {framed("SCHEMA|/a/|;|;"), nullptr},
           {framed("TUPLES|/a/|;|1|0|x/"), nullptr},
           {framed("TUPLES|/a/|;|3|0|x/|1|5|;|;"), nullptr},
           {framed("TUPLES|/a/|;|1|2|x/|1|5|;|;"), nullptr},
           {framed("TUPLES|/a/|;|1|0|x/|1z|5|;|;"), nullptr},
           {framed("TUPLES|/car/|;|1|0|../a/x/|1|5|;|;"), nullptr},
           {framed("TUPLES|/car/|;|1|0|#/x/|1|5|;|;"), nullptr},
           {framed("TUPLES|/car/|;|1|0|##9_" + std::string(241, 'p') + "/x/|1|5|;|;"), nullptr},
           {framed("VERSION|;|1|3|;|;"), "VERSION|;|1|2|;|;|STATUS|-28|;|;"},
           {framed("SUBSCRIBE|;|/car/#/|;|;"), "STATUS|-16|;|;"},
           {framed("SUBSCRIBE|;|/none/|;|;"), "STATUS|-2|;|;"},
           {framed(many + ";"), "STATUS|-7|;|;"}}) {
      SCOPED_TRACE(bytes.substr(0, 60));
      RawPeer bad;
      publisher.Serve(std::move(bad.otherEnd));
      bad.SendBytes(bytes);
      if (lastWords) {
         EXPECT_EQ(bad.Receive(), lastWords);
      }
      EXPECT_EQ(bad.Receive(), "closed");
      EXPECT_EQ(peer.Ask("TUPLES|/a/|;|;"), kOk);
   }
   EXPECT_EQ(publisher.Tuples("/a/") + publisher.Tuples("/car/"), "");
   // The peer can hear of the close before the connection's element is gone, hence the wait.
   EXPECT_TRUE(
      Eventually([&] { return "/" + publisher.Siblings("/db/connection/#") == path + " "; }));
}

TEST_F(Publishing, GivesUpAPeerThatStopsReading) {
   Ask("SUBSCRIBE|;|/a/|;|;");
   publisher.Set({{"/a/text", std::string(4 << 20, 'x').c_str()}});
   while (publisher.poll.Run()) {
   }
   // The peer doesn't read, so the send of the 4 MiB value stays in flight. The watchdog compares
   // its count before raising it: the ticks see 0, 1 and 2, and only the third closes.
   for (int tick = 1; tick <= 3; ++tick) {
      EXPECT_EQ(Qudb_IsSet(publisher.ctx, path.c_str()), 0);
      publisher.poll.FireTimers();
   }
   EXPECT_EQ(Qudb_IsSet(publisher.ctx, path.c_str()), 1);
   EXPECT_EQ(peer.Receive(), "closed");
}

}
}
