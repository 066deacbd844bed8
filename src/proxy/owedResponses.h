#pragma once

#include <deque>
#include <string>
#include <string_view>

#include "http/http/bodyFraming.h"

namespace Tavrik::Http {

// Follows what a back end sends, to know when it has answered all requests. It does no I/O.
class OwedResponses {
public:
   // One more request is on its way.
   void Add(bool isHead);
   // The next bytes of the back end. Returns how many of them have been asked for; blank lines
   // always have.
   size_t Follow(std::string_view bytes);

   // Those that have not been seen to their end.
   size_t GetCount() const { return _answersHead.size(); }
   // Whether the present response lasts as long as the connection.
   bool RunsUntilClose() const { return _hasLostTrack || _body.RunsUntilClose(); }
   // It does so because the protocol was switched, or because its end can't be told.
   bool HasLostTrack() const { return _hasLostTrack; }
   // Behind a lost track: whether a client that understands more still waits for some of it.
   bool DoesClientWait() const { return !_body.HasEnded() && !_body.HasFailed(); }

private:
   static constexpr BodyFraming::Rules kRules = {.maxSizeLine = 10240};
   static constexpr BodyFraming::Rules kClientRules = {
      .maxSizeLine = 10240, .allowsPadding = true, .toleratesLineEnds = true};
   static constexpr size_t kMaxHead = 102400;

   size_t TakeHead(std::string_view bytes);
   void StartBody(std::string_view head);
   void LoseTrack(std::string_view text);
   void FollowAsClient(std::string_view bytes);
   void StartClientBody();

   std::deque<bool> _answersHead;
   std::string _head;  // only of one that comes in pieces
   BodyFraming _body{kRules};
   bool _hasLostTrack = false;
   bool _isInClientHead = false;  // behind a lost track
};

}
