// One HTTP POST at a time, its body pushed piece by piece: session, connection, request, then send, write as
// often as needed, receive, read the status. Nothing is kept between requests.
#pragma once

#include "platform/base.h"

namespace platform {

// ---- Proxies. A proxy is "host:port" or an address; "http=...;https=..." names one for each kind of
// request.

struct HttpProxy {
  std::u16string proxy;
  std::u16string bypass;  // hosts reached directly, separated by ";" or blanks; "*" may stand first in each
};
struct HttpProxyConfig : HttpProxy {
  bool detects_automatically = false;
  std::u16string script;  // address of a configuration script
};
// Reads the user's proxies from http_proxy, https_proxy and no_proxy; all is empty without them. False means
// that no proxy is to be used.
bool WinHttpGetIEProxyConfigForCurrentUser(HttpProxyConfig& config);

struct HttpProxyOptions {
  bool detects_automatically = false;
  std::u16string script;
};
// Returns false when no proxy is found automatically; the configured one then holds.
bool WinHttpGetProxyForUrl(Handle session, const char16_t* address, const HttpProxyOptions& options,
                           HttpProxy& proxy);

// ---- Requests. A call that fails returns null or false with an error number. Handles are closed one by one,
// in any order.

enum : uint32_t { WINHTTP_ACCESS_TYPE_NO_PROXY = 1, WINHTTP_ACCESS_TYPE_NAMED_PROXY = 3 };
enum : uint32_t { WINHTTP_FLAG_SECURE = 0x00800000 };

Handle HttpOpenSession(const char16_t* user_agent, uint32_t access_type, const char16_t* proxy = nullptr,
                       const char16_t* bypass = nullptr);
Handle HttpConnect(Handle session, const char16_t* host, uint16_t port);
// Prepares a request, without any traffic yet. The only method is "POST".
Handle HttpOpenRequest(Handle connection, const char16_t* method, const char16_t* page, uint32_t flags);
// Adds a header "Name: value", with or without line end. It replaces one of the same name.
bool HttpAddHeader(Handle request, const char16_t* header);
// Connects and sends the head, which announces exactly that length.
bool HttpSend(Handle request, uint64_t total_length);
bool HttpWrite(Handle request, const void* data, uint32_t size, uint32_t* written);
// Waits for the answer. Redirects are not followed.
bool HttpReceive(Handle request);
bool HttpQueryStatus(Handle request, uint32_t& status);
bool HttpClose(Handle handle);

}  // namespace platform
