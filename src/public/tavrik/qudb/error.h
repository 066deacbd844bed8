#pragma once

#include <string>

#include <tavrik/api.h>

// What the object layer throws when the database refuses a call. The family stands alone: these are
// neither a Tavrik::Exception nor a std::exception.
class TAVRIK_API QuRootError {
public:
   QuRootError(int code, std::string message);
   virtual ~QuRootError();

   virtual std::string GetMsg() const;
   // One of the QUDB_E_ codes.
   virtual int GetCode() const;
   virtual std::string GetClass() const;
   // Empty in all that the library throws.
   virtual std::string GetBacktrace() const;
   virtual bool IsUnrecoverable() const;
   // "Error[QudbError] (-14) " and the message.
   virtual std::string GetFullDescription() const;

protected:
   int _code;
   std::string _message;
   std::string _backtrace;
};

class TAVRIK_API QudbError : public QuRootError {
public:
   // The message is the code's text.
   explicit QudbError(int code);
   using QuRootError::QuRootError;

   std::string GetClass() const override;
};

// A value could not be read. The message ends with its path.
class TAVRIK_API QudbGetError : public QudbError {
public:
   QudbGetError(int code, std::string const& path);

   std::string GetClass() const override;
};

// Throws QudbError for a negative result.
TAVRIK_API void CheckQudbResult(int result);
