/*
 * Checks how Header and ClientResponseHeader read a head, what they keep of it and which heads
 * they refuse. FieldsOf writes the fields out again, which shows their order and exact text, and
 * CookiesOf does so for the cookies of a response. Where a table mixes results with errors, the
 * expected text is either the value or the exception's message.
 */
#include "http/http/header.h"

#include <gtest/gtest.h>

using namespace Tavrik;
using namespace Tavrik::Http;

namespace {

// A block is a local variable here: the library must not take references to it.
std::string FieldsOf(std::string const& head, bool response = false) {
   Header header;
   header.FromString(head, response);
   std::string fields;
   header.AppendFields(fields);
   return fields;
}

std::string CookiesOf(std::string const& head) {
   ClientResponseHeader header;
   header.FromString("HTTP/1.1 200 OK\r\n" + head);
   RefDeque<Cookie> cookies(3);
   header.GetCookies(cookies);
   std::string text;
   for (auto const& cookie : cookies) text += cookie->ToString() + "|";
   return text;
}

}

TEST(Header, Fields) {
   // An empty line and a line without a colon vanish, while an empty name counts and sorts first.
   // A bare CR or LF ends no line, so "A: 1\nB: 2\rC: 3" is a single field. The byte E4 sorts
   // behind "z", being compared as 228 and not as a negative number.
   struct {
      std::string head, fields;
   } const cases[] = {
      {"", ""},
      {"b: 2\r\nA:1\r\nab: 3\r\n", "A: 1\r\nab: 3\r\nb: 2\r\n"},
      {"A: 1\r\na: 2\r\nA: 3", "A: 1\r\n"},
      {"Host: a\r\n b\r\n\tc", "Host: a b\tc\r\n"},
      {"Ho\r\n st : a", "Ho st: a\r\n"},
      {"no field\r\n: value\r\nEmpty:", ": value\r\nEmpty: \r\n"},
      {"\r\nA: 1\r\n\r", "A: 1\r\n"},
      {"A: 1\nB: 2\rC: 3", "A: 1\nB: 2\rC: 3\r\n"},
      {"\xE4: 1\r\nz: 2", "z: 2\r\n\xE4: 1\r\n"},
   };
   for (auto const& [head, fields] : cases) EXPECT_EQ(FieldsOf(head), fields) << head;
   EXPECT_THROW(FieldsOf("A: 1\r\n\r\nB: 2"), std::out_of_range);
}

TEST(Header, FieldsSetLaterReplaceEarlierOnes) {
   Header header;
   header.FromString("CONTENT-TYPE: text/html\r\nB: 1", false);
   // Replaces the field whatever its letter case, and the new spelling of the name is the one
   // written.
   header.SetField("Content-Type", "text/plain");
   header.SetField("A", "2");
   header.RemoveField("b");
   std::string fields = "> ";
   header.AppendFields(fields);
   EXPECT_EQ(fields, "> A: 2\r\nContent-Type: text/plain\r\n");

   std::string value = "kept";
   EXPECT_FALSE(header.GetField("B", value));
   EXPECT_EQ(value, "kept");
   EXPECT_TRUE(header.GetField("content-type", value));
   EXPECT_EQ(value, "text/plain");
   header.ClearHeader();
   EXPECT_FALSE(header.GetField("A", value));
}

// What a handler echoes must not become fields of their own.
TEST(Header, NoFieldBreaksOutOfItsLine) {
   Header header;
   for (std::string const text : {"a\rb", "a\nb", "a\r\nSet-Cookie: b"}) {
      EXPECT_THROW(header.SetField("Location", text), InvalidArgumentException);
      EXPECT_THROW(header.SetField(text, "value"), InvalidArgumentException);
   }
   // Built by count, because a literal would end before its zero byte.
   EXPECT_THROW(header.SetField("Location", std::string(1, '\0')), InvalidArgumentException);
   // The texts are checked before anything changes, so no half of a field stays behind.
   EXPECT_FALSE(header.FindField("Location"));
}

