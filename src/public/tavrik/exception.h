#pragma once

#include <exception>
#include <string>

#include <tavrik/api.h>
#include <tavrik/ref.h>

#define TAVRIK_INLINE [[gnu::always_inline]]

namespace Tavrik {

namespace System {
class Backtrace;
}

// The base of all that the library throws. It knows where it was constructed; copies share that.
class TAVRIK_API Throwable : public std::exception {
public:
   explicit Throwable(std::string const& message);
   Throwable(Throwable const& other);
   Throwable& operator=(Throwable const& other);
   ~Throwable() override;

   char const* what() const noexcept override { return _message.c_str(); }
   virtual System::Backtrace* GetBacktrace() const { return _backtrace.Get(); }
   // Writes the message and the back trace to the default logger, at level error.
   virtual void Dump() const;
   // The frames from the function that constructed the exception outwards.
   virtual std::string Where() const;

private:
   std::string _message;
   Ref<System::Backtrace> _backtrace;
};

// Can be copied and rethrown as what it is by code that knows only this base.
//
// The constructors of the whole family are TAVRIK_INLINE: they leave no frame of their own, so that
// Where() begins with the function that constructed the exception in every kind of build.
class TAVRIK_API Exception : public Throwable {
public:
   TAVRIK_INLINE explicit Exception(std::string const& message) : Throwable(message) {}

   virtual Exception* Clone() const { return new Exception(*this); }  // the caller deletes it
   [[noreturn]] virtual void Throw() { throw *this; }
};

}

// Inside a class that derives from Exception.
#define TAVRIK_EXCEPTION_MEMBERS(Class) \
public:                                 \
   Class* Clone() const override {      \
      return new Class(*this);          \
   }                                    \
   [[noreturn]] void Throw() override { \
      throw *this;                      \
   }

// An exception class that adds nothing but its name and its usual message.
#define TAVRIK_EXCEPTION(Class, Base, usualMessage)                                              \
   class TAVRIK_API Class : public Base {                                                        \
   public:                                                                                       \
      TAVRIK_INLINE explicit Class(std::string const& message = usualMessage) : Base(message) {} \
      TAVRIK_EXCEPTION_MEMBERS(Class)                                                            \
   }

namespace Tavrik {

TAVRIK_EXCEPTION(TypeMismatchException, Exception, "");
TAVRIK_EXCEPTION(AlreadyInitializedException, Exception, "Already initialized");
TAVRIK_EXCEPTION(InProgressException, Exception, "Operation is already in progress");
TAVRIK_EXCEPTION(NotInProgressException, Exception, "Operation is not in progress");
TAVRIK_EXCEPTION(InvalidStateException, Exception, "Invalid state");
TAVRIK_EXCEPTION(InErrorStateException, Exception, "In error state");
TAVRIK_EXCEPTION(NotSupportedException, Exception, "Not Supported");
TAVRIK_EXCEPTION(NotFoundException, Exception, "Object not found");
TAVRIK_EXCEPTION(AlreadyExistsException, Exception, "Already Exists");
TAVRIK_EXCEPTION(IOException, Exception, "IO error");
TAVRIK_EXCEPTION(CanceledException, Exception, "Operation was canceled");
TAVRIK_EXCEPTION(TimeoutException, Exception, "Operation timed out");
TAVRIK_EXCEPTION(WrongThreadException, Exception, "Wrong Thread");
TAVRIK_EXCEPTION(NumberFormatException, Exception, "Error formatting number");
TAVRIK_EXCEPTION(NumberRangeException, NumberFormatException, "Number range exception");
TAVRIK_EXCEPTION(InvalidFormatStringException, Exception, "");
TAVRIK_EXCEPTION(DateTimeFormatException, Exception, "Error formatting DateTime");
TAVRIK_EXCEPTION(TicketExpiredException, Exception, "");

// "Invalid argument" and "Container full" may carry details behind a fixed text.
class TAVRIK_API InvalidArgumentException : public Exception {
public:
   TAVRIK_INLINE InvalidArgumentException() : Exception("Invalid argument") {}
   TAVRIK_INLINE explicit InvalidArgumentException(std::string const& details)
      : Exception("Invalid argument : " + details) {}
   TAVRIK_EXCEPTION_MEMBERS(InvalidArgumentException)
};

class TAVRIK_API FullException : public Exception {
public:
   TAVRIK_INLINE FullException() : Exception("Container full") {}
   TAVRIK_INLINE explicit FullException(std::string const& details)
      : Exception("Container full: " + details) {}
   TAVRIK_EXCEPTION_MEMBERS(FullException)
};

class TAVRIK_API ResourceInUseException : public Exception {
public:
   TAVRIK_INLINE explicit ResourceInUseException(std::string const& detail)
      : Exception("Resource is already in use: " + detail), _detail(detail) {}
   std::string const& GetDetail() const { return _detail; }
   TAVRIK_EXCEPTION_MEMBERS(ResourceInUseException)

private:
   std::string _detail;
};

class TAVRIK_API FileFormatException : public Exception {
public:
   TAVRIK_INLINE explicit FileFormatException(std::string const& detail)
      : Exception("File Format Exception: " + detail), _detail(detail) {}
   std::string const& GetDetail() const { return _detail; }
   TAVRIK_EXCEPTION_MEMBERS(FileFormatException)

private:
   std::string _detail;
};

class TAVRIK_API NotInitializedException : public Exception {
public:
   TAVRIK_INLINE explicit NotInitializedException(std::string const& message = "Not initialized",
                                                  std::string const& first = {},
                                                  std::string const& second = {})
      : Exception(message), _first(first), _second(second) {}
   TAVRIK_EXCEPTION_MEMBERS(NotInitializedException)

private:
   std::string _first, _second;
};

// A failure of a connection through the authentication daemon: the connect library's text and code.
class TAVRIK_API AuthdException : public Exception {
public:
   TAVRIK_INLINE AuthdException(std::string const& message, int errorCode)
      : Exception(message), _errorCode(errorCode) {}
   int GetErrorCode() const { return _errorCode; }
   TAVRIK_EXCEPTION_MEMBERS(AuthdException)

private:
   int _errorCode;
};

// The file layer's errors. The message is the text, " : " and the path.
class TAVRIK_API FileIOException : public Exception {
public:
   TAVRIK_INLINE explicit FileIOException(std::string const& text = "Unkown file io error",
                                          std::string const& path = {},
                                          std::string const& second = {})
      : Exception(text + " : " + path), _path(path), _second(second) {}
   std::string const& GetPath() const { return _path; }
   TAVRIK_EXCEPTION_MEMBERS(FileIOException)

private:
   std::string _path, _second;
};

#define TAVRIK_FILE_EXCEPTION(Class, text)                                                   \
   class TAVRIK_API Class : public FileIOException {                                         \
   public:                                                                                   \
      TAVRIK_INLINE explicit Class(std::string const& path) : FileIOException(text, path) {} \
      TAVRIK_EXCEPTION_MEMBERS(Class)                                                        \
   }

TAVRIK_FILE_EXCEPTION(FileIOAlreadyExistsException, "FileIO error : File already exists ");
TAVRIK_FILE_EXCEPTION(FileIOLockFailedException, "FileIO error : Failed to lock file ");
TAVRIK_FILE_EXCEPTION(FileIONotFoundException, "FileIO error: Could not find file ");
TAVRIK_FILE_EXCEPTION(FileIOPermissionDeniedException, "FileIO error: Permission denied for file ");
TAVRIK_FILE_EXCEPTION(FileIONoSpaceException, "FileIO error: No space left ");

#undef TAVRIK_FILE_EXCEPTION

}
