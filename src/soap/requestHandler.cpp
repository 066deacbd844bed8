/*
 * Serves the HTTP side of SOAP: a POST is dispatched to a body handler, a GET is answered with a
 * file below the document root. HandlePost finds or creates the session, then either dispatches at
 * once with the request as the reader or has a ReqPrereader collect the body first. Both ways meet
 * in DispatchAndAnswer, which turns exceptions into HTTP errors. A GET has its body discarded
 * before SendDocument looks for the file. The requests share the handler tables, the two flags and
 * the limits on log lines.
 */
#include "soap/requestHandler.h"

#include <algorithm>
#include <string_view>

#include <tavrik/http/cookie.h>
#include <tavrik/http/request.h>
#include <tavrik/http/response.h>
#include <tavrik/http/responseCode.h>
#include <tavrik/service/app.h>
#include <tavrik/soap/session.h>
#include <tavrik/system/file.h>
#include <tavrik/system/systemFactory.h>

#include "http/http/discardBody.h"
#include "http/httpSvc/servedFiles.h"
#include "soap/httpReply.h"
#include "soap/prereader.h"
#include "soap/sessionMap.h"

namespace Tavrik::Soap {

using Http::Request;
using Http::Response;
namespace ResponseCode = Http::ResponseCode;

namespace {

constexpr char kSessionCookie[] = "zarvel_soap_session";
constexpr int64_t kMaxPrereadBody = 2'000'000;

std::string GetUserAgent(Request& request) {
   std::string userAgent;
   request.GetHeader("User-Agent", userAgent);
   return userAgent;
}

// Gives the version that the client names in SOAPAction, or nothing when the header is absent.
Optional<std::string> ReadSoapActionVersion(Request& request, std::string const& userAgent) {
   std::string action;
   if (!request.GetHeader("SOAPAction", action)) return {};
   // These clients send it whatever version they speak.
   if (action == "\"urn:yuz25/uber\"" && userAgent.find("libwww-perl") != userAgent.npos) return {};
   // "urn:a" in quotes becomes urn:a, and a value without quotes is taken as it is. The size test
   // keeps a single quote character from passing as both ends, which would make the length in
   // substr wrap around.
   bool const isQuoted = action.size() >= 2 && action.front() == '"' && action.back() == '"';
   return isQuoted ? action.substr(1, action.size() - 2) : action;
}

void RecordClient(Request& request, SessionImpl& session) {
   auto const record = [&](std::type_info const& kind) {
      Ref<System::BindingInfo> local, peer;
      try {
         request.GetBindingInfo(kind, local, peer);
      } catch (Exception const&) {  // the peer has no account, or has left
         return false;
      }
      session.AddBindingInfo(local.Get(), peer.Get());
      // True just when both ends are known. Whatever was found has been added to the session by
      // then.
      return local && peer;
   };
   // The pipe is tried when TCP gave no complete pair. SSL comes on top of either, so its result
   // is not needed.
   if (!record(typeid(System::TCPBindingInfo))) record(typeid(System::NamedPipeBindingInfo));
   record(typeid(System::SSLBindingInfo));
   session.SetUserAgent(GetUserAgent(request));
}

// When it is too late for the status, the client learns of the failure by a broken answer.
void AnswerFailure(Response& response, ResponseCode::Info const& status) {
   // A complete answer cannot be changed any more, so a handler that fails after replying leaves
   // just a log line.
   if (response.IsResponseComplete()) return;
   try {
      if (!response.IsHeaderSent()) return response.SendError(status);
   } catch (std::exception const&) {  // the client has left
   }
   // Reached when the head has already been sent and when SendError itself has thrown.
   response.Close();
}

// Null when the path names no file below the root.
Ref<System::File> FindDocument(std::string const& root, std::string path) {
   if (path.find('\0') != path.npos) return nullptr;  // system calls would end the name there
   // "/vim?wsdl" turns into "/vim.wsdl", so a query for the description finds a plain file. It
   // happens before Normalize, so that the path checked is the path opened.
   if (path.ends_with("?wsdl")) path[path.rfind('?')] = '.';
   Http::NormalPath const normal = Http::Normalize(path);
   if (normal.climbedOut || normal.climbedInQuery) return nullptr;
   Ref<System::File> file;
   System::GetSystemFactory()->GetFile(root + normal.path, file);
   // A directory is treated like a missing file, so its content is not listed.
   return file->Exists() && !file->IsDirectory() ? file : nullptr;
}

}

RequestHandlerImpl::RequestHandlerImpl(Service::Logger* logger, std::string const& documentRoot)
   : RequestHandlerMixin(logger), _documentRoot(documentRoot) {
   InitializeFlags();
}

// Read once, by the constructor: a later change of the configuration has no effect on this object.
void RequestHandlerImpl::InitializeFlags() {
   Ref<Service::Config::View> view;
   Service::GetApp()->GetConfig()->GetMainView(view);
   view->Get("tavrik/soap/doPendedPostBodyReads", &_doPendedPostBodyReads);
   view->Get("tavrik/soap/enableChunkedResponses", &_enableChunkedResponses);
   TAVRIK_LOG(_logger, info, "doPendedPostBodyReads: %1, enableChunkedResponses: %2",
              _doPendedPostBodyReads, _enableChunkedResponses);
}

void RequestHandlerImpl::BeginAnswer(Request& request, Response& response) const {
   SetXmlHead(response);
   if (_enableChunkedResponses && request.GetHttpVersion() > 0x10F)
      response.SetChunkedEncodingAllowed();
}

void RequestHandlerImpl::HandlePost(Request* request, Response* response) {
   BeginAnswer(*request, *response);
   // The session is settled before the body is read, because a new one needs its cookie in the
   // head of the answer.
   Call call{request, response, ResolveSession(*request, *response)};
   if (!call.session) return response->SendError(ResponseCode::ServiceUnavailable);
   response->SetSession(call.session.Get());
   // Here the request itself is the reader, so the body is read during the dispatch, on this
   // thread, and the size limit below does not apply.
   if (_doPendedPostBodyReads) return DispatchAndAnswer(request, call);

   // A negative length becomes 0, and the prereader then finishes at once with an empty body.
   int64_t const length = std::max<int64_t>(request->GetContentLength(), 0);
   // A body of 2000000 bytes is still taken and one of 2000001 is refused before memory is given
   // for it. The limit also makes the conversion to int below exact.
   if (length > kMaxPrereadBody) return response->SendError(ResponseCode::RequestEntityTooLarge);
   // HandlePost returns long before the body is complete. The captured references keep this
   // object, the request, the response and the session alive until then.
   auto done = [self = Ref(this), call = std::move(call)](Exception* error, Reader* body) {
      self->AccumulationDone(error, body, call);
   };
   MakeRef<ReqPrereader>(request, int(length), std::move(done))->Start();
}

Ref<Session> RequestHandlerImpl::ResolveSession(Request& request, Response& response) const {
   Ref<Http::Cookie> cookie;
   // A cookie whose session is no longer known is no error: the client gets a new session and a
   // new cookie.
   if (Ref<Session> known;
       request.GetCookie(kSessionCookie, cookie) && GetExistingSession(cookie->GetValue(), known))
      return known;

   Ref<SessionImpl> session;
   std::string const soapId = SoapSessionMap::GetInstance()->CreateSoapSession(session);
   if (!session) {
      // Every call without a session comes here while the limit lasts, so the lines are rationed
      // to keep the log readable.
      if (_fullLines.IsDue()) TAVRIK_LOG(_logger, error, "SOAP session count limit reached");
      return nullptr;
   }
   Http::CreateCookie(kSessionCookie, soapId, cookie);
   response.AddCookie(cookie.Get());
   // Done for a new session alone, so it describes the connection that the session began on.
   RecordClient(request, *session);
   return session;
}

// After a failed read the error is logged and no handler is called.
void RequestHandlerImpl::AccumulationDone(Exception* error, Reader* body, Call const& call) const {
   if (!error) return DispatchAndAnswer(body, call);
   if (_invalidLines.IsDue())
      TAVRIK_LOG(_logger, error, "An error occurred reading the SOAP request: %1", error->what());
}

void RequestHandlerImpl::DispatchAndAnswer(Reader* body, Call const& call) const {
   try {
      // Made inside the try because its constructor already writes to the response, which may
      // throw.
      auto const reply = MakeRef<HttpReplyImpl>(call.response.Get(), _logger.Get());
      std::string const userAgent = GetUserAgent(*call.request);
      Dispatch(body, reply.Get(), ReadSoapActionVersion(*call.request, userAgent), _handlers,
               call.session.Get(), _logger.Get(), userAgent);
   } catch (InvalidRequestException const& failure) {
      // Clients can cause this line at will, so it is rationed, unlike the two for failures of the
      // service below.
      if (_invalidLines.IsDue())
         TAVRIK_LOG(_logger, error, "Client sent us an invalid SOAP request: %1", failure.what());
      AnswerFailure(*call.response, ResponseCode::BadRequest);
   } catch (Exception const& failure) {
      TAVRIK_LOG(_logger, error, "Exception while dispatching SOAP request: %1", failure.what());
      AnswerFailure(*call.response, ResponseCode::InternalServerError);
   } catch (...) {
      TAVRIK_LOG(_logger, error, "Unknown exception while dispatching SOAP request");
      // Also taken for exceptions of foreign types, so that none of them leaves the client waiting
      // for an answer.
      AnswerFailure(*call.response, ResponseCode::InternalServerError);
   }
}

void RequestHandlerImpl::HandleGet(Request* request, Response* response) {
   // The document is sent from the callback, whatever its result, and the captured references keep
   // all three objects until it runs.
   Http::DiscardBody(request, response,
                     [self = Ref(this), request = Ref(request), response = Ref(response)](bool) {
                        self->SendDocument(*request, *response);
                     });
}

void RequestHandlerImpl::SendDocument(Request& request, Response& response) const {
   if (_documentRoot.empty()) return response.SendError(ResponseCode::NotImplemented);
   Ref<System::File> const file = FindDocument(_documentRoot, request.GetPath());
   // -1 stands for no file, so that a missing file and one whose length cannot be had share the
   // answer below.
   int64_t const length = file ? file->GetLength() : -1;
   if (length < 0) return response.SendError(ResponseCode::NotFound);
   // Comes after the checks, so the XML head is set just for a file that was found.
   BeginAnswer(request, response);
   response.SetContentLength(length);
   // Gets the same length as the head has announced, so the two agree even if the file grows
   // meanwhile. Complete is called when the copying is done.
   Http::CopyFile(file->GetAbsolutePath(), length, response,
                  MakeFunctor(&response, &Response::Complete));
}

}
