#pragma once

#include <memory>

#include <tavrik/functor.h>
#include <tavrik/http/request.h>
#include <tavrik/reader.h>

namespace Tavrik::Soap {

// Takes a request's body into memory, holding no thread while the client is slow, and is then a
// reader of it. The reads and the completion follow one another, so it needs no lock.
class ReqPrereader : public ObjectImpl, public virtual Reader {
public:
   // The error that has ended the reading, or null; and what has arrived.
   using Completion = Functor<void, Exception*, Reader*>;

   ReqPrereader(Http::Request* request, int size, Completion done);

   // The completion runs once, as a work item: the pool limits those apart from I/O, so that it may
   // block without stopping the server.
   void Start();

   int Read(char* buffer, int length) override;
   void Close() override {}

private:
   void MakeRoom();
   void AccumulateRequestBody();
   void ReadDone(Http::Request*, Exception* error, unsigned int count);
   void Finish(Exception const* error);
   void InvokeCallback() { _done.Invoke(_error.get(), this); }

   Ref<Http::Request> const _request;
   int const _size;
   Completion const _done;
   std::unique_ptr<Exception> _error;

   std::unique_ptr<char[]> _buffer;
   int _capacity = 0;
   int _accumulated = 0;
   int _position = 0;  // of Read
};

}
