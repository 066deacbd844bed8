#include "lib/qudb/paths/paths.h"

#include <cinttypes>
#include <cstdio>
#include <cstdlib>

#include "lib/qudb/containers/pool.h"

using namespace Tavrik::Qudb;
using std::string_view;

namespace Tavrik::Qudb {

char* Join(char* out, string_view first, string_view second, string_view third) {
   size_t const length = first.size() + second.size() + third.size();
   if (length >= QUDB_MAX_PATH) return nullptr;
   PathBuffer joined;
   char* end = joined;
   for (string_view const piece : {first, second, third}) end += piece.copy(end, piece.size());
   *end = '\0';
   return static_cast<char*>(std::memcpy(out, joined, length + 1));
}

string_view LocalArrayComponent(string_view path) {
   string_view local;
   AnyComponent(path, [&](string_view component) {
      if (component.starts_with("##")) local = component;
      return !local.empty();
   });
   return local;
}

}

namespace {

string_view WithoutSlash(string_view path) {
   return path.substr(0, path.size() - path.ends_with('/'));
}

char* JoinWithSlash(char* out, string_view first, string_view second = {}) {
   return Join(out, first, second, (second.empty() ? first : second).ends_with('/') ? "" : "/");
}

int Deliver(char const* result, char* out) {
   return result && (result == out || Join(out, result)) ? QUDB_S_OK : QUDB_E_BAD_PATH;
}

// Takes the next component off the path; empty at its end.
string_view TakeComponent(string_view& path) {
   string_view const component = path.substr(0, path.find('/'));
   path.remove_prefix(std::min(path.size(), component.size() + 1));
   return component;
}

// Advances both texts for as long as they agree. A placeholder of the pattern agrees with the
// components that begin with `wildcard(placeholder)`.
template <class Wildcard>
void Match(char const*& path, char const*& pattern, Wildcard wildcard) {
   for (bool atComponent = true; *path && *pattern;) {
      string_view const component(pattern, atComponent ? std::strcspn(pattern, "/") : 0);
      if (IsPlaceholder(component) && StartsWith(path, wildcard(component))) {
         pattern += component.size();
         path += std::strcspn(path, "/");
         atComponent = false;
      } else if (*path == *pattern) {
         atComponent = *path == '/';
         ++path, ++pattern;
      } else {
         return;
      }
   }
}

}

char const* QudbGetAbsPath(char const* base, char const* path, char* out) {
   if (!base && !path) return nullptr;
   string_view rest = path ? path : "";
   if (rest.starts_with('/') && rest.ends_with('/'))
      return rest.size() < QUDB_MAX_PATH ? path : nullptr;
   if (rest.starts_with('/') || !base) return JoinWithSlash(out, rest);

   string_view parent = base;
   for (; rest == ".." || rest.starts_with("../"); TakeComponent(rest)) {
      parent = Parent(parent);
      if (parent.empty()) return nullptr;
   }
   PathBuffer canonical;
   if (!parent.ends_with('/')) {
      if (!JoinWithSlash(canonical, parent)) return nullptr;
      parent = canonical;
   }
   return JoinWithSlash(out, parent, rest);
}

int QudbUtil_GetAbsPath(char const* base, char const* path, char* out) {
   return Deliver(QudbGetAbsPath(base, path, out), out);
}

Bool QudbSplitPath(char const* path, char* parent, char* name) {
   PathBuffer copy;
   if (!path || !Join(copy, path) || string_view(copy) == "/") return false;
   if (parent) Join(parent, Parent(copy));
   if (name) Join(name, LastComponent(copy));
   return true;
}

char const* QudbGetParentPath(char const* path, char* out) {
   return QudbSplitPath(path, out, nullptr) ? out : nullptr;
}

int QudbUtil_GetParentPath(char const* path, char* out) {
   return Deliver(QudbGetParentPath(path, out), out);
}

int QudbUtil_GetTupleKey(char const* path, char* out) {
   return QudbSplitPath(path, nullptr, out) ? QUDB_S_OK : QUDB_E_BAD_PATH;
}

char const* QudbGetRelPathEx(char const* target, char const* base, char* out, Bool xrefMode) {
   if (!target || !base || *target != '/') return target;
   string_view down = target + 1;
   string_view up = base + (*base == '/');
   while (!down.empty() && !up.empty()) {
      string_view nextDown = down, nextUp = up;
      if (TakeComponent(nextDown) != TakeComponent(nextUp) || (xrefMode && nextDown.empty())) break;
      down = nextDown;
      up = nextUp;
   }
   PathBuffer steps;
   size_t length = 0;
   for (; !up.empty(); TakeComponent(up), length += 3) {
      if (length + 3 > sizeof steps) return nullptr;
      std::memcpy(steps + length, "../", 3);
   }
   return Join(out, {steps, length}, down);
}

