/*
 * Splits a message id string into its id and its English text, looks the id up in the loaded
 * catalogue and returns the translation, or the English where there is none to use. A translation
 * counts only if it reads the same printf arguments, so a caller's va_list can be formatted with
 * it. Lookups take a shared pointer to the texts under a short lock and read without one. Loaders
 * fill a new dictionary and then swap it in.
 */
#include "lib/user/msg/messageText.h"

#include <cstring>
#include <memory>
#include <mutex>
#include <optional>
#include <string_view>

#include <tavrik/lib/codeSet.h>
#include <tavrik/lib/config.h>
#include <tavrik/lib/dictionary.h>
#include <tavrik/lib/log.h>
#include <tavrik/lib/msg.h>
#include <tavrik/lib/str.h>

#include "lib/misc/heapText.h"
#include "lib/user/msg/formatArguments.h"

using namespace Tavrik::Lib;

namespace {

// The parenthesis belongs to the marker, so the id starts right behind it.
char constexpr kMarker[] = "@&!*@*@(";
size_t constexpr kMaxIdLength = 127;
char constexpr kExtension[] = "qumsg";

using Texts = std::shared_ptr<Dictionary>;

Texts NewTexts() {
   return {Dictionary_Create(), Dictionary_Free};
}

// The loaded texts don't change: who looks a message up may still read them when others replace
// them.
class Catalogue {
public:
   Texts Get() {
      // The copied pointer keeps the dictionary alive for the caller, even if Set() replaces it a
      // moment later.
      std::lock_guard guard(_mutex);
      return _texts;
   }
   std::string Locale() {
      std::lock_guard guard(_mutex);
      return _locale;
   }
   // The old values end up in the parameters, which outlive the guard: if this was the last
   // holder, the dictionary is freed after the mutex is released.
   void Set(Texts texts, std::string locale) {
      std::lock_guard guard(_mutex);
      _texts.swap(texts);
      _locale.swap(locale);
   }
   // Held by those who replace the texts by more of them.
   std::mutex loading;

private:
   std::mutex _mutex;
   Texts _texts;
   std::string _locale;
};

Catalogue& TheCatalogue() {
   // Never destroyed, so threads and static destructors that run during exit can still look
   // messages up.
   static Catalogue& catalogue = *new Catalogue;
   return catalogue;
}

std::optional<std::string> Translation(char const* idString) {
   Texts const texts = TheCatalogue().Get();
   char const* text =
      texts ? Dictionary_GetAsString(texts.get(), MessageId(idString).c_str()) : nullptr;
   // Copied while the shared pointer is held, since the text may go away with the dictionary.
   return text ? std::optional<std::string>(text) : std::nullopt;
}

// The result may be shorter than the input. IsWhole() tells.
std::string ToCurrent(std::string const& utf8) {
   char* text;
   size_t length;
   if (!CodeSet_Utf8ToCurrent(utf8.data(), utf8.size(), &text, &length)) NotImplemented();
   return {HeapText(text).get(), length};
}

// The conversion stops at the first character that the code set lacks.
bool IsWhole(std::string const& converted, std::string const& utf8) {
   // Converts back and compares: a text cut before its "ö" comes back shorter than it was.
   char* text;
   size_t length;
   return CodeSet_CurrentToUtf8(converted.data(), converted.size(), &text, &length) &&
          std::string_view(HeapText(text).get(), length) == utf8;
}

// Uses the va_list up. To format the same arguments again, a caller needs va_copy or another
// va_start.
std::string MsgFormatCurrent(std::string const& format, va_list arguments) {
   size_t length;
   HeapText const text(Str_Vasprintf(&length, format.c_str(), arguments));
   if (!text) PanicMemAlloc();
   return {text.get(), length};
}

// Of a file that is only partly good, what is new comes to the texts that are loaded already.
bool LoadMore(char const* locale, char const* fileName) {
   Catalogue& catalogue = TheCatalogue();
   // Held from reading the old texts to storing the new ones, else two loaders could start from
   // the same texts and one would drop what the other added.
   std::lock_guard guard(catalogue.loading);
   Texts const old = catalogue.Get();
   Texts texts = NewTexts();
   if (old) Dictionary_Update(texts.get(), old.get());
   bool const loaded = Dictionary_Append(texts.get(), fileName, 0);
   // The first locale stays: "de" and then "fr" gives the texts of both under "de". If the very
   // first file fails, nothing is stored.
   if (old || loaded) catalogue.Set(std::move(texts), old ? catalogue.Locale() : locale);
   return loaded;
}

void WarnNotLoaded(char const* path) {
   // Logs and drops what is pending in this thread, so that it doesn't turn up in the next post.
   Msg_Reset(true);
   Warning("Cannot load message dictionary \"%s\".\n", path);
}

}

