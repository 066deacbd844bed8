#include <tavrik/lib/qudb/declare.h>

// The indentation below is that of the tree.
// clang-format off
namespace {

enum class Side { kSubscriber, kPublisher };

void DeclareMountState(QudbDeclaration& schema, Side side) {
   schema.Open("mountState");
      schema.Open("val").Open("path").Open("#");
         schema.Tuple("present", QUDB_TYPE_BOOL, "1");
         schema.Tuple("local", QUDB_TYPE_STR);
         if (side == Side::kSubscriber) {
            schema.Tuple("remote", QUDB_TYPE_STR);
            schema.Tuple("doUnset", QUDB_TYPE_BOOL, "1");
         }
      schema.Close().Close().Close();
      schema.Open("req").Open("#");
         schema.Derive("val", "../../../val");
         schema.Open("status", QUDB_TYPE_ONEOF);
            schema.Tuple("done");
            schema.Tuple("error", QUDB_TYPE_INT, "0");
         schema.Close();
      schema.Close().Close();
      schema.Xref("new", "../req/#");
   schema.Close();
}

void DeclareQuery(QudbDeclaration& schema) {
   schema.Open("query");
      schema.Open("in");
         schema.Tuple("searchPath", QUDB_TYPE_STR);
         schema.Tuple("filter", QUDB_TYPE_STR);
         schema.Open("tuplePath").Tuple("#", QUDB_TYPE_STR).Close();
      schema.Close();
      schema.Open("out").Open("match").Open("#");
         schema.Tuple("path", QUDB_TYPE_STR);
         schema.Open("tupleValue").Tuple("#", QUDB_TYPE_STR).Close();
      schema.Close().Close().Close();
   schema.Close();
}

void DeclareInfo(QudbDeclaration& schema) {
   schema.Open("info");
      schema.Tuple("cmdEnabled", QUDB_TYPE_BOOL, "0");
      schema.Open("cmd").Flags(QUDB_PERM_READ | QUDB_PERM_SET | QUDB_PERM_UNSET).Open("##");
         schema.Open("op", QUDB_TYPE_ONEOF);
            DeclareQuery(schema);
         schema.Close();
         schema.Flags(QUDB_PERM_READ);
         schema.Tuple("user", QUDB_TYPE_STR);
         schema.Open("status", QUDB_TYPE_ONEOF);
            schema.Tuple("done");
            schema.Open("inProgress").Tuple("percentDone", QUDB_TYPE_INT, "-1").Close();
            schema.Open("error");
               schema.Tuple("errCode", QUDB_TYPE_INT, "-1");
               schema.Tuple("errMsg", QUDB_TYPE_STR);
            schema.Close();
         schema.Close();
      schema.Close().Close();
   schema.Close();
}

}

int QudbDbDeclSchema(QudbDb* db) {
   QudbDeclaration schema(db);
   schema.Open("db");
      schema.Open("connection").Open("#");
         schema.Tuple("lastError", QUDB_TYPE_INT, "0");
         schema.Tuple("tag", QUDB_TYPE_STR);
         schema.Tuple("user", QUDB_TYPE_STR);
         schema.Xref("rmtDb", "/rmtDb/#/");
         schema.Open("type", QUDB_TYPE_ONEOF);
            DeclareMountState(schema.Open("sub"), Side::kSubscriber);
            schema.Close();
            DeclareMountState(schema.Open("pub"), Side::kPublisher);
            schema.Close();
         schema.Close();
      schema.Close().Close();
      DeclareInfo(schema);
   schema.Close();
   schema.Open("rmtDb").Open("#");
      DeclareInfo(schema);
   schema.Close().Close();
   return schema.Finish();
}
