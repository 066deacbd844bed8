#pragma once

#include <tavrik/system/backtrace.h>

namespace Tavrik::System {

// The back trace of the thread that constructs it.
class BacktracePosix : public ObjectImpl, public virtual Backtrace {
public:
   [[gnu::noinline]] BacktracePosix();

   int GetNumStackFrames() const override { return _count; }
   std::string GetFrameString(int index) const override;
   std::string ToString() override;

private:
   static constexpr int kMaxFrames = 200;

   void* _frames[kMaxFrames];
   int _count = 0;
};

}
