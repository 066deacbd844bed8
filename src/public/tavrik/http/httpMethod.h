#pragma once

#include <cstdint>

namespace Tavrik::Http {

enum class HttpMethod : int32_t {
   Options = 0,
   Get = 1,
   Head = 2,
   Post = 3,
   Put = 4,
   Delete = 5,
   Trace = 6,
   Connect = 7
};

}
