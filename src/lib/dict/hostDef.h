#pragma once

#include <tavrik/lib/hostDef.h>

namespace Tavrik::Lib {

// Only tests change it.
extern char const* hostDefaultsPath;

}
