#include "system/process/sysCommandBase.h"

#include <algorithm>
#include <sstream>
#include <typeinfo>

#include <tavrik/exception.h>
#include <tavrik/stringUtil.h>
#include <tavrik/system/guard.h>

namespace Tavrik::System {

char const SysCommandBase::sDefaultWorkingDir[] = ".";
char const SysCommandBase::sNoError[] = "n/a";

static bool IsOutput(SysCommand::CommandStream stream) {
   return stream >= SysCommand::SC_STDOUT && stream <= SysCommand::SC_STDOUT_STDERR;
}

void SysCommandBase::SetCommand(std::string const& command) {
   Guard guard(*this);
   if (command.length() >= MaxPathLengthAllowed()) {
      SetLastError("command must be less than " + std::to_string(MaxPathLengthAllowed()) +
                   " characters");
      throw InvalidArgumentException();
   }
   _command = command;
}

void SysCommandBase::ParseRawCommand(std::string const& line) {
   std::vector<std::string> words;
   StringUtil::ParseShellCommand(line, words);
   if (words.empty()) return;
   Guard guard(*this);
   _command = words.front();
   if (_command.length() >= MaxPathLengthAllowed()) {
      SetLastError("command \"" + _command + "\" must be less than " +
                   std::to_string(MaxPathLengthAllowed()) + " characters");
      throw InvalidArgumentException();
   }
   _arguments.assign(words.begin() + 1, words.end());
}

std::string SysCommandBase::GetCommand() {
   Guard guard(*this);
   return _command;
}

void SysCommandBase::SetArguments(std::vector<std::string> const& arguments) {
   Guard guard(*this);
   _arguments = arguments;
}

std::vector<std::string> SysCommandBase::GetArguments() {
   Guard guard(*this);
   return _arguments;
}

void SysCommandBase::SetEnvironment(std::vector<std::string> const& environment) {
   Guard guard(*this);
   _environment = environment;
}

std::vector<std::string> SysCommandBase::GetEnvironment() {
   Guard guard(*this);
   return _environment;
}

void SysCommandBase::SetWorkingDirectory(std::string const& directory) {
   Guard guard(*this);
   _workingDir = directory;
}

std::string SysCommandBase::GetWorkingDirectory() {
   Guard guard(*this);
   return _workingDir;
}

SysCommand::CommandStream SysCommandBase::PipeOf(CommandStream stream) const {
   bool const merged = stream == SC_STDOUT_STDERR || (stream == SC_STDERR && _mergeOutput);
   return merged ? SC_STDOUT : stream;
}

NativeMutex& SysCommandBase::GetLock(CommandStream stream) {
   if (stream == SC_STDOUT_STDERR && !_mergeOutput) throw InvalidArgumentException();
   return _streamLocks[PipeOf(stream)];
}

std::atomic<bool>& SysCommandBase::Eof(CommandStream stream) {
   if (!IsOutput(stream)) throw InvalidArgumentException();
   return _eof[PipeOf(stream) - SC_STDOUT];
}

bool SysCommandBase::Write(std::string const& text) {
   if (_procState != SC_RUNNING)
      return Fail("Write() can't be called unless Invoke() returned true");
   Guard guard(GetLock(SC_STDIN));
   return WriteInt(text);
}

std::string SysCommandBase::Read(CommandStream stream, int size, bool readFully) {
   constexpr int kLongestText = 0x3FFFFFFB;
   constexpr int kStep = 65536;  // what a pipe holds; a caller may ask for far more than will come
   char const* const error = !IsOutput(stream)     ? "invalid argument stream"
                             : size < 1            ? "invalid argument bufsize"
                             : size > kLongestText ? "invalid argument bufsize too big"
                                                   : nullptr;
   if (error) {
      SetLastError(error);
      return {};
   }
   Guard guard(GetLock(stream));
   GetBlockingState(stream);  // throws when there is no such stream
   std::string data;
   bool more = true;
   while (more && int(data.size()) < size && !Eof(stream)) {
      size_t const start = data.size();
      int const room = std::min(size - int(start), kStep);
      data.resize(start + room);
      int count;
      more = ReadInt(stream, &data[start], room, count) && readFully;
      data.resize(start + count);
   }
   return data.substr(0, data.find('\0'));
}

// Byte by byte: what follows the line feed stays in the pipe, for whoever reads next.
std::string SysCommandBase::ReadLn(CommandStream stream) {
   if (!IsOutput(stream)) {
      SetLastError("Invalid argument");
      return {};
   }
   Guard guard(GetLock(stream));
   std::string line;
   char byte = 0;
   int count;
   while (byte != '\n' && !Eof(stream) && ReadInt(stream, &byte, 1, count))
      if (byte != '\0') line += byte;
   return line;
}

void SysCommandBase::CloseStream(CommandStream stream) {
   if (stream == SC_STDERR) {
      SetLastError("invalid argument stream");
      throw InvalidArgumentException();
   }
   CloseInt(stream);
}

bool SysCommandBase::GetStatus(int& exitCode) {
   Guard guard(*this);
   if (!IsDone() || _procState == SC_FAILED)
      return Fail("Child process currently executing, call WaitForExit() instead");
   if (!_invokeCalled) return Fail("Call Invoke() first");
   exitCode = _exitCode;
   return true;
}

bool SysCommandBase::Kill() {
   Guard guard(*this);
   if (_procState != SC_RUNNING) return Fail("Kill() can't be called unless Invoke returned true");
   return KillInt();
}

void SysCommandBase::SetLastError(std::string text) {
   Guard guard(_lastErrorLock);
   _lastError.swap(text);
}

std::string SysCommandBase::GetLastError() {
   Guard guard(_lastErrorLock);
   return _lastError;
}

std::string SysCommandBase::ToString() {
   ProcessingState const state = _procState;
   std::ostringstream text;
   text << "OBJ: " << typeid(SysCommandBase*).name() << " @" << static_cast<void*>(this) << " { "
        << std::boolalpha << "_eof[0](" << _eof[0] << "), _eof[1](" << _eof[1] << "), "
        << std::noboolalpha << "_invokeCalled(" << _invokeCalled << "), _timesRun(" << _timesRun
        << "), _ioxs(" << _ioxs << "), _cantSignal(0), _bytesRX(" << _bytesRX << "), _bytesTX("
        << _bytesTX << "), _procState(";
   if (state == SC_FAILED)
      text << SC_FAILED;
   else
      text << (state == SC_IDLE ? "SC_IDLE" : "SC_RUNNING");
   text << "), _lastError(" << GetLastError() << ") }";
   return text.str();
}

}
