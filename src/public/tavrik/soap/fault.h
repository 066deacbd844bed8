#pragma once

#include <string>

#include <tavrik/exception.h>
#include <tavrik/ref.h>
#include <tavrik/xml/document.h>

namespace Tavrik::Soap {

// Written as "ClientFaultCode" and so on, not as the standard's qualified names.
enum FaultCode : int { Client, Server, MustUnderstand, VersionMismatch };

// A Fault that can't be read.
TAVRIK_EXCEPTION(InvalidResponseException, Exception, "");

namespace Fault {

// A "soapenv:Fault" element; the envelope declares the prefix. An empty actor and a null detail are
// left out. The detail becomes a child of the element.
TAVRIK_API void CreateFaultNode(FaultCode code, std::string const& faultString,
                                std::string const& faultActor, Xml::Node* detail,
                                Ref<Xml::Node>& out);
// An empty "detail" element.
TAVRIK_API void CreateDetailNode(Ref<Xml::ElementNode>& out);

// The element's tag must be "Fault". What it lacks comes back empty, but `code` stays as it is. An
// unknown code is an InvalidResponseException with that text, and nothing is changed.
TAVRIK_API void ParseFaultNode(Xml::ElementNode* faultNd, FaultCode& code, std::string& faultString,
                               std::string& faultActor, Ref<Xml::Node>& detail);

}

}
