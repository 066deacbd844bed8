/*
 * Turns one request body into a call of a body handler, or into a client fault on the reply.
 * Dispatch parses the body, puts the Header's entries into a request context and lets Choose pick
 * the handler: by version URI when one is given, otherwise by the namespace of the first element
 * in the Body. The choosing functions write nothing to the reply. They hand back a handler or a
 * fault text, and Dispatch acts on it. The tables have to be filled through the Add methods
 * beforehand, as dispatching just reads them.
 */
#include "soap/dispatcher.h"

#include <utility>

#include "main/logger/loggedText.h"
#include "soap/envelope.h"

namespace Tavrik::Soap {

namespace {

// Holds the document, so that a handler that answers later still has all of the tree.
class RequestContextImpl : public RequestContextMixin, public System::LockableObjectImpl {
public:
   // Entries are stored under their tag without regard to namespace, so whoever looks one up has
   // to check the namespace, as FindVersionEntry does. Text and comments between the entries are
   // skipped, and a request without a Header gives an empty context.
   explicit RequestContextImpl(Envelope const& envelope) : _document(envelope.document) {
      if (!envelope.header) return;
      for (Xml::Node* node = envelope.header->GetFirstChild(); node;
           node = node->GetNextSibling()) {
         if (node->GetNodeType() != Xml::ElementNodeType) continue;
         std::string const tag = NarrowToType<Xml::ElementNode>(node)->GetTag();
         SetObject(tag, nullptr);  // the last of equal entries counts
         SetObject(tag, node);
      }
   }

private:
   Ref<Xml::Document> const _document;
};

// try_emplace leaves an existing entry alone, so a second handler for the same key is refused and
// the first stays registered.
void Insert(BodyHandlers::Table& table, std::string const& key, BodyHandler* handler) {
   if (!table.try_emplace(key, handler).second) throw AlreadyExistsException();
}

// The pointer is borrowed: the table keeps the reference.
BodyHandler* Find(BodyHandlers::Table const& table, std::string const& key) {
   auto const found = table.find(key);
   return found == table.end() ? nullptr : found->second.Get();
}

// Null unless it is in the namespace of the body.
Xml::ElementNode* FindVersionEntry(RequestContext& context, std::string const& bodyNamespace) {
   Ref<Xml::Node> node;
   context.LookupObject("versionURI", node);
   auto* const entry = NarrowToType<Xml::ElementNode>(node.Get());
   std::string uri;
   // The lookup of the namespace has to succeed before the comparison counts, so an entry without
   // one is passed over even when the body has none either.
   return Xml::GetNamespace(entry, uri) && uri == bodyNamespace ? entry : nullptr;
}

// A handler, or the text of the fault that says why there is none.
struct Choice {
   // Null means that the fault text is to be sent.
   BodyHandler* handler = nullptr;
   std::string fault;
};

Choice ChooseByVersion(BodyHandlers const& handlers, std::string const& version,
                       BodyHandler* fallback, Service::Logger* logger) {
   // An exact match wins, even when there is a fallback.
   if (BodyHandler* const handler = Find(handlers.byVersionUri, version)) {
      TAVRIK_LOG(logger, trivia, "Using SOAP body handler for version URI %1", LoggedText(version));
      return {handler};
   }
   if (!fallback) return {.fault = "Unsupported version URI " + version};
   // The handler's own version matters just for the wording of the log line; the fallback is used
   // either way.
   if (std::string defaultVersion; fallback->GetVersionUri(defaultVersion))
      TAVRIK_LOG(logger, trivia, "Unrecognized version: %1, using default version handler: %2",
                 LoggedText(version), defaultVersion);
   else
      TAVRIK_LOG(logger, trivia, "Unrecognized version: %1, using default version URI handler",
                 LoggedText(version));
   return {fallback};
}

Choice ChooseByNamespace(BodyHandlers const& handlers, std::string const& uri,
                         Service::Logger* logger) {
   if (uri.empty()) return {.fault = "Unspecified namespace in content of SOAP Body"};
   BodyHandler* const handler = Find(handlers.byNamespace, uri);
   if (!handler) return {.fault = "Unsupported namespace " + uri + " in content of SOAP Body"};
   TAVRIK_LOG(logger, trivia, "Using SOAP body handler for namespace %1", LoggedText(uri));
   return {handler};
}

// A version in the Header replaces the one from SOAPAction. With "urn:a" in SOAPAction and "urn:b"
// in a versionURI entry of the body's namespace, "urn:b" is looked up, and the defaults are not
// consulted if it is unknown.
Choice Choose(BodyHandlers const& handlers, Optional<std::string> version, RequestContext& context,
              std::string const& bodyNamespace, Service::Logger* logger) {
   Xml::ElementNode* const entry = FindVersionEntry(context, bodyNamespace);
   if (entry) {
      // The cast also gives null for a missing child, so an empty entry ends in the same fault as
      // one that begins with an element.
      auto* const text = dynamic_cast<Xml::TextNode*>(entry->GetFirstChild());
      if (!text) return {.fault = "Invalid content of versionURI SOAP header entry"};
      version = text->GetText();
   }
   if (version) TAVRIK_LOG(logger, trivia, "Version URI: %1", LoggedText(*version));
   // An empty version counts as none. A SOAPAction of just two quotes arrives here as an empty
   // string and leads to the choice by namespace.
   if (!version || version->empty()) return ChooseByNamespace(handlers, bodyNamespace, logger);
   // Who names a version in the Header means that one.
   BodyHandler* const fallback = entry ? nullptr : Find(handlers.defaults, bodyNamespace);
   return ChooseByVersion(handlers, *version, fallback, logger);
}

}

void CreateSoapRequestContext(Ref<RequestContext>& out) {
   // An empty Envelope has no header, so the constructor returns early and the context starts
   // without entries.
   out = MakeRef<RequestContextImpl>(Envelope());
}

// A handler may go into both tables, or into one if it has just a namespace or just a version URI.
// Defaults are kept apart, so adding one here does not make it a fallback.
void BodyHandlers::AddBodyHandler(BodyHandler* handler) {
   if (std::string uri; handler->GetNamespace(uri)) Insert(byNamespace, uri, handler);
   if (std::string uri; handler->GetVersionUri(uri)) Insert(byVersionUri, uri, handler);
}

void BodyHandlers::AddDefaultVersionUriBodyHandler(BodyHandler* handler) {
   std::string uri;
   handler->GetNamespace(uri);
   // The key is the namespace of the body, not a version, because Choose looks here for a version
   // that it could not find.
   Insert(defaults, uri, handler);
}

void Dispatch(Reader* body, Reply* reply, Optional<std::string> versionUri,
              BodyHandlers const& handlers, Session* session, Service::Logger* logger,
              std::string const& userAgent) {
   Envelope const envelope = ParseSoapBody(body);
   auto const context = MakeRef<RequestContextImpl>(envelope);
   context->SetUserAgent(userAgent);
   auto const [handler, fault] =
      Choose(handlers, std::move(versionUri), *context, envelope.bodyNamespace, logger);
   // The handler gets the element inside the Body, not the Body itself. Each fault text from
   // Choose concerns what the request contains, hence the Client code.
   if (handler)
      handler->HandleBody(envelope.bodyElement, reply, session, context.Get());
   else
      reply->WriteFault(FaultCode::Client, fault, "", nullptr);
}

}
