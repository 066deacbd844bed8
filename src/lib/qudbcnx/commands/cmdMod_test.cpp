#include <tavrik/lib/qudb/cmdMod.h>

#include "lib/qudbcnx/testPeers.h"

namespace Tavrik::Qudb {
namespace {

using testing::HasSubstr;
using testing::Not;

// Commands run only when a test lets their poll object run.
class Commands : public testing::Test {
protected:
   Commands() {
      EXPECT_EQ(QudbCmdMod_AllocCmdMod(publisher.ctx, &commandPoll, &module), 0);
      publisher.Set({{"/car/#1/x", "11"}, {"/car/#2/x", "22"}, {"/a/secret", "4711"}});
      connection = publisher.Serve(std::move(peer.otherEnd));
      peer.Ask("SUBSCRIBE|;|/db/info/cmd/|;|;");
   }
   ~Commands() override { QudbCmdMod_FreeCmdMod(module); }

   void Post(std::string const& search, std::string const& filter, std::string const& tuple) {
      std::string const op = "|;|1|0|##" + std::to_string(++number) + "/op/";
      EXPECT_EQ(peer.Ask("TUPLES|/db/info/cmd/" + op + "|1|query" + op + "query/in/searchPath/|1|" +
                         search + op + "query/in/filter/|1|" + filter + op +
                         "query/in/tuplePath/#7/|1|" + tuple + "|;|;"),
                "STATUS|0|;|;");
   }
   std::string Run(std::string const& search, std::string const& filter, std::string const& tuple) {
      Post(search, filter, tuple);
      while (commandPoll.Run()) {
      }
      return peer.Receive();
   }

   TestPoll commandPoll;
   TestPeer publisher;
   QudbCmdMod* module;
   RawPeer peer;
   std::string connection;
   int number = 0;
};

TEST_F(Commands, AnswerWithMatchesAndLeave) {
   EXPECT_EQ(Run("/car/#", "$x > 20", "x"),
             "TUPLES|/db/info/cmd/|;|1|0|##1/op/query/out/match/#1/path/|1|/car/#2/|;"
             "|1|26|tupleValue/#7/|1|22|;|1|4|status/|1|done|;|;");
   EXPECT_THAT(Run("/car/#", "", "x"), testing::AllOf(HasSubstr("|11|"), HasSubstr("|22|")));
   EXPECT_THAT(Run("/car/#", "$x >", "x"), HasSubstr("errCode/|1|-1|"));
   EXPECT_THAT(Run("/car/#", "$x = " + std::string(2 << 20, '1'), "x"),
               HasSubstr("errCode/|1|-7|"));
   EXPECT_EQ(publisher.Tuples("/db/info/cmd/"), "");
   QudbCmdMod* second;
   EXPECT_EQ(QudbCmdMod_AllocCmdMod(publisher.ctx, &commandPoll, &second), QUDB_E_EXISTS);
}

TEST_F(Commands, SeeOnlyWhatTheirPeerMay) {
   publisher.Set({{"/car/##ff_1/x", "4711"}, {"/car/#3/wheel/#1", "4711"}});
   Qudb_SetSchemaFlags(publisher.db, "/car/#/wheel/#/", 0);
   struct Case {
      char const *search, *filter, *tuple, *expected;
   };
   for (auto const& [search, filter, tuple, expected] :
        {Case{"/car/#", "", "/a/secret/", "errCode/|1|-37|"},
         Case{"/car/#", "$/a/secret/ > 5", "x", "errCode/|1|-37|"},
         Case{"/car/#", "", "/car/##ff_1/x", "errCode/|1|-37|"}, Case{"/car/##", "", "x", "done"},
         Case{"/car/#3/wheel/#", "", "", "done"},
         Case{"/car/# WHERE $x = 11 OR", "$x = 0 AND $y = 1", "x", "done"}}) {
      SCOPED_TRACE(search);
      std::string const answer = Run(search, filter, tuple);
      EXPECT_THAT(answer, HasSubstr(expected));
      EXPECT_THAT(answer, Not(HasSubstr("match")));
   }
}

TEST_F(Commands, DontListElementsThatASubscriptionHides) {
   static QudbSecPolicy policy = {
      [](QudbSecPolicy*) {}, [](QudbSecPolicy*) {}, [](QudbSecPolicy*, Bool) {},
      [](QudbSecPolicy*, char const* user, char const* path, int, char const*, uint32_t*,
         uint32_t*) {
         return user && QudbStrEqual(path, "/car/#2/x/") ? QUDB_E_ACCESS_DENIED : 0;
      }};
   Qudb_SetSecPolicy(publisher.db, &policy);
   publisher.Set({{"/car/#3/y", "33"}});
   Qudb_SetSchemaFlags(publisher.db, "/car/#/y/", 0);
   std::string const answer = Run("/car/#", "", "x");
   EXPECT_THAT(answer, testing::AllOf(HasSubstr("/car/#1/"), HasSubstr("|done|")));
   for (char const* hidden : {"/car/#2", "/car/#3"}) EXPECT_THAT(answer, Not(HasSubstr(hidden)));
}

TEST_F(Commands, OfAVanishedConnectionDontRunAsLocalCode) {
   TestListener listener(publisher);
   listener.Watch("/db/info/cmd/##/status/");
   Post("/car/#", "", "x");
   peer.socket.Reset();
   ASSERT_TRUE(Eventually([&] { return publisher.Tuples("/db/connection/").empty(); }));
   std::vector<std::string> calls;
   ASSERT_TRUE(commandPoll.RunUntil([&] { return !(calls = listener.Deliver()).empty(); }));
   EXPECT_THAT(calls[0], HasSubstr("errCode/=-14"));
}

TEST_F(Commands, SurviveAChangeOfTheirRecordWhileTheyRun) {
   // Asked under the lock, in the middle of the query.
   static QudbDb* db;
   static std::string filter;
   static QudbSecPolicy policy = {
      [](QudbSecPolicy*) {}, [](QudbSecPolicy*) {}, [](QudbSecPolicy*, Bool) {},
      [](QudbSecPolicy*, char const*, char const* path, int, char const*, uint32_t*, uint32_t*) {
         if (QudbStrEqual(path, "/car/#2/x/")) QudbDbExec(db, QUDB_OP_SET, filter.c_str(), 2, "");
         return 0;
      }};
   db = publisher.db;
   filter = "/db/info/cmd/##" + std::string(LastComponent(connection).substr(1)) +
            "_1/op/query/in/filter/";
   Qudb_SetSecPolicy(db, &policy);
   EXPECT_THAT(Run("/car/#", "", "x"), HasSubstr("errCode/|1|-20|"));
}

using SoakCommands = Commands;

TEST_F(SoakCommands, EndAfterTenSeconds) {
   std::string filter;
   for (int i = 0; i < 60; ++i) filter += "EXISTS $/car/# WHERE ";
   EXPECT_THAT(Run("/car/#", filter + "$x = 0", "x"), HasSubstr("errCode/|1|-41|"));
}

}
}
