/*
 * Runs the accepting side of the HTTP service. Setting a handler while there is a socket makes the
 * service ready, Start issues the first accept, and each completed accept issues the next before
 * its own stream is set to wait for a request. Stop takes away the socket and the handlers, so a
 * later Start throws. Requests get their handlers from a copy of the table for each processor,
 * filled on demand. Where both locks are held, the service's is taken before a processor's.
 */
#include "http/httpSvc/httpSvcImpl.h"

#include <sstream>
#include <typeinfo>
#include <utility>
#include <vector>

#include <tavrik/assert.h>
#include <tavrik/formatter.h>
#include <tavrik/http/requestHandler.h>
#include <tavrik/service/app.h>
#include <tavrik/system/guard.h>

#include "system/stream/streamBase.h"

namespace Tavrik::Http {

using System::Guard;

constinit System::PerProcessor<HttpSvcImpl::Stats> HttpSvcImpl::_stats;

void CreateHttpSvc(System::ServerSocket* socket, Service::Logger* logger, Ref<HttpSvc>& out) {
   out = MakeRef<HttpSvcImpl>(socket, logger);
}

static Ref<Service::Logger> MakeLogger(Service::Logger* parent) {
   // Without a parent the default logger takes its place. The new logger's name extends the
   // parent's: "Web" would give "Web.HTTPService".
   if (!parent) parent = Service::GetDefaultLogger();
   Ref<Service::Logger> logger;
   parent->CreateLogger(
      MessageFormatter::ASPrint("%1.%2", parent->GetSubsystemName(), "HTTPService"), logger);
   return logger;
}

static Ref<HttpSvcConfig> ReadSettings(Service::Logger* logger) {
   Ref<Service::Config::View> view;
   Service::GetApp()->GetConfig()->GetView("tavrik/http", view);
   return ReadHttpSvcConfig(view.Get(), logger);
}

// Members are initialized in the order of their declaration, and _logger must stay ahead of
// _config, whose reading already logs to it. A setting that does not convert makes the constructor
// throw.
HttpSvcImpl::HttpSvcImpl(System::ServerSocket* socket, Service::Logger* logger)
   : _logger(MakeLogger(logger)), _config(ReadSettings(_logger.Get())), _socket(socket) {}

HttpSvcImpl::~HttpSvcImpl() = default;

char const* HttpSvcImpl::InState() const {
   switch (_opState) {
      case NOT_READY:
         return "not-ready";
      case READY:
         return "ready";
      case FAILED:
         return "failed";
      case STARTED:
         return "started";
      case STOPPED:
         return "stopped";
   }
   TAVRIK_NOT_REACHED();
}

std::string HttpSvcImpl::ToString() {
   try {
      std::ostringstream text;
      Guard guard(*this);
      text << "HttpSvcImpl @" << this << " {_logger=" << _logger.Get()
           << ", _socket=" << _socket.Get()
           << ", _defaultRequestHandler=" << _handlers.defaultHandler.Get()
           << ", _opState=" << InState() << " }";
      return text.str();
   } catch (...) {
      return "HttpSvcImpl";
   }
}

void HttpSvcImpl::Start() {
   // Set only if this call starts the service, which selects the message logged after the lock is
   // released.
   Ref<System::ServerSocket> socket;
   {
      Guard guard(*this);
      if (_opState != STARTED) {
         if (!_socket) throw Exception("ServerSocket not set");
         if (_opState == NOT_READY) throw Exception("No RequestHandler has been set");
         if (System::IsEnlisted()) _pool.Reset(System::GetThreadPool());
         // The state follows the accept, so if this throws the service does not count as started.
         // A request that comes at once and needs the table waits in GetHandlers for the lock held
         // here, and then finds STARTED.
         _socket->AsyncAccept(MakeFunctor(this, &HttpSvcImpl::AcceptHttpConn));
         _opState = STARTED;
         socket = _socket;
      }
   }
   if (socket)
      TAVRIK_LOG(_logger, info, "Http Service started: %1", socket);
   else
      TAVRIK_LOG(_logger, info, "Request to start ignored, already started");
}

void HttpSvcImpl::Stop() {
   // These take over the old contents and outlive the guard, so that the last references are
   // dropped without the lock and a handler's destructor does not run under it.
   Ref<System::ServerSocket> socket;
   HandlerTable handlers;
   std::vector<std::shared_ptr<HandlerTable const>> copies;
   State before;
   {
      Guard guard(*this);
      before = _opState.exchange(NOT_READY);
      _socket.Swap(socket);
      std::swap(_handlers, handlers);
      // The service's lock is held through the whole loop. GetHandlers fills a missing copy only
      // under that lock, so none can reappear behind the loop. Requests that already have a table
      // keep it alive through their own pointer.
      for (ServingHandlers& serving : _serving.GetAll()) {
         Guard servingGuard(serving.lock);
         if (serving.table) copies.push_back(std::move(serving.table));
      }
   }
   if (socket) socket->Close();
   if (before == STARTED) TAVRIK_LOG(_logger, verbose, "Stopped HTTP service");
}

HandlerTable& HttpSvcImpl::ChangeHandlers() {
   // Copies handed out while the service runs would not see a change.
   if (_opState == STARTED) throw AlreadyInitializedException();
   if (_socket) _opState = READY;
   return _handlers;
}

void HttpSvcImpl::SetRequestHandler(RequestHandler* handler) {
   // Holds the new handler until the swap and the old one afterwards. Being declared before the
   // guard, it releases the old one after the lock.
   Ref<RequestHandler> replaced(handler);
   Guard guard(*this);
   ChangeHandlers().defaultHandler.Swap(replaced);
}

void HttpSvcImpl::AddRequestHandler(std::string const& path, RequestHandler* handler) {
   Ref<RequestHandler> replaced(handler);
   Guard guard(*this);
   // Adding a path again replaces its handler.
   ChangeHandlers().handlers[path].Swap(replaced);
}

RequestHandler* HttpSvcImpl::GetRequestHandler() {
   Guard guard(*this);
   return _handlers.defaultHandler.Get();
}

std::shared_ptr<HandlerTable const> HttpSvcImpl::GetHandlers() {
   ServingHandlers& serving = _serving.Get();
   {
      Guard guard(serving.lock);
      if (serving.table) return serving.table;
   }
   // The processor's lock has been released by now. Waiting for the service's lock while holding
   // it would reverse the order used in Stop and could deadlock.
   Guard guard(*this);
   if (_opState != STARTED) return nullptr;
   Guard servingGuard(serving.lock);
   // Checked again, because another thread may have filled the copy while no lock was held.
   if (!serving.table) serving.table = std::make_shared<HandlerTable>(_handlers);
   return serving.table;
}

// The next accept comes first, so that connections follow one another without a pause.
void HttpSvcImpl::AcceptHttpConn(System::ServerSocket*, Exception* error, System::Stream* stream) {
   if (dynamic_cast<CanceledException*>(error)) {
      TAVRIK_LOG(_logger, info, "Socket closed, not issuing another Accept");
      return;
   }
   ContinueAccepting();
   if (error) {
      Count(ACCEPT_FAILED);
      ReportAcceptFailure(*error);
   } else if (stream) {
      if (WaitForFirstRequest(*stream)) return;
   } else {
      Count(ACCEPT_WITHOUT_STREAM);
      TAVRIK_LOG(_logger, error, "%1 stream is NULL - no read scheduled", "AcceptHttpConn");
   }
   // Reached by every accept that leaves no stream waiting, except a canceled one. A failed accept
   // thus counts twice, here and as ACCEPT_FAILED.
   Count(ACCEPT_WITHOUT_READ);
}

void HttpSvcImpl::StartAccept() {
   Guard guard(*this);
   // Stop has emptied _socket, so an accept that completes late starts no other.
   if (_socket) _socket->AsyncAccept(MakeFunctor(this, &HttpSvcImpl::AcceptHttpConn));
}

bool HttpSvcImpl::WaitForFirstRequest(System::Stream& stream) {
   try {
      if (auto* const base = dynamic_cast<System::StreamBase*>(&stream)) base->SendWithoutDelay();
      stream.SetReadTimeout(_config->_readTimeout);
      stream.SetWriteTimeout(_config->_writeTimeout);
      // Reads no bytes, so the request is still whole when PendingRequest runs. The timeouts are
      // set beforehand so that they are in place for this wait.
      stream.AsyncRead(nullptr, 0, MakeFunctor(this, &HttpSvcImpl::PendingRequest));
      Count(READ_SCHEDULED);
      return true;
   } catch (Exception const& error) {
      ReportAcceptFailure(error);
      return false;
   }
}

void HttpSvcImpl::LogAcceptFailure(std::exception const& error) {
   // Since the exception is polymorphic, typeid yields the class that was thrown and not
   // std::exception.
   TAVRIK_LOG(_logger, error, "%1 accept failure - no read scheduled: ,%2%3", "AcceptHttpConn",
              error.what(), typeid(error).name());
}

}
