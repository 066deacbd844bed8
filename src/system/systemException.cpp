#include <tavrik/system/systemException.h>

#include <cstdio>
#include <cstring>

namespace Tavrik::System {

std::string GetErrorMessage(int error) {
   char buffer[256];
   return strerror_r(error, buffer, sizeof buffer);
}

void ThrowSystemMemoryException() {
   throw SystemException(ENOMEM);
}

}
