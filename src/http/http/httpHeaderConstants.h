#pragma once

// The texts that messages are made of.
namespace Tavrik::Http::HttpHeaderConstants {

inline constexpr char kHttp10[] = "HTTP/1.0";
inline constexpr char kHttp11[] = "HTTP/1.1";

// Names of fields.
inline constexpr char kContentLength[] = "Content-Length";
inline constexpr char kCookie[] = "Cookie";
inline constexpr char kSetCookie[] = "Set-Cookie";
inline constexpr char kConnection[] = "Connection";
inline constexpr char kLocation[] = "Location";
inline constexpr char kUserAgent[] = "User-Agent";
inline constexpr char kContentType[] = "Content-Type";
inline constexpr char kHost[] = "Host";
inline constexpr char kExpect[] = "Expect";
inline constexpr char kTransferEncoding[] = "Transfer-Encoding";

// The path of a cookie, in requests and in responses.
inline constexpr char kRequestPath[] = "$Path";
inline constexpr char kResponsePath[] = "Path=";

// Values of Connection and Transfer-Encoding.
inline constexpr char kKeepAlive[] = "Keep-Alive";
inline constexpr char kClose[] = "close";
inline constexpr char kChunked[] = "chunked";
inline constexpr char kIdentity[] = "identity";

// Methods.
inline constexpr char kOptions[] = "OPTIONS";
inline constexpr char kGet[] = "GET";
inline constexpr char kHead[] = "HEAD";
inline constexpr char kPost[] = "POST";
inline constexpr char kPut[] = "PUT";
inline constexpr char kDelete[] = "DELETE";
inline constexpr char kTrace[] = "TRACE";
inline constexpr char kConnect[] = "CONNECT";

}
