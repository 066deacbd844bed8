#pragma once

#include <clocale>
#include <cstdlib>

#include "lib/misc/scratchDirectory.h"

namespace Tavrik::Lib {

// For tests: from now on the process writes decimal numbers with a comma. False where no locale can
// be made.
inline bool SpeakWithCommas() {
   ScratchDirectory const directory;
   std::string const source = directory.Write(
      "source",
      "LC_NUMERIC\ndecimal_point \",\"\nthousands_sep \"\"\ngrouping -1\nEND LC_NUMERIC\n");
   std::string const make = "localedef -c -i " + source + " " + directory / "commas";
   setenv("LOCPATH", directory.Path().c_str(), 1);
   return std::system((make + " 2>/dev/null").c_str()) != -1 && setlocale(LC_NUMERIC, "commas");
}

}
