#pragma once

#include <string>

#include <tavrik/object.h>

namespace Tavrik::System {

// The chain of return addresses of one thread, innermost first, at most 200. Its ToString is the
// text of all frames, one line each.
class TAVRIK_API Backtrace : public virtual Object {
public:
   virtual int GetNumStackFrames() const = 0;
   virtual std::string GetFrameString(int index) const = 0;
};

}
