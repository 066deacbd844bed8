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
   // The same text, without allocating.
   void WriteTo(int descriptor) const;

private:
   static constexpr int kMaxFrames = 200;

   // Returns the length.
   int PrintFrame(int index, char (&line)[64]) const;

   void* _frames[kMaxFrames];
   int _count = 0;
};

}
