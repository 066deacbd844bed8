#pragma once

#include <exception>
#include <string>

namespace Tavrik {

// For a catch block that has to go on whatever was thrown: the text of the exception it handles.
inline std::string GetErrorText() {
   try {
      throw;
   } catch (std::exception const& error) {
      return error.what();
   } catch (...) {
      return "unknown exception";
   }
}

}
