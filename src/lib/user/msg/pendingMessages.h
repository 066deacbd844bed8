#pragma once

#include <cstdarg>
#include <string>

#include <tavrik/lib/basicTypes.h>

// The messages that the calling thread appended and nobody showed yet.
namespace Tavrik::Lib {

void MsgAppendMessage(char const* idString, va_list arguments) TAVRIK_PRINTF(1, 0);
void LogPendingMessages(std::string const& heading);
// Returns what was pending.
std::string TakePendingMessages();

}
