#include <gmock/gmock.h>
#include <pwd.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include <filesystem>
#include <fstream>
#include <thread>
#include <vector>

#include <tavrik/finally.h>
#include <tavrik/soap/bodyHandler.h>
#include <tavrik/soap/session.h>
#include <tavrik/soap/soapSvc.h>
#include <tavrik/system/namedPipe.h>

#include "app/session/testSession.h"
#include "http/httpClient/testAgent.h"
#include "http/httpSvc/testServer.h"
#include "soap/sessionMap.h"

namespace Tavrik::Soap {
namespace {

using std::string;
using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

using Serve = std::function<void(Xml::ElementNode*, Reply*, Session*, RequestContext*)>;

// An empty namespace or version is none.
class Handler : public ObjectImpl, public virtual BodyHandler {
public:
   Handler(string uri, string version, Serve serve = {})
      : _uri(uri), _version(version), _serve(serve) {}
   void HandleBody(Xml::ElementNode* body, Reply* reply, Session* session,
                   RequestContext* context) override {
      _serve(body, reply, session, context);
   }
   bool GetNamespace(string& out) override { return !(out = _uri).empty(); }
   bool GetVersionUri(string& out) override { return !(out = _version).empty(); }

private:
   string const _uri, _version;
   Serve const _serve;
};

void Write(Reply* reply, string const& text) {
   reply->Write(text.data(), text.size());
}

Serve Saying(string const& text) {
   return [=](auto*, Reply* reply, auto*, auto*) {
      Write(reply, text);
      reply->FlushResponse();
   };
}

void Mirror(Xml::ElementNode* body, Reply* reply, Session*, RequestContext*) {
   reply->WriteReply(body);
}

class SessionApp : public Service::TestApp {
public:
   SessionPool* GetSessionPool() override { return sessions.Get(); }
   Ref<SessionPool> sessions;
};

class SoapService : public testing::Test {
protected:
   void Create(System::Settings const& settings = {}) {
      app->config = System::TestConfig(settings).config;
      CreateSessionPool(app->sessions);
      ASSERT_TRUE(Service::InstallApp(app.Get()));
      http.emplace();
      CreateSoapSvcOnHttp(nullptr, http->service.Get(), soap);
   }
   // With one handler, for "urn:a".
   void Start(Serve const& serve, System::Settings const& settings = {}) {
      Create(settings);
      soap->AddBodyHandler(MakeRef<Handler>("urn:a", "", serve).Get());
      soap->Start();
   }
   string Ask(string const& request) { return http->Connect().Ask(request); }
   // Returns the log.
   string End() {
      soap->Stop();
      return pool.End();
   }

