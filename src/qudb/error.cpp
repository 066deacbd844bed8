/*
 * Turns the database's negative result codes into exceptions that carry the code and its text.
 */
#include <tavrik/qudb/error.h>

#include <tavrik/lib/qudb/result.h>

QuRootError::QuRootError(int code, std::string message)
   : _code(code), _message(std::move(message)) {}

QuRootError::~QuRootError() = default;

std::string QuRootError::GetMsg() const {
   return _message;
}

int QuRootError::GetCode() const {
   return _code;
}

std::string QuRootError::GetClass() const {
   return "QuRootError";
}

std::string QuRootError::GetBacktrace() const {
   return _backtrace;
}

bool QuRootError::IsUnrecoverable() const {
   return false;
}

std::string QuRootError::GetFullDescription() const {
   return "Error[" + GetClass() + "] (" + std::to_string(_code) + ") " + GetMsg();
}

QudbError::QudbError(int code) : QuRootError(code, Qudb_GetErrorText(code)) {}

std::string QudbError::GetClass() const {
   return "QudbError";
}

QudbGetError::QudbGetError(int code, std::string const& path) : QudbError(code) {
   // Goes into the stored message, so GetFullDescription shows it too: path "/a" adds ". Path =
   // /a".
   _message += ". Path = " + path;
}

std::string QudbGetError::GetClass() const {
   return "QudbGetError";
}

// Zero and positive results pass, so a caller that must tell them apart looks at the result
// itself.
void CheckQudbResult(int result) {
   if (result < 0) throw QudbError(result);
}
