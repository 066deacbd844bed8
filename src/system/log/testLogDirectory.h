#pragma once

#include <sys/stat.h>
#include <unistd.h>
#include <zlib.h>

#include <algorithm>
#include <vector>

#include <gmock/gmock.h>

#include <tavrik/lib/id.h>

#include "lib/misc/scratchDirectory.h"

namespace Tavrik::System {

// For tests of rolled files.
class LogDirectory : public Lib::ScratchDirectory {
public:
   std::vector<std::string> Names() const {
      std::vector<std::string> names;
      for (auto const& entry : std::filesystem::directory_iterator(Path())) {
         names.push_back(entry.path().filename());
      }
      std::sort(names.begin(), names.end());
      return names;
   }

   // A gzip file's contents, whole and valid.
   std::string Uncompress(std::string const& name) const {
      gzFile const file = gzopen((*this / name).c_str(), "rb");
      std::string text;
      char buffer[10'000];
      for (int count; (count = gzread(file, buffer, sizeof buffer)) > 0;)
         text.append(buffer, count);
      EXPECT_FALSE(gzdirect(file)) << name;
      EXPECT_EQ(gzclose(file), Z_OK) << name;
      return text;
   }

   // The contents of all files, each once.
   std::string ReadAll() const {
      std::string all;
      for (std::string const& name : Names()) {
         if (std::filesystem::is_symlink(*this / name)) continue;
         all += name.ends_with(".gz") ? Uncompress(name) : Read(name);
      }
      return all;
   }
};

// Makes the calling thread an ordinary user, who may make files in the directory but remove only
// his own. False when the test runs without root's rights.
inline bool BecomeGuestIn(std::string const& directory) {
   return chmod(directory.c_str(), 01777) == 0 && Id_SetRESUid(-1, 1000, -1) == 0;
}

inline void BecomeRoot() {
   Id_SetRESUid(-1, 0, -1);
}

}
