/*
 * Keeps loggers by name together with an ordered list of level rules, and makes the two meet from
 * both sides: a new rule is applied to the loggers already registered, and a new logger gets the
 * level of the newest rule that matches it. One mutex guards both collections. Loggers are held as
 * plain pointers, so each must be unregistered before it is destroyed.
 */
#include <algorithm>
#include <unordered_map>

#include <tavrik/assert.h>
#include <tavrik/service/logManager.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/mutex.h>

namespace Tavrik::Service {

using System::Guard;

class LogManagerImpl : public System::LockableObjectImpl, public virtual LogManager {
public:
   void RegisterLogger(Logger* logger, std::string const& name) override;
   bool UnregisterLogger(std::string const& name) override;
   bool UnregisterLogger(Logger* logger, std::string const& name) override;
   void ClearRegistry() override;
   void SetLogLevel(std::string const& name, std::string const& level, bool isPrefix) override;
   void ChangeWriterToFile(std::string const&, std::string const&, bool) override {
      TAVRIK_NOT_IMPLEMENTED();
   }
   void GetLoggers(std::string prefix,
                   std::vector<std::pair<std::string, std::string>>& out) override;

private:
   struct LevelSet {
      std::string name;
      std::string level;
      bool isPrefix;

      bool Matches(std::string const& loggerName) const {
         // An empty prefix matches every logger.
         return isPrefix ? loggerName.starts_with(name) : loggerName == name;
      }
   };
   struct Entry {
      Logger* logger;
      std::string level;  // as it was asked for, whether it exists or not
   };

   std::string FindLogLevelForName(std::string const& name) const;
   void RemoveRulesReplacedBy(LevelSet const& rule);

   std::vector<LevelSet> _rules;
   std::unordered_multimap<std::string, Entry> _registry;
};

std::string LogManagerImpl::FindLogLevelForName(std::string const& name) const {
   // Searches from the back, so the newest match wins. An empty result means that no rule gave a
   // level.
   auto const last = std::find_if(_rules.rbegin(), _rules.rend(),
                                  [&](LevelSet const& rule) { return rule.Matches(name); });
   return last == _rules.rend() ? std::string() : last->level;
}

void LogManagerImpl::RegisterLogger(Logger* logger, std::string const& name) {
   Guard guard(_mutex);
   std::string level = FindLogLevelForName(name);
   // Without a rule the logger keeps its own level, which is recorded for the listing.
   if (level.empty()) level = logger->GetLevelByName();
   // Names may repeat, and each registration gets its own entry.
   _registry.insert({name, {logger, level}});
   // An unknown level name leaves the logger unchanged, while the entry still shows it.
   logger->SetLevelByName(level);
}

bool LogManagerImpl::UnregisterLogger(std::string const& name) {
   Guard guard(_mutex);
   // Removes all loggers of this name; the overload below removes one.
   return _registry.erase(name) > 0;
}

bool LogManagerImpl::UnregisterLogger(Logger* logger, std::string const& name) {
   Guard guard(_mutex);
   auto const [first, last] = _registry.equal_range(name);
   auto const found =
      std::find_if(first, last, [&](auto const& entry) { return entry.second.logger == logger; });
   if (found == last) return false;
   _registry.erase(found);
   return true;
}

void LogManagerImpl::ClearRegistry() {
   Guard guard(_mutex);
   // The rules stay and still apply to loggers registered later.
   _registry.clear();
}

void LogManagerImpl::SetLogLevel(std::string const& name, std::string const& level, bool isPrefix) {
   LevelSet const rule = {name, level, isPrefix};
   Guard guard(_mutex);
   // Old rules that the new one makes pointless go first, so setting the same name again does not
   // lengthen the list.
   RemoveRulesReplacedBy(rule);
   _rules.push_back(rule);
   for (auto& [loggerName, entry] : _registry) {
      if (!rule.Matches(loggerName)) continue;
      entry.level = level;
      entry.logger->SetLevelByName(level);
   }
}

void LogManagerImpl::RemoveRulesReplacedBy(LevelSet const& rule) {
   std::erase_if(_rules, [&](LevelSet const& old) {
      // A new prefix rule "Http" removes "Http" and "HttpConnection" rules of both kinds, since it
      // covers all they could match. An exact rule replaces only an exact one of the same name: a
      // prefix rule with that name still serves other loggers.
      return rule.isPrefix ? rule.Matches(old.name) : !old.isPrefix && old.name == rule.name;
   });
}

void LogManagerImpl::GetLoggers(std::string prefix,
                                std::vector<std::pair<std::string, std::string>>& out) {
   std::vector<std::pair<std::string, std::string>> loggers;
   {
      Guard guard(_mutex);
      for (auto const& [name, entry] : _registry) {
         if (name.starts_with(prefix)) loggers.emplace_back(name, entry.level);
      }
   }
   // The registry has no order of its own, so the copy is sorted by name and then by level, after
   // the lock is released.
   std::sort(loggers.begin(), loggers.end());
   out.swap(loggers);
}

void CreateLogManager(Ref<LogManager>& out) {
   out = MakeRef<LogManagerImpl>();
}

}
