/*
 * Keeps cookies by name under a reader-writer lock, fills itself from a header string and writes
 * itself out as one.
 */
#include <tavrik/http/cookieStore.h>

#include <tavrik/system/rwLock.h>

namespace Tavrik::Http {

namespace {

class CookieStoreImpl : public System::RWLockableObjectImpl, public virtual CookieStore {
public:
   void SetCookie(Cookie* cookie) override {
      std::string const name = cookie->GetName();
      if (name.empty()) return;
      // The swap moves the old cookie of that name in here; declared before the guard, it is let
      // go only after the lock is released.
      Ref<Cookie> replaced(cookie);
      System::WriteGuard guard(*this);
      _cookies[name].Swap(replaced);
   }

   // When the name is unknown, out stays as it was.
   bool GetCookie(std::string const& name, Ref<Cookie>& out) override {
      Ref<Cookie> replaced;
      System::ReadGuard guard(*this);
      auto const found = _cookies.find(name);
      if (found == _cookies.end()) return false;
      replaced = std::exchange(out, found->second);
      return true;
   }

   void GetCookies(RefList<Cookie>& out) override {
      System::ReadGuard guard(*this);
      for (auto const& [name, cookie] : _cookies) out.push_back(cookie);
   }

   std::string GetHeaderString() override {
      // Works on a copy of the list, so ToString runs without the lock. Cookies are joined by ";
      // ", with none at either end.
      RefList<Cookie> cookies;
      GetCookies(cookies);
      std::string text;
      for (auto const& cookie : cookies) text += (text.empty() ? "" : "; ") + cookie->ToString();
      return text;
   }

private:
   RefMap<std::string, Cookie> _cookies;
};

}

void CreateCookieStore(std::string const& initial, Ref<CookieStore>& out) {
   Ref<CookieStore> const store = MakeRef<CookieStoreImpl>();
   ParseCookieHeaderString(initial, true, MakeFunctor(store, &CookieStore::SetCookie));
   out = store;
}

}
