#pragma once

#include <algorithm>
#include <string_view>

#include <tavrik/lib/hst.h>

namespace Tavrik::Qudb {

// The components of a path that are still to be walked.
class HstPath {
public:
   HstPath(HST const* tree, std::string_view path)
      : _rest(path.substr(!path.empty())), _separator(char(tree->data->separator)) {}

   bool AtEnd() const { return _rest.empty(); }
   std::string_view Take() {
      std::string_view const component = _rest.substr(0, _rest.find(_separator));
      _rest.remove_prefix(std::min(component.size() + 1, _rest.size()));
      return component;
   }

private:
   std::string_view _rest;
   char _separator;
};

// The index of the first child whose key is not less.
int FirstChildFrom(HST* tree, HSTNode* node, std::string_view key);
HSTNode* FindChild(HST* tree, HSTNode* node, std::string_view key);
// A new child with the default value.
HSTNode* AddChild(HST* tree, HSTNode* node, std::string_view key);

}
