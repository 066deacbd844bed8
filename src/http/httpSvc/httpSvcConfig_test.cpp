/*
 * Checks the settings reader by what it returns and by what it logs. Each Reading runs it once
 * over a few settings and keeps both results. The buffer size is not part of the returned object,
 * so the tests observe it through GetBlockSize.
 */
#include "http/httpSvc/httpSvcConfig.h"

#include <gmock/gmock.h>
#include <tavrik/exception.h>
#include <boost/regex.hpp>

#include "http/httpSvc/responseBuffer.h"
#include "posix/pool/testPool.h"

using namespace Tavrik;
using namespace Tavrik::Http;

namespace {

using System::Settings;
using testing::HasSubstr;
using testing::Not;

struct Reading {
   explicit Reading(Settings const& settings)
      : config(ReadHttpSvcConfig(System::TestConfig(settings).view.Get(), log.logger.Get())),
        lines(log.Lines()) {}

   // The order of the members matters: the log must exist before the config is read with its
   // logger, and the lines are fetched last, when everything has been logged.
   Service::CapturedLog log;
   Ref<HttpSvcConfig> config;
   std::string lines;
};

TEST(HttpSvcConfig, ReadsWhatIsSetAndSaysSo) {
   // Compared with itself later and not with a fixed number, because the size outlives a test and
   // another one may have changed it.
   size_t const blockSize = GetBlockSize();
   Reading const absent({});
   EXPECT_EQ(absent.config->_readTimeout, 45'000'000);
   EXPECT_EQ(absent.config->_authenticatedReadTimeout, -1);
   EXPECT_THAT(absent.lines, Not(HasSubstr("Setting")));
   EXPECT_THAT(absent.lines,
               HasSubstr("Using default for agentsNeedingContentLength: 'Zarvel-client'\n"));
   EXPECT_THAT(absent.lines, HasSubstr("Max buffered response size is 104857600 bytes\n"));
   EXPECT_EQ(GetBlockSize(), blockSize);

   Reading const set({{"readTimeoutMs", "-1"},
                      {"authenticatedWriteTimeoutMs", "3000000"},
                      {"buffersize", "65536"},
                      {"maxBufferedResponseBytes", "2000000000"},
                      {"nonChunkingAgents", "Old.*"}});
   EXPECT_EQ(set.config->_readTimeout, -1000);
   EXPECT_THAT(set.lines, HasSubstr("Setting readTimeoutMs to -1 disabled\n"));
   // 3000000 ms in microseconds, which would not fit in 32 bits.
   EXPECT_EQ(set.config->_authenticatedWriteTimeout, 3'000'000'000);
   EXPECT_EQ(set.config->_maxBufferedResponseBytes, 2'000'000'000);
   EXPECT_THAT(set.lines, HasSubstr("Setting buffer size to 65536\n"));
   EXPECT_LT(GetBlockSize(), 65536u);
   EXPECT_THAT(set.lines, HasSubstr("Loaded nonChunkingAgents: 'Old.*'\n"));
}

TEST(WordSizeHttpSvcConfig, NoResponseOutgrowsTheAddresses) {
   Reading const reading(Settings{{"maxBufferedResponseBytes", "5000000000"}});
   // The value fits a 64-bit ptrdiff_t but not a 32-bit one, where the default remains.
   EXPECT_EQ(reading.config->_maxBufferedResponseBytes,
             sizeof(void*) > 4 ? 5'000'000'000 : 104'857'600);
}

// A mistake in the file must neither stop the service nor end the process.
TEST(HttpSvcConfig, RefusesWhatWouldNotWork) {
   size_t const blockSize = GetBlockSize();
   for (char const* size : {"544", "-1"}) {
      EXPECT_THAT(Reading(Settings{{"buffersize", size}}).lines, HasSubstr("warning"));
      EXPECT_EQ(GetBlockSize(), blockSize);
   }
   // The first fails in the regex library, the second in the reader's own check for emptiness.
   for (char const* pattern : {"(", ""}) {
      Reading const reading(Settings{{"nonChunkingAgents", pattern}});
      EXPECT_THAT(reading.lines,
                  HasSubstr("Unable to parse nonChunkingAgents: '" + std::string(pattern) +
                            "'.  Using default: 'Zarvel Norra Client|Zarvel-client|"
                            "Zarvel-client/3.*'\n"));
      // A match must cover the whole string, so the alternative ending in "/3.*" is the one that
      // accepts it. This shows that the default was really compiled and not just logged.
      EXPECT_TRUE(boost::regex_match("Zarvel-client/3.5", *reading.config->_nonChunkingAgents));
   }
   // Text that is no number gets no default: the exception leaves the reader.
   EXPECT_THROW(Reading(Settings{{"writeTimeoutMs", "soon"}}), NumberFormatException);
}

}
