#pragma once

#include <cstdint>
#include <map>
#include <string>

#include <tavrik/functor.h>
#include <tavrik/service/channel.h>
#include <tavrik/system/mutex.h>

namespace Tavrik::Service {

// All channels of the application. It lives as long as a reader is open, whoever else lets it go.
class ChannelManager : public System::LockableObjectImpl {
public:
   using Callback = Functor<void, ChannelReader*, Object*>;

   ChannelManager();
   ~ChannelManager() override;

   void CreateChannelReader(std::string const& name, Callback const& callback, bool tree,
                            Ref<ChannelReader>& reader);
   void CreateChannelWriter(std::string const& name, Ref<ChannelWriter>& writer);
   // Tells of every channel, one a line.
   std::string ToString() override;

private:
   class Queue;
   class EndpointBase;
   class ReaderImpl;
   class TreeReaderImpl;
   class WriterImpl;

   // Guards all that follows, and every queue. No foreign code runs under it.
   RefMap<std::string, Queue> _queues;
   int _numTriggered = 0;
   int64_t _generation = 0;
   int64_t _createGeneration = 0;
};

}
