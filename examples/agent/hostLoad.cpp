// A plug-in that tells the log how busy the host is. "plugins/hostLoad/seconds" says how often.

#include <algorithm>

#include <tavrik/lib/hostInfo.h>
#include <tavrik/service/app.h>
#include <tavrik/system/threadPool.h>

using namespace Tavrik;

class HostLoad : public ObjectImpl, public virtual Service::Plugin {
public:
   std::string GetName() override { return "hostLoad"; }

   void Init() override {
      Ref<Service::Config::View> settings;
      Service::GetApp()->GetConfig()->GetView("plugins/hostLoad", settings);
      settings->Get("seconds", &_seconds);
      _seconds = std::max(_seconds, 1);
   }

   void Start() override { Report(); }

   // The thread pool lets go of the timer.
   bool WaitShutdown(long long) override { return true; }

private:
   void Report() {
      uint32_t load = 0;
      if (Hostinfo_GetLoadAverage(&load))
         TAVRIK_LOG(Service::GetDefaultLogger(), info, "Load average: %1", load / 100.0);
      Ref<System::ScheduledItem> timer;
      System::GetThreadPool()->ScheduleTimer([self = Ref<HostLoad>(this)] { self->Report(); },
                                             _seconds * int64_t{1'000'000}, timer);
   }

   int _seconds = 60;
};

extern "C" TAVRIK_API void TavrikPluginEntry(void*, void*, Service::Plugin** plugin) {
   *plugin = new HostLoad;
   (*plugin)->IncRef();
}
