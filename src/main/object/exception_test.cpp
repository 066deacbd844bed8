/*
 * Checks that exceptions of several classes carry a back trace that starts at the right function,
 * that copies keep type, message and trace, and that a trace prints frame by frame. Construct
 * builds the exceptions at a known depth and reports its own return address, against which the
 * recorded frames are compared.
 */
#include <tavrik/exception.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdio>
#include <memory>

#include <tavrik/system/backtrace.h>
#include <tavrik/system/systemException.h>

namespace Tavrik {
namespace {

struct Constructed {
   std::unique_ptr<Exception> error;
   void* caller;
};

// Must not be inlined: it has to own a frame, so that frame 3 lies in it and frame 4 in its
// caller.
template <class E, class... Args>
[[gnu::noinline]] Constructed Construct(Args... arguments) {
   return {std::unique_ptr<Exception>(new E(arguments...)), __builtin_return_address(0)};
}

// A log that shows the library's own frames, or misses the function that failed, misleads.
TEST(Exception, WhereBeginsWithTheFunctionThatConstructedIt) {
   for (Constructed const& made :
        {Construct<TimeoutException>(), Construct<NumberRangeException>(std::string("text")),
         Construct<ResourceInUseException>(std::string("port")), Construct<SystemException>(2),
         Construct<SystemException>(SystemErrorCode()), Construct<FileIOException>()}) {
      SCOPED_TRACE(made.error->what());
      char caller[40];
      std::snprintf(caller, sizeof caller, "[04] eip %#08zx  \n",
                    reinterpret_cast<size_t>(made.caller));
      // Frame 4 has to be exactly the return address noted in Construct. The address within
      // Construct isn't known, so for frame 3 just the start of the line is compared.
      EXPECT_EQ(made.error->GetBacktrace()->GetFrameString(4), caller);
      EXPECT_EQ(made.error->Where().find("\t-> [03] eip 0x"), 0);
      EXPECT_EQ(made.error->Where().find("\t-> [04]"), made.error->Where().find('\n') + 1);
   }
}

TEST(Exception, CopiesAreWhatTheOriginalWas) {
   std::unique_ptr<Exception> copy;
   Ref<System::Backtrace> backtrace;
   {
      FileFormatException original("line 3");
      // This reference keeps the trace alive beyond the original, so the later pointer comparison
      // can't match a new object at a reused address.
      backtrace.Reset(original.GetBacktrace());
      Exception& base = original;
      // Cloned through the base class: the handler below catches the copy only if it kept its real
      // type.
      copy.reset(base.Clone());
   }
   try {
      copy->Throw();
   } catch (FileFormatException const& error) {
      EXPECT_STREQ(error.what(), "File Format Exception: line 3");
      EXPECT_EQ(error.GetDetail(), "line 3");
      EXPECT_EQ(error.GetBacktrace(), backtrace.Get());
   }
}

TEST(Backtrace, PrintsOneLineAFrame) {
   TimeoutException error;
   System::Backtrace* backtrace = error.GetBacktrace();
   int const frames = backtrace->GetNumStackFrames();
   std::string all;
   for (int i = 0; i < frames; ++i) all += backtrace->GetFrameString(i);
   EXPECT_EQ(backtrace->ToString(), all);
   for (int outside : {-1, frames})
      EXPECT_EQ(backtrace->GetFrameString(outside), "Stack request out of bounds");
}

}
}
