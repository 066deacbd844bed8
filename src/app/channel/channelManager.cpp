#include "app/channel/channelManager.h"

#include <deque>
#include <sstream>
#include <utility>

#include <tavrik/exception.h>
#include <tavrik/finally.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/threadPool.h>

#include "main/lib/sharedRef.h"
#include "main/logger/defaultLogger.h"
#include "main/logger/unhandledException.h"
#include "posix/user/impersonatorPosix.h"

// Posting puts a message into the queues of the channels that it is for. Each queue with messages
// has one work item, its pass, which hands them out one after the other until none is left. That
// keeps them in order.
namespace Tavrik::Service {

using System::Guard;
using System::ImpersonatorPosix;

struct ChannelManager::Message {
   Ref<Object> object;
   bool reachedBySubtree;  // the tree readers above get it from another channel
   int64_t stamp;          // no reader that is newer gets it
};

// One channel. It is in the manager's map while it has an endpoint or a pass.
class ChannelManager::Queue : public ObjectImpl {
public:
   explicit Queue(std::string const& key);
   ~Queue() override;

   bool HasReaders() const { return !_readers.empty() || !_treeReaders.empty(); }
   bool Wants(bool reachedBySubtree) const;
   std::string ToString() override;

   std::string const _key;
   Queue* _parent = nullptr;  // the nearest channel above
   RefList<ReaderImpl> _readers;
   RefList<ReaderImpl> _treeReaders;
   int _numWriters = 0;
   std::deque<Message> _pending;
   bool _triggered = false;  // has a pass
};

class ChannelManager::EndpointBase : public ObjectImpl, public virtual ChannelEndpoint {
public:
   EndpointBase(ChannelManager* manager, std::string const& key) : _manager(manager), _key(key) {}
   std::string GetName() override { return _key; }
   void Close() override { _manager->CloseEndpoint(*this); }

   // Under the manager's lock.
   virtual void Join(Queue& queue) = 0;
   virtual void Leave(Queue& queue) = 0;

   Ref<ChannelManager> const _manager;
   std::string const _key;
   Ref<Queue> _queue;  // under the manager's lock; empty once closed
};

class ChannelManager::WriterImpl : public EndpointBase, public virtual ChannelWriter {
public:
   using EndpointBase::EndpointBase;
   void Post(Object* message, bool subtree) override { _manager->Post(*this, message, subtree); }

   void Join(Queue& queue) override { queue._numWriters++; }
   void Leave(Queue& queue) override { queue._numWriters--; }
};

class ChannelManager::ReaderImpl : public EndpointBase, public virtual ChannelReader {
public:
   ReaderImpl(ChannelManager* manager, std::string const& key, Callback const& callback)
      : EndpointBase(manager, key) {
      if (!callback.IsNull()) _callback.Set(MakeRef<HeldCallback>(callback));
   }

   void Close() override {
      // Goes last: with the callback often goes the one who holds this reader.
      Ref<HeldCallback> const released = _callback.Get();
      _callback.Set({});
      EndpointBase::Close();
   }

   void HandleMessage(Message const& message) {
      if (_stamp > message.stamp) return;
      Ref<HeldCallback> const callback = _callback.Get();
      if (!callback) return;
      try {
         callback->function.Invoke(this, message.object.Get());
      } catch (...) {
         LogUnhandledException(HoldDefaultLogger(), "Reader of channel " + _key);
      }
      if (ImpersonatorPosix::IsImpersonating())
         ImpersonatorPosix::LeaveForgottenUser(HoldDefaultLogger(), "Reader of channel " + _key);
   }

   void Join(Queue& queue) override {
      _stamp = ++_manager->_createGeneration;
      RefList<ReaderImpl>& readers = ReadersLikeThis(queue);
      _position = readers.insert(readers.end(), Ref<ReaderImpl>(this));
   }
   void Leave(Queue& queue) override { ReadersLikeThis(queue).erase(_position); }

protected:
   virtual RefList<ReaderImpl>& ReadersLikeThis(Queue& queue) { return queue._readers; }

private:
   struct HeldCallback : ObjectImpl {
      explicit HeldCallback(Callback const& function) : function(function) {}
      Callback const function;
   };

