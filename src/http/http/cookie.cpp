#include <tavrik/http/cookie.h>

#include <optional>
#include <string_view>

#include <tavrik/exception.h>

#include "http/http/headText.h"
#include "http/http/httpHeaderConstants.h"

namespace Tavrik::Http {

using namespace HttpHeaderConstants;

namespace {

// Calls visit(piece) for each trimmed text between semicolons.
template <class Visit>
void ForEachPiece(std::string_view text, Visit&& visit) {
   while (!text.empty()) {
      std::string_view const piece = text.substr(0, text.find(';'));
      text.remove_prefix(std::min(text.size(), piece.size() + 1));
      visit(Trimmed(piece));
   }
}

std::string const& Checked(std::string const& text) {
   if (!FitsOneLine(text)) throw InvalidArgumentException();
   return text;
}

}

class CookieImpl : public ObjectImpl, public virtual Cookie {
public:
   std::string GetName() override { return _name; }
   void SetName(std::string const& name) override { _name = Checked(name); }
   std::string GetValue() override { return _value; }
   void SetValue(std::string const& value) override { _value = Checked(value); }
   std::string GetPath() override { return _path.value_or("/"); }
   void SetPath(std::string const& path) override {
      if (!_path) _path = Checked(path);
   }

   std::string ToString() override {
      return _name + "=\"" + _value + (_fromResponse ? "\"; $Path=" : "\"; Path=") + GetPath();
   }

   void FromString(std::string_view text, bool fromResponse) {
      _fromResponse = fromResponse;
      ForEachPiece(text, [this](std::string_view piece) { ReadPair(piece); });
   }

private:
   void ReadPair(std::string_view pair) {
      size_t const equals = pair.find('=');
      if (equals == pair.npos || equals == 0 || equals == pair.size() - 1) return;
      if (!FitsOneLine(pair)) return;
      std::string_view const name = Trimmed(pair.substr(0, equals));
      std::string_view const value = WithoutQuotes(Trimmed(pair.substr(equals + 1)));
      if (name == kRequestPath) {
         if (!_path) _path = value;
      } else if (!name.starts_with('$')) {
         _name = name;
         _value = value;
      }
   }

   std::string _name;
   std::string _value;
   std::optional<std::string> _path;
   bool _fromResponse = false;
};

void CreateCookie(std::string const& name, std::string const& value, Ref<Cookie>& cookie) {
   Ref<Cookie> created = MakeRef<CookieImpl>();
   created->SetName(name);
   created->SetValue(value);
   cookie = created;
}

void CreateCookieFromString(std::string const& text, bool fromResponse, Ref<Cookie>& cookie) {
   auto const created = MakeRef<CookieImpl>();
   created->FromString(text, fromResponse);
   cookie = created;
}

void ParseCookieHeaderString(std::string const& text, bool fromResponse,
                             Functor<void, Cookie*> const& callback) {
   std::string cookieText;
   auto const handOver = [&] {
      if (cookieText.empty()) return;
      Ref<Cookie> cookie;
      CreateCookieFromString(cookieText, fromResponse, cookie);
      callback.Invoke(cookie.Get());
   };
   ForEachPiece(text, [&](std::string_view piece) {
      if (piece.empty()) return;
      bool const isPath = fromResponse && piece.starts_with(kResponsePath);
      if (isPath || piece.starts_with('$')) {
         cookieText.append(isPath ? "; $" : "; ").append(piece);
      } else {
         handOver();
         cookieText = piece;
      }
   });
   handOver();
}

}
