#pragma once

#include <string>

#include <tavrik/reader.h>
#include <tavrik/ref.h>
#include <tavrik/xml/document.h>

namespace Tavrik::Soap {

// A request, taken apart. The document owns the nodes, and so the namespaces declared above them.
struct Envelope {
   Ref<Xml::Document> document;
   Xml::ElementNode* header = nullptr;       // if there is one
   Xml::ElementNode* bodyElement = nullptr;  // the first element in the Body
   std::string bodyNamespace;                // of that element; empty when none is declared
};

// Reads to the end. Header and Body are known by their tags alone, and the root may have any name.
// Throws InvalidRequestException, and what the reader throws.
Envelope ParseSoapBody(Reader* reader);

}