   int64_t _stamp = 0;
   SharedRef<HeldCallback> _callback;  // empty once closed
   RefList<ReaderImpl>::iterator _position;
};

class ChannelManager::TreeReaderImpl : public ReaderImpl {
public:
   using ReaderImpl::ReaderImpl;

protected:
   RefList<ReaderImpl>& ReadersLikeThis(Queue& queue) override { return queue._treeReaders; }
};

ChannelManager::Queue::Queue(std::string const& key) : _key(key) {}
ChannelManager::Queue::~Queue() = default;

bool ChannelManager::Queue::Wants(bool reachedBySubtree) const {
   if (HasReaders()) return true;
   if (reachedBySubtree) return false;
   for (Queue const* above = _parent; above; above = above->_parent)
      if (!above->_treeReaders.empty()) return true;
   return false;
}

std::string ChannelManager::Queue::ToString() {
   std::ostringstream text;
   text << ObjectImpl::ToString() << " name=" << _key << " parent=" << static_cast<void*>(_parent)
        << " numReaders=" << _readers.size() << " numTreeReaders=" << _treeReaders.size()
        << " numWriters=" << _numWriters;
   return text.str();
}

ChannelManager::ChannelManager() = default;
ChannelManager::~ChannelManager() = default;

// With the "/" at its end, all that is below a channel begins with its key.
static std::string MakeKey(std::string const& name) {
   if (!name.starts_with('/')) throw InvalidArgumentException();
   return name.ends_with('/') ? name : name + '/';
}

void ChannelManager::CreateChannelWriter(std::string const& name, Ref<ChannelWriter>& writer) {
   Ref<WriterImpl> const made = MakeRef<WriterImpl>(this, MakeKey(name));
   Open(*made);
   writer = made;
}

void ChannelManager::CreateChannelReader(std::string const& name, Callback const& callback,
                                         bool tree, Ref<ChannelReader>& reader) {
   std::string const key = MakeKey(name);
   Ref<ReaderImpl> const made = tree ? Ref<ReaderImpl>(MakeRef<TreeReaderImpl>(this, key, callback))
                                     : MakeRef<ReaderImpl>(this, key, callback);
   Open(*made);
   reader = made;
}

std::string ChannelManager::ToString() {
   Guard guard(*this);
   std::ostringstream text;
   text << ObjectImpl::ToString() << " generation=" << _generation
        << " createGeneration=" << _createGeneration << " numTriggered=" << _numTriggered << '\n';
   for (auto const& [key, queue] : _queues) text << queue->ToString() << '\n';
   return text.str();
}

void ChannelManager::Open(EndpointBase& endpoint) {
   Guard guard(*this);
   Queue& queue = FindAddQueue(endpoint._key);
   endpoint.Join(queue);
   endpoint._queue.Reset(&queue);
}

void ChannelManager::CloseEndpoint(EndpointBase& endpoint) {
   // The last references may go here, and with the endpoint this manager.
   Ref<EndpointBase> const held(&endpoint);
   Ref<Queue> queue;
   Guard guard(*this);
   queue.Swap(endpoint._queue);
   if (!queue) return;
   endpoint.Leave(*queue);
   RemoveUnused(*queue);
}

void ChannelManager::Post(EndpointBase& writer, Object* message, bool subtree) {
   Ref<Object> const held(message);
   RefVector<Queue> idle;
   {
      Guard guard(*this);
      if (!writer._queue) throw InvalidStateException();
      auto post = [&](Queue& queue, bool reachedBySubtree) {
         if (!queue.Wants(reachedBySubtree)) return;
         queue._pending.push_back({held, reachedBySubtree, _createGeneration});
         if (queue._triggered) return;
         System::GetThreadPool();  // throws when this thread can't start a pass
         idle.emplace_back(&queue);
      };
      post(*writer._queue, false);
      if (subtree) ForEachBelow(*writer._queue, [&](Queue& below) { post(below, true); });

      for (Ref<Queue> const& queue : idle) queue->_triggered = true;
      _numTriggered += int(idle.size());
   }
   SchedulePasses(idle);
}

// Not under the lock: the pool may have something to log, and the log's writer something to post.
void ChannelManager::SchedulePasses(RefVector<Queue> const& queues) {
   auto next = queues.begin();
   Finally giveUp([&] {
      Guard guard(*this);
      while (next != queues.end()) EndPass(**next++);
   });
   for (; next != queues.end(); ++next)
      System::GetThreadPool()->ScheduleWorkItem(
         [self = Ref<ChannelManager>(this), queue = *next] { self->ProcessMessages(*queue); });
   giveUp.Dismiss();
}

void ChannelManager::ProcessMessages(Queue& queue) {
   for (;;) {
      std::deque<Message> messages;
      RefVector<ReaderImpl> readers, readersAbove;
      {
         Guard guard(*this);
         messages.swap(queue._pending);
         if (messages.empty()) return EndPass(queue);
         readers.assign(queue._readers.begin(), queue._readers.end());
         readers.insert(readers.end(), queue._treeReaders.begin(), queue._treeReaders.end());
         for (Queue const* above = queue._parent; above; above = above->_parent)
            readersAbove.insert(readersAbove.end(), above->_treeReaders.begin(),
                                above->_treeReaders.end());
      }
      for (; !messages.empty(); messages.pop_front()) {
         Message const& message = messages.front();
         for (Ref<ReaderImpl> const& reader : readers) reader->HandleMessage(message);
         if (message.reachedBySubtree) continue;
         for (Ref<ReaderImpl> const& reader : readersAbove) reader->HandleMessage(message);
      }
   }
}

void ChannelManager::EndPass(Queue& queue) {
   queue._triggered = false;
   if (--_numTriggered == 0) _generation = _createGeneration;
   RemoveUnused(queue);
}

ChannelManager::Queue& ChannelManager::FindAddQueue(std::string const& key) {
   Ref<Queue>& queue = _queues[key];
   if (queue) return *queue;
   queue = MakeRef<Queue>(key);

   std::string above = key;
   while (above.size() > 1 && !queue->_parent) {
      above.resize(above.rfind('/', above.size() - 2) + 1);
      auto const found = _queues.find(above);
      if (found != _queues.end()) queue->_parent = found->second.Get();
   }
   ForEachBelow(*queue, [&](Queue& below) {
      if (below._parent == queue->_parent) below._parent = queue.Get();
   });
   return *queue;
}

void ChannelManager::RemoveUnused(Queue& queue) {
   if (queue.HasReaders() || queue._numWriters > 0 || queue._triggered) return;
   ForEachBelow(queue, [&](Queue& below) {
      if (below._parent == &queue) below._parent = queue._parent;
   });
   _queues.erase(queue._key);
}

template <class F>
void ChannelManager::ForEachBelow(Queue const& queue, F function) {
   for (auto below = _queues.upper_bound(queue._key);
        below != _queues.end() && below->first.starts_with(queue._key); ++below)
      function(*below->second);
}

}
