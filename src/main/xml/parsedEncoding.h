#pragma once

#include <string>

#include <tavrik/xml/document.h>

namespace Tavrik::Xml {

// The encoding of the text that the document was parsed from. GetEncoding tells it; but the tree
// holds UTF-8, and so that is what is declared when it is written.
void SetParsedEncoding(Document* document, std::string const& encoding);

}