char const* QudbGetRelPath(char const* target, char const* base, char* out) {
   return QudbGetRelPathEx(target, base, out, false);
}

char const* QudbGetXrefPath(char const* target, char const* base, char* out) {
   return QudbGetRelPathEx(target, base, out, true);
}

int QudbUtil_GetRelPath(char const* target, char const* base, char* out) {
   return Deliver(QudbGetRelPath(target, base, out), out);
}

char const* QudbGetBasePath(char const* basePath, char const* rootPath, char const* path,
                            char* out) {
   PathBuffer root, base, position;
   bool const found = QudbUtil_GetAbsPath(path, rootPath, root) == QUDB_S_OK &&
                      QudbUtil_GetAbsPath(path, basePath, base) == QUDB_S_OK &&
                      QudbUtil_GetRelPath(path, root, position) == QUDB_S_OK &&
                      QudbUtil_GetAbsPath(base, position, out) == QUDB_S_OK;
   return found ? out : nullptr;
}

char const* QudbGetSchemaPath(char const* path, char* out) {
   if (!path || !std::strchr(path, '#')) return path;
   if (std::strlen(path) >= QUDB_MAX_PATH) return nullptr;
   // What is written never overtakes what is read.
   char* end = out;
   while (*path) {
      if ((*end++ = *path++) != '#') continue;
      if (*path == '#') *end++ = *path++;
      while (*path && *path != '/') ++path;
   }
   *end = '\0';
   return out;
}

int QudbUtil_GetSchemaPath(char const* path, char* out) {
   return Deliver(QudbGetSchemaPath(path, out), out);
}

char const* QudbGetPathOmega(char const* path, char* out) {
   return path ? Join(out, WithoutSlash(path), "0") : nullptr;
}

int QudbUtil_GetPrefixPath(char const* path, char const* pattern, char* out) {
   if (!path || !pattern) return QUDB_E_BAD_ARG;
   char const* end = path;
   Match(end, pattern, [](string_view) { return "#"; });
   if (*end && *pattern) return QUDB_E_BAD_ARG;
   return Join(out, {path, end}) ? QUDB_S_OK : QUDB_E_BAD_PATH;
}

Bool QudbMatchSchemas(char const* path, char const* pattern, Bool* exact) {
   if (exact) *exact = false;
   if (!path || !pattern) return false;
   Match(path, pattern, [](string_view placeholder) { return placeholder; });
   if (exact) *exact = !*pattern && !*path;
   return !*pattern;
}

Bool QudbIsPrefix(char const* prefix, char const* text) {
   return prefix && text && StartsWith(text, prefix);
}

Bool QudbIsSuffix(char const* suffix, char const* text) {
   return suffix && text && string_view(text).ends_with(suffix);
}

Bool QudbIsPathEqual(char const* a, char const* b) {
   return a && b ? WithoutSlash(a) == WithoutSlash(b) : a == b;
}

Bool QudbStrEqual(char const* a, char const* b) {
   return std::strcmp(a ? a : "", b ? b : "") == 0;
}

Bool QudbIsPathArrayIndex(char const* path) {
   return path && IsElement(path);
}

Bool QudbIsPathLocalArrayIndex(char const* path) {
   return path && LastComponent(path).starts_with("##");
}

Bool QudbUtil_IsPathArrayIndex(char const* path) {
   return QudbIsPathArrayIndex(path);
}

Bool QudbUtil_IsPathLocalArrayIndex(char const* path) {
   return QudbIsPathLocalArrayIndex(path);
}

char const* QudbUtilFindLocalArrayPos(char const* path) {
   string_view const component = LocalArrayComponent(path ? path : "");
   return component.empty() ? nullptr : component.data() + component.size();
}

Bool QudbIsStaticPath(char const* path) {
   return !path || !AnyComponent(path, [](string_view name) { return name.starts_with('#'); });
}

Bool QudbIsInstancePath(char const* path) {
   return !path || !AnyComponent(path, IsPlaceholder);
}

RBTNode* QudbFindPrefixPath(RBTPFP* tree, char const* path) {
   RBTNode* const node = path ? RBTPFP_Find(tree, path) : nullptr;
   return node && QudbIsPrefix(Pool(&tree->pool).Text(node->key), path) ? node : nullptr;
}

void QudbUnparseSeq(char* text, uint32_t low, uint32_t high) {
   std::snprintf(text, QUDB_MAX_SEQ_TEXT, "%" PRIx64, uint64_t{high} << 32 | low);
}

uint64_t QudbParseSeq(char const* text) {
   return std::strtoull(text, nullptr, 16);
}

char* QudbAllocStr(MemPool* pool, char const* text) {
   return text ? Pool(pool).Copy(text) : nullptr;
}

void QudbFreeStr(MemPool* pool, char const* text) {
   Pool(pool).Free(text);
}

void QudbFreeStrH(MemPool* pool, PoolWord offset) {
   Pool(pool).FreeAt(offset);
}
