#pragma once

#include <string_view>

#include <tavrik/service/logWriter.h>
#include <tavrik/system/nativeMutex.h>

#include "main/logger/traceHistory.h"

namespace Tavrik::Service {

// What the loggers of one family share: the writers, the lock that keeps lines apart, and the trace
// history.
class LoggerOutput : public ObjectImpl {
public:
   LoggerOutput(RefVector<LogWriter> const& writers, int traceHistorySize)
      : _writers(writers), _traceHistory(MakeRef<TraceHistory>(traceHistorySize)) {}
   ~LoggerOutput() override { CloseNoLock(); }

   // Hands whole lines to every writer. Waits for the line of another thread; a writer that logs
   // comes back here on the same thread.
   void Write(Logger::LogLevel level, std::string_view lines);
   // Closes the writers and lets them go. Later lines reach nobody.
   void Close();

   // Whether the calling thread is in a call of a log writer, of whatever family.
   static bool IsInsideWriter();

   TraceHistory& GetTraceHistory() const { return *_traceHistory; }

private:
   // Lets the thread that holds it take it again.
   class RecursiveMutex {
   public:
      void Lock() {
         if (!_mutex.IsLocked()) _mutex.Lock();
         ++_count;
      }
      void Unlock() {
         if (--_count == 0) _mutex.Unlock();
      }

   private:
      System::NativeMutex _mutex;
      int _count = 0;
   };

   void CloseNoLock();
   template <class F>
   void ForEachWriter(F const& call);

   RecursiveMutex _mutex;
   RefVector<LogWriter> _writers;
   Ref<TraceHistory> const _traceHistory;
};

}
