/*
 * Logs an Enter line when a StackTracer is made and an Exit line with the elapsed time when it is
 * destroyed. The current manager, present only while tracing is on, keeps an indentation for each
 * thread under its lock. The tracer asks for the manager at both ends and holds a reference during
 * the call, so tracing may be switched off meanwhile.
 */
#include <map>

#include <tavrik/service/stackTracer.h>
#include <tavrik/system/clock.h>
#include <tavrik/system/guard.h>
#include <tavrik/system/mutex.h>
#include <tavrik/system/thread.h>

#include "main/lib/sharedRef.h"
#include "main/logger/defaultLogger.h"

namespace Tavrik::Service {

using System::Guard;

// Indents each thread's scopes by their depth. Logs outside its lock.
class StackTraceManager : public System::LockableObjectImpl {
public:
   explicit StackTraceManager(Ref<Logger> const& logger) : _logger(logger) {}

   void Push(StackTracer* tracer) {
      std::string indentation;
      {
         Guard guard(_mutex);
         // Deepened first and then copied, so the outermost scope already has one space.
         indentation = _indentations[System::GetThreadId()] += ' ';
      }
      tracer->StartLog(_logger, indentation);
   }

   void Pop(StackTracer* tracer) {
      std::string indentation;
      {
         Guard guard(_mutex);
         std::string& kept = _indentations[System::GetThreadId()];
         // Copied before it is shortened, so that Exit stands under its Enter.
         indentation = kept;
         // Empty when the scope was entered before this manager existed.
         if (!kept.empty()) kept.pop_back();
      }
      tracer->EndLog(_logger, indentation);
   }

private:
   Ref<Logger> const _logger;
   std::map<int64_t, std::string> _indentations;
};

// Holds a manager exactly while tracing is on.
static SharedRef<StackTraceManager>& CurrentManager() {
   // Never destroyed, because scopes may still end in other threads while the process exits.
   static auto& manager = *new SharedRef<StackTraceManager>;
   return manager;
}

void EnableStackTracing() {
   // Switching on twice keeps the manager and the depths it has counted.
   if (CurrentManager().Borrow()) return;
   Ref<Logger> logger;
   GetDefaultLogger()->CreateLogger("StackTracer", logger);
   CurrentManager().Set(MakeRef<StackTraceManager>(logger));
}

void DisableStackTracing() {
   CurrentManager().Set(nullptr);
}

static Ref<StackTraceManager> HoldManager() {
   if (!CurrentManager().Borrow()) return nullptr;
   return CurrentManager().Get();
}

StackTracer::StackTracer(char const* name)
   : _threadId(System::GetThreadId()), _startTime(System::GetMonotonicTime()) {
   if (Ref<StackTraceManager> const manager = HoldManager()) {
      _name = name;
      manager->Push(this);
   }
}

StackTracer::~StackTracer() {
   try {
      if (Ref<StackTraceManager> const manager = HoldManager()) manager->Pop(this);
   } catch (...) {
      // A lost line must not end the process.
   }
}

void StackTracer::StartLog(Ref<Logger> logger, std::string const& indent) {
   TAVRIK_LOG(logger, info, "[%1]%2Enter %3", _threadId, indent, _name);
}

void StackTracer::EndLog(Ref<Logger> logger, std::string const& indent) {
   // The division drops the rest: a difference of 1999 is logged as 1 ms.
   int64_t const milliseconds = (System::GetMonotonicTime() - _startTime) / 1000;
   TAVRIK_LOG(logger, info, "[%1]%2Exit %3 (%4 ms)", _threadId, indent, _name, milliseconds);
}

}
