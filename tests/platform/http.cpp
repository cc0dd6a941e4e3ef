/*
 * Tests the WinHTTP-like client against a small local server, mostly through Post, which runs one
 * upload from session to status and closes its handles. What the server received is compared with
 * what was sent, and the returned number shows which step failed. Proxy tests often point one of
 * the two routes at a dead port, so that a 200 proves which route was taken. The fixture sets a
 * short time limit before each test and uses ResetAll afterwards to find handles left open.
 */
#include "platform/http.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <thread>

#include "platform/code_page.h"
#include "platform/failure_plan.h"
#include "platform/test_hooks.h"
#include "tests/support/reset_all.h"
#include "tests/support/web_server.h"

namespace platform {
namespace {

using namespace web;

// ---- An upload as the crash reports do it: Post returns the HTTP status, or the step that failed.

enum Outcome : uint32_t { kNotSent = 1, kNotWritten = 2, kNotReceived = 3 };

struct Upload {
  uint16_t port;
  std::string body = "hello";
  size_t piece = 8192;
  const char16_t* host = u"127.0.0.1";
  const char16_t* page = u"report";
  uint32_t flags = 0;
  HttpProxy proxy = {};
  size_t announced = 0;  // the announced length; 0 stands for that of the body
};

// The outcomes 1 to 3 lie below the range of HTTP statuses, so one return value can carry either
// without confusion.
uint32_t Post(const Upload& upload) {
  Handle session = HttpOpenSession(
      u"Tester", upload.proxy.proxy.empty() ? WINHTTP_ACCESS_TYPE_NO_PROXY : WINHTTP_ACCESS_TYPE_NAMED_PROXY,
      upload.proxy.proxy.c_str(), upload.proxy.bypass.c_str());
  Handle connection = HttpConnect(session, upload.host, upload.port);
  Handle request = HttpOpenRequest(connection, u"POST", upload.page, upload.flags);
  // The two calls name the same header in different case, one with a line end and one without.
  // Both must be accepted, and the second value must win.
  EXPECT_TRUE(HttpAddHeader(request, u"Content-Type: text/plain\r\n"));
  EXPECT_TRUE(HttpAddHeader(request, u"content-type: application/octet-stream"));
  // The steps sit in a lambda so that an early return still reaches the closing of the handles
  // below.
  auto outcome = [&]() -> uint32_t {
    if (!HttpSend(request, upload.announced ? upload.announced : upload.body.size())) return kNotSent;
    // The last piece may be shorter: 5 bytes in pieces of 2 make writes of 2, 2 and 1. An empty
    // body makes no write.
    for (size_t position = 0; position < upload.body.size(); position += upload.piece) {
      std::string piece = upload.body.substr(position, upload.piece);
      uint32_t written;
      if (!HttpWrite(request, piece.data(), static_cast<uint32_t>(piece.size()), &written))
        return kNotWritten;
      EXPECT_EQ(written, piece.size());
    }
    uint32_t status = 0;
    if (!HttpReceive(request) || !HttpQueryStatus(request, status)) return kNotReceived;
    return status;
  }();
  // The session is closed before the handles made from it, which must stay closable on their own.
  // Closing the request a second time must fail.
  EXPECT_TRUE(HttpClose(session));
  EXPECT_TRUE(HttpClose(request));
  EXPECT_TRUE(HttpClose(connection));
  EXPECT_FALSE(HttpClose(request));
  return outcome;
}

class Http : public testing::Test {
 protected:
  Http() { HttpSettings().time_limit = 2; }
  // ResetAll returns the kinds of the handles still open, so any test that leaks one fails here.
  ~Http() override { EXPECT_EQ(ResetAll(), std::vector<std::string>()); }
};

TEST_F(Http, APostArrivesWholeWithItsExactLength) {
  // Each entry is the offset at which it starts, followed by a zero byte. Lost or swapped pieces
  // thus change the text, and code that stops at a zero byte would cut it short.
  std::string body;
  while (body.size() < 300'000) body += std::to_string(body.size()) + '\0';
  // The last size exceeds the body, which ends at 300'006 bytes at most, so all of it goes out in
  // one write.
  for (size_t piece : {8192, 1, 300'100}) {
    Server server({});
    // With pieces of one byte, 500 bytes already mean 500 writes.
    std::string sent = piece == 1 ? body.substr(0, 500) : body;
    EXPECT_EQ(Post({.port = server.port, .body = sent, .piece = piece, .page = u"a/b.php?c=1"}), 200u);
    EXPECT_EQ(server.Body(), sent);
    const std::string& request = server.Request();
    EXPECT_TRUE(request.starts_with("POST /a/b.php?c=1 HTTP/1.1\r\n"));
    EXPECT_NE(request.find("\r\nContent-Length: " + std::to_string(sent.size()) + "\r\n"), request.npos);
    EXPECT_NE(request.find("\r\nUser-Agent: Tester\r\n"), request.npos);
    EXPECT_NE(request.find("\r\ncontent-type: application/octet-stream\r\n"), request.npos);
    EXPECT_EQ(request.find("text/plain"), request.npos) << "the later header replaces the first";
    // An Expect header would ask the server for an interim answer before the body is sent.
    EXPECT_EQ(request.find("Expect"), request.npos);
  }
}

TEST_F(Http, TheStatusIsTheServersAndRedirectsAreNotFollowed) {
  // The status counts as soon as the headers are complete, so a body cut short still gives 200. An
  // answer without a status line, or none at all, is a failed receive.
  struct {
    const char* answer;
    uint32_t status;
  } rows[] = {
      {"HTTP/1.1 302 Found\r\nLocation: http://127.0.0.1:1/\r\nContent-Length: 0\r\n\r\n", 302},
      {"HTTP/1.1 500 Broken\r\nContent-Length: 4\r\n\r\noops", 500},
      {"HTTP/1.1 200 OK\r\nContent-Length: 1000000\r\n\r\ncut short", 200},
      {"HTTP/1.0 204 Nothing\r\n\r\n", 204},
      {"no HTTP at all", kNotReceived},
      {"", kNotReceived},
  };
  for (const auto& row : rows) {
    Server server({.answer = row.answer});
    EXPECT_EQ(Post({.port = server.port}), row.status) << row.answer;
  }
}

TEST_F(Http, AFailureToConnectComesWithSend) {
  uint16_t closed_port;
  {
    Server server({});
    closed_port = server.port;
    Post({.port = closed_port});
  }
  // The server went away with its scope, so its port now refuses connections. HttpConnect reports
  // nothing of this; the failure shows when the request is sent.
  EXPECT_EQ(Post({.port = closed_port}), kNotSent);
  // A DNS label holds at most 63 bytes, so 70 can't be a valid name.
  std::u16string unknown(70, u'x');  // too long for a name server, so none is asked
  EXPECT_EQ(Post({.port = closed_port, .host = unknown.c_str()}), kNotSent);
}

TEST_F(Http, ConnectingAndWritingCanBePlannedToFail) {
  Server server({});
  PlanFailure({.operation = Operation::kHttpConnect, .name_part = u"127.0.0.1", .fail = 1});
  // The first upload fails before it writes, so the two writes allowed here are left for the
  // second: "he" and "ll" pass, "o" fails, and the server holds "hell".
  PlanFailure({.operation = Operation::kHttpWrite, .pass = 2});
  EXPECT_EQ(Post({.port = server.port}), kNotSent);
  EXPECT_EQ(Post({.port = server.port, .piece = 2}), kNotWritten);
  EXPECT_EQ(server.Body(), "hell");
}

TEST_F(Http, AServerThatClosesEarlyFailsTheWriteNotTheProcess) {
  Server server({.answer = nullptr, .reads = 10});
  // The body is far larger than socket buffers usually hold, so the client is still writing when
  // the server closes. Such a write raises SIGPIPE, which ends the process unless it is
  // suppressed.
  EXPECT_EQ(Post({.port = server.port, .body = std::string(50'000'000, 'x')}), kNotWritten);
}

TEST_F(Http, AServerThatNeverAnswersIsGivenUp) {
  Server server({.answer = nullptr});
  auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(Post({.port = server.port}), kNotReceived);
  // The limit set by the fixture is 2; the wider bound leaves room for a slow machine.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(9));
}

TEST_F(Http, ABodyShorterThanAnnouncedFailsAtOnce) {
  Server server({});
  // Five bytes are sent where six were announced. Each write succeeds, so the shortfall shows when
  // the answer is asked for.
  EXPECT_EQ(Post({.port = server.port, .announced = 6}), kNotReceived);
}

TEST_F(Http, ASecureRequestChecksCertificateAndHostName) {
  Identity identity;
  struct {
    std::string authority;
    const char16_t* host;
    uint32_t outcome;
  } rows[] = {
      {identity.file, u"127.0.0.1", 200},
      {identity.file, u"localhost", kNotSent},  // the certificate is for another name
      {"", u"127.0.0.1", kNotSent},             // nobody vouches for it
  };
  for (const auto& row : rows) {
    Server server({.identity = &identity});
    HttpSettings().certificate_authority = row.authority;
    EXPECT_EQ(Post({.port = server.port, .host = row.host, .flags = WINHTTP_FLAG_SECURE}), row.outcome);
    // A failed certificate check ends the connection during the handshake, before any of the
    // request is sent.
    EXPECT_EQ(server.Request().empty(), row.outcome != 200) << "nothing is sent to a stranger";
  }
}

TEST_F(Http, ANamedProxyIsUsedUnlessTheHostIsBypassed) {
  // None of these lists matches the host. Names under .invalid never resolve, so a 200 can only
  // come by way of the proxy, which also gets the full address in the request line.
  for (auto bypass : {u"", u"example.org;*.test", u"127.0.0.2 *.0.0.2"}) {
    Server proxy({});
    std::u16string name = u"127.0.0.1:" + Utf16(std::to_string(proxy.port));
    EXPECT_EQ(Post({.port = 80, .host = u"shop.invalid", .proxy = {name, bypass}}), 200u);
    EXPECT_TRUE(proxy.Request().starts_with("POST http://shop.invalid/report HTTP/1.1\r\n"));
  }
  // Here the list matches the host, and the proxy named is a dead port, so a 200 proves a direct
  // connection.
  for (auto bypass : {u"127.0.0.1", u"x; *.0.0.1", u"*"}) {
    Server server({});
    EXPECT_EQ(Post({.port = server.port, .proxy = {u"127.0.0.1:1", bypass}}), 200u) << Utf8(bypass);
  }
}

TEST_F(Http, AProxyIsNamedByItsAddressOrInAListByKind) {
  // The target port 1 is dead, so the proxy must have been found behind each lead. In the last
  // one, the entry for https must not be used for a plain request.
  for (std::u16string lead : {u"http://", u"http://user:a2V5=@", u"https=127.0.0.1:1;http="}) {
    Server proxy({});
    std::u16string name = lead + u"127.0.0.1:" + Utf16(std::to_string(proxy.port));
    EXPECT_EQ(Post({.port = 1, .proxy = {name, u""}}), 200u) << Utf8(lead);
  }
  Server server({});
  // An empty entry for http means no proxy for that kind; the one for https doesn't stand in for
  // it.
  EXPECT_EQ(Post({.port = server.port, .proxy = {u"http=;https=127.0.0.1:1", u""}}), 200u);
}

TEST_F(Http, WithoutAProxyTheEnvironmentsOneIsIgnored) {
  setenv("http_proxy", "http://127.0.0.1:1", 1);
  Server server({});
  EXPECT_EQ(Post({.port = server.port}), 200u);
  unsetenv("http_proxy");
}

TEST_F(Http, TheProxyConfigurationComesFromTheEnvironment) {
  for (auto name : {"http_proxy", "https_proxy", "no_proxy"}) unsetenv(name);
  HttpProxyConfig config;
  EXPECT_TRUE(WinHttpGetIEProxyConfigForCurrentUser(config));
  EXPECT_TRUE(config.proxy.empty() && config.bypass.empty() && config.script.empty());
  EXPECT_FALSE(config.detects_automatically);

  setenv("http_proxy", "a:1", 1);
  setenv("no_proxy", "localhost, .corp", 1);
  EXPECT_TRUE(WinHttpGetIEProxyConfigForCurrentUser(config));
  // With one variable set, the list names both kinds and leaves the other empty; once both hold
  // the same address, it shrinks to that address alone.
  EXPECT_EQ(config.proxy, u"http=a:1;https=");
  // Each name yields itself and a pattern for its subdomains; the leading dot of ".corp" is
  // dropped first.
  EXPECT_EQ(config.bypass, u"localhost;*.localhost;corp;*.corp");
  setenv("https_proxy", "a:1", 1);
  EXPECT_TRUE(WinHttpGetIEProxyConfigForCurrentUser(config));
  EXPECT_EQ(config.proxy, u"a:1");
  for (auto name : {"http_proxy", "https_proxy", "no_proxy"}) unsetenv(name);

  HttpSettings().config_fails = true;
  EXPECT_FALSE(WinHttpGetIEProxyConfigForCurrentUser(config));
  HttpProxy proxy = {};
  // This call fails until a result is put into the settings, and then succeeds although
  // config_fails is still set.
  EXPECT_FALSE(WinHttpGetProxyForUrl(nullptr, u"http://a", {}, proxy));
  HttpSettings().proxy_for_url = {u"b:2", u""};
  EXPECT_TRUE(WinHttpGetProxyForUrl(nullptr, u"http://a", {}, proxy));
  EXPECT_EQ(proxy.proxy, u"b:2");
}

TEST_F(Http, WhatWouldChangeTheRequestIsRefused) {
  Handle session = HttpOpenSession(u"Tester", WINHTTP_ACCESS_TYPE_NO_PROXY);
  // Each of these hosts holds a character that would change the address it is put into, or is
  // empty.
  for (auto host : {u"", u"a/b", u"user@host", u"a?b", u"a b"})
    EXPECT_EQ(HttpConnect(session, host, 80), nullptr);
  Handle connection = HttpConnect(session, u"127.0.0.1", 80);
  EXPECT_EQ(HttpOpenRequest(connection, u"GET", u"/", 0), nullptr);
  Handle request = HttpOpenRequest(connection, u"POST", u"/", 0);
  EXPECT_FALSE(HttpAddHeader(request, u"A: b\r\nC: d\r\n"));
  EXPECT_FALSE(HttpAddHeader(request, u"no header"));
  EXPECT_EQ(HttpConnect(request, u"a", 80), nullptr) << "a handle of another kind";
  // The handles are left open on purpose, to show that ResetAll names them in this order. Its call
  // here also leaves nothing for the fixture to complain about.
  EXPECT_EQ(ResetAll(), (std::vector<std::string>{"HTTP request", "HTTP connection", "HTTP session"}));
}

}  // namespace
}  // namespace platform
