#pragma once

#include <cstdarg>
#include <string>

#include <tavrik/lib/basicTypes.h>

// What message id strings say. Texts are in the current code set. Any thread.
namespace Tavrik::Lib {

std::string MessageId(char const* idString);
char const* EnglishText(char const* idString);
// In the language of the catalogue, as far as it has the message.
std::string MsgLookUp(char const* idString);

std::string FormatEnglish(char const* idString, va_list arguments) TAVRIK_PRINTF(1, 0);
std::string FormatLocal(char const* idString, va_list arguments) TAVRIK_PRINTF(1, 0);

bool HasCatalogue();
void UnloadCatalogue();

}
