/*
 * Runs the text through EscapeBinaryString, then writes any line feed or carriage return still
 * left as four visible characters.
 */
#include "main/logger/loggedText.h"

#include <tavrik/stringUtil.h>

namespace Tavrik {

std::string LoggedText(std::string const& text) {
   std::string line;
   for (char c : StringUtil::EscapeBinaryString(text.data(), text.size())) {
      if (c == '\n')
         line += "\\x0a";
      else if (c == '\r')
         line += "\\x0d";
      else
         line += c;
   }
   return line;
}

}
