/*
 * Sends HTTP requests for an agent that ties one server's connection spec to a cookie store and a
 * connection pool. A synchronous send and an asynchronous one take the same steps: build the send
 * object, put Host and Cookie on the request, then run it. The asynchronous send object is itself
 * handed out as the scheduled item, and the wait methods get it back from there.
 */
#include <tavrik/http/userAgent.h>

#include <memory>

#include "http/http/httpHeaderConstants.h"
#include "http/httpClient/connect.h"
#include "http/httpClient/send.h"

namespace Tavrik::Http {

namespace {

class UserAgentImpl : public ObjectImpl, public virtual UserAgent {
public:
   UserAgentImpl(ConnectionSpec* spec, CookieStore* cookieStore, HttpConnectionPool* pool)
      : _spec(spec), _cookieStore(cookieStore), _pool(pool) {}

   void SendRequest(ClientRequest* request, Ref<ClientResponse>& response) override {
      auto const send =
         std::make_unique<SyncSend>(_pool.Get(), _spec.Get(), _cookieStore.Get(), request);
      // Comes after the construction, so that a constructor that throws leaves the request's
      // fields as they were.
      SetFields(*request);
      send->Run(response);
   }

   void AsyncSendRequest(ClientRequest* request, SendFunctor const& done,
                         Ref<System::ScheduledItem>& item) override {
      auto const send = MakeRef<AsyncSendRequestHelper>(_pool.Get(), _spec.Get(),
                                                        _cookieStore.Get(), request, done);
      SetFields(*request);
      send->Start();
      // Set after the start, so a functor that runs early on another thread can't count on the
      // caller's item being there.
      item = send;
   }

   void WaitSendRequest(System::ScheduledItem* item, Ref<ClientResponse>& response) override {
      TimedWaitSendRequest(item, -1, response);
   }

   void TimedWaitSendRequest(System::ScheduledItem* item, int64_t microseconds,
                             Ref<ClientResponse>& response) override {
      // Null and items of another kind both end as InvalidArgumentException, since the cast gives
      // null for either.
      auto* const send = dynamic_cast<AsyncSendRequestHelper*>(item);
      if (!send) throw InvalidArgumentException();
      response = send->WaitForResponse(microseconds);
   }

   // Purges by spec, so agents that share the pool and the spec lose their connections too. The
   // agent can still send afterwards, on a new connection.
   void Close() override { _pool->PurgeConnections(_spec.Get()); }
   ConnectionSpec* GetConnectionSpec() override { return _spec.Get(); }
   void GetBindingInfo(std::type_info const& type, Ref<System::BindingInfo>& local,
                       Ref<System::BindingInfo>& peer) override {
      _pool->GetBindingInfo(_spec.Get(), type, local, peer);
   }

private:
   void SetFields(ClientRequest& request) const {
      // Replaces a Host that the caller has set. A caller's Cookie field, in contrast, stays when
      // the store has nothing to send.
      request.SetHeader(HttpHeaderConstants::kHost, GetHostField(*_spec));
      if (std::string const cookies = _cookieStore->GetHeaderString(); !cookies.empty())
         request.SetHeader(HttpHeaderConstants::kCookie, cookies);
   }

   Ref<ConnectionSpec> const _spec;
   Ref<CookieStore> const _cookieStore;
   Ref<HttpConnectionPool> const _pool;
};

}

void CreateHttpUserAgent(ConnectionSpec* spec, CookieStore* cookies, HttpConnectionPool* pool,
                         Ref<UserAgent>& out) {
   Ref<CookieStore> store(cookies);
   // Agents created without a store each get their own, while those created without a pool share
   // the default one.
   if (!store) CreateCookieStore("", store);
   out = MakeRef<UserAgentImpl>(spec, store.Get(), pool ? pool : GetDefaultConnectionPool());
}

void CreateHttpUserAgent(ConnectionSpec* spec, CookieStore* cookies, Ref<UserAgent>& out) {
   CreateHttpUserAgent(spec, cookies, nullptr, out);
}

void CreateHttpUserAgent(ConnectionSpec* spec, Ref<UserAgent>& out) {
   CreateHttpUserAgent(spec, nullptr, nullptr, out);
}

}
