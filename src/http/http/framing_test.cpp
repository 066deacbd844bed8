/*
 * Checks where a message's body ends, first from the head alone and then over chunks.
 * ScanRequestHead and ScanResponseHead turn a head into a HeadFraming, BodyFraming starts from it,
 * and Describe makes the outcome a short text for the tables. The chunk test feeds the same bytes
 * in pieces of several sizes.
 */
#include <gtest/gtest.h>

#include <string>

#include "http/http/bodyFraming.h"

namespace Tavrik::Http {

using Fault = BodyFraming::Fault;

static constexpr BodyFraming::Rules kStrict = {.maxSizeLine = 32, .maxSizeWidth = 18};

// Gives "chunks", "close" or the number of bytes left, with "?" behind it when the end is not
// unambiguous: "5?" is a body of 5 bytes that others may measure differently.
static std::string Describe(BodyFraming const& body) {
   return (body.IsChunked()        ? "chunks"
           : body.RunsUntilClose() ? "close"
                                   : std::to_string(body.GetDataLeft())) +
          (body.IsUnambiguous() ? "" : "?");
}

// A head that anybody could read otherwise must never pass for a clear one.
TEST(WordSizeFraming, RequestHeads) {
   // What stands before a "?" is the end that a generous reader still finds: "+5" and a 5 behind a
   // vertical tab both count as 5. 18446744073709551621 is 2^64 + 5 and would pass for 5 if it
   // wrapped around, so it must leave no length at all.
   for (auto const& [fields, expected] : std::vector<std::pair<std::string, std::string>>{
           {"X-Content-Length: 60", "0"},
           {"content-length:5\r\nContent-Length: \t5 ", "5"},
           {"Content-Length: 9223372036854775807", "9223372036854775807"},
           {"Transfer-Encoding: gzip , CHUNKED", "chunks"},
           {"Content-Length: 18446744073709551621", "0?"},
           {"Content-Length: 5\r\nContent-Length: 6", "0?"},
           {"Content-Length: +5", "5?"},
           {"Content-Length: \v5", "5?"},
           {"Content-Length : 5", "5?"},
           {"Content-Length:\r\n 5", "5?"},
           {"Content-Length 5", "0?"},
           {"X: y\r\n Content-Length: 5", "0?"},
           {"X: y\rContent-Length: 5", "0?"},
           {"X: y\nContent-Length: 5", "0?"},
           {"X: y\r", "0?"},
           {"Transfer-Encoding: xchunked", "0?"},
           {"Transfer-Encoding: chunked, gzip", "0?"},
           {"Transfer-Encoding: chunked\f", "chunks?"},
           {"Transfer-Encoding: chunked\r\nTransfer-Encoding: chunked", "chunks?"},
           {"Transfer-Encoding: chunked\r\nContent-Length: 5", "chunks?"}}) {
      BodyFraming body(kStrict);
      body.StartRequest(ScanRequestHead("POST / HTTP/1.1\r\n" + fields + "\r\n\r\n"));
      EXPECT_EQ(Describe(body), expected) << fields;
   }
   EXPECT_TRUE(ScanRequestHead("PUT /HTTP/1.1 HTTP/1.0\r\nTransfer-Encoding: chunked").isUnclear);
   EXPECT_TRUE(ScanRequestHead("GET /\r HTTP/1.1\r\n\r\n").isUnclear);
   // The path holds "host:" and X-Host ends with the name; neither may match.
   EXPECT_EQ(FindFieldInHead("GET /host:a HTTP/1.1\r\nX-Host: b\r\nHOST: c \r\n\r\n", "host"), "c");
}

TEST(Framing, ResponseHeads) {
   // Statuses 100, 204 and 304 have no body whatever their fields say. Without length and chunks a
   // 200 runs until the connection closes, even when keep-alive makes `closes` false.
   struct {
      char const *head, *body;
      bool closes;
   } const cases[] = {
      {"HTTP/1.1 429 Wait\r\nContent-Length: 5\r\n", "5", false},
      {"HTTP/1.1 200\r\nTransfer-Encoding: gzip\r\nConnection: x, Close\r\n", "close", true},
      {"HTTP/1.1 100 Continue\r\n", "0", false},
      {"HTTP/1.1 204 No Content\r\nTransfer-Encoding: chunked\r\n", "0", false},
      {"HTTP/1.0 304 Not Modified\r\nContent-Length: 99\r\n", "0", true},
      {"HTTP/1.0 200 OK\r\nConnection: keep-alive\r\n", "close", false},
      {"HTTP/1.1 2000 OK\r\nContent-Length: 5\r\n", "5?", false},
   };
   for (auto const& [text, expected, closes] : cases) {
      HeadFraming const head = ScanResponseHead(text);
      BodyFraming body(kStrict);
      body.StartResponse(head, false);
      EXPECT_EQ(Describe(body), expected) << text;
      EXPECT_EQ(head.closes, closes) << text;
      body.StartResponse(head, true);
      EXPECT_TRUE(body.HasEnded()) << text;
   }
}

// The end and the fault must not depend on where the pieces end.
TEST(WordSizeFraming, StrictChunks) {
   std::string const end = "\r\nhello\r\n0\r\n\r\n";
   // In "5;" with 28 x the size line takes 2 + 28 + 2 = 32 bytes with its CR LF, just what kStrict
   // allows; one x more is too long. Trailer lines are not held to that limit. 8000000000000005 is
   // hexadecimal for 2^63 + 5, beyond a signed 64-bit size.
   for (auto const& [text, fault] : std::vector<std::pair<std::string, Fault>>{
           {"0\r\nA: 1\r\nB: " + std::string(99, 'x') + "\r\n\r\n", Fault::None},
           {"5 " + end, Fault::None},
           {"00000000000000005" + end, Fault::None},
           {"5;" + std::string(28, 'x') + end, Fault::None},
           {"5;" + std::string(29, 'x') + end, Fault::SizeLineTooLong},
           {"000000000000000005" + end, Fault::SizeTooLarge},
           {"8000000000000005" + end, Fault::SizeTooLarge},
           {" 5" + end, Fault::SizeMissing},
           {"1\r\nx\r\n\r\n", Fault::SizeMissing},
           {"5\t" + end, Fault::SizeMalformed},
           {"5\nhello", Fault::SizeLineEnd},
           {"5;a\nb" + end, Fault::SizeLineEnd},
           {"5\r" + end, Fault::SizeLineEnd},
           {"3" + end, Fault::DataEnd},
           {"1\r\nx\n", Fault::DataEnd},
           {"1\r\nx\r0\r\n\r\n", Fault::DataEnd},
           {"0\r\n\n", Fault::TrailerLineEnd},
           {"0\r\nA: 1\r2\r\n\r\n", Fault::TrailerLineEnd}}) {
      for (size_t const piece : {1, 3, 1000}) {
         BodyFraming body(kStrict);
         body.StartChunked();
         // "GET" plays the next message: Skip must leave it alone, so `taken` has to stop at the
         // size of `text`.
         std::string const input = text + "GET";
         size_t taken = 0;
         for (size_t i = 0; i < input.size(); i += piece)
            taken += body.Skip(input.substr(i, piece));
         EXPECT_EQ(body.GetFault(), fault) << text;
         EXPECT_EQ(body.HasEnded() && taken == text.size(), fault == Fault::None) << text;
      }
   }
}

}
