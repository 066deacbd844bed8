#include <stdexcept>

#include <tavrik/service/app.h>

using namespace Tavrik;

// For tests: logs what the application asks of it, and fails at the end.
class TestPlugin : public ObjectImpl, public virtual Service::Plugin {
public:
   ~TestPlugin() override {
      if (Service::GetApp()->GetThreadPool()) Log("Gone before the thread pool");
   }
   std::string GetName() override { return "test"; }
   void Init() override { Log("Init"); }
   void Start() override { Log("Start"); }
   bool WaitShutdown(long long) override {
      Log("WaitShutdown");
      throw std::runtime_error("Lost");
   }

private:
   static void Log(char const* call) { TAVRIK_LOG(Service::GetDefaultLogger(), info, call); }
};

extern "C" void TavrikPluginEntry(void*, void*, Service::Plugin** plugin) {
   *plugin = new TestPlugin;
   (*plugin)->IncRef();
}
