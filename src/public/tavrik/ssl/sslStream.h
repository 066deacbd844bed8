#pragma once

#include <string>

#include <tavrik/ssl/sslException.h>
#include <tavrik/system/stream.h>

namespace Tavrik::Ssl {

// TLS over another stream, which nobody else uses from then on. Run one of the handshakes, then
// read and write as on any stream; neither direction waits for the other.
//
// After a failure every further operation fails with InErrorStateException; a closed stream refuses
// them with InvalidStateException. Close closes the wrapped stream, and sends no closing alert; a
// peer's end without one is a normal end. A peer that sends a megabyte of key updates or the like
// within an hour, but no data, and is sent little meanwhile, fails the stream.
//
// GetBindingInfo answers for System::SSLBindingInfo: `peer` is null unless the handshake has
// checked a certificate. Other types are the wrapped stream's to answer.
class TAVRIK_API SSLStream : public virtual System::Stream {
public:
   // Names the server for DoClientHandshake. It is accepted when
   // - its certificate has the thumbprint (in any letter case), and it sends no authority that the
   //   context doesn't trust; or
   // - the context trusts its chain and the certificate is for the host: by its alternative names,
   //   or by its common name when it has none.
   // With both empty, as without this call, every server is accepted. The handshake throws
   // InvalidArgumentException for more than 511 and 60 characters.
   virtual void SetVerifyPeer(std::string const& host, std::string const& thumbprint) = 0;

   // These wait in the caller's thread, all in all no longer than GetHandshakeTimeoutUs. Then the
   // wrapped stream is closed, and they throw SSLHandshakeTimeoutException. Other failures are
   // SSLExceptions and leave it open; Close on another thread gives a CanceledException.
   virtual void DoClientHandshake() = 0;
   virtual void DoServerHandshake() = 0;
};

}
