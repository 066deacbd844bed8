/*
 * Gives tests a scratch directory with one config file, reached either through a configuration of
 * the chosen format or directly as bytes, so that one side can be checked against the other.
 */
#pragma once

#include <string>
#include <utility>
#include <vector>

#include <gtest/gtest.h>

#include "lib/misc/scratchDirectory.h"
#include "main/config/settingsText.h"

namespace Tavrik::Service {

using CreateConfig = void (*)(std::string const& path, Ref<Config>& out);
// Paths and values.
using Settings = std::vector<std::pair<std::string, std::string>>;

// For tests: configurations of any format, stored in one file.
class StoredConfigTest : public testing::Test {
protected:
   static void Set(Ref<Config> const& config, Settings const& settings) {
      Ref<Config::View> all;
      config->GetMainView(all);
      for (auto const& [key, value] : settings) all->Set(key, value);
   }

   Ref<Config> New(CreateConfig create, Settings const& settings = {}) const {
      Ref<Config> config;
      create(path, config);
      Set(config, settings);
      return config;
   }

   std::string Loaded(CreateConfig create) const {
      // Tells the outcomes apart: a Load that replaces the tree removes this setting, one that
      // gives up keeps it.
      Ref<Config> config = New(create, {{"old", "setting"}});
      config->Load();
      return SettingsText(config);
   }

   void Store(std::string const& text) const { directory.Write("config", text); }
   std::string Stored() const { return directory.Read("config"); }

   Lib::ScratchDirectory const directory;
   // Must stay below `directory`, since members are initialised in the order of their declaration.
   std::string const path = directory / "config";
};

}
