#pragma once

#include <list>
#include <map>
#include <memory>
#include <string>

#include <tavrik/lib/hash.h>
#include <tavrik/lib/keySafe.h>

#include "lib/crypto/owners.h"
#include "lib/dict/dictValue.h"

namespace Tavrik::Lib {

struct DictEntry {
   DictEntry(std::string entryName, DictValue entryValue, int entryLevel)
      : name(std::move(entryName)), value(std::move(entryValue)), level(entryLevel & 0xf) {}

   // The first read gives a text its type. A read as another one gets a converted copy.
   DictValue& ReadAs(int type);
   // Converts the value when it has another type.
   void ConvertTo(int type);
   void ReplaceValue(DictValue newValue);
   bool IsMarked() const { return header || clearText; }
   // To be saved, though no line of the file defines it yet.
   bool IsNew() const { return level == DictExplicit && !onLine; }

   std::string const name;  // the index refers to it
   DictValue value;
   int level;
   bool modified = false;
   bool header = false;
   bool clearText = false;
   bool onLine = false;              // a line of the file defines it
   std::map<int, DictValue> copies;  // by type
};

struct DictLine {
   Secret text;
   DictEntry* entry = nullptr;  // null for a verbatim line
   bool wasEncrypted = false;
};

struct FreeHash {
   void operator()(Hash* table) const { Hash_Free(table); }
};

struct DestroySafe {
   void operator()(KeySafe* safe) const { KeySafe_Destroy(safe); }
};

// Both or neither.
struct DictKeys {
   std::unique_ptr<KeySafe, DestroySafe> safe;
   KeyRef key;
};

// Appends the two definitions that hold the safe and the content. Warns when it fails.
bool DictionaryEncryptData(DictKeys const& keys, std::string_view plain, Secret& file);
// Adds all its lines. Marked entries stay as they are.
void ReadDecrypted(Dictionary& dict, std::string_view text, int level);

}

struct Dictionary {
   Tavrik::Lib::DictEntry* Find(char const* name) const;
   Tavrik::Lib::DictEntry& Add(char const* name, Tavrik::Lib::DictValue value, int level);
   // Whether it holds a key safe that was not unlocked. One from a line of a file never was.
   bool IsLocked() const;
   // All but the keys.
   void Clear();

   std::list<Tavrik::Lib::DictEntry> entries;
   std::list<Tavrik::Lib::DictLine> lines;
   std::unique_ptr<Hash, Tavrik::Lib::FreeHash> index{Hash_Alloc(512, nullptr)};
   bool modified = false;      // beyond what the entries say
   std::string execArguments;  // of an interpreter line that was checked
   Tavrik::Lib::DictKeys keys;
};
