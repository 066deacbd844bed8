#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

namespace Tavrik::Lib {

// For tests: a directory of the test's own. It goes with everything in it.
class ScratchDirectory {
public:
   ScratchDirectory() {
      _path = std::filesystem::temp_directory_path() / "tavrik_test.XXXXXX";
      mkdtemp(_path.data());
   }
   ~ScratchDirectory() {
      std::error_code ignored;
      std::filesystem::remove_all(_path, ignored);
   }
   ScratchDirectory(ScratchDirectory const&) = delete;
   ScratchDirectory& operator=(ScratchDirectory const&) = delete;

   std::string const& Path() const { return _path; }
   std::string operator/(std::string const& name) const { return _path + "/" + name; }

   // Returns the file's path.
   std::string Write(std::string const& name, std::string const& text) const {
      std::ofstream(*this / name) << text;
      return *this / name;
   }
   std::string Read(std::string const& name) const {
      std::ifstream file(*this / name);
      return {std::istreambuf_iterator<char>(file), {}};
   }

private:
   std::string _path;
};

}
