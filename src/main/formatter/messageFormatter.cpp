#include <cstring>

#include <tavrik/exception.h>
#include <tavrik/formatter.h>

namespace Tavrik {

void MessageFormatter::PrintArguments(Writer* out, char const* format,
                                      std::initializer_list<PrintFormatter> arguments) {
   for (char const* position = format; *position;) {
      char const* percent = strchrnul(position, '%');
      if (percent != position) out->Write(position, int(percent - position));
      if (!percent[0] || !percent[1]) return;

      char const selector = percent[1];
      if (selector >= '1' && selector <= '9') {
         size_t number = selector - '0';
         if (number > arguments.size()) throw InvalidFormatStringException(format);
         arguments.begin()[number - 1].Print(out);
      } else if (selector == '%') {
         out->Write("%", 1);
      } else {
         out->Write(percent, 2);
      }
      position = percent + 2;
   }
}

}
