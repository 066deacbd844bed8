#include <tavrik/lib/err.h>

#include <cerrno>
#include <cstring>

char const* Err_Errno2String(int errorNumber) {
   return strerror(errorNumber);
}

char const* Err_ErrString() {
   return strerror(errno);
}
