/*
 * Keeps a service accepting: when StartAccept throws, the failure is logged at a limited rate and
 * a timer calls ContinueAccepting again, until a start succeeds or the pool shuts down.
 */
#include "system/stream/acceptingMixin.h"

#include "system/stream/tryAgainSoon.h"

namespace Tavrik::System {

void AcceptingMixin::ContinueAccepting() {
   try {
      StartAccept();
   } catch (std::exception const& error) {
      if (GetThreadPool()->IsShuttingDown()) return;
      ReportAcceptFailure(error);
      TryAgainSoon([this] { return MakeFunctor(this, &AcceptingMixin::ContinueAccepting); });
   }
}

void AcceptingMixin::ReportAcceptFailure(std::exception const& error) {
   if (_failureLines.IsDue()) LogAcceptFailure(error);
}

}
