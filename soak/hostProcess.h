#pragma once

#include <map>
#include <string>

#include <tavrik/system/sysCommand.h>

namespace Soak {

using namespace Tavrik;

struct Ports {
   int http, proxy, database;
};

struct Resources {
   // All is as it was, but for a few of those objects that the library keeps for reuse.
   bool AreBackAt(Resources const& start) const;
   // Of the objects, only the classes whose count is another one in `other`.
   std::string Describe(Resources const& other) const;

   int descriptors = 0, threads = 0;
   std::map<std::string, int> objects;  // by class
};

// One life of the host, seen from outside. It serves when the constructor returns.
class HostProcess {
public:
   HostProcess();

   Ports const& GetPorts() const { return _ports; }
   int CountDescriptors() const;
   int GetResidentKb() const;
   Resources GetResources();

   // Requires status 0 within the shutdown time. Returns the seconds that it took.
   double Terminate();
   void Kill();

private:
   int ReadStatus(std::string const& name) const;
   void Signal(int signal);

   Ref<System::SysCommand> _command;
   int _pid = 0;
   Ports _ports = {};
};

}
