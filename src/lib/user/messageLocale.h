#pragma once

namespace Tavrik::Lib {

// The language of our message catalogues for a locale's name, or null.
char const* CatalogueLanguage(char const* localeName);

}
