#pragma once

#include <string>

#include <tavrik/object.h>

// Publish and subscribe within the process. A channel has an absolute path for a name, such as
// /jobs/import, and exists while anybody has an endpoint on it; "/jobs" is above it. Endpoints come
// from the application: App::CreateChannelReader and CreateChannelWriter, which throw
// InvalidArgumentException for a name that doesn't begin with "/".
namespace Tavrik::Service {

// Open until Close: dropping the last reference closes nothing. Any thread.
class TAVRIK_API ChannelEndpoint : public virtual Object {
public:
   // With a "/" at its end.
   virtual std::string GetName() = 0;
   // Further calls do nothing.
   virtual void Close() = 0;
};

// Its callback gets every message that is posted after the reader was created, on workers of the
// poster's thread pool and with no lock held. What one thread posts to a channel arrives in that
// order. A reader of one channel gets one call at a time; a tree reader, which hears the channels
// below its own too, may get one for each channel at the same time.
//
// After Close no call begins, apart from one that is under way, and the callback is let go. What a
// callback throws is logged.
class TAVRIK_API ChannelReader : public virtual ChannelEndpoint {};

class TAVRIK_API ChannelWriter : public virtual ChannelEndpoint {
public:
   // Queues the message for the channel's readers and the tree readers above; with `subtree` also
   // for all readers below. Nobody hears of a message without readers. The calling thread has to be
   // enlisted in a thread pool: where a delivery must be started, others get a
   // WrongThreadException, and the message waits for the next post. InvalidStateException after
   // Close.
   virtual void Post(Object* message, bool subtree) = 0;
};

}
