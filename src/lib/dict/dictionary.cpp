#include "lib/dict/dictionary.h"

#include <algorithm>
#include <cstring>

#include <tavrik/lib/log.h>
#include <tavrik/lib/msg.h>
#include <tavrik/lib/util.h>

#include "lib/misc/heapText.h"

using namespace Tavrik::Lib;

namespace {

int constexpr kMarks = DictHeaderMark | DictClearTextMark;

char const* OrEmpty(char const* text) {
   return text ? text : "";
}

// Tells the user when the text is not of the type.
DictValue Convert(DictValue const& value, int type, std::string const& name) {
   char const* text = value.AsText();
   if (type == DictString) return {type, text};
   ParsedValue parsed = ParseValue(OrEmpty(text), type);
   if (parsed.complaint) Msg_Post(MsgError, parsed.complaint, OrEmpty(text), name.c_str());
   return std::move(parsed.value);
}

// Whether the entry has the type already or its text can be read so.
bool Suits(DictEntry const& entry, int type) {
   if (entry.value.Type() == type) return true;
   return entry.value.Type() == DictAny &&
          !ParseValue(OrEmpty(entry.value.AsText()), type).complaint;
}

bool IsSecret(Dictionary const* dict, DictEntry const& entry) {
   static char constexpr kKey[] = ".key";
   size_t const keyLength = strlen(kKey);
   bool const isKey = entry.name.size() > keyLength &&
                      strcasecmp(entry.name.c_str() + entry.name.size() - keyLength, kKey) == 0;
   return isKey || (dict->keys.safe && !entry.clearText);
}

std::string LogText(DictValue const& value) {
   if (value.Type() != DictTristate) return value.FileText().c_str();
   return std::to_string(*static_cast<int32_t const*>(value.Get()));
}

void* DictionarySetFromStringInt(Dictionary* dict, char const* assignment, int level,
                                 bool restore) {
   char const* equals = strchrnul(assignment, '=');
   std::string const name(assignment, equals);
   DictValue value(DictAny, *equals ? equals + 1 : "");

   DictEntry* entry = dict->Find(name.c_str());
   if (!entry) {
      entry = &dict->Add(name.c_str(), std::move(value), level);
   } else if (restore) {
      entry->ReplaceValue(std::move(value));
      entry->level = level;
   } else {
      Msg_Post(MsgError,
               "@&!*@*@(msg.dictionary.alreadyDefined.string)Variable `%s' is already defined.\n",
               name.c_str());
   }
   if (restore) entry->modified = true;
   return entry;
}

// Each entry as its name and either a 0 byte and its text, or a 1 byte; texts end with NUL.
template <typename Filter>
void Pack(Dictionary const* dict, Filter wanted, char** buffer, size_t* size) {
   std::string records;
   for (DictEntry const& entry : dict->entries) {
      if (!wanted(entry)) continue;
      char const* text = entry.value.AsText();
      records += entry.name + '\0';
      if (text) {
         records += '\0' + std::string(text) + '\0';
      } else {
         records += '\1';
      }
   }
   *size = records.size();
   if (!records.empty()) *buffer = NewText(records);
}

}

namespace Tavrik::Lib {

DictValue& DictEntry::ReadAs(int type) {
   if (value.IsText() && type == DictAny) return value;
   // What the program has set is written from the value, and must not be lost to a failed reading.
   if (value.Type() == DictAny && (!(modified || IsNew()) || Suits(*this, type))) ConvertTo(type);
   if (value.Type() == type) return value;
   DictValue converted = Convert(value, type == DictAny ? DictString : type, name);
   // An equal copy stays: the caller of an earlier read may still use its text.
   auto const copy = copies.find(type);
   if (copy != copies.end() && copy->second == converted) return copy->second;
   return copies.insert_or_assign(type, std::move(converted)).first->second;
}

void DictEntry::ConvertTo(int type) {
   if (value.IsText() && type == DictAny) return;
   if (value.Type() != type) value = Convert(value, type == DictAny ? DictString : type, name);
}

void DictEntry::ReplaceValue(DictValue newValue) {
   if (newValue.Type() != DictAny) {
      ConvertTo(newValue.Type());
   } else if (value.Type() != DictAny) {
      newValue = Convert(newValue, value.Type(), name);
   }
   if (value == newValue) return;
   value = std::move(newValue);
   modified = true;
}

}

DictEntry* Dictionary::Find(char const* name) const {
   void* entry = nullptr;
   Hash_Lookup(index.get(), name, &entry);
   return static_cast<DictEntry*>(entry);
}

DictEntry& Dictionary::Add(char const* name, DictValue value, int level) {
   DictEntry& entry = entries.emplace_back(name, std::move(value), level);
   Hash_Insert(index.get(), entry.name.c_str(), &entry);
   return entry;
}

void Dictionary::Clear() {
   Hash_Clear(index.get());
   entries.clear();
   lines.clear();
   modified = false;
   execArguments.clear();
}

Dictionary* Dictionary_Create() {
   return new Dictionary;
}

void Dictionary_Free(Dictionary* dict) {
   delete dict;
}

void Dictionary_Clear(Dictionary* dict) {
   dict->Clear();
   dict->keys = {};
}

void Dictionary_ClearPreserveKeys(Dictionary* dict) {
   dict->Clear();
}

