#pragma once

#include <string>

#include <tavrik/http/requestHandler.h>

#include "soap/dispatcher.h"
#include "system/log/lineLimit.h"

namespace Tavrik::Soap {

// The HTTP side of the service: a POST is a call, a GET asks for a file. Nothing in it changes
// while requests are served.
class RequestHandlerImpl : public ObjectImpl, public Http::RequestHandlerMixin {
public:
   // The root is an absolute path, or empty.
   RequestHandlerImpl(Service::Logger* logger, std::string const& documentRoot);

   BodyHandlers& GetBodyHandlers() { return _handlers; }

   void HandlePost(Http::Request* request, Http::Response* response) override;
   void HandleGet(Http::Request* request, Http::Response* response) override;

   using Callback = Functor<void, Http::Request*, Http::Response*>;
   void RegisterURIHandler(std::string const&, Callback const&) override {}
   void UnregisterURIHandler(std::string const&) override {}
   bool GetURIHandler(std::string const&, Callback&) override { return false; }

private:
   // Lives from HandlePost to the end of the dispatch.
   struct Call {
      Ref<Http::Request> request;
      Ref<Http::Response> response;
      Ref<Session> session;
   };

   void InitializeFlags();
   void BeginAnswer(Http::Request& request, Http::Response& response) const;
   Ref<Session> ResolveSession(Http::Request& request, Http::Response& response) const;
   void AccumulationDone(Exception* error, Reader* body, Call const& call) const;
   void DispatchAndAnswer(Reader* body, Call const& call) const;
   void SendDocument(Http::Request& request, Http::Response& response) const;

   std::string const _documentRoot;
   BodyHandlers _handlers;
   // Of calls that are refused.
   mutable System::LineLimit _fullLines, _invalidLines{System::LineLimit::kSeveral};
   bool _doPendedPostBodyReads = false;
   bool _enableChunkedResponses = true;
};

}
