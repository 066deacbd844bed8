#pragma once

#include <string>

#include "posix/socket/socketUtil.h"

namespace Tavrik::System {

using ResolveFunctor = Functor<void, Ref<IpAddresses> const&, Exception*>;

// ResolveIPAddress for an enlisted thread that must not wait. `done` gets the addresses or the
// error, as an I/O completion. A silent name server holds up nobody else, neither the workers nor
// other names: each name has a dedicated thread meanwhile, whose answer all share who ask for it.
void AsyncResolveIPAddress(std::string const& host, int port, ResolveFunctor const& done);

}
