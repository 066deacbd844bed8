/*
 * Answers GET and HEAD requests with files from document roots, or hands them to a function
 * registered for the URI. A request's body is discarded first; then Answer looks for a registered
 * function, and failing that has FindDocument turn the path into a file, a type and a length.
 * Roots and types don't change after construction and are read without a lock. The registered
 * functions can change at any time and are guarded by the object's lock.
 */
#include <tavrik/http/documentHandler.h>

#include <sys/stat.h>

#include <atomic>

#include <tavrik/http/request.h>
#include <tavrik/http/requestHandler.h>
#include <tavrik/http/response.h>
#include <tavrik/http/responseCode.h>
#include <tavrik/service/app.h>
#include <tavrik/stringUtil.h>
#include <tavrik/system/file.h>
#include <tavrik/system/rwLock.h>
#include <tavrik/system/systemFactory.h>

#include "http/http/discardBody.h"
#include "http/http/httpHeaderConstants.h"
#include "http/httpSvc/servedFiles.h"
#include "main/logger/loggedText.h"
#include "system/log/lineLimit.h"

namespace Tavrik::Http {

using System::GetSystemFactory;

namespace {

using URIHandler = Functor<void, Request*, Response*>;

class DocumentHandler : public System::RWLockableObjectImpl, public RequestHandlerMixin {
public:
   DocumentHandler(std::unordered_map<std::string, std::string> const& docRoots,
                   std::map<std::string, std::string> const& mimeTypes);

   void HandleGet(Request* request, Response* response) override {
      HandleGetOrHead(request, response, true);
   }
   void HandleHead(Request* request, Response* response) override {
      HandleGetOrHead(request, response, false);
   }

   void RegisterURIHandler(std::string const& uri, URIHandler const& handler) override;
   void UnregisterURIHandler(std::string const& uri) override;
   bool GetURIHandler(std::string const& uri, URIHandler& handler) override;

private:
   // What a request path leads to.
   struct Document {
      std::string root;
      std::string path;
      std::string type;
      int64_t length = -1;
   };

   void InitMimeMap(std::map<std::string, std::string> const& mimeTypes);
   std::string GetMimeType(std::string const& extension) const;
   bool LookupDocRoot(std::string& path, std::string& docRoot) const;
   ResponseCode::Info const& FindDocument(std::string path, Document& document) const;

   void HandleGetOrHead(Request* request, Response* response, bool withBody);
   void Answer(Request& request, Response& response, bool withBody, bool isReading);

   // Fixed after construction.
   std::unordered_map<std::string, std::string> _docRoots;
   std::map<std::string, std::string> _mimeTypes;
   bool _chunkedResponsesEnabled = true;

