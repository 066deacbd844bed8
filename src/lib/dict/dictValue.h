#pragma once

#include <utility>
#include <variant>

#include <tavrik/lib/dictionary.h>

#include "lib/misc/secret.h"

namespace Tavrik::Lib {

// A value of one of the types of DictType. It may have been decrypted, so a text is wiped.
class DictValue {
public:
   // Copies what `value` points to. For texts that is the text itself, which may be null.
   DictValue(int type, void const* value);
   DictValue(DictValue&& other) noexcept
      : _type(other._type), _value(std::exchange(other._value, {})) {}
   DictValue& operator=(DictValue&& other) noexcept {
      std::swap(_type, other._type);
      std::swap(_value, other._value);
      return *this;
   }
   ~DictValue();

   int Type() const { return _type; }
   bool IsText() const { return _type == DictAny || _type == DictString; }
   // The value, as the constructor takes it.
   void const* Get() const;
   // Where the value is stored; a text is stored as a char*.
   void* Address();

   // Null for a null text. A number's text is valid until the thread's next call.
   char const* AsText() const;
   // As files hold it.
   Secret FileText() const;

   // Of values of one type.
   bool operator==(DictValue const& other) const;

private:
   int _type;
   std::variant<char*, bool, int32_t, double> _value;
};

// What a text means as a value of a type.
struct ParsedValue {
   DictValue value;
   // Null, or the message to post with the text and the variable's name.
   char const* complaint;
};
ParsedValue ParseValue(char const* text, int type);

}
