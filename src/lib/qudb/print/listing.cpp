#include <tavrik/lib/qudb/print.h>

#include <string>
#include <vector>

#include "lib/qudb/context/place.h"
#include "lib/qudb/navigation/steps.h"
#include "lib/qudb/print/logged.h"

using namespace Tavrik::Qudb;

namespace {

char const* BracketsOf(SchemaNode const& node) {
   uint32_t constexpr kAll = QUDB_PERM_READ | QUDB_PERM_SET | QUDB_PERM_UNSET;
   uint32_t const flags = node.flags & kAll;
   return flags == QUDB_PERM_READ ? "()" : flags == kAll ? "[]" : "<>";
}

char const* TypeNameOf(SchemaNode const& node) {
   static constexpr char const* kNames[] = {"STR", "INT", "BOOL", "ENUM", "XREF", "ONEOF"};
   uint32_t const index = node.type - QUDB_TYPE_STR;
   return index < std::size(kNames) ? kNames[index] : "<Unknown>";
}

// One call of Qudb_Print, under the lock. A placeholder has no line: in the schema its children
// stand for it, among the values its elements.
class Listing {
public:
   Listing(QudbCtx* ctx, bool schemaMode)
      : _ctx(ctx), _pool(PoolOf(ctx->db)), _schemaMode(schemaMode) {}

   void Print(char const* root) {
      Place place(_ctx);
      if (int const result = place.Resolve(root); result < 0) {
         StartLine();
         std::printf("error = %d\n", result);
         return;
      }
      Join(_path, place.Path());
      do {
         while (Enter()) continue;
      } while (MoveOn());
   }

private:
   struct Level {
      bool hasLine;
      bool isOneBranch;
   };

   void StartLine() const {
      int indentation = 0;
      for (Level const& level : _levels) indentation += level.hasLine;
      std::printf("(%02d/%02d)%*s", int(_levels.size()), indentation, 2 * indentation, "");
   }

   // Prints the node, and goes to its first child if there is one to list.
   bool Enter() {
      bool const hasLine = !IsPlaceholder(LastComponent(_path));
      if (!hasLine && !_schemaMode) return false;
      SchemaNode const* const node = FindSchema(_ctx->db, _path);
      PathBuffer child;
      bool hasChild = QudbCtxGetFirstChild(_ctx, Join(child, _path)) == QUDB_S_OK;
      bool const isOneBranch = node && node->type == QUDB_TYPE_ONEOF && !_schemaMode;
      if (hasLine) {
         StartLine();
         PrintNode(node, hasChild ? child : nullptr);
         if (isOneBranch) hasChild = FindSelected(child);
         std::fputs(hasChild ? " {\n" : ";\n", stdout);
      }
      if (!hasChild) return false;
      _levels.push_back({hasLine, isOneBranch});
      Join(_path, child);
      return true;
   }

   // Goes to the next sibling of the node or of an ancestor.
   bool MoveOn() {
      while (!_levels.empty()) {
         Level const level = _levels.back();
         if (!level.isOneBranch && StepToSibling()) return true;
         _levels.pop_back();
         _path[Parent(_path).size()] = '\0';
         if (!level.hasLine) continue;
         StartLine();
         std::fputs("}\n", stdout);
      }
      return false;
   }

   bool StepToSibling() {
      if (!_schemaMode) return StepToNextChild(_ctx, _path) == QUDB_S_OK;
      auto const schema = SchemaOf(_ctx->db);
      PathBuffer own;
      QudbUtil_GetSchemaPath(_path, own);
      SchemaNode const* const sibling = schema.IfWithin(schema.Behind(own), Parent(own));
      return sibling && Join(_path, Parent(_path), LastComponent(schema.PathOf(sibling)), "/");
   }

   bool FindSelected(char* child) const {
      return Qudb_Get(_ctx, _path, child, QUDB_MAX_PATH) >= 0 && *child &&
             Join(child, _path, child, "/");
   }

   void PrintNode(SchemaNode const* node, char const* firstChild) const {
      std::string const name(LastComponent(_path));
      if (!node) {
         std::printf("(%s:error=%d[%s])", name.c_str(), QUDB_E_NO_SCHEMA,
                     Qudb_GetErrorText(QUDB_E_NO_SCHEMA));
      } else if (node->type != QUDB_TYPE_NODE) {
         char const* const brackets = BracketsOf(*node);
         std::printf("%c%s, %s", brackets[0], name.c_str(), TypeNameOf(*node));
         _schemaMode ? PrintDeclaration(*node) : PrintCurrentValue(*node);
         std::putchar(brackets[1]);
      } else if (firstChild && IsElement(firstChild)) {
         char const* const brackets = BracketsOf(*FindSchema(_ctx->db, firstChild));
         char const* const array = QudbIsPathLocalArrayIndex(firstChild) ? "##" : "#";
         std::printf("%c%s/%s%c", brackets[0], name.c_str(), array, brackets[1]);
      } else {
         char const* const brackets = BracketsOf(*node);
         std::printf("%c%s%c", brackets[0], name.c_str(), brackets[1]);
      }
   }

   void PrintDeclaration(SchemaNode const& node) const {
      if (node.type == QUDB_TYPE_ENUM) {
         std::fputs(":{", stdout);
         for (int i = 0; i < node.numEnumValues; ++i)
            std::printf("%s%s", i ? ", " : "",
                        OrNull(_pool.Text(_pool.At<PoolWord>(node.enumValues)[i])));
         std::fputs("}", stdout);
      }
      if (node.type == QUDB_TYPE_XREF) std::printf(":%s", _pool.Text(node.xrefTarget));
      char const* const value = _pool.Text(node.defaultValue);
      if (value && !(node.type == QUDB_TYPE_INT && QudbStrEqual(value, "0")))
         PrintValue(node, value);
   }

   void PrintCurrentValue(SchemaNode const& node) const {
      char value[128];
      int const result = Qudb_Get(_ctx, _path, value, sizeof value);
      if (result < 0) {
         std::printf(", error=%d[%s]", result, Qudb_GetErrorText(result));
         return;
      }
      if (result == QUDB_S_FALSE) std::fputs("@@", stdout);
      PrintValue(node, value);
   }

   static void PrintValue(SchemaNode const& node, char const* value) {
      if (node.type == QUDB_TYPE_STR) {
         std::printf(", \"%s\"", value);
      } else if (node.type == QUDB_TYPE_BOOL) {
         std::fputs(QudbStrEqual(value, "0") ? ", false" : ", true", stdout);
      } else if (node.type <= QUDB_TYPE_ONEOF) {
         std::printf(", %s", value);
      } else {
         std::fputs("<unknown type>)", stdout);
      }
   }

   QudbCtx* const _ctx;
   Pool const _pool;
   bool const _schemaMode;
   PathBuffer _path;
   std::vector<Level> _levels;  // those above the path
};

}

void Qudb_Print(QudbCtx* ctx, char const* path, Bool schemaMode) {
   std::fputs(schemaMode ? "====================QUDB=SCHEMA=BEGIN======================\n"
                         : "=======================QUDB=BEGIN==========================\n",
              stdout);
   if (DbLock const lock(ctx); lock) {
      Qudb_SetCurrentPath(ctx, "/");
      Listing(ctx, schemaMode).Print(path);
   }
   std::fputs("========================QUDB=END===========================\n", stdout);
}