   System::ScopedPool pool;
   Ref<SessionApp> const app = MakeRef<SessionApp>();
   std::optional<Http::TestService> http;
   Ref<SoapSvc> soap;
};

string Envelope(string const& content = "<a:x/>", string const& header = "") {
   return "<s:Envelope xmlns:s='urn:s' xmlns:a='urn:a' xmlns:b='urn:b'><s:Header> " + header +
          "</s:Header><s:Body> <!---->" + content + "</s:Body></s:Envelope>";
}

string Post(string const& body = Envelope(), string const& fields = "") {
   return "POST /any HTTP/1.1\r\nContent-Length: " + std::to_string(body.size()) + "\r\n" + fields +
          "\r\n" + body;
}

string Repeated(string const& text, int count) {
   string repeated;
   while (count--) repeated += text;
   return repeated;
}

auto HasStatus(int status) {
   return StartsWith("HTTP/1.1 " + std::to_string(status));
}

auto IsAnswer(int status, string const& content) {
   return AllOf(HasStatus(status), HasSubstr("Content-Type: text/xml; charset=utf-8\r\n"),
                HasSubstr("Cache-Control: no-cache\r\n"), HasSubstr("\r\n\r\n<?xml "),
                EndsWith("instance\">\n<soapenv:Body>\n" + content +
                         "\n</soapenv:Body>\n</soapenv:Envelope>"));
}

auto IsFault(string const& text) {
   return IsAnswer(
      500, "<soapenv:Fault>\n  <faultcode>ClientFaultCode</faultcode>\n  <faultstring>" + text +
              "</faultstring>\n</soapenv:Fault>");
}

// Empty when the answer sets no cookie.
string SoapIdOf(string const& answer) {
   string const start = "Set-Cookie: zarvel_soap_session=\"";
   size_t const found = answer.find(start);
   return found == string::npos ? "" : answer.substr(found + start.size(), 36);
}

string PostAs(string const& soapId) {
   return Post(Envelope(), "Cookie: zarvel_soap_session=\"" + soapId + "\"\r\n");
}

TEST_F(SoapService, ChoosesTheHandlerByVersionOrNamespace) {
   Create();
   soap->AddBodyHandler(MakeRef<Handler>("urn:a", "", Saying("A")).Get());
   soap->AddBodyHandler(MakeRef<Handler>("urn:b", "v1", Saying("B")).Get());
   soap->AddDefaultVersionUriBodyHandler(MakeRef<Handler>("urn:a", "", Saying("default")).Get());
   soap->Start();
   Service::GetDefaultLogger()->SetLevel(Service::Logger::trivia);

   struct Case {
      string action, header, content;
      testing::Matcher<string> answer;
   };
   string const v1 = "<a:versionURI>v1</a:versionURI>", v9 = "<a:versionURI>v9</a:versionURI>";
   Http::TestClient client = http->Connect();  // faults keep the connection
   for (auto const& [action, header, content, answer] : std::vector<Case>{
           {"", "", "<a:x/>", IsAnswer(200, "A")},
           {"", "", "<a:x xsi:nil='1'/><b:x/>", IsAnswer(200, "A")},
           {"\"\"", "", "<b:x/>", IsAnswer(200, "B")},
           {"\"v1\"", "", "<a:x/>", IsAnswer(200, "B")},
           {"v1", "", "<x/>", IsAnswer(200, "B")},
           {"v9", "", "<a:x/>", IsAnswer(200, "default")},
           {"v9", "", "<b:x/>", IsFault("Unsupported version URI v9")},
           {"\"", "", "<b:x/>", IsFault("Unsupported version URI &quot;")},
           {"\"urn:yuz25/uber\"", "", "<a:x/>", IsAnswer(200, "default")},
           {"\"urn:yuz25/uber\"\r\nUser-Agent: a libwww-perl/5", "", "<a:x/>", IsAnswer(200, "A")},
           {"v9", v9 + v1, "<a:x/>", IsAnswer(200, "B")},
           {"", v9, "<a:x/>", IsFault("Unsupported version URI v9")},
           {"", v9, "<b:x/>", IsAnswer(200, "B")},
           {"", "<a:versionURI/>", "<a:x/>",
            IsFault("Invalid content of versionURI SOAP header entry")},
           {"", "<a:versionURI>v\nforged</a:versionURI>", "<a:x/>",
            IsFault("Unsupported version URI v\nforged")},
           {"", "", "<c:x/>", IsFault("Unspecified namespace in content of SOAP Body")},
           {"", "", "<x xmlns='urn:x'/>",
            IsFault("Unsupported namespace urn:x in content of SOAP Body")}}) {
      string const fields = action.empty() ? "" : "SOAPAction: " + action + "\r\n";
      EXPECT_THAT(client.Ask(Post(Envelope(content, header), fields)), answer)
         << action << header << content;
   }
   string const soapId = SoapIdOf(client.Ask(Post()));
   client.Ask(PostAs(soapId));
   EXPECT_THAT(End(), AllOf(Not(HasSubstr("\nforged")), Not(HasSubstr(soapId))));
}

TEST_F(SoapService, RefusesTakenKeysAndAllAfterStop) {
   Create();
   auto const handler = MakeRef<Handler>("urn:a", "v1");
   soap->AddBodyHandler(handler.Get());
   soap->AddDefaultVersionUriBodyHandler(handler.Get());
   for (auto const& other : {MakeRef<Handler>("urn:a", "v2"), MakeRef<Handler>("urn:b", "v1")})
      EXPECT_THROW(soap->AddBodyHandler(other.Get()), AlreadyExistsException);
   EXPECT_THROW(soap->AddDefaultVersionUriBodyHandler(handler.Get()), AlreadyExistsException);
   soap->Stop();
   soap->Stop();
   EXPECT_THROW(soap->Start(), InvalidStateException);
   EXPECT_THROW(soap->AddBodyHandler(handler.Get()), InvalidStateException);
}

TEST_F(SoapService, RefusesWhatIsNoEnvelope) {
   Start(Saying("A"));
   auto const nested = [](int levels) {
      return Post(Envelope(Repeated("<a:x>", levels - 2) + Repeated("</a:x>", levels - 2)));
   };
   std::vector<std::pair<string, string>> const cases = {
      {Post(""), "at line number 1, no element found"},
      {"POST / HTTP/1.1\r\nTransfer-Encoding: chunked\r\nContent-Length: 5\r\n\r\n",
       "at line number 1, no element found"},
      {Post("<a>\n<Body"), "at line number 2, unclosed token"},
      {Post("<a><Header/></a>"), "SOAP envelope missing Body element"},
      {Post(Envelope("text")), "SOAP Body is empty"},
      {nested(1001), "at line number 1, document nested too deeply"}};
   string expected;
   for (auto const& [request, message] : cases) {
      EXPECT_THAT(Ask(request), AllOf(HasStatus(400), EndsWith("\r\n\r\n"))) << message;
      expected += "error 'Test'] Client sent us an invalid SOAP request: " + message + '\n';
   }
   EXPECT_THAT(Ask(nested(1000)), IsAnswer(200, "A"));
   EXPECT_THAT(End(), HasSubstr(expected));
}

// The buffer grows on the way, and what follows the body is the next request.
TEST_F(SoapService, TakesBodiesUpToTheLimit) {
   string text;
   while (text.size() < 2'000'000) text += std::to_string(text.size());
   text.resize(2'000'000 - Envelope("<a:x></a:x>").size());
   Start([&](Xml::ElementNode* body, Reply* reply, auto*, auto*) {
      string got;
      Xml::EvaluateSimplePath(body, "x", got);
      Write(reply, got == text ? "whole" : got);
      reply->FlushResponse();
   });
   Http::TestClient client = http->Connect();
   client.Send(Post(Envelope("<a:x>1</a:x>")) + Post(Envelope("<a:x>" + text + "</a:x>")));
   EXPECT_THAT(client.ReadResponse(), IsAnswer(200, "1"));
   EXPECT_THAT(client.ReadResponse(), IsAnswer(200, "whole"));

   EXPECT_THAT(Ask("POST / HTTP/1.1\r\nContent-Length: 2000001\r\n\r\n"), HasStatus(413));

   client.Send(Post().substr(0, 60));
   shutdown(client.GetSocket(), SHUT_WR);
   EXPECT_EQ(client.ReadToEnd(), "");
   EXPECT_THAT(End(), HasSubstr("An error occurred reading the SOAP request: The HTTP client "
                                "closed the stream prematurely."));
}

using SoakSoap = SoapService;

// Many clients read only when all is sent. The body is more than the sockets' buffers hold.
TEST_F(SoakSoap, ARefusedBodyGetsItsAnswerAndNoReset) {
   Start(Mirror);
   EXPECT_THAT(Ask(Post(string(12'000'000, 'x'))), HasStatus(413));
}

TEST_F(SoapService, ReadsChunksInDirectMode) {
   Start(Mirror, {{"tavrik/soap/doPendedPostBodyReads", "true"}});
   EXPECT_THAT(Ask("POST / HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n9\r\n<e><Body>\r\n"
                   "21\r\n<x xmlns='urn:a'/><y/></Body></e>\r\n0\r\n\r\n"),
               IsAnswer(200, "<x xmlns=\"urn:a\"/><y/>"));
}

TEST_F(SoapService, SilentClientsAndBlockedHandlersLeaveOtherRoutesAlone) {
   System::Gate gate;
   Create();
   http->service->AddRequestHandler("/other", MakeRef<Http::TestHandler>([](auto*, auto* response) {
                                                 response->Complete();
                                              }).Get());
   soap->AddBodyHandler(MakeRef<Handler>("urn:a", "", [&](auto*, Reply* reply, auto*, auto*) {
                           gate.Pass();
                           reply->WriteReply(nullptr);
                        }).Get());
   soap->Start();
   std::vector<Http::TestClient> silent, blocked;
   for (int i = 0; i < 40; i++)
      silent.emplace_back(http->Connect()).Send("POST / HTTP/1.1\r\nContent-Length: 99\r\n\r\n");
   for (int i = 0; i < 30; i++) blocked.emplace_back(http->Connect()).Send(Post());
   EXPECT_THAT(Ask("GET /other HTTP/1.1\r\n\r\n"), HasStatus(200));
   gate.Open();
   for (auto& client : blocked) EXPECT_THAT(client.ReadResponse(), IsAnswer(200, ""));
   End();
}

TEST_F(SoapService, AHandlerThatFailsNeverLooksLikeSuccess) {
   Start([](Xml::ElementNode* body, Reply* reply, auto*, auto*) {
      string const what = body->GetTag();
      Write(reply, string(what == "late" ? 300'000 : 3, 'x'));
      if (what == "silent") return;
      if (what == "odd") throw 1;
      if (what == "done") {
         reply->Reset();
         Write(reply, "own");
         reply->FlushFault();
      }
      throw Exception(what);
   });
   for (char const* call : {"<a:early/>", "<a:odd/>"})
      EXPECT_THAT(Ask(Post(Envelope(call))), AllOf(HasStatus(500), EndsWith("\r\n\r\n")));
   EXPECT_EQ(http->Ask(Post(Envelope("<a:silent/>"))), "");
   string const broken = http->Ask(Post(Envelope("<a:late/>")));
   EXPECT_TRUE(broken.find("chunked") != string::npos && !broken.ends_with("\r\n0\r\n\r\n"));
   EXPECT_THAT(Ask(Post(Envelope("<a:done/>"))), IsAnswer(500, "own"));
   EXPECT_THAT(End(), AllOf(HasSubstr("] Exception while dispatching SOAP request: late\n"),
                            HasSubstr("] Unknown exception while dispatching SOAP request\n"),
                            Not(HasSubstr("panic")), Not(HasSubstr("IO error"))));
}

TEST_F(SoapService, TheContextKeepsTheTreeForALaterAnswer) {
   Start([](Xml::ElementNode* body, Reply* reply, auto*, RequestContext* context) {
      Ref<System::ScheduledItem> timer;
      System::GetThreadPool()->ScheduleTimer(
         [body, reply = Ref(reply), context = Ref(context)] {
            string uri;
            Xml::GetNamespace(body, uri);
            Write(reply.Get(), uri + ' ' + context->GetUserAgent());
            Ref<Xml::Node> entry;
            context->LookupObject("h", entry);
            reply->WriteReply(entry.Get());
         },
         20'000, timer);
   });
   EXPECT_THAT(Ask(Post(Envelope("<a:x/>", "<b:h/>"), "User-Agent: me\r\n")),
               IsAnswer(200, "urn:a me<b:h/>"));
}

TEST_F(SoapService, ServesOnlyFilesBelowItsRoot) {
   namespace fs = std::filesystem;
   string top = testing::TempDir() + "soapXXXXXX";
   ASSERT_TRUE(mkdtemp(top.data()));
   Finally const remove([&] { fs::remove_all(top); });
   fs::create_directories(top + "/root");
   fs::create_directories(top + "/other");
   fs::create_directory_symlink(top + "/other", top + "/root/link");
   std::ofstream(top + "/secret") << "secret";
   std::ofstream(top + "/root/x.wsdl") << "<x/>";
   ASSERT_EQ(mkfifo((top + "/root/empty").c_str(), 0600), 0);  // opening it would wait for ever

   Start(Mirror);
   EXPECT_THAT(Ask("GET /x?wsdl HTTP/1.1\r\n\r\n"), HasStatus(501));
   http.emplace();
   for (char const* root : {"/secret", "/missing"})
      EXPECT_THROW(CreateSoapSvcOnHttp(nullptr, http->service.Get(), top + root, soap),
                   NotFoundException);
   CreateSoapSvcOnHttp(nullptr, http->service.Get(), top + "/root", soap);
   soap->Start();

   auto const get = [&](string const& path) { return Ask("GET " + path + " HTTP/1.1\r\n\r\n"); };
   EXPECT_THAT(get("/x?wsdl"), AllOf(HasSubstr("text/xml; charset=utf-8"), EndsWith("\n<x/>")));
   EXPECT_THAT(get("/empty"), AllOf(HasStatus(200), HasSubstr("Content-Length: 0\r\n")));
   for (char const* path : {"/", "/x?WSDL", "/../secret", "/../x.wsdl", "/link/../secret",
                            "/x.wsdl%00y", "/y?/../x.wsdl"})
      EXPECT_THAT(get(path), HasStatus(404)) << path;
   EXPECT_THAT(Ask("HEAD /x.wsdl HTTP/1.1\r\n\r\n"), HasStatus(400));
}

// In many containers the processes have such a user id. Both ends look who the other one is.
TEST_F(SoapService, ServesANamedPipesPeersWithoutAnAccount) {
   if (geteuid() != 0) GTEST_SKIP() << "only root can be somebody else";
   Create();
   uid_t user = 54321;
   while (getpwuid(user)) user++;
   string const path = testing::TempDir() + "soap" + std::to_string(getpid());
   Ref<System::NamedPipeServer> pipe;
   std::thread([&] {
      syscall(SYS_setresuid, -1, user, -1);  // this thread only
      pool->EnlistThisThread();
      System::GetSystemFactory()->CreateNamedPipeServer(path, 0, pipe);
      Ref<Http::HttpSvc> service;
      Http::CreateHttpSvc(pipe.Get(), nullptr, service);
      CreateSoapSvcOnHttp(nullptr, service.Get(), soap);
      soap->AddBodyHandler(MakeRef<Handler>("urn:a", "", Saying("A")).Get());
      soap->Start();
      Ref<Http::ConnectionSpec> spec;
      Http::CreateNamedPipeConnectionSpec(path, spec);
      EXPECT_THAT(Http::TestAgent(spec).Ask(Http::NewRequest("/", Envelope())), HasSubstr("A"));
      pool->DelistThisThread();
   }).join();
   soap->Stop();
}

TEST_F(SoapService, NewClientsReplaceTheOldestThatHaveNotLoggedIn) {
   Start(Mirror, {{"tavrik/soap/maxSessionCount", "2"}});
   auto const find = [](string const& soapId) {
      Ref<Session> session;
      GetExistingSession(soapId, session);
      return session;
   };
   string const first = SoapIdOf(Ask(Post()));
   string const second = SoapIdOf(Ask(Post(Envelope(), "User-Agent: me\r\n")));
   EXPECT_EQ(SoapIdOf(Ask(PostAs(first))), "");
   string const third = SoapIdOf(Ask(PostAs("invented")));
   EXPECT_FALSE(find(first));
   ASSERT_TRUE(find(second) && find(third));
   Ref<System::BindingInfo> local, peer;
   find(second)->GetBindingInfo(typeid(System::TCPBindingInfo), local, peer);
   EXPECT_TRUE(peer);
   EXPECT_EQ(find(second)->GetUserAgent(), "me");

   find(second)->SetAuthData(MakeRef<TestSessionObject>().Get());
   string const fourth = SoapIdOf(Ask(Post()));
   EXPECT_FALSE(find(third));
   ASSERT_TRUE(find(second) && find(fourth));
   find(fourth)->SetAuthData(MakeRef<TestSessionObject>().Get());
   EXPECT_THAT(Ask(Post()), AllOf(HasStatus(503), Not(HasSubstr("Set-Cookie"))));

   find(second)->CloseSession();
   EXPECT_FALSE(find(second));
   EXPECT_THAT(Ask(Post()), HasStatus(200));
}

// The limit no longer counts it, so nothing else would keep logouts from using up the memory.
TEST_F(SoapService, AClosedSessionLeavesThePool) {
   Start([](auto*, Reply* reply, Session* session, auto*) {
      session->CloseSession();
      Write(reply, session->GetId());
      reply->FlushResponse();
   });
   EXPECT_THAT(Ask(Post()), HasStatus(200));

   // Also when only the pool has held it, and one of its objects fails.
   Ref<Session> session;
   CreateASession(session);
   string told;
   auto const tell = [&, borrowed = session.Get()] {
      told = borrowed->GetId();
      throw Exception("broken");
   };
   session->SetObject("zzz", MakeRef<TestSessionObject>(tell).Get());
   string const id = session->GetId();
   Session* const borrowed = session.Get();
   session = nullptr;
   EXPECT_THROW(borrowed->CloseSession(), Exception);
   EXPECT_EQ(told, id);
   RefList<Session> left;
   app->sessions->GetAllSessions(left);
   EXPECT_TRUE(left.empty());
}

TEST_F(SoapService, ACrowdNeitherPassesTheLimitNorIsTurnedAway) {
   Start(Mirror, {{"tavrik/soap/maxSessionCount", "2"}});
   {
      std::vector<std::jthread> clients;
      for (int i = 0; i < 50; i++) {
         clients.emplace_back([&] {
            Http::TestClient client = http->Connect();
            for (int call = 0; call < 10; call++) EXPECT_THAT(client.Ask(Post()), HasStatus(200));
         });
      }
   }
   RefList<Session> sessions;
   app->sessions->GetAllSessions(sessions);
   EXPECT_EQ(sessions.size(), 2u);
}

TEST_F(SoapService, ASessionThatCannotBeFiledLeavesNothingBehind) {
   Create();
   Ref<Session> session;
   std::jthread([&] { EXPECT_THROW(CreateASession(session), WrongThreadException); }).join();
   RefList<Session> sessions;
   app->sessions->GetAllSessions(sessions);
   EXPECT_TRUE(sessions.empty());
   SoapSessionMap::GetInstance()->SetSessionLimits(0, 1);
   EXPECT_NE(CreateASession(session), "");
}

using WordSizeSoap = SoapService;

TEST_F(WordSizeSoap, LongLifetimesAndLengthsAreNotCut) {
   Start(Mirror, {{"tavrik/soap/sessionTimeout", "100000"}});
   Ref<Session> session;
   CreateASession(session);
   EXPECT_EQ(session->GetConfiguredSessionLifeTime(), 6'000'000'000'000);
   EXPECT_GT(session->GetExpirationDate(), 6'000'000'000'000);
   EXPECT_THAT(Ask("POST / HTTP/1.1\r\nContent-Length: 4294967301\r\n\r\n"), HasStatus(413));
}

TEST(SoapFault, IsReadAsItWasBuilt) {
   Ref<Xml::ElementNode> detail;
   Fault::CreateDetailNode(detail);
   Ref<Xml::Node> node, readDetail;
   Fault::CreateFaultNode(FaultCode::VersionMismatch, "why", "who", detail.Get(), node);
   auto* const fault = NarrowToType<Xml::ElementNode>(node.Get());
   FaultCode code = FaultCode::Client;
   string text, actor;
   auto const parse = [&] { Fault::ParseFaultNode(fault, code, text, actor, readDetail); };
   parse();
   EXPECT_EQ(std::tie(code, text, actor), std::tuple(FaultCode::VersionMismatch, "why", "who"));
   EXPECT_TRUE(readDetail == detail);

   NarrowToType<Xml::TextNode>(fault->GetFirstChild()->GetFirstChild())->SetText("s:Client");
   EXPECT_THAT(parse, testing::ThrowsMessage<InvalidResponseException>("s:Client"));
   fault->RemoveChild(fault->GetFirstChild());
   parse();
   EXPECT_EQ(code, FaultCode::VersionMismatch);
}

}
}
