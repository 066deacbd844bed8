#pragma once

#include <cerrno>
#include <string>

#include <tavrik/exception.h>

namespace Tavrik {

// Freezes errno right after a failed call, before anything else can change it.
class SystemErrorCode {
public:
   SystemErrorCode() : _code(errno) {}
   int GetCode() const { return _code; }

private:
   int _code;
};

namespace System {
// The platform's description, in UTF-8.
TAVRIK_API std::string GetErrorMessage(int error);
[[noreturn]] TAVRIK_API void ThrowSystemMemoryException();
}

// A failed call of the operating system, with its error number.
class TAVRIK_API SystemException : public Exception {
public:
   TAVRIK_INLINE SystemException(int error, std::string const& message)
      : Exception(message), _error(error) {}
   TAVRIK_INLINE explicit SystemException(int error)
      : SystemException(error, System::GetErrorMessage(error)) {}
   TAVRIK_INLINE explicit SystemException(SystemErrorCode const& code)
      : SystemException(code.GetCode()) {}
   int GetErrorCode() const { return _error; }
   TAVRIK_EXCEPTION_MEMBERS(SystemException)

private:
   int _error;
};

}
