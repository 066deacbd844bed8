/*
 * Matches the bytes of a back end with the requests sent to it, one entry of _answersHead for each
 * unfinished answer. Follow alternates between heads, gathered by TakeHead and judged by
 * StartBody, and bodies, skipped by _body. LoseTrack ends the counting for good; from then on
 * FollowAsClient reads with laxer rules, just to tell whether the client still waits.
 */
#include "proxy/owedResponses.h"

#include <algorithm>

namespace Tavrik::Http {

static constexpr std::string_view kHeadEnd = "\r\n\r\n";

void OwedResponses::Add(bool isHead) {
   // Nothing can follow a response that runs until close, so a later request gets no entry.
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
      // The entry stays in the queue, so this answer counts as unanswered from now on.
      if (_body.HasFailed()) _hasLostTrack = true;
      if (_body.HasEnded()) _answersHead.pop_front();
   }
   if (_hasLostTrack) FollowAsClient(rest);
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
   // The end may be split between two pieces. With 10 bytes in _head the search starts at 7; if it
   // finds the end at 8, the head is 12 bytes long and 2 of the new bytes belong to it.
   size_t const end = text.find(kHeadEnd, before - std::min(before, kHeadEnd.size() - 1));
   if (end != text.npos) {
      StartBody(text.substr(0, end + kHeadEnd.size()));
      std::string().swap(_head);
      return end + kHeadEnd.size() - before;
   }
   // A short piece is compared with as much of the prefix as it could hold: "HT" may still become
   // a head.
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

void OwedResponses::LoseTrack(std::string_view text) {
   std::string const begin(text);  // it may be that of _head
   _head.clear();
   _hasLostTrack = _isInClientHead = true;
   _body = BodyFraming(kClientRules);
   _body.StartUntilClose();
   FollowAsClient(begin);
}

// The client may take other line breaks too.
void OwedResponses::FollowAsClient(std::string_view bytes) {
   for (; _isInClientHead && !bytes.empty(); bytes.remove_prefix(1)) {
      if (_head.empty() && (bytes[0] == '\r' || bytes[0] == '\n')) continue;
      // Completes bare line feeds, so that "a\n\n" is stored as "a\r\n\r\n" and the test for
      // kHeadEnd finds it.
      if (bytes[0] == '\n' && !_head.ends_with('\r')) _head += '\r';
      _head += bytes[0];
      if (_head.ends_with(kHeadEnd) || _head.size() > kMaxHead) StartClientBody();
   }
   _body.Skip(bytes);
}

void OwedResponses::StartClientBody() {
   HeadFraming const framing = ScanResponseHead(_head);
   bool const isTooLong = _head.size() > kMaxHead;
   std::string().swap(_head);
   _isInClientHead = framing.status / 100 == 1 && framing.status != 101;
   // After a 101 the body that LoseTrack has started goes on until close.
   if (framing.status / 100 == 1) return;  // more follows, whatever the fields say
   if (framing.fault || isTooLong)
      _body.StartSized(0);  // nobody knows
   else
      _body.StartResponse(framing, _answersHead.front());
}

}
