#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include <tavrik/http/clientResponse.h>
#include <tavrik/http/connectionPool.h>
#include <tavrik/http/cookieStore.h>

#include "http/http/header.h"

namespace Tavrik::Http {

// Of a head with its empty line, and so of what can arrive together with it.
constexpr int kMaxResponseHead = 16384;
// For a server that is opening a connection or sending a body, in microseconds: a healthy one still
// gets to the end of it when the thread pool shuts down.
constexpr int64_t kShutdownPatience = 1'000'000;

// Finds the end of a response's head while it arrives: the first line, after some text, that has
// nothing but blanks.
class ResponseHeadScanner {
public:
   explicit ResponseHeadScanner(std::string_view blanks) : _blanks(blanks) {}

   // `received` are all bytes so far. Null until the head is complete. Throws
   // MalformedHeaderException for a zero byte, and what ClientResponseHeader throws.
   Ref<ClientResponseHeader> Scan(std::string_view received);
   // Of a complete head.
   size_t GetSize() const { return _scanned; }

private:
   std::string_view const _blanks;
   size_t _scanned = 0;
   bool _seenContent = false;
   bool _lineHasContent = false;
};

// Takes the connection over, and stores the head's cookies. `bodyStart` has come with the head.
Ref<ClientResponse> MakeClientResponse(System::Stream* stream, HttpConnectionPool* pool,
                                       CookieStore* cookieStore, ClientResponseHeader* header,
                                       std::string_view bodyStart);

}