   std::map<std::string, URIHandler> _uriHandlers;  // guarded by the object's lock
   std::atomic<bool> _hasHadUriHandlers = false;    // until then, requests share no lock
};

DocumentHandler::DocumentHandler(std::unordered_map<std::string, std::string> const& docRoots,
                                 std::map<std::string, std::string> const& mimeTypes) {
   std::string description;
   for (auto const& [prefix, directory] : docRoots) {
      Ref<System::File> file;
      GetSystemFactory()->GetFile(directory, file);
      // The absolute path keeps the root in place if the process changes its working directory
      // later.
      _docRoots[prefix] = file->GetAbsolutePath();
      description += (description.empty() ? "" : ";") + directory;
   }
   Ref<Service::Config::View> view;
   Service::GetApp()->GetConfig()->GetMainView(view);
   view->Get("tavrik/documentHandler/enableChunkedResponses", &_chunkedResponsesEnabled);
   Service::GetDefaultLogger()->CreateLogger("HTTP server", _logger);
   TAVRIK_LOG(_logger, info, "HTTP server created with docroots %1, chunked responses enabled: %2",
              description, _chunkedResponsesEnabled);
   InitMimeMap(mimeTypes);
}

void DocumentHandler::InitMimeMap(std::map<std::string, std::string> const& mimeTypes) {
   _mimeTypes = {
      {"txt", "text/plain"},         {"html", "text/html"},
      {"htm", "text/html"},          {"xsd", "text/xml"},
      {"wsdl", "text/xml"},          {"xml", "text/xml"},
      {"jpeg", "image/jpeg"},        {"jpg", "image/jpeg"},
      {"gif", "image/gif"},          {"exe", "application/octet-stream"},
      {"pdf", "application/pdf"},    {"css", "text/css"},
      {"doc", "application/msword"}, {"ico", "image/x-icon"},
      {"png", "image/png"},          {"js", "text/javascript"},
   };
   // A caller's type replaces the built-in one for the same extension. Extensions must be given in
   // lower case, since GetMimeType looks them up that way.
   for (auto const& [extension, type] : mimeTypes) _mimeTypes[extension] = type;
}

// Gives an empty type for an unknown extension, which FindDocument turns into NotFound.
std::string DocumentHandler::GetMimeType(std::string const& extension) const {
   auto const found = _mimeTypes.find(StringUtil::ToLower(extension));
   if (found != _mimeTypes.end()) return found->second;
   static constinit System::LineLimit limit(System::LineLimit::kSeveral);
   // The limit is shared by all handlers. Without it, each request for such a file would add a
   // line to the log.
   if (limit.IsDue())
      TAVRIK_LOG(_logger, error, "Unknown file extension: %1", LoggedText(extension));
   return {};
}

// The URI as it is looked up.
std::string WithoutQuery(std::string const& uri) {
   // "/Status?x=1" becomes "/status"; without a question mark, find gives npos and the whole URI
   // is taken.
   return StringUtil::ToLower(uri.substr(0, uri.find('?')));
}

void DocumentHandler::RegisterURIHandler(std::string const& uri, URIHandler const& handler) {
   if (handler.IsNull()) throw InvalidArgumentException();  // a request would end the process
   System::WriteGuard guard(*this);
   // The first function registered for a URI stays, and a later one is ignored until the first is
   // unregistered. Requests look for the URI in lower case and without a query, so it has to be
   // registered in that form.
   _uriHandlers.try_emplace(uri, handler);
   // Set under the lock once the entry is there, and never reset. A request that sees true takes
   // the lock and so finds the complete map; one that sees false counts as having come before the
   // registration.
   _hasHadUriHandlers = true;
}

void DocumentHandler::UnregisterURIHandler(std::string const& uri) {
   // Declared before the guard, so that it is destroyed after the lock is released. The function's
   // destructor may run foreign code, which must not happen under the lock.
   decltype(_uriHandlers)::node_type removed;
   System::WriteGuard guard(*this);
   if (_uriHandlers.contains(WithoutQuery(uri))) removed = _uriHandlers.extract(uri);
}

bool DocumentHandler::GetURIHandler(std::string const& uri, URIHandler& handler) {
   if (!_hasHadUriHandlers) return false;
   URIHandler copy;
   {
      System::ReadGuard guard(*this);
      auto const found = _uriHandlers.find(WithoutQuery(uri));
      if (found == _uriHandlers.end()) return false;
      copy = found->second;
   }
   // Swapped in after the lock is released, so that the caller's previous function isn't destroyed
   // under it either. When nothing is found, `handler` stays as it was.
   handler.Swap(copy);
   return true;
}

// On success `path` is what follows the prefix.
bool DocumentHandler::LookupDocRoot(std::string& path, std::string& docRoot) const {
   size_t longest = 0;
   for (auto const& [prefix, directory] : _docRoots) {
      if (prefix.size() <= longest || !path.starts_with(prefix)) continue;
      longest = prefix.size();
      docRoot = directory;
   }
   path.erase(0, longest);
   return longest > 0;
}

std::string GetExtension(std::string const& path) {
   // Looks for the slash as well, so that a dot in a directory's name doesn't count:
   // "/v1.2/readme" has no extension, while "/a.tar.gz" has "gz".
   size_t const dot = path.find_last_of("./");
   return dot == path.npos || path[dot] == '/' ? "" : path.substr(dot + 1);
}

// NotFound covers a path without a root, a missing file and an unknown type; Forbidden is for a
// directory without an index.html. The root is already filled in when the answer is Forbidden,
// since Answer logs it. Type and length are to be used only with Ok.
ResponseCode::Info const& DocumentHandler::FindDocument(std::string path,
                                                        Document& document) const {
   // System calls would take the path to end at the zero byte, behind the check of its extension.
   if (path.find('\0') != std::string::npos || !LookupDocRoot(path, document.root))
      return ResponseCode::NotFound;

   NormalPath const normal = Normalize(path);
   if (normal.climbedInQuery) return ResponseCode::NotFound;

   // One look at the file tells all; a File would take one for each question.
   struct stat status;
   document.path = document.root + normal.path;
   if (stat(document.path.c_str(), &status) != 0) return ResponseCode::NotFound;
   if (S_ISDIR(status.st_mode)) {
      document.path += "/index.html";
      if (stat(document.path.c_str(), &status) != 0) return ResponseCode::Forbidden;
   }
   // An index.html that is itself a directory counts as having no extension, like a file named
   // README. Unless the caller gave a type for the empty extension, both end as NotFound.
   document.type = GetMimeType(S_ISDIR(status.st_mode) ? "" : GetExtension(document.path));
   document.length = status.st_size;
   return document.type.empty() ? ResponseCode::NotFound : ResponseCode::Ok;
}

void DocumentHandler::HandleGetOrHead(Request* request, Response* response, bool withBody) {
   // The function holds references to the handler, the request and the response, so they live
   // until it has run, even if that is after this method's return.
   DiscardBody(request, response,
               [self = Ref<DocumentHandler>(this), request = Ref<Request>(request),
                response = Ref<Response>(response), withBody](bool isReading) {
                  self->Answer(*request, *response, withBody, isReading);
               });
}

void DocumentHandler::Answer(Request& request, Response& response, bool withBody, bool isReading) {
   // True from HTTP/1.1 on, which is 0x110. It comes before the choice of an answer, so it holds
   // for registered functions too.
   if (_chunkedResponsesEnabled && request.GetHttpVersion() > 0x10F)
      response.SetChunkedEncodingAllowed();
   std::string const path = request.GetPath();
   // Registered functions take precedence over files. The function is a copy and runs without the
   // lock, so it may register or unregister URIs itself. It also has to complete the response.
   if (URIHandler callback; GetURIHandler(path, callback)) {
      if (isReading) return response.SendError(ResponseCode::BadRequest);  // it might read too
      return callback.Invoke(&request, &response);
   }

   char const* const method = withBody ? HttpHeaderConstants::kGet : HttpHeaderConstants::kHead;
   Document document;
   ResponseCode::Info const& status = FindDocument(path, document);
   if (status.code == ResponseCode::NotFound.code) {
      response.SendError(status);
      TAVRIK_LOG(_logger, verbose, "Sent NotFound response for %1 %2", method, LoggedText(path));
   } else if (status.code == ResponseCode::Forbidden.code) {
      response.SendError(status);
      TAVRIK_LOG(_logger, verbose, "Sent Forbidden response for %1 %2 (from %3)", method,
                 LoggedText(path), document.root);
   } else {
      // Type and length are set for HEAD as for GET; the two differ only in whether the file is
      // copied.
      response.SetContentType(document.type, "");
      response.SetContentLength(document.length);
      Functor<void> complete = [response = Ref<Response>(&response)] { response->Complete(); };
      // The new function captures a copy of the old one before it replaces it, so it doesn't call
      // itself. It takes the root by value because `document` ends with this method, possibly
      // before the file has been sent.
      if (_logger->IsEnabled(Service::Logger::verbose))  // else not worth the copies
         complete = [complete, logger = _logger, method, path, root = document.root] {
            complete.Invoke();
            TAVRIK_LOG(logger, verbose, "Sent response for %1 %2 (from %3)", method,
                       LoggedText(path), root);
         };
      if (withBody)
         CopyFile(document.path, document.length, response, complete);
      else
         complete.Invoke();
   }
}

}

void CreateHTTPDocRequestHandler(std::unordered_map<std::string, std::string> const& docRoots,
                                 std::map<std::string, std::string> const& mimeTypes,
                                 Ref<RequestHandler>& handler) {
   handler = MakeRef<DocumentHandler>(docRoots, mimeTypes);
}

void CreateHTTPDocRequestHandler(std::string const& docRoot,
                                 std::map<std::string, std::string> const& mimeTypes,
                                 Ref<RequestHandler>& handler) {
   // With the single prefix "/", each path that begins with a slash leads to this root.
   CreateHTTPDocRequestHandler({{"/", docRoot}}, mimeTypes, handler);
}

}
