/*
 * Fills a table with one handler for each path and checks, by the handler's address, which of them
 * a lookup returns.
 */
#include "http/httpSvc/handlerTable.h"

#include "http/httpSvc/testServer.h"

using namespace Tavrik;
using namespace Tavrik::Http;

namespace {

TEST(HandlerTable, TheLongestPathOfWholeSegmentsWins) {
   Service::CapturedLog const log;
   // Lookup writes to the default logger, so one is set before the first call.
   Service::SetDefaultLogger(log.logger.Get());
   HandlerTable table;
   std::map<RequestHandler*, std::string> names;
   for (char const* path : {"/", "/app", "/app/ext", "/dir/"}) {
      table.handlers[path] = MakeRef<TestHandler>(nullptr);
      names[table.handlers[path].Get()] = path;
   }
   table.defaultHandler = MakeRef<TestHandler>(nullptr);
   names[table.defaultHandler.Get()] = "default";
   // "/dir//" and "/dir/?x" lose their ends and become "/dir/", which is registered. "/dir/x"
   // loses its slash as well and becomes "/dir", which isn't.
   for (auto const& [path, expected] : std::map<std::string, std::string>{
           {"/app", "/app"},
           {"/app/", "/app"},
           {"/app/x/y", "/app"},
           {"/app?wsdl", "/app"},
           {"/app#top", "/app"},
           {"/appx", "default"},
           {"/app/ext/x?y=1", "/app/ext"},
           {"/app/external", "/app"},
           {"/", "/"},
           {"//", "/"},
           {"/?a=b", "/"},
           {"/index.html", "default"},
           {"/dir//", "/dir/"},
           {"/dir/?x", "/dir/"},
           {"/dir/x", "default"},
           {"", "default"},
           {"*", "default"},
        })
      EXPECT_EQ(names[table.Lookup(path)], expected) << path;
}

}
