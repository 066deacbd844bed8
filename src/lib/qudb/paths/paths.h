#pragma once

#include <cstring>
#include <string_view>

#include <tavrik/lib/qudb/path.h>

// Paths inside the engine, where they are canonical and their length is known.
namespace Tavrik::Qudb {

using PathBuffer = char[QUDB_MAX_PATH];

// Writes the pieces, which may lie in `out`, one after the other. Null when they don't fit.
char* Join(char* out, std::string_view first, std::string_view second = {},
           std::string_view third = {});

// "b" for "/a/b/".
inline std::string_view LastComponent(std::string_view path) {
   if (path.ends_with('/')) path.remove_suffix(1);
   return path.substr(path.rfind('/') + 1);
}

// "/a/" for "/a/b/"; empty for the root.
inline std::string_view Parent(std::string_view path) {
   if (path.ends_with('/')) path.remove_suffix(1);
   return path.substr(0, path.rfind('/') + 1);
}

// `path` up to the end of the component that begins at `start`.
inline std::string_view CutBehind(std::string_view path, size_t start) {
   size_t const end = path.find('/', start);
   return end == path.npos ? path : path.substr(0, end + 1);
}

// The ancestor with so many components; all of `path` when it has no more.
inline std::string_view CutAtDepth(std::string_view path, int depth) {
   size_t length = 1;
   while (depth-- > 0) length = CutBehind(path, length).size();
   return path.substr(0, length);
}

// Calls `found` with the components until it says true.
template <class Predicate>
bool AnyComponent(std::string_view path, Predicate found) {
   while (!path.empty()) {
      size_t const end = path.find('/');
      if (end != 0 && found(path.substr(0, end))) return true;
      if (end == path.npos) break;
      path.remove_prefix(end + 1);
   }
   return false;
}

// The first component that begins with "##"; empty when there is none.
std::string_view LocalArrayComponent(std::string_view path);

inline bool IsElement(std::string_view path) {
   return LastComponent(path).starts_with('#');
}

inline bool IsPlaceholder(std::string_view component) {
   return component == "#" || component == "##";
}

inline bool StartsWith(char const* text, std::string_view prefix) {
   return std::strncmp(text, prefix.data(), prefix.size()) == 0;
}

}
