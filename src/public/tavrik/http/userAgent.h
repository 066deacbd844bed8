#pragma once

#include <cstdint>
#include <typeinfo>

#include <tavrik/http/clientRequest.h>
#include <tavrik/http/clientResponse.h>
#include <tavrik/http/connectionPool.h>
#include <tavrik/http/cookieStore.h>
#include <tavrik/http/httpException.h>
#include <tavrik/http/request.h>
#include <tavrik/system/scheduledItem.h>

namespace Tavrik::Http {

// Sends requests to one server. Any number of threads and sends may use it at once; each send has
// a connection of its own.
//
// A send sets the request's fields Host (without a port; "localhost" for a named pipe) and, unless
// the store is empty, Cookie. It ends exactly once, with the head of the first answer, be that a
// 100 or an error status, or with
// - what connecting, writing or reading has failed with. Only when the first write fails is the
//   request sent once more, on a new connection;
// - MalformedHeaderException: no head, a head of more than 16384 bytes, or one that makes no sense;
// - NotFoundException: a status that GetResponseCodeInfo doesn't know;
// - CanceledException or TimeoutException, from the item's Cancel or a timed wait.
class TAVRIK_API UserAgent : public virtual Object {
public:
   // The error or the response, the other one null, and the send's item. All are borrowed.
   using SendFunctor = Functor<void, Exception*, ClientResponse*, System::ScheduledItem*>;

   // Sends in the caller's thread, which has to be enlisted. It needs no worker, so all of them may
   // do this at once, but not to ask their own process: it would have none left to answer. When the
   // thread pool shuts down, the send is cancelled.
   virtual void SendRequest(ClientRequest* request, Ref<ClientResponse>& response) = 0;

   // Returns when the request is on its way: if no connection is idle, the caller waits for a new
   // one, and neither `done` nor a timed wait limits that. `done` may be empty; it runs once, on a
   // worker and with no lock held, perhaps before `item` is set. Dropping the item does not cancel;
   // it holds the outcome.
   //
   // This and SendRequest throw at once, and then nothing is sent or called: WrongThreadException
   // on a thread that is not enlisted, InvalidArgumentException for a request that has been sent
   // and not rewound, and NotSupportedException for its method.
   virtual void AsyncSendRequest(ClientRequest* request, SendFunctor const& done,
                                 Ref<System::ScheduledItem>& item) = 0;

   // Gives the response or throws the error, as often as it is called. Who waits needs a free
   // worker: when all handlers wait here, none gets its answer. SendRequest is for them. When the
   // thread pool shuts down, the send is cancelled. An item that is no send is an
   // InvalidArgumentException.
   virtual void WaitSendRequest(System::ScheduledItem* item, Ref<ClientResponse>& response) = 0;
   // When the time runs out, the send ends with a TimeoutException. -1 means no limit; other
   // negative times are an InvalidArgumentException unless the send is over.
   virtual void TimedWaitSendRequest(System::ScheduledItem* item, int64_t microseconds,
                                     Ref<ClientResponse>& response) = 0;

   // The pool's PurgeConnections. Sends go on, and the agent can still be used.
   virtual void Close() = 0;
   virtual ConnectionSpec* GetConnectionSpec() = 0;  // borrowed
   // The pool's GetBindingInfo.
   virtual void GetBindingInfo(std::type_info const& type, Ref<System::BindingInfo>& local,
                               Ref<System::BindingInfo>& peer) = 0;
};

// Without a cookie store, or with null, the agent has an empty one of its own; without a pool it
// uses the default pool.
TAVRIK_API void CreateHttpUserAgent(ConnectionSpec* spec, CookieStore* cookies,
                                    HttpConnectionPool* pool, Ref<UserAgent>& out);
TAVRIK_API void CreateHttpUserAgent(ConnectionSpec* spec, CookieStore* cookies,
                                    Ref<UserAgent>& out);
TAVRIK_API void CreateHttpUserAgent(ConnectionSpec* spec, Ref<UserAgent>& out);

}