namespace Tavrik::Lib {

std::string MessageId(char const* idString) {
   char const* id = idString + strlen(kMarker);
   // In "@&!*@*@(msg.open)Cannot" the id starts at 8 and the English at 17, and without the
   // closing parenthesis 8 characters are left.
   size_t const length = EnglishText(idString) - id - 1;
   if (length > kMaxIdLength) NotImplemented();
   return {id, length};
}

char const* EnglishText(char const* idString) {
   char const* end =
      std::string_view(idString).starts_with(kMarker) ? strchr(idString, ')') : nullptr;
   if (!end) NotReached();
   return end + 1;
}

std::string MsgLookUp(char const* idString) {
   char const* english = EnglishText(idString);
   if (auto const translation = Translation(idString)) {
      std::string text = ToCurrent(*translation);
      // Checked after the conversion, because this is the text that printf gets.
      if (IsWhole(text, *translation) && TakesSameArguments(text, english)) return text;
   }
   return ToCurrent(english);
}

std::string FormatEnglish(char const* idString, va_list arguments) {
   return MsgFormatCurrent(ToCurrent(EnglishText(idString)), arguments);
}

std::string FormatLocal(char const* idString, va_list arguments) {
   return MsgFormatCurrent(MsgLookUp(idString), arguments);
}

bool HasCatalogue() {
   return TheCatalogue().Get() != nullptr;
}

void UnloadCatalogue() {
   TheCatalogue().Set(nullptr, "");
}

}

char* Msg_GetString(char const* idString) {
   return NewText(MsgLookUp(idString));
}

char* Msg_GetUtf8String(char const* idString) {
   char const* english = EnglishText(idString);
   auto const translation = Translation(idString);
   // Nothing is converted here, so a translation that the current code set can't hold is still
   // returned.
   bool const usable = translation && TakesSameArguments(*translation, english);
   return NewText(usable ? *translation : english);
}

char* Msg_GetStringSafe(char const* text) {
   if (!text) return nullptr;
   bool const hasId = strncmp(text, kMarker, strlen(kMarker) - 1) == 0;
   return hasId ? Msg_GetString(text) : NewText(text);
}

char* Msg_Format(char const* idString, ...) {
   va_list arguments;
   va_start(arguments, idString);
   char* text = Msg_VFormat(idString, arguments);
   va_end(arguments);
   return text;
}

char* Msg_VFormat(char const* idString, va_list arguments) {
   return NewText(FormatLocal(idString, arguments));
}

char* Msg_FormatFloat(double value, unsigned precision) {
   char* text = Str_Asprintf(nullptr, "%'.*f", int(precision), value);
   if (!text) PanicMemAlloc();
   return text;
}

char* Msg_GetMessageFilePath(char const* locale, char const* name, char const* extension) {
   HeapText const directory(Preference_GetPathName("/usr/lib/zarvel", "libdir"));
   if (!directory) NotImplemented();
   return NewText(std::string(directory.get()) + "/messages/" + locale + "/" + name + "." +
                  extension);
}

void Msg_SetLocale(char const* locale, char const* programName) {
   if (!locale) return UnloadCatalogue();
   HeapText const path(Msg_GetMessageFilePath(locale, programName, kExtension));
   // Starts from empty texts, unlike Msg_LoadMessageFile(), and stores them after a complete load.
   // On failure the former catalogue and its locale stay.
   Texts texts = NewTexts();
   if (!Dictionary_Load(texts.get(), path.get(), 0)) return WarnNotLoaded(path.get());
   TheCatalogue().Set(std::move(texts), locale);
}

Bool Msg_LoadMessageFile(char const* locale, char const* fileName) {
   if (!fileName) return false;
   // Without a locale the texts are loaded all the same, but Msg_GetLocale() returns null.
   bool const loaded = LoadMore(locale ? locale : "", fileName);
   if (!loaded) WarnNotLoaded(fileName);
   return loaded;
}

char const* Msg_GetLocale() {
   // A copy for each thread: the pointer holds until the same thread asks again, whatever others
   // load meanwhile.
   static thread_local std::string locale;
   locale = TheCatalogue().Locale();
   return locale.empty() ? nullptr : locale.c_str();
}
