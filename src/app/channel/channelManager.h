#pragma once

#include <cstdint>
#include <map>
#include <string>

#include <tavrik/functor.h>
#include <tavrik/service/channel.h>
#include <tavrik/system/mutex.h>

namespace Tavrik::Service {

// All channels of the application. It lives as long as any endpoint, whoever else lets it go.
class ChannelManager : public System::LockableObjectImpl {
public:
   using Callback = Functor<void, ChannelReader*, Object*>;

   ChannelManager();
   ~ChannelManager() override;

   // With `tree`, the reader also hears what is posted to channels below the named one.
   void CreateChannelReader(std::string const& name, Callback const& callback, bool tree,
                            Ref<ChannelReader>& reader);
   void CreateChannelWriter(std::string const& name, Ref<ChannelWriter>& writer);
   // Tells of every channel, one a line.
   std::string ToString() override;

private:
   struct Message;
   class Queue;
   class EndpointBase;
   class ReaderImpl;
   class TreeReaderImpl;
   class WriterImpl;

   // Take the lock.
   void Open(EndpointBase& endpoint);
   void CloseEndpoint(EndpointBase& endpoint);
   void Post(EndpointBase& writer, Object* message, bool subtree);
   void SchedulePasses(RefVector<Queue> const& queues);
   void ProcessMessages(Queue& queue);

   // With the lock held. Whoever may remove a queue holds it: it must not end under the lock.
   Queue& FindAddQueue(std::string const& key);
   template <class F>
   void ForEachBelow(Queue const& queue, F function);
   void EndPass(Queue& queue);
   void RemoveUnused(Queue& queue);

   // The lock guards all that follows, and what is in the queues. No foreign code runs under it.
   RefMap<std::string, Queue> _queues;
   int _numTriggered = 0;          // queues that have a pass
   int64_t _createGeneration = 0;  // the number of readers ever created
   int64_t _generation = 0;        // the same, when the last pass ended and no other was left
};

}
