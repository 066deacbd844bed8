/*
 * Runs queries by name and by regular expression against a registry made anew for each test. The
 * fixture registers two counters as one group, and `Run` turns a query's results into lines to
 * compare. The test publisher numbers its answers by the values already in the list it is given,
 * so a 10 marks the first answer of a group. Tests keep one query across changes to the registry,
 * because a registration or its end must reach queries that exist already.
 */
#include <tavrik/perfCounter/query.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <tavrik/exception.h>
#include "perfCounter/registryImpl.h"
#include "perfCounter/testPublisher.h"

namespace Tavrik::PerfCounter {

using testing::ElementsAre;
using testing::IsEmpty;

class QueryTest : public testing::Test {
protected:
   QueryTest() { Register({"/net/server/requests", "/net/Bytes"}, item); }

   void Register(std::vector<std::string> const& names, Ref<RegistryItem>& out) {
      registry->RegisterGroup(Counters(names), publisher.Get(), out);
   }

   Ref<Query> ByNames(std::vector<std::string> const& names) {
      Ref<Query> query;
      registry->CreateNamesQuery(names, query);
      return query;
   }

   Ref<Query> ByRegex(std::string const& expression, bool caseSensitive = true) {
      Ref<Query> query;
      registry->CreateRegexQuery(expression, caseSensitive, query);
      return query;
   }

   // Each result as "name value".
   static std::vector<std::string> Run(Ref<Query> const& query) {
      QueryResults results;
      int count = query->Execute(results);
      // `results` starts empty, so the count returned must equal the number of entries.
      EXPECT_EQ(count, results.size());
      std::vector<std::string> lines;
      for (auto const& [name, result] : results) {
         Value value = result->GetValue();
         lines.push_back(name + " " + (value.valid ? std::to_string(value.value) : "NaN"));
      }
      return lines;
   }

   // Members end in reverse order: `item` goes first and unregisters its group while the registry
   // and the publisher are still held here.
   Ref<RegistryImpl> registry = MakeRef<RegistryImpl>();
   Ref<TestPublisher> publisher = MakeRef<TestPublisher>();
   Ref<RegistryItem> item;
};

// A reader makes its query once; counters come and go.
TEST_F(QueryTest, FollowsTheRegistry) {
   // "/late" is asked for twice and not registered yet: a missing name is passed over, and a
   // repeated one gives a single result later.
   Ref<Query> query = ByNames({"/late", "/net/Bytes", "/late"});
   EXPECT_THAT(Run(query), ElementsAre("/net/Bytes 10"));
   Ref<RegistryItem> late;
   Register({"/late"}, late);
   // Both values are 10 because the counters belong to two groups, each asked with a list of its
   // own.
   EXPECT_THAT(Run(query), ElementsAre("/late 10", "/net/Bytes 10"));

   item->Unregister();
   publisher->asked.clear();
   EXPECT_THAT(Run(query), ElementsAre("/late 10"));
   EXPECT_THAT(publisher->asked, ElementsAre("/late"));
   // Dropping the last reference to an item unregisters its group, just as `Unregister` does.
   late.Reset();
   EXPECT_THAT(Run(query), IsEmpty());
}

TEST_F(QueryTest, Options) {
   Ref<Query> query = ByNames({"/net/Bytes"});
   QueryResults results;
   query->Execute(results);
   Ref<QueryResult> first = results["/net/Bytes"];
   EXPECT_THAT(
      first->ToString(),
      testing::MatchesRegex(R"(\{ \[.*\] _metadata\(\[.*\] _name=/net/Bytes\), _value\(10\) \})"));

   query->SetQueryOption(INCLUDE_METADATA, false);
   query->SetQueryOption(COLLECT_VALUES, false);
   EXPECT_FALSE(query->GetQueryOption(COLLECT_VALUES));
   EXPECT_THROW(query->SetQueryOption(static_cast<QueryOption>(2), true), InvalidArgumentException);

   // A result that is there already stays.
   EXPECT_EQ(query->Execute(results), 1);
   // The same object, still with metadata and value although both options are off by now; it
   // counts in the returned 1 all the same.
   EXPECT_EQ(results["/net/Bytes"], first);
   results.clear();
   publisher->asked.clear();
   query->Execute(results);
   EXPECT_EQ(results["/net/Bytes"]->GetMetadata(), nullptr);
   EXPECT_EQ(results["/net/Bytes"]->GetValue(), Value());
   EXPECT_THAT(publisher->asked, IsEmpty());
}

// A publisher of the host's may answer less than it was asked.
TEST_F(QueryTest, LeavesOutWhatWasNotAnswered) {
   // The expression selects both counters of the group, but only the first one asked gets a value;
   // the other must not appear with a made-up one.
   publisher->answers = 1;
   EXPECT_EQ(Run(ByRegex("^/net/")).size(), 1);
}

TEST_F(QueryTest, RegularExpressions) {
   EXPECT_THAT(Run(ByRegex("bytes")), IsEmpty());
   EXPECT_THAT(Run(ByRegex("bytes", false)), ElementsAre("/net/Bytes 10"));
   EXPECT_THAT(Run(ByRegex("^/net/[^/]+$")), ElementsAre("/net/Bytes 10"));
   // Inside brackets "(*" and "(?" are plain characters and must not be refused. The second set
   // excludes "]", "(", "?", lower-case letters and "/", so it takes the "B" of "Bytes".
   EXPECT_THAT(Run(ByRegex("[(*]|[^](?[:lower:]/]ytes")), ElementsAre("/net/Bytes 10"));
   // Three parts, "/net", "/server" and "/requests", fit the repetition; "/net/Bytes" has only
   // two.
   EXPECT_THAT(Run(ByRegex(R"((?i)^(?:/\w+){3}(?<!x)$)")), ElementsAre("/net/server/requests 10"));
}

// Expressions may come from outside. None may crash, hang or block the registry.
TEST_F(QueryTest, RefusesHostileExpressions) {
   std::string const registered = registry->ToString();
   for (std::string const expression :
        {"(a", "[[:none:]]", "\\",
         // Each of these made the matcher write outside its memory or run for ever.
         R"((()(]))(b*+\Q\E{2}())*)", R"((?(1)*+\Q\E{2}((\))))", "(?x)((}(a++#\n{1}))*)",
         "(?>(*ACCEPT))+", "(a?(?1)*b)(?R)", R"(a(?&n)(?<n>b*)*)",
         // What only looks like brackets hides nothing.
         R"(\[(*ACCEPT)])", R"(\c[(*ACCEPT)])", R"(\c\(*ACCEPT))", "[[](*ACCEPT)]", "[a](*ACCEPT)]",
         "[0-[:alpha:](*ACCEPT)]"}) {
      EXPECT_THROW(ByRegex(expression), std::runtime_error) << expression;
   }
   // A refused expression throws while the query is being made, before it joins the registry's
   // list, so the dump shows no new query.
   EXPECT_EQ(registry->ToString(), registered);

   Ref<RegistryItem> names;
   Register({"/" + std::string(40, 'a')}, names);
   // Both expressions are accepted and fail only when run. Neither can match, and the ways to
   // split 40 letters are too many to try. The new name sorts first, so its 41 characters allow
   // 41,000 steps before the matcher gives up.
   for (std::string expression : {"(a+)+$x", "(a|aa)+!"}) {
      Ref<Query> query = ByRegex(expression);
      QueryResults results;
      EXPECT_THROW(query->Execute(results), std::runtime_error) << expression;
   }
   // Needs the write lock, which it could not get if an execution that threw had kept its read
   // lock.
   names->Unregister();
}

}
