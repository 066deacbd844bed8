#pragma once

#include <list>

#include <tavrik/lib/dblLnkLst.h>
#include <tavrik/lib/keyLocator.h>

#include "lib/crypto/owners.h"

// All of this throws std::bad_alloc.
namespace Tavrik::Lib {

using LocatorPtr = std::unique_ptr<KeyLocator>;

// The public records, with the memory that they point to.
class OwnedIndirect : public KeyLocatorIndirect {
public:
   explicit OwnedIndirect(KeyLocatorIndirect const& borrowed);
   OwnedIndirect(OwnedIndirect const&) = delete;

private:
   // Null stays null.
   char const* Keep(void const* bytes, size_t size);
   char const* Keep(char const* text);

   std::list<Secret> _kept;
};

class OwnedPair : public KeyLocatorPair {
public:
   OwnedPair(LocatorPtr finder, CryptoKeyedHash const* keyedHash, std::string_view encrypted);

private:
   LocatorPtr const _locator;
   Secret const _encrypted;
};

LocatorPtr NewRawKey(KeyRef key);
LocatorPtr NewIndirect(KeyLocatorIndirect const& fields);
LocatorPtr NewPair(LocatorPtr locator, CryptoKeyedHash const* mac, std::string_view encrypted);
LocatorPtr CloneLocator(KeyLocator const* locator);

}

// As a link, it is its place in a list.
struct KeyLocator : DblLnkLst {
   explicit KeyLocator(KeyLocatorType locatorType);
   ~KeyLocator();
   KeyLocator(KeyLocator const&) = delete;

   KeyLocatorType const type;
   // The type says which of these it has.
   Tavrik::Lib::KeyRef key;
   std::unique_ptr<Tavrik::Lib::OwnedIndirect> indirect;
   std::unique_ptr<Tavrik::Lib::OwnedPair> pair;
   DblLnkLst elements;
};
