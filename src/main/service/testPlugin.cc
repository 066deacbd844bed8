/*
 * Supplies a plugin that logs the lifecycle calls of the application and reports its shutdown as
 * done at once; the exported entry point creates it.
 */
#include <tavrik/service/logger.h>
#include <tavrik/service/plugin.h>

using namespace Tavrik;

// For tests: logs what the application asks of it.
class TestPlugin : public ObjectImpl, public virtual Service::Plugin {
public:
   std::string GetName() override { return "test"; }
   void Init() override { Log("Init"); }
   void Start() override { Log("Start"); }
   bool WaitShutdown(long long) override {
      Log("WaitShutdown");
      return true;
   }

private:
   static void Log(char const* call) { TAVRIK_LOG(Service::GetDefaultLogger(), info, call); }
};

extern "C" void TavrikPluginEntry(void*, void*, Service::Plugin** plugin) {
   *plugin = new TestPlugin;
   (*plugin)->IncRef();
}
