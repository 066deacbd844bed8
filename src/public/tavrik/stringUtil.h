#pragma once

#include <cstdint>
#include <sstream>
#include <string>
#include <vector>

#include <tavrik/api.h>
#include <tavrik/exception.h>

namespace Tavrik {

// Functions on texts, which are bytes without an encoding: white space, letters and digits are
// those of ASCII.
class TAVRIK_API StringUtil {
public:
   static std::string Trim(std::string const& text);
   static std::string ToUpper(std::string const& text);
   static std::string ToLower(std::string const& text);
   // Replaces `tokens` by the non-empty texts between the delimiters; returns their number.
   static int Tokenize(std::string const& text, std::vector<std::string>& tokens,
                       std::string const& delimiters);
   static bool StartsWith(std::string const& text, int position, std::string const& prefix);
   static bool EndsWith(std::string const& text, std::string const& suffix);
   // Without the pair of equal quotes around the text, if there is one.
   static std::string Unquote(std::string const& text);
   // Only the characters 32 to 126.
   static bool IsPrintableAscii(std::string const& text);

   // White space may stand around the number; an empty text is 0. They throw NumberFormatException
   // for anything else and NumberRangeException for a number beyond the type.
   static int ParseInt(std::string const& text);
   static unsigned int ParseUInt(std::string const& text);  // "-1" wraps around
   static int ParseInt16(std::string const& text);          // hexadecimal
   static int16_t ParseShort(std::string const& text);
   static int8_t ParseByte(std::string const& text);
   // Only a sign and digits; an empty text is 0. Too many digits wrap around.
   static int64_t ParseLong(std::string const& text);
   // What follows the number is ignored; without a number they throw NumberFormatException.
   static float ParseFloat(std::string const& text);
   static double ParseDouble(std::string const& text);

   // Knows "*", "?", "{a,b}" and backslashes. Slashes are dropped.
   static std::string RegexFromGlob(std::string const& glob);
   // Backslashes and all but printable characters and white space become "\x" and two digits.
   static std::string EscapeBinaryString(char const* data, int length);
   static std::string Base64Encode(std::string const& text);
   // Empty when the text is malformed.
   static std::string Base64Decode(std::string const& text);

   // Replaces `words` by those of a command line with quotes and backslashes.
   static void ParseShellCommand(std::string const& command, std::vector<std::string>& words) {
      ParseShellCommandInt(command, words);
   }
   static void ParseShellCommandInt(std::string const& command, std::vector<std::string>& words);

   // A new random UUID: 32 lower-case hexadecimal digits in the form 8-4-4-4-12.
   static std::string GenerateUuid();

   // The caller releases the copy with delete[].
   static char* CloneCString(char const* text);
};

class IOStreamUtil {
public:
   // Reads one value, for instance FromString(text, std::hex, number). What follows it is ignored;
   // without a value it throws InvalidArgumentException.
   template <class T>
   static void FromString(std::string const& text, std::ios_base& (*manipulator)(std::ios_base&),
                          T& value) {
      std::istringstream stream(text);
      if (!(stream >> manipulator >> value)) throw InvalidArgumentException(text);
   }
};

}
