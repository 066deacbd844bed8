#pragma once

#include <string>

#include <tavrik/ref.h>
#include <tavrik/session.h>

// Each call belongs to a session in the application's pool. Its client names it by the SOAP id in
// the cookie "zarvel_soap_session". That is not Session::GetId, and is a secret: it is all that one
// needs to take the session over. Using a session doesn't prolong it; SoapSvc::Start sets the
// limits. CloseSession also takes it out of the pool.
namespace Tavrik::Soap {

// Marks the session as active. False when it is unknown or has ended.
TAVRIK_API bool GetExistingSession(std::string const& soapId, Ref<Session>& out);

// Returns the SOAP id. At the limit the oldest session without authentication data is closed; when
// there is none, the id is empty and `out` null. The thread is enlisted in a thread pool.
TAVRIK_API std::string CreateASession(Ref<Session>& out);

}