Bool Dictionary_NeedSave(Dictionary const* dict) {
   return dict->modified || std::any_of(dict->entries.begin(), dict->entries.end(),
                                        [](DictEntry const& entry) { return entry.modified; });
}

void* Dictionary_Get(Dictionary* dict, void const* defaultValue, int type, char const* name) {
   AssertBug(dict, 0);
   DictEntry* entry = dict->Find(name);
   if (!entry) entry = &dict->Add(name, DictValue(type, defaultValue), DictDefault);
   return entry->ReadAs(type).Address();
}

void Dictionary_Set(Dictionary* dict, void const* value, int typeAndMarks, char const* name) {
   DictValue newValue(typeAndMarks & ~kMarks, value);
   DictEntry* entry = dict->Find(name);
   if (entry) {
      entry->ReplaceValue(std::move(newValue));
      entry->level = DictExplicit;
   } else {
      entry = &dict->Add(name, std::move(newValue), DictExplicit);
   }
   if (typeAndMarks & DictClearTextMark) entry->clearText = true;
   if (typeAndMarks & DictHeaderMark) {
      entry->header = true;
   } else {
      entry->modified = true;
   }
}

void Dictionary_SetAll(Dictionary* dict, char const* prefix, int type, void const* value) {
   for (DictEntry& entry : dict->entries) {
      if (!entry.name.starts_with(prefix) || !Suits(entry, type)) continue;
      entry.value = DictValue(type, value);
      entry.modified = true;
      entry.level = DictExplicit;
   }
}

void Dictionary_Unset(Dictionary* dict, char const* name) {
   DictEntry const* entry = dict->Find(name);
   if (!entry) return;
   size_t const lines = dict->lines.remove_if([&](DictLine const& l) { return l.entry == entry; });
   if (lines > 0) dict->modified = true;
   Hash_Delete(dict->index.get(), name);
   dict->entries.remove_if([&](DictEntry const& e) { return &e == entry; });
}

void Dictionary_Update(Dictionary* dict, Dictionary* source) {
   for (DictEntry& from : source->entries) {
      int const type = from.value.Type();
      DictEntry* to = dict->Find(from.name.c_str());
      if (!to) {
         dict->Add(from.name.c_str(), DictValue(type, from.value.Get()), DictExplicit);
         continue;
      }
      if (type == DictAny) {
         from.ConvertTo(to->value.Type());
      } else if (to->value.Type() == DictAny) {
         to->ConvertTo(type);
      }
      if (from.value.Type() != to->value.Type()) {
         Warning("type mismatch updating %s -- not changing\n", from.name.c_str());
         continue;
      }
      to->ReplaceValue(DictValue(from.value.Type(), from.value.Get()));
      to->level = DictExplicit;
      to->modified = true;
   }
}

void* Dictionary_SetFromString(Dictionary* dict, char const* assignment) {
   return DictionarySetFromStringInt(dict, assignment, 2, false);
}

void* Dictionary_RestoreFromString(Dictionary* dict, char const* assignment) {
   return DictionarySetFromStringInt(dict, assignment, DictExplicit, true);
}

Bool Dictionary_IsDefined(Dictionary const* dict, char const* name) {
   return dict->Find(name) != nullptr;
}

Bool Dictionary_NotSet(Dictionary const* dict, char const* name) {
   DictEntry const* entry = dict->Find(name);
   return !entry || entry->level == DictDefault;
}

void Dictionary_MarkModified(Dictionary* dict, char const* name) {
   if (DictEntry* entry = dict->Find(name)) {
      entry->modified = true;
      entry->level = DictExplicit;
   }
}

char const* Dictionary_GetAsString(Dictionary const* dict, char const* name) {
   DictEntry const* entry = dict->Find(name);
   return entry ? entry->value.AsText() : nullptr;
}

int Dictionary_Iterate(Dictionary const* dict,
                       void (*callback)(char const* name, char const* value, int index,
                                        void* clientData),
                       void* clientData, Bool includeDefaults) {
   int calls = 0;
   for (DictEntry const& entry : dict->entries) {
      if (entry.level == DictDefault && !includeDefaults) continue;
      callback(entry.name.c_str(), entry.value.AsText(), calls++, clientData);
   }
   return calls;
}

void Dictionary_LogNotDefault(Dictionary const* dict) {
   for (DictEntry const& entry : dict->entries) {
      if (entry.level == DictDefault) continue;
      std::string const text = IsSecret(dict, entry) ? "<not printed>" : LogText(entry.value);
      Log("DICT %25s = %s\n", entry.name.c_str(), text.c_str());
   }
}

void Dictionary_Marshall(Dictionary const* dict, char** buffer, size_t* size) {
   Pack(
      dict, [](DictEntry const&) { return true; }, buffer, size);
}

void Dictionary_MarshallModified(Dictionary const* dict, char** buffer, size_t* size) {
   Pack(
      dict, [](DictEntry const& entry) { return entry.modified || entry.level != DictDefault; },
      buffer, size);
}

char* Dictionary_DeriveFileName(Dictionary* dict, char const* baseFile, char const* prefix,
                                char const* suffix) {
   HeapText const name(Dict_GetString(dict, nullptr, "%s.%s", prefix, suffix));
   if (!name || !*name) return nullptr;
   char* path = Util_DeriveFileName(baseFile, name.get(), nullptr);
   if (!path) Warning("Dictionary_DeriveFileName couldn't get filename\n");
   return path;
}
