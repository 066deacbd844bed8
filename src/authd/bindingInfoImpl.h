/*
 * Holds what the daemon said about a client when it handed the connection over, for whoever asks
 * the stream for its binding info. The values are copied once from the accepted connection and are
 * const, so reading them needs no lock.
 */
#pragma once

#include <tavrik/system/bindingInfo.h>

#include "lib/connect/records.h"

namespace Tavrik::Authd {

class AuthdBindingInfoImpl : public ObjectImpl, public virtual AuthdBindingInfo {
public:
   /* A user name, address or host ID that was not sent becomes an empty string, so callers cannot
      tell the two apart. */
   explicit AuthdBindingInfoImpl(CnxConnection const& accepted)
      : _authUserName(accepted.userName.value_or("")),
        _ipAddress(accepted.ipAddress.value_or("")),
        _hostId(accepted.hostId.value_or("")),
        _kyvDisplayProtocol(accepted.displayProtocol),
        _useSSL(accepted.isSslRequired),
        _usedProxyCommand(accepted.usedProxyCommand) {}

   std::string GetAuthUserName() override { return _authUserName; }
   std::string GetIpAddress() override { return _ipAddress; }
   std::string GetHostId() override { return _hostId; }
   int GetKyvDisplayProtocol() override { return _kyvDisplayProtocol; }
   bool UseSSL() override { return _useSSL; }
   bool UsedProxyCommand() override { return _usedProxyCommand; }

private:
   std::string const _authUserName;
   std::string const _ipAddress;
   std::string const _hostId;
   int const _kyvDisplayProtocol;
   bool const _useSSL;
   bool const _usedProxyCommand;
};

}
