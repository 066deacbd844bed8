/*
 * Claims a configuration for this process and gives it up again. InitServer installs the service
 * object in an atomic pointer and then registers it with the connect library; ExitServer takes the
 * pointer out, so that of several calls just one unregisters.
 */
#include <tavrik/authd/server.h>

#include <atomic>

#include <tavrik/assert.h>
#include <tavrik/lib/connectUnix.h>

namespace Tavrik::Authd {

namespace {

// The process's claim to a configuration.
class AuthdSvc : public ObjectImpl {
public:
   AuthdSvc(std::string const& configPath, std::string const& serverName)
      : _configPath(configPath), _serverName(serverName) {}

   void Register() const {
      if (!Cnx_UseConfigFile(_configPath.c_str(), true, _serverName.c_str()))
         throw AuthdException("", -1);
   }
   void Unregister() const { Cnx_UseConfigFile(_configPath.c_str(), false, _serverName.c_str()); }

private:
   std::string const _configPath;
   std::string const _serverName;
};

// Owns a reference. A process that ends without ExitServer leaves a stale link to the next one.
class InstalledSvc {
public:
   ~InstalledSvc() { Take(); }

   bool Install(Ref<AuthdSvc> const& service) {
      // The atomic holds a bare pointer, so its reference has to exist before another thread can
      // Take it.
      service->IncRef();
      AuthdSvc* none = nullptr;
      if (_service.compare_exchange_strong(none, service.Get())) return true;
      service->DecRef();
      return false;
   }
   Ref<AuthdSvc> Take() {
      Ref<AuthdSvc> const service = _service.exchange(nullptr);
      // The local Ref already has its own reference, so this gives up the atomic's without ending
      // the object.
      if (service) service->DecRef();
      return service;
   }

private:
   std::atomic<AuthdSvc*> _service = nullptr;
};

constinit InstalledSvc sAuthdSvc;

}

void InitServer(std::string const& configPath, std::string const& serverName) {
   if (!Cnx_ListenInit(0)) PanicExit("Failed to initialize authd server");
   auto const service = MakeRef<AuthdSvc>(configPath, serverName);
   // Comes before Register, so a second call throws without touching the first one's claim.
   if (!sAuthdSvc.Install(service)) throw AlreadyInitializedException();
   service->Register();
}

void ExitServer() {
   if (Ref<AuthdSvc> const service = sAuthdSvc.Take()) service->Unregister();
   Cnx_ListenExit();
}

}
