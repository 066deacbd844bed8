/*
 * Checks that the syslog writer gathers text into whole messages, and that the system log is
 * opened and closed in step. The C functions defined here turn the calls that reach them into
 * texts in sCalls, such as "6:a" for priority 6, and the tests compare that list with what they
 * expect. The list outlives a test, so a test must take or clear what came before.
 */
#include <tavrik/service/syslog.h>

#include <cstdarg>
#include <vector>

#include <gtest/gtest.h>

namespace {

std::vector<std::string> sCalls;

void Record(int priority, char const* format, va_list arguments) {
   char text[4096];
   vsnprintf(text, sizeof text, format, arguments);
   sCalls.push_back(std::to_string(priority) + ":" + text);
}

}

// These stand in for the C library's, for the whole test program.
extern "C" {

void syslog(int priority, char const* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   Record(priority, format, arguments);
   va_end(arguments);
}

// What syslog becomes in fortified builds.
void __syslog_chk(int priority, int, char const* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   Record(priority, format, arguments);
   va_end(arguments);
}

void openlog(char const* ident, int, int facility) {
   // A std::string can't be made from a null pointer, so a null ident is recorded as "-".
   sCalls.push_back(std::string("open ") + (ident ? ident : "-") + " " + std::to_string(facility));
}

void closelog() {
   sCalls.push_back("close");
}
}

namespace Tavrik {
namespace {

using Calls = std::vector<std::string>;

TEST(SyslogWriter, SendsWholeMessages) {
   Ref<SyslogWriter> writer;
   CreateSyslogWriter(writer);
   auto sentBy = [&](std::string const& text) {
      writer->Write(text.data(), int(text.size()));
      return std::exchange(sCalls, {});
   };
   // Without a line end the text is held back. The next write completes it, and "%s" must come out
   // unformatted.
   EXPECT_EQ(sentBy("100%s"), Calls());
   EXPECT_EQ(sentBy("def\n"), Calls{"6:100%sdef\n"});
   EXPECT_EQ(sentBy("a\nb"), Calls{"6:a\nb"});
   EXPECT_EQ(sentBy(std::string(1000, 'x')), Calls());
   writer->SetLogPriority(3);
   // The 1000 characters held so far and these 256 leave as one message of 1256, at the new
   // priority.
   EXPECT_EQ(sentBy(std::string(256, 'x')), Calls{"3:" + std::string(1256, 'x')});
   EXPECT_EQ(sentBy("rest"), Calls());
   writer->Close();
   EXPECT_EQ(sCalls, Calls{"3:rest"});
}

TEST(Syslog, OpensOnceAndOnlyForKnownFacilities) {
   // The writer test leaves "3:rest" behind.
   sCalls.clear();
   DestroySyslog();
   EXPECT_FALSE(InitSyslog("agent", "local7"));
   EXPECT_FALSE(InitSyslog("agent", "LOCAL0"));
   EXPECT_TRUE(InitSyslog("agent", "local0"));
   EXPECT_FALSE(InitSyslog("agent", "user"));
   DestroySyslog();
   EXPECT_TRUE(InitSyslog("", "user"));
   DestroySyslog();
   EXPECT_EQ(sCalls, (Calls{"open agent 128", "close", "open - 8", "close"}));
}

}
}
