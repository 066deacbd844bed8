/*
 * Tests views through the public interface on configurations that live in memory. Settings fills
 * one from pairs of path and value, and its arrow operator leads to the main view; Read stores a
 * text and reads it back as another type. Where the tree matters it is compared whole, written on
 * one line by Text as in a{b=1 c{d=2}}, so that a node lost or left behind shows up.
 */
#include <initializer_list>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <tavrik/exception.h>
#include <tavrik/service/config.h>

#include "lib/misc/commaLocale.h"
#include "main/config/settingsText.h"

namespace Tavrik::Service {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::StrEq;
using testing::ThrowsMessage;

using Texts = std::vector<std::pair<std::string, std::string>>;

// A configuration in memory, used through its main view.
struct Settings {
   Settings(std::initializer_list<Texts::value_type> settings = {}) {
      CreateScratchConfig(config);
      config->GetMainView(all);
      for (auto const& [path, value] : settings) all->Set(path, value);
   }
   Config::View* operator->() const { return all.Get(); }
   // The result of GetView is not looked at: the path may name nothing yet.
   Ref<Config::View> At(std::string const& path) const {
      Ref<Config::View> view;
      config->GetView(path, view);
      return view;
   }

   Ref<Config> config;
   Ref<Config::View> all;
};

std::string Text(Ref<Config::View> const& view) {
   return SettingsText(view);
}
std::string Text(Settings const& settings) {
   return Text(settings.all);
}

template <class T>
T Read(std::string const& text) {
   Settings settings{{"key", text}};
   T value{};
   EXPECT_TRUE(settings->Get("key", &value));
   return value;
}

TEST(ConfigView, ReadsAnswerOnlyForValues) {
   Settings settings{{"a/b", "1"}};
   int number = 7;
   std::string text = "default";
   EXPECT_FALSE(settings->Get("missing", &number));
   // a has children but no value. A failed read leaves the variable alone, so callers can put a
   // default there first.
   EXPECT_FALSE(settings->Get("a", &text));
   EXPECT_EQ(number, 7);
   EXPECT_EQ(text, "default");
   EXPECT_TRUE(settings->Get("/a//b/", &number));
   EXPECT_EQ(number, 1);
}

TEST(WordSizeConfigView, IntegersAreWholeNumbersWithinTheirType) {
   EXPECT_EQ(Read<int>(""), 0);
   EXPECT_EQ(Read<int>(" 42"), 42);
   EXPECT_EQ(Read<int>("+7"), 7);
   EXPECT_EQ(Read<int>("2147483648"), 2147483647);
   // Written as a difference because 2147483648 does not fit an int.
   EXPECT_EQ(Read<int>("-99999999999999999999"), -2147483647 - 1);
   EXPECT_EQ(Read<long long>("2147483648"), 2147483648);
   EXPECT_EQ(Read<long long>("99999999999999999999"), 9223372036854775807);
   // Each leaves something unread: base 10 stops at the x of 0x10, and a lone blank has no digits,
   // so not even the blank counts as read.
   for (std::string text : {"0x10", "42 ", "x", " ", "1.0"}) {
      EXPECT_THAT([&] { Read<int>(text); },
                  ThrowsMessage<NumberFormatException>(StrEq("Config Value not an integer")));
   }
}

TEST(ConfigView, BooleansAreTwoWordsInAnyCase) {
   EXPECT_TRUE(Read<bool>("TRUE"));
   EXPECT_FALSE(Read<bool>("False"));
   for (std::string text : {"yes", "1", "", " true"}) {
      EXPECT_THAT([&] { Read<bool>(text); },
                  ThrowsMessage<NumberFormatException>(StrEq("Config Value not a boolean")));
   }
}

// A comma in place of the point would make a file unreadable under another language.
TEST(ConfigView, DoublesIgnoreTheProcessLocale) {
   if (!Lib::SpeakWithCommas()) GTEST_SKIP() << "no locale can be made here";
   Settings settings;
   for (auto const& [value, expected] : std::vector<std::pair<double, std::string>>{
           {0.1, "0.1"}, {0.5, "0.5"}, {1e20, "1e+20"}, {1234567.0, "1.23457e+06"}}) {
      settings->Set("key", value);
      std::string text;
      settings->Get("key", &text);
      EXPECT_EQ(text, expected);
   }
   EXPECT_EQ(Read<double>("0.5"), 0.5);
   EXPECT_THAT([] { Read<double>("0,5"); },
               ThrowsMessage<NumberFormatException>(StrEq("Config value not a double")));
}

TEST(ConfigView, SiblingsAreSortedByTagAndId) {
   Settings settings{{"b", ""}, {"a[2]", ""}, {"a", ""}, {"a[10]", ""}, {"a[]", ""}, {"A", ""}};
   // The old entry must be gone afterwards: GetChildren clears the list first.
   std::vector<std::string> names{"old"};
   EXPECT_TRUE(settings->GetChildren("", &names));
   // Bytes decide: A is 65 and a is 97, no id comes before the empty one, and 10 before 2 since 1
   // is less than 2.
   EXPECT_THAT(names, ElementsAre("A", "a", "a[]", "a[10]", "a[2]", "b"));
   EXPECT_TRUE(settings->GetChildren("", "a", &names));
   EXPECT_THAT(names, ElementsAre("a", "a[]", "a[10]", "a[2]"));
   EXPECT_FALSE(settings->GetChildren("", "c", &names));
   EXPECT_THAT(names, IsEmpty());
   EXPECT_TRUE(settings->GetChildren("b", &names));
   EXPECT_FALSE(settings->GetChildren("c", &names));
}

TEST(ConfigView, RefusedWritesLeaveTheTreeAsItWas) {
   Settings settings{{"a/b", "1"}};
   // The third path fails only after new and one were created, so both have to be taken back. In
   // the fourth the slash ends the segment, which leaves a[x without its closing bracket.
   for (auto const& [path, message] : Texts{
           {"a/b/c", "Invalid argument : Cannot create path a/b/c. Element b already has value 1"},
           {"a", "Invalid argument : Config::View::Set failed. Node a already has a child."},
           {"new/one/a[1", "Invalid argument"},
           {"a[x/y]", "Invalid argument"}}) {
      EXPECT_THAT([&] { settings->Set(path, "2"); },
                  ThrowsMessage<InvalidArgumentException>(StrEq(message)));
      EXPECT_EQ(Text(settings), "a{b=1}");
   }
   EXPECT_THROW(settings->IsSet("a[1"), InvalidArgumentException);
}

TEST(ConfigView, AnIdReachesToTheLastBracket) {
   // b] has no opening bracket and is a plain tag; [id] has an empty tag, which sorts first.
   EXPECT_EQ(Text(Settings{{"a[x]y]", "1"}, {"b]", "2"}, {"[id]", "3"}}), "[id]=3 a[x]y]=1 b]=2");
}

TEST(ConfigView, UnsetTakesEmptyAncestorsAlongAndViewsNoticeIt) {
   Settings settings{{"a/b/c", "1"}, {"d", "2"}};
   auto below = settings.At("a/b");
   EXPECT_TRUE(below->IsSet("c"));
   // c was the only child of b and b of a, so all three go; d keeps the root from being emptied.
   EXPECT_TRUE(below->Unset("c"));
   EXPECT_EQ(Text(settings), "d=2");
   // An empty path asks for the view's own node, which the view remembered and now has to find
   // invalid.
   EXPECT_FALSE(below->IsSet(""));
   EXPECT_FALSE(below->Unset("c"));

   settings->Set("a/b/c", 3);
   EXPECT_EQ(Text(below), "c=3");
   EXPECT_TRUE(settings->Unset(""));
   EXPECT_EQ(Text(settings), "");
   // The view's own path is gone and is created anew.
   below->Set("e", true);
   EXPECT_EQ(Text(settings), "a{b{e=true}}");
}

TEST(ConfigView, OutlivesItsConfiguration) {
   Settings settings{{"a/b", "1"}};
   auto view = settings.At("a");
   EXPECT_TRUE(view->IsSet("b"));
   // The values go with the configuration, but the tree stays with the views on it and can be
   // written again.
   settings.config.Reset();
   EXPECT_FALSE(view->IsSet("b"));
   view->Set("c", "2");
   EXPECT_EQ(Text(view), "c=2");
}

TEST(ConfigView, ProposesTheIdAfterTheGreatest) {
   std::string id;
   for (auto const& [greatest, expected] : Texts{{"0007", "0008"},
                                                 {"0099", "0100"},
                                                 {"9999", "99990000"},
                                                 {"a12", "a120000"},
                                                 {"x0001", "x0002"}}) {
      // The id 0000 sorts before each of the others, so the answer must come from the last item.
      Settings settings{{"list/item[0000]", ""}, {"list/item[" + greatest + "]", ""}};
      settings->GenerateId("list/item", &id);
      EXPECT_EQ(id, expected);
   }
   Settings settings;
   settings->GenerateId("list/item", &id);
   EXPECT_EQ(id, "0000");
   settings->Set("list/item", "");
   EXPECT_THROW(settings->GenerateId("list/item", &id), InvalidArgumentException);
   EXPECT_THROW(settings->GenerateId("/", &id), InvalidArgumentException);
}

TEST(ConfigView, MergesWithOneSideWinning) {
   Settings source{{"a/b", "new"}, {"a/c", "new"}, {"d[1]/e", "new"}};
   for (auto const& [keepExisting, expected] :
        {std::pair(true, "a{b=old c=new} d[1]{e=new} f=old"),
         std::pair(false, "a{b=new c=new} d[1]{e=new} f=old")}) {
      Settings target{{"at/a/b", "old"}, {"at/f", "old"}};
      target.At("at")->MergeView(source.all.Get(), keepExisting);
      EXPECT_EQ(Text(target.At("at")), expected);
   }
   Settings empty;
   empty.At("not/there")->MergeView(source.all.Get(), true);
   EXPECT_EQ(Text(empty.At("not/there")), Text(source));
}

TEST(ConfigView, NoNodeGetsBothValueAndChildren) {
   Settings leaf{{"a", "1"}}, tree{{"a/b", "1"}};
   EXPECT_THROW(leaf->MergeView(tree.all.Get(), false), InvalidArgumentException);
   EXPECT_THROW(tree->MergeView(leaf.all.Get(), false), InvalidArgumentException);
   EXPECT_THROW(leaf->CopyView("a", tree.all.Get()), InvalidArgumentException);
   // The clash is the first thing met here; otherwise what was added before it would stay.
   EXPECT_EQ(Text(leaf), "a=1");
   EXPECT_EQ(Text(tree), "a{b=1}");
}

TEST(ConfigView, CopiesWithinATreeButNotIntoTheSourceItself) {
   Settings settings{{"a/b", "1"}, {"a/c/d", "2"}};
   auto source = settings.At("a");
   settings->CopyView("x/y", source.Get());
   EXPECT_EQ(Text(settings), "a{b=1 c{d=2}} x{y{b=1 c{d=2}}}");
   EXPECT_THROW(settings->CopyView("x/y", source.Get()), InvalidArgumentException);
   // The target would lie below a, and the next line merges the root into a: both sources contain
   // their target.
   EXPECT_THROW(settings->CopyView("a/c/e", source.Get()), InvalidArgumentException);
   EXPECT_THROW(source->MergeView(settings.all.Get(), true), InvalidArgumentException);
   EXPECT_THROW(settings->ImportConfig("z", *settings.config), InvalidArgumentException);
}

TEST(ConfigView, ImportMovesTheOtherTree) {
   Settings from{{"a/b", "1"}, {"c", "2"}}, to;
   auto old = from.At("a");
   // Makes the view remember its node, so that the check after the import shows it noticing the
   // move.
   EXPECT_TRUE(old->IsSet("b"));
   to->ImportConfig("at/once", *from.config);
   EXPECT_EQ(Text(to), "at{once{a{b=1} c=2}}");
   EXPECT_EQ(Text(from), "");
   EXPECT_FALSE(old->IsSet("b"));
   EXPECT_THROW(to->ImportConfig("at/once", *from.config), AlreadyExistsException);
   EXPECT_THROW(to->ImportConfig("/", *from.config), InvalidArgumentException);
}

// A stored tree can be as deep as its file is long.
TEST(ConfigView, DepthIsNotLimitedByTheStack) {
   std::string path;
   for (int i = 0; i < 100'000; ++i) path += "a/";
   Settings copy;
   {
      // Lives in a block of its own, so that a deep tree is also destroyed while the copy has to
      // remain.
      Settings source{{path, "1"}};
      copy->CopyView("copy", source.all.Get());
      copy->MergeView(source.all.Get(), false);
   }
   EXPECT_TRUE(copy->IsSet("copy/" + path));
}

TEST(ConfigView, ServesManyThreads) {
   Settings trees[2];
   auto shared = trees[0].At("pool");
   std::vector<std::thread> threads;
   for (int i = 0; i < 6; ++i) {
      threads.emplace_back([&, i] {
         std::string key = "key[" + std::to_string(i) + "]";
         for (int round = 0; round < 300; ++round) {
            int value = -1;
            shared->Set(key, round);
            EXPECT_TRUE(shared->Get(key, &value));
            EXPECT_EQ(value, round);
            // Even threads merge into the first tree and odd ones into the second, which could
            // deadlock if each locked its own tree first. Existing values must win, or an old
            // round from the other tree could replace the one just set.
            trees[i % 2]->MergeView(trees[1 - i % 2].all.Get(), true);
            // May remove pool along with its last key; the shared view then creates it again.
            shared->Unset(key);
         }
      });
   }
   for (auto& thread : threads) thread.join();
}

TEST(ScratchConfig, HasNoStorage) {
   Settings settings{{"a", "1"}};
   EXPECT_THROW(settings.config->Load(), NotSupportedException);
   EXPECT_THROW(settings.config->Flush(), NotSupportedException);
   EXPECT_TRUE(settings.config->Refresh());
   // The write above does not count as pending, as there is nowhere to store it.
   EXPECT_FALSE(settings.config->IsDirty());
   EXPECT_EQ(Text(settings), "a=1");
}

}
}
