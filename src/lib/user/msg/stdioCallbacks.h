#pragma once

#include <tavrik/lib/msg.h>

// How messages reach a user who sits at the standard streams.
namespace Tavrik::Lib {

extern MsgCallbackList const kStdioCallbacks;

// The title of a type of message: a message id string.
char const* MessageTitle(int type);

}
