/*
 * Puts log lines together in memory that belongs to the logging thread. Each thread has a small
 * stack of lines: Open pushes one and writes its prefix, Top gives the innermost one for more
 * text, and CloseTop pops it. Lines and clock are reused, so a usual line needs no new memory and
 * no full date conversion.
 */
#include "main/logger/bufferedWriters.h"

#include <chrono>

#include <tavrik/assert.h>
#include <tavrik/exception.h>
#include <tavrik/formatter.h>
#include <tavrik/system/dateTime.h>
#include <tavrik/system/thread.h>

#include "main/logger/logLevel.h"
#include "system/perThread.h"

namespace Tavrik::Service {

// A buffer of this size is there from the first line on; one beyond the limit is not kept.
static constexpr size_t kUsualLine = 1000;
static constexpr size_t kLargestKept = 64 * 1024;

void TlsBufferedLogWriter::Begin(Logger::LogLevel level) {
   // Clearing alone could keep the memory of one huge line for as long as the thread lives.
   if (_text.capacity() > kLargestKept) std::string().swap(_text);
   _text.clear();
   _text.reserve(kUsualLine);
   _level = level;
}

void TlsBufferedLogWriter::Write(char const* data, int length) {
   // Also keeps a negative length from turning into a huge size below.
   if (length <= 0) return;
   _text.reserve(_text.size() + length + 1);  // End needs room for the newline
   _text.append(data, length);
}

std::string_view TlsBufferedLogWriter::End() {
   _text += '\n';
   return _text;
}

std::string_view LineClock::Now() {
   using namespace std::chrono;
   int64_t const now = duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
   int64_t const second = now / 1000;
   // The stored second starts at -1, so the first call fills in the date.
   if (second != _second) {
      System::DateTimeFromUtc(second * 1000000, true).PutShortDateTime(_text, ' ');
      _second = second;
   }
   int const milliseconds = now % 1000;
   // The date and time before it take nineteen characters, 0 to 18. For 509 milliseconds the
   // digits are 509 / 100 = 5, 50 % 10 = 0 and 9.
   _text[19] = '.';
   _text[20] = char('0' + milliseconds / 100);
   _text[21] = char('0' + milliseconds / 10 % 10);
   _text[22] = char('0' + milliseconds % 10);
   // Points into this clock, so the next call changes the text.
   return {_text, 23};
}

// The thread's slot owns the object; this finds it faster.
static thread_local BufferedWriters* sOfThisThread = nullptr;

BufferedWriters& BufferedWriters::OfThisThread() {
   if (!sOfThisThread) {
      static System::PerThread<BufferedWriters> const slot;
      auto writers = MakeRef<BufferedWriters>();
      sOfThisThread = writers.Get();  // first: setting a slot may log
      slot.Set(writers.Get());
   }
   return *sOfThisThread;
}

static std::string ThreadText() {
   std::string text;
   // The id is cast to a pointer only to be printed like one. The constructor does this once per
   // thread.
   PrintFormatter(reinterpret_cast<void const*>(uintptr_t(System::GetThreadId())))
      .PrintToString(text);
   return text;
}

BufferedWriters::BufferedWriters() : _threadText(ThreadText()) {}

BufferedWriters::~BufferedWriters() {
   // A later log call on this thread then makes a new object instead of using the dead one.
   sOfThisThread = nullptr;
   TAVRIK_ASSERT_TEXT(_size == 0, "_writers == __null");
}

void BufferedWriters::Open(Logger::LogLevel level, std::string const& loggerName) {
   if (_size == maxLevels) throw FullException("log lines of one thread");
   _lines[_size].Begin(level);
   // Counted only after Begin, which may throw for lack of memory: a line that failed to begin is
   // not left open.
   ++_size;
   try {
      WriteLogPrefix(loggerName);
      if (_size > 1) {
         // The size already includes this line, so the first nested one is level 2.
         std::string const marker = MessageFormatter::ASPrint("(Log recursion level %1) ", _size);
         Top().Write(marker);
      }
   } catch (...) {
      // The text is worth more than its prefix.
   }
}

TlsBufferedLogWriter& BufferedWriters::Top() {
   TAVRIK_ASSERT_TEXT(_size > 0, "__null != writers");
   return _lines[_size - 1];
}

// Gives "[time thread info 'Http'] " for a logger named Http; the message follows directly.
void BufferedWriters::WriteLogPrefix(std::string const& loggerName) {
   TlsBufferedLogWriter& line = Top();
   line.Write("[");
   line.Write(_clock.Now());
   line.Write(" ");
   line.Write(_threadText);
   line.Write(" ");
   line.Write(GetLevelName(line.GetLevel()));
   line.Write(" '");
   line.Write(loggerName);
   line.Write("'] ");
}

}
