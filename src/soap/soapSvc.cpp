#include <tavrik/soap/soapSvc.h>

#include <utility>

#include <tavrik/http/httpSvc.h>
#include <tavrik/service/app.h>
#include <tavrik/system/file.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/systemFactory.h>

#include "soap/requestHandler.h"
#include "soap/sessionMap.h"

namespace Tavrik::Soap {

namespace {

void ApplySessionLimits() {
   SoapSessionMap* const sessions = SoapSessionMap::GetInstance();
   int timeoutMinutes, maxCount;
   sessions->GetSessionLimits(timeoutMinutes, maxCount);
   Ref<Service::Config::View> view;
   Service::GetApp()->GetConfig()->GetMainView(view);
   view->Get("tavrik/soap/sessionTimeout", &timeoutMinutes);
   view->Get("tavrik/soap/maxSessionCount", &maxCount);
   sessions->SetSessionLimits(timeoutMinutes, maxCount);
}

class SoapSvcOnHttpImpl : public System::LockableObjectImpl, public virtual SoapSvc {
public:
   SoapSvcOnHttpImpl(Service::Logger* logger, Http::HttpSvc* server,
                     std::string const& documentRoot)
      : _parts{server, MakeRef<RequestHandlerImpl>(logger, documentRoot)} {
      server->SetRequestHandler(_parts.handler.Get());
   }

   void AddBodyHandler(BodyHandler* handler) override {
      GetParts().handler->GetBodyHandlers().AddBodyHandler(handler);
   }
   void AddDefaultVersionUriBodyHandler(BodyHandler* handler) override {
      GetParts().handler->GetBodyHandlers().AddDefaultVersionUriBodyHandler(handler);
   }

   void Start() override {
      Parts const parts = GetParts();
      ApplySessionLimits();
      parts.server->Start();
   }

   void Stop() override {
      Parts parts;
      {
         System::Guard guard(_mutex);
         std::swap(parts, _parts);
      }
      if (parts.server) parts.server->Stop();
   }

private:
   struct Parts {
      Ref<Http::HttpSvc> server;
      Ref<RequestHandlerImpl> handler;
   };

   Parts GetParts() {
      System::Guard guard(_mutex);
      if (!_parts.server) throw InvalidStateException();
      return _parts;
   }

   Parts _parts;  // empty after Stop
};

}

void CreateSoapSvcOnHttp(Service::Logger* logger, Http::HttpSvc* server, Ref<SoapSvc>& out) {
   out = MakeRef<SoapSvcOnHttpImpl>(logger, server, "");
}

void CreateSoapSvcOnHttp(Service::Logger* logger, Http::HttpSvc* server,
                         std::string const& documentRoot, Ref<SoapSvc>& out) {
   Ref<System::File> root;
   System::GetSystemFactory()->GetFile(documentRoot, root);
   if (!root->Exists() || !root->IsDirectory()) throw NotFoundException();
   out = MakeRef<SoapSvcOnHttpImpl>(logger, server, root->GetAbsolutePath());
}

}
