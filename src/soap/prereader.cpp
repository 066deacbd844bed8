/*
 * Collects a request body of known size by asynchronous reads, then hands it out through Read.
 * AccumulateRequestBody starts a read and ReadDone counts what came and calls it again, until the
 * body is whole, an error occurs or the data ends early. All of these go through Finish, which
 * schedules the completion.
 */
#include "soap/prereader.h"

#include <algorithm>
#include <utility>

#include <tavrik/system/threadPool.h>

#include "http/httpSvc/arrivedBody.h"

namespace Tavrik::Soap {

// Announcing a body costs a client nothing, so memory is given for what it has sent.
static constexpr int kFirstCapacity = 16 * 1024;
static constexpr int kGrowth = 4;

ReqPrereader::ReqPrereader(Http::Request* request, int size, Completion done)
   : _request(request), _size(size), _done(std::move(done)) {}

void ReqPrereader::Start() {
   if (_size > 0) {
      MakeRoom();
      _accumulated = Http::ReadArrivedBody(*_request, _buffer.get(), _capacity);
   }
   AccumulateRequestBody();
}

void ReqPrereader::MakeRoom() {
   // For a size of 100000 the first buffer has 16384 bytes. Once 10000 have arrived it grows to
   // 40000, and at 25000 to the full 100000.
   int const capacity = std::min(_size, std::max(kFirstCapacity, kGrowth * _accumulated));
   auto larger = std::make_unique_for_overwrite<char[]>(capacity);
   std::copy_n(_buffer.get(), _accumulated, larger.get());
   _buffer = std::move(larger);
   _capacity = capacity;
}

void ReqPrereader::AccumulateRequestBody() {
   if (_accumulated == _size) return Finish(nullptr);
   // Growing past the half-way mark means that the read below has room left whenever bytes are
   // still missing.
   if (_capacity < _size && _accumulated > _capacity / 2) MakeRoom();
   try {
      _request->AsyncRead(_buffer.get() + _accumulated, _capacity - _accumulated,
                          MakeFunctor(this, &ReqPrereader::ReadDone));
   } catch (Exception const& error) {
      Finish(&error);
   }
}

void ReqPrereader::ReadDone(Http::Request*, Exception* error, unsigned int count) {
   // Zero bytes without an error is an early end: the completion then gets a shorter body and a
   // null error.
   if (error || count == 0) return Finish(error);
   _accumulated += count;
   AccumulateRequestBody();
}

void ReqPrereader::Finish(Exception const* error) {
   // Cloned because the completion runs later, when an exception caught above is gone.
   if (error) _error.reset(error->Clone());
   System::GetThreadPool()->ScheduleWorkItem(MakeFunctor(this, &ReqPrereader::InvokeCallback));
}

int ReqPrereader::Read(char* buffer, int length) {
   // Once all is handed out the count is 0 and the result is -1, as it is for a length of 0.
   int const count = std::min(_accumulated - _position, length);
   if (count <= 0) return -1;
   std::copy_n(_buffer.get() + _position, count, buffer);
   _position += count;
   return count;
}

}
