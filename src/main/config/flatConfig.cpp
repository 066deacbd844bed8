#include <ranges>
#include <utility>
#include <vector>

#include <tavrik/exception.h>

#include "main/config/configBackend.h"
#include "main/config/flatConfigBase.h"

namespace Tavrik::Service {

namespace {

// An id that comes from another format may hold what ends a path's segment.
void RequireSegment(std::string const& name) {
   if (name.find('/') != name.npos) throw InvalidArgumentException("No path can hold " + name);
}

// Every value of the tree on a line of its own, under its whole path. Nothing is escaped.
class FlatConfigImpl : public FlatConfigBase {
public:
   using FlatConfigBase::FlatConfigBase;

private:
   bool IsCommentLine(std::string const& line) override { return line.empty(); }

   bool ExtractKeyVal(std::string const& line, std::string* key, std::string* value) override {
      std::string_view path, rest;
      if (!Split(line, &path, &rest)) return false;
      size_t const first = rest.find('"');
      size_t const last = rest.rfind('"');
      if (first == last) return false;
      *key = path;
      *value = rest.substr(first + 1, last - first - 1);
      return true;
   }

   void WriteSubtree(Writer* writer, std::string const& path, Node* node) override {
      // Without recursion: a tree may be deeper than the stack. Each node comes with the length of
      // its parent's path, which the current one begins with.
      std::vector<std::pair<Node*, size_t>> pending{{node, path.size()}};
      std::string current = path, name;
      while (!pending.empty()) {
         auto const [next, parentLength] = pending.back();
         pending.pop_back();
         current.resize(parentLength);
         next->GetName(&name);
         RequireSegment(name);
         if (!name.empty()) current += "/" + name;
         if (next->GetVal()) WriteSetting(writer, current, *next->GetVal(), *next->GetVal());
         for (auto const& child : std::views::reverse(next->GetChildren())) {
            pending.emplace_back(child.Get(), current.size());
         }
      }
   }
};

}

void CreateFlatFileConfig(std::string const& path, Ref<Config>& out) {
   out = MakeRef<FlatConfigImpl>(MakeRef<FileConfigBackend>(path).Get());
}

void CreateFlatStringConfig(std::string& text, Ref<Config>& out) {
   out = MakeRef<FlatConfigImpl>(MakeRef<StringConfigBackend>(&text).Get());
}

}
