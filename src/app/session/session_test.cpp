/*
 * Tests a single session without a pool: how it tells its objects that it closes, when it lets go
 * of them, when it counts as expired and which connection it reports. The objects the tests hand
 * in record their closing or their destruction, and some throw or call the session back at that
 * moment.
 */
#include <gtest/gtest.h>

#include <tavrik/exception.h>
#include <tavrik/system/clock.h>

#include "app/session/testSession.h"
#include "main/logger/capturedLog.h"

namespace Tavrik {
namespace {

class OneSession : public testing::Test {
protected:
   OneSession() { Service::SetDefaultLogger(_log.logger.Get()); }

   // Writes its name down when the session closes, and throws.
   Ref<TestSessionObject> Failing(std::string const& name) {
      return MakeRef<TestSessionObject>([this, name] {
         _told += name + ' ';
         throw Exception("broken " + name);
      });
   }

   Service::CapturedLog _log;
   std::string _told;
};

TEST_F(OneSession, TellsAllItsObjectsOnceWhateverTheyThrow) {
   auto session = MakeRef<TestSession>();
   session->SetAuthData(Failing("user").Get());
   session->SetObject("b", Failing("b").Get());
   session->SetObject("a", Failing("a").Get());
   try {
      session->CloseSession();
      ADD_FAILURE() << "the caller has to know";
   } catch (Exception const& error) {
      EXPECT_STREQ(error.what(), "broken a");
   }
   // The objects are told in the order of their keys, not the order they were set in, and the
   // authentication data comes last. The caller gets the first exception, from a, while the one
   // from b goes to the log.
   EXPECT_EQ(_told, "a b user ");
   EXPECT_NE(_log.Lines().find("Closing b of session " + session->GetId() +
                               ": Unhandled exception:\nbroken b\n"),
             std::string::npos);

   // Closing again tells nobody and does not throw. The objects are gone, and new ones are
   // refused.
   session->CloseSession();
   Ref<SessionObject> object;
   session->LookupObject("a", object);
   EXPECT_FALSE(object);
   EXPECT_THROW(session->SetObject("a", nullptr), InvalidStateException);
   session.Reset();
   EXPECT_EQ(_told, "a b user ");

   session = MakeRef<TestSession>();
   session->SetObject("unclosed", Failing("unclosed").Get());
   // Destroying an open session closes it, and the exception from its object does not get out.
   session.Reset();
   EXPECT_EQ(_told, "a b user unclosed ");
}

class MortalObject : public TestSessionObject {
public:
   explicit MortalObject(std::function<void()> end) : _end(std::move(end)) {}
   // The callback can still be used here, since members are destroyed after the body of the
   // destructor.
   ~MortalObject() override { _end(); }

private:
   std::function<void()> const _end;
};

// The last reference to an object must not go while the session is locked.
TEST_F(OneSession, ItsObjectsMayUseItAsTheyEnd) {
   auto session = MakeRef<TestSession>();
   int ended = 0;
   auto make = [&] {
      // Captures a plain pointer: a counted reference would make the session and its object hold
      // each other, and neither would end.
      return MakeRef<MortalObject>([session = session.Get(), &ended] {
         session->SetUserAgent("agent");
         ended++;
      });
   };
   session->SetObject("key", make().Get());
   EXPECT_THROW(session->SetObject("key", make().Get()), AlreadyExistsException);
   session->SetObject("key", nullptr);
   session->SetAuthData(make().Get());
   session->SetAuthData(nullptr);
   session->SetLocale(make().Get());
   session->SetLocale(nullptr);
   // The four are the object refused as a duplicate, the one it failed to replace, the
   // authentication data and the locale.
   EXPECT_EQ(ended, 4);

   session->SetObject("key", make().Get());
   session->CloseSession();
   EXPECT_EQ(ended, 5);
}

TEST_F(OneSession, ABorrowedLocaleLastsAsLongAsTheSession) {
   auto session = MakeRef<TestSession>();
   bool ended = false;
   session->SetLocale(MakeRef<MortalObject>([&] { ended = true; }).Get());
   // GetLocale gives a plain pointer, which the caller may still be using. Having been asked for,
   // the locale is kept after it is replaced; in the test above nobody asked, and it ended at
   // once.
   EXPECT_NE(session->GetLocale(), nullptr);
   session->SetLocale(nullptr);
   EXPECT_EQ(session->GetLocale(), nullptr);
   EXPECT_FALSE(ended);
   session.Reset();
   EXPECT_TRUE(ended);
}

TEST_F(OneSession, ExpiresAfterItsDate) {
   auto session = MakeRef<TestSession>();
   EXPECT_FALSE(session->HasExpired());
   long long const now = System::GetMonotonicTime();
   // Only -1 stands for no end. Any other negative date, such as -2, is simply long past.
   for (auto [date, expired] : std::vector<std::pair<long long, bool>>{
           {now + 3600'000'000, false}, {now - 1, true}, {-1, false}, {-2, true}}) {
      session->SetExpirationDate(date);
      EXPECT_EQ(session->HasExpired(), expired) << date;
   }
}

// Only the type of an end matters to these tests, so its answers are empty.
class TcpEnd : public ObjectImpl, public virtual System::TCPBindingInfo {
   std::string GetAddress() override { return ""; }
   int GetPort() override { return 0; }
};

class PipeEnd : public ObjectImpl, public virtual System::NamedPipeBindingInfo {
   std::string GetPipeName() override { return ""; }
   std::string GetUserName() override { return ""; }
   void GetAuthToken(Ref<System::AuthTokenHelper>&) override {}
};

TEST_F(OneSession, KnowsTheFirstConnectionOfAKind) {
   auto session = MakeRef<TestSession>();
   Ref<System::BindingInfo> const tcp = MakeRef<TcpEnd>(), pipe = MakeRef<PipeEnd>(),
                                  otherPipe = MakeRef<PipeEnd>();
   session->AddBindingInfo(nullptr, tcp.Get());
   session->AddBindingInfo(tcp.Get(), pipe.Get());
   session->AddBindingInfo(pipe.Get(), otherPipe.Get());
   session->AddBindingInfo(otherPipe.Get(), pipe.Get());

   Ref<System::BindingInfo> local, peer;
   // Both ends have to be of the kind asked for. The second pair has a pipe at one end only and is
   // passed over, the third is the first to fit, and the fourth comes too late.
   session->GetBindingInfo(typeid(System::NamedPipeBindingInfo), local, peer);
   EXPECT_EQ(local, pipe);
   EXPECT_EQ(peer, otherPipe);
   session->GetBindingInfo(typeid(System::TCPBindingInfo), local, peer);
   // The tcp ends appear only in pairs with nothing or with a pipe, so none fits, and the results
   // of the earlier call are cleared.
   EXPECT_FALSE(local || peer);
}

}
}
