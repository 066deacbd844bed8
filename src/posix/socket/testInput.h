#pragma once

#include <sys/socket.h>

#include <functional>
#include <string>
#include <string_view>
#include <utility>

namespace Tavrik::System {

// For tests: what a peer receives, in the pieces that it asks for. Every call blocks; at the end
// of the stream it gives what there is, perhaps nothing.
class TestInput {
public:
   // Like recv().
   using Source = std::function<ssize_t(char*, size_t)>;

   TestInput() = default;
   explicit TestInput(Source const& source) : _source(source) {}
   explicit TestInput(int socket)
      : _source([socket](char* buffer, size_t size) { return recv(socket, buffer, size, 0); }) {}

   std::string Read(size_t size) {
      if (size != std::string::npos) _ahead.reserve(size);
      while (_ahead.size() < size && ReadMore()) continue;
      if (_ahead.size() <= size) return std::exchange(_ahead, {});  // may be large
      std::string taken = _ahead.substr(0, size);
      _ahead.erase(0, size);
      return taken;
   }
   // With the mark.
   std::string ReadThrough(std::string_view mark) {
      size_t at;
      while ((at = _ahead.find(mark)) == _ahead.npos)
         if (!ReadMore()) return Read(_ahead.size());
      return Read(at + mark.size());
   }
   std::string ReadSome() { return Read(Peek().size()); }
   std::string ReadToEnd() { return Read(std::string::npos); }

   // At least one byte, which stays to be read.
   std::string_view Peek() {
      if (_ahead.empty()) ReadMore();
      return _ahead;
   }

private:
   bool ReadMore() {
      char piece[65536];
      ssize_t const count = _source(piece, sizeof(piece));
      if (count > 0) _ahead.append(piece, count);
      return count > 0;
   }

   Source _source;
   std::string _ahead;
};

}
