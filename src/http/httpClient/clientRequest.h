#pragma once

#include <tavrik/http/clientRequest.h>

namespace Tavrik::Http {

// Since it was made or rewound: what is left of it is no request.
bool HasBeenRead(ClientRequest& request);

}
