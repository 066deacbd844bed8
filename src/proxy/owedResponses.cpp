#include "proxy/owedResponses.h"

#include <algorithm>

namespace Tavrik::Http {

static constexpr std::string_view kHeadEnd = "\r\n\r\n";

void OwedResponses::Add(bool isHead) {
   if (!RunsUntilClose()) _answersHead.push_back(isHead);
}

size_t OwedResponses::Follow(std::string_view bytes) {
   std::string_view rest = bytes;
   while (!rest.empty() && !RunsUntilClose()) {
      if (_body.HasEnded()) {
         size_t const taken = TakeHead(rest);
         if (taken == 0) return bytes.size() - rest.size();
         rest.remove_prefix(taken);
         continue;
      }
      rest.remove_prefix(_body.Skip(rest));
      if (_body.HasFailed()) LoseTrack();
      if (_body.HasEnded()) _answersHead.pop_front();
   }
   return bytes.size();
}

// Returns how many of the bytes belong to the head: none when no response is owed.
size_t OwedResponses::TakeHead(std::string_view bytes) {
   size_t const before = _head.size();
   if (before == 0) {
      if (bytes[0] == '\r' || bytes[0] == '\n') return 1;  // clients pass over these too
      if (_answersHead.empty()) return 0;
   }
   std::string_view const text = before == 0 ? bytes : _head.append(bytes);
   size_t const end = text.find(kHeadEnd, before - std::min(before, kHeadEnd.size() - 1));
   if (end != text.npos) {
      StartBody(text.substr(0, end + kHeadEnd.size()));
      std::string().swap(_head);
      return end + kHeadEnd.size() - before;
   }
   bool const mayBeHead = text.starts_with(std::string_view("HTTP/").substr(0, text.size()));
   if (!mayBeHead || text.size() > kMaxHead || HasBareLineBreak(text, before))
      LoseTrack(text);
   else if (before == 0)
      _head = bytes;
   return bytes.size();
}

void OwedResponses::StartBody(std::string_view head) {
   HeadFraming const framing = ScanResponseHead(head);
   if (framing.isUnclear || framing.status == 101) return LoseTrack(head);
   if (framing.status < 200) return;  // the answer is still to come
   _body.StartResponse(framing, _answersHead.front());
   if (_body.HasEnded()) _answersHead.pop_front();
}

// Of the text, the client may understand other line breaks too.
void OwedResponses::LoseTrack(std::string_view text) {
   std::string head;
   for (char const c : text) {
      if (c == '\n' && !head.ends_with('\r')) head += '\r';
      head += c;
   }
   size_t const end = head.find(kHeadEnd);
   HeadFraming const framing = ScanResponseHead(head.substr(0, end));
   _body.StartResponse(framing, _answersHead.front());
   bool const namesNoEnd = end != head.npos && !framing.fault && _body.RunsUntilClose();
   _hasOpenEnd = framing.status == 101 || namesNoEnd;
   _body.StartUntilClose();
   _hasLostTrack = true;
   std::string().swap(_head);
}

}