// A length that is read differently elsewhere makes a body the next request.
TEST(WordSizeHeader, OnlyACertainLengthCounts) {
   // 9223372036854775807 is the largest length, and one more is out of range. Equal lengths may
   // repeat in fields of their own, but "5, 5" within one field is no number.
   struct {
      char const* fields;
      std::string result;
   } const cases[] = {
      {"A: 1", "-1"},
      {"content-length:", "0"},
      {"Content-Length: 12\r\nCONTENT-LENGTH: 12", "12"},
      {"Content-Length: +9223372036854775807", "9223372036854775807"},
      {"Content-Length: -0", "0"},
      {"Content-Length: -1", "Content-Length is a negative value"},
      {"Content-Length: 9223372036854775808", "Number range exception"},
      {"Content-Length: 18446744073709551621", "Number range exception"},
      {"Content-Length: 12x", "Error formatting number"},
      {"Content-Length: --1", "Error formatting number"},
      {"Content-Length: 0x10", "Error formatting number"},
      {"Content-Length: 1 2", "Error formatting number"},
      {"Content-Length: 5, 5", "Error formatting number"},
      {"Content-Length: 0\r\nHost: a\r\ncontent-length: 30",
       "Contradicting values of Content-Length"},
      {"Transfer-Encoding: identity\r\nTransfer-Encoding: chunked",
       "Contradicting values of Transfer-Encoding"},
   };
   for (auto const& [fields, result] : cases) {
      Header header;
      try {
         header.FromString(fields, false);
         // If a faulty head didn't throw, its number would be compared with the message here and
         // fail.
         EXPECT_EQ(std::to_string(header.GetContentLength()), result) << fields;
         // Starts at -1, so a length left untouched prints just what the table expects for none.
         int64_t length = -1;
         EXPECT_EQ(header.GetContentLength(length), result != "-1") << fields;
         EXPECT_EQ(std::to_string(length), result) << fields;
      } catch (MalformedHeaderException const& error) {
         EXPECT_EQ(error.what(), result) << fields;
      }
   }
}

TEST(Header, ConnectionAndTransferCoding) {
   // Only an exact "close" ends keep-alive, so "Close" and "close, upgrade" don't; "gzip" counts
   // as chunked because it isn't "identity".
   struct {
      char const* fields;
      bool keepAlive, chunked;
   } const cases[] = {
      {"", true, false},
      {"Connection: close\r\nTransfer-Encoding: Identity", false, false},
      {"Connection: Close\r\nTransfer-Encoding: CHUNKED", true, true},
      {"Connection: close, upgrade\r\nTransfer-Encoding: gzip", true, true},
   };
   for (auto const& [fields, keepAlive, chunked] : cases) {
      Header header;
      header.FromString(fields, false);
      EXPECT_EQ(header.GetKeepAlive(), keepAlive) << fields;
      EXPECT_EQ(header.IsChunkedTransferEncoding(), chunked) << fields;
   }
}

TEST(Header, CookiesLeaveTheFields) {
   // Which fields hold cookies depends on the direction: a request gives up Cookie and keeps
   // Set-Cookie as a plain field, while a response yields cookies from both Set-Cookie fields and
   // none from Cookie.
   EXPECT_EQ(FieldsOf("Cookie: a=1\r\nB: 2\r\nSet-Cookie: c"), "B: 2\r\nSet-Cookie: c\r\n");
   EXPECT_EQ(CookiesOf("Set-Cookie: a=1; Path=/x\r\nCookie: b=2\r\nset-cookie: c=3"),
             "a=\"1\"; $Path=/x|c=\"3\"; $Path=/|");
}

TEST(ClientResponseHeader, Status) {
   // The reason follows from the number and not from the line, so "Nothing here" turns into "Not
   // Found". Without a blank the whole line is the status, as in "500". The zeros of "2OO" are
   // letters.
   struct {
      char const* head;
      std::string result;
   } const cases[] = {
      {"HTTP/1.1 404 Nothing here\r\n", "404 Not Found"},
      {"HTTP/1.0 200\r\nA: 1\r\n", "200 OK"},
      {"500\r\n", "500 Internal Server Error"},
      {"HTTP/1.1 200 OK", "status not found"},
      {"HTTP/1.1 2OO OK\r\n", "Error formatting number"},
      {"HTTP/1.1 99999999999 OK\r\n", "Number range exception"},
      {"HTTP/1.1 299 Odd\r\n", "Object not found"},
   };
   for (auto const& [head, result] : cases) {
      try {
         ClientResponseHeader header;
         header.FromString(head);
         auto const& [code, reason] = header.GetResponseCode();
         EXPECT_EQ(std::to_string(code) + ' ' + std::string(reason), result) << head;
         // Same address, not just same text: the reason is the one that GetResponseCodeInfo refers
         // to, not a copy.
         EXPECT_EQ(&reason[0], &GetResponseCodeInfo(code).reason[0]);
      } catch (Exception const& error) {
         EXPECT_EQ(error.what(), result) << head;
      }
   }
}
