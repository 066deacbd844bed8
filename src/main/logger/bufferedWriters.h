#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include <tavrik/service/logger.h>

namespace Tavrik::Service {

// A line on its way to the output. It stays with its thread until it is whole, so that no lock is
// held while its parts are made.
class TlsBufferedLogWriter {
public:
   void Begin(Logger::LogLevel level);
   void Write(char const* data, int length);
   void Write(std::string_view text) { Write(text.data(), int(text.size())); }
   // The text with its newline, until the next Begin. Cannot fail.
   std::string_view End();

   Logger::LogLevel GetLevel() const { return _level; }

private:
   Logger::LogLevel _level = Logger::none;
   std::string _text;
};

// The current time in the form of the line prefix. Breaks it down once a second.
class LineClock {
public:
   // 2024-02-29 13:05:09.500, local time.
   std::string_view Now();

private:
   int64_t _second = -1;
   char _text[24];
};

// The lines that a thread has open: a thread that logs while it writes a line opens another one.
class BufferedWriters : public ObjectImpl {
public:
   static constexpr int maxLevels = 3;

   static BufferedWriters& OfThisThread();

   BufferedWriters();
   ~BufferedWriters() override;

   // Begins a line with its prefix. Throws FullException when there are too many.
   void Open(Logger::LogLevel level, std::string const& loggerName);
   TlsBufferedLogWriter& Top();
   void CloseTop() { --_size; }

private:
   void WriteLogPrefix(std::string const& loggerName);

   std::string const _threadText;
   LineClock _clock;
   TlsBufferedLogWriter _lines[maxLevels];
   int _size = 0;
};

}
