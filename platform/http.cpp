// The caller pushes the body, libcurl pulls it. No thread stands between them: a transfer is driven until it
// asks for data it has not got, and pauses there until the next write brings some.
//
//   send      drive until the first question for data: connected, the head is sent
//   write     hand over the data and drive until they are used up
//   receive   drive until the answer has ended or its text begins
//
// libcurl is loaded on first use, so that a process that uploads nothing does not pay for it.
#include "platform/http.h"

#define CURL_DISABLE_TYPECHECK
#include <curl/curl.h>
#include <signal.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <span>
#include <utility>
#include <vector>

#include "platform/code_page.h"
#include "platform/failure_plan.h"
#include "platform/handles.h"
#include "platform/host_library.h"
#include "platform/process.h"
#include "platform/test_hooks.h"
#include "platform/text.h"

namespace platform {
namespace {

// The base opens the library before the members below look up their functions. A single name that
// is not found makes the whole object false, and its member is then null.
struct Curl : HostLibrary {
  Curl() : HostLibrary("curl") {}
  ZQ_HOST_FUNCTION(curl_global_init);
  ZQ_HOST_FUNCTION(curl_easy_init);
  ZQ_HOST_FUNCTION(curl_easy_setopt);
  ZQ_HOST_FUNCTION(curl_easy_getinfo);
  ZQ_HOST_FUNCTION(curl_easy_pause);
  ZQ_HOST_FUNCTION(curl_easy_cleanup);
  ZQ_HOST_FUNCTION(curl_multi_init);
  ZQ_HOST_FUNCTION(curl_multi_add_handle);
  ZQ_HOST_FUNCTION(curl_multi_remove_handle);
  ZQ_HOST_FUNCTION(curl_multi_perform);
  ZQ_HOST_FUNCTION(curl_multi_poll);
  ZQ_HOST_FUNCTION(curl_multi_info_read);
  ZQ_HOST_FUNCTION(curl_multi_cleanup);
  ZQ_HOST_FUNCTION(curl_slist_append);
  ZQ_HOST_FUNCTION(curl_slist_free_all);
};

// Returns null where the host has no libcurl.
const Curl* TheCurl() {
  // The object is not destroyed, so its functions stay callable while the process ends. Both
  // statics are set once, even with several threads, and a failed start holds for the rest of the
  // process.
  static const Curl& curl = *new Curl;
  static const bool is_ready = curl && curl.curl_global_init(CURL_GLOBAL_DEFAULT) == CURLE_OK;
  return is_ready ? &curl : nullptr;
}

// Holds SIGPIPE back, by which writing to a connection that the server has closed would end the process.
class WithoutPipeSignal {
 public:
  // A SIGPIPE that is already pending is not ours. It is noted here so that the destructor leaves
  // it alone.
  WithoutPipeSignal() {
    sigset_t pending;
    sigemptyset(&pipe_);
    sigaddset(&pipe_, SIGPIPE);
    sigpending(&pending);
    was_pending_ = sigismember(&pending, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &pipe_, &former_);
  }
  ~WithoutPipeSignal() {
    constexpr timespec kNow{};
    // Takes back a SIGPIPE raised in the meantime while the signal is still blocked; with the mask
    // restored first, it would be delivered. The zero time makes the call return at once when
    // there is none.
    if (!was_pending_) sigtimedwait(&pipe_, nullptr, &kNow);
    pthread_sigmask(SIG_SETMASK, &former_, nullptr);
  }

 private:
  sigset_t pipe_, former_;
  bool was_pending_;
};

// ---- Proxies

std::vector<std::u16string> Split(std::u16string_view list, std::u16string_view separators) {
  std::vector<std::u16string> parts;
  while (!list.empty()) {
    // The last part has no separator after it, so npos is cut to the size. Empty parts are
    // dropped: "a;;b" split at ";" gives "a" and "b".
    size_t length = std::min(list.find_first_of(separators), list.size());
    if (length > 0) parts.emplace_back(list.substr(0, length));
    list.remove_prefix(std::min(length + 1, list.size()));
  }
  return parts;
}

bool IsBypassed(std::u16string_view host, std::u16string_view bypass) {
  for (std::u16string_view entry : Split(bypass, u"; \t")) {
    bool is_ending = entry.starts_with(u'*');
    if (is_ending) entry.remove_prefix(1);
    std::u16string_view compared = host;
    if (is_ending && host.size() > entry.size()) compared.remove_prefix(host.size() - entry.size());
    if (EqualNoCase(compared, entry)) return true;
  }
  return false;
}

// Returns the proxy for a kind of request, "http" or "https". A "=" after a ":" belongs to a password in the
// address, not to a list by kind.
std::u16string ProxyOfKind(std::u16string_view proxy, std::u16string_view kind) {
  // "proxy:8080" has no "=", so npos >= 5 holds and the text counts for both kinds. In
  // "http=a:1;https=b:2" the "=" at 4 stands before the ":" at 6, which makes it a list.
  if (proxy.find(u'=') >= proxy.find(u':')) return std::u16string(proxy);
  for (const std::u16string& part : Split(proxy, u"; ")) {
    // The "=" right behind the kind keeps "http" from taking the entry for "https". A part that
    // ends there yields the string's closing zero, so the index stays in range.
    if (part.starts_with(kind) && part[kind.size()] == u'=') return part.substr(kind.size() + 1);
  }
  return {};
}

// Translates the list in no_proxy. That is separated by commas, and "example.org" stands for the hosts below
// it, too.
std::u16string BypassFromEnvironment(std::u16string_view no_proxy) {
  std::u16string bypass;
  for (std::u16string_view entry : Split(no_proxy, u", ")) {
    // "a.org,.b.org" becomes "a.org;*.a.org;b.org;*.b.org", the form that IsBypassed reads.
    if (entry.starts_with(u'.')) entry.remove_prefix(1);
    if (!bypass.empty()) bypass += u';';
    bypass.append(entry);
    if (!entry.starts_with(u'*')) bypass.append(u";*.").append(entry);
  }
  return bypass;
}

// ---- Sessions, connections, requests

struct Session : Object {
  const char* Kind() const override { return "HTTP session"; }
  std::string user_agent;
  HttpProxy proxy;
};

struct Connection : Object {
  const char* Kind() const override { return "HTTP connection"; }
  // Keeps the session's settings for later requests when its handle is closed first.
  std::shared_ptr<Session> session;
  std::u16string host;
  uint16_t port;
};

// One libcurl transfer with a driver of its own. Calls go in the order Send, Write, Receive,
// QueryStatus. Once has_ended_ is set, DriveUntil does nothing more and later calls judge by the
// state left behind.
class Request : public Object {
 public:
  Request(const Curl& curl, const Connection& connection, std::u16string_view page, bool is_secure);
  ~Request() override;
  const char* Kind() const override { return "HTTP request"; }

  void AddHeader(std::u16string_view header);
  bool Send(uint64_t total_length);
  bool Write(const void* data, size_t size);
  bool Receive();
  bool QueryStatus(uint32_t& status);
  const std::u16string& host() const { return host_; }

 private:
  static size_t GiveData(char* buffer, size_t, size_t room, void* request);
  static size_t TakeAnswer(char*, size_t, size_t, void* request);
  template <class Condition>
  void DriveUntil(Condition is_reached);
  void End(CURLcode result) {
    has_ended_ = true;
    result_ = result;
  }

  const Curl& curl_;
  std::u16string host_;
  CURL* transfer_;
  CURLM* driver_;
  std::vector<std::u16string> headers_;
  // libcurl keeps the pointer, not a copy, so the list must outlive the transfer.
  curl_slist* header_list_ = nullptr;
  // Taken over when the request is made. It limits connecting and, in DriveUntil, the time without
  // activity, not the length of the whole transfer.
  std::chrono::seconds time_limit_{HttpSettings().time_limit};

  // What libcurl has still to take of the announced length, over all writes.
  uint64_t left_to_send_ = 0;
  std::span<const char> data_;  // what a write has still to send of the caller's data
  // Set by the first question for data and not cleared again, since it just tells Send that the
  // head is done.
  bool wants_data_ = false;
  bool no_more_data_ = false;
  bool is_answered_ = false;
  bool has_ended_ = false;
  CURLcode result_ = CURLE_OK;
};

Request::Request(const Curl& curl, const Connection& connection, std::u16string_view page, bool is_secure)
    : curl_(curl), host_(connection.host), transfer_(curl.curl_easy_init()), driver_(curl.curl_multi_init()) {
  const Session& session = *connection.session;
  std::string url =
      (is_secure ? "https://" : "http://") + Utf8(host_) + ":" + std::to_string(connection.port);
  // The pages "a" and "/a" give the same address.
  if (!page.starts_with(u'/')) url += '/';
  url += Utf8(page);
  // Stays empty for a bypassed host, which below means a direct connection.
  std::u16string proxy;
  if (!IsBypassed(host_, session.proxy.bypass))
    proxy = ProxyOfKind(session.proxy.proxy, is_secure ? u"https" : u"http");

  // The value passes through a variadic function that converts nothing, so a number must be a long
  // already. libcurl copies the texts, so temporaries may end with the call.
  auto set = [this](CURLoption option, auto value) { curl_.curl_easy_setopt(transfer_, option, value); };
  set(CURLOPT_URL, url.c_str());
  set(CURLOPT_PATH_AS_IS, 1L);
  set(CURLOPT_USERAGENT, session.user_agent.c_str());
  set(CURLOPT_PROXY, Utf8(proxy).c_str());  // an empty text also keeps the environment's proxy away
  set(CURLOPT_NOPROXY, "");
  set(CURLOPT_HTTP_VERSION, static_cast<long>(CURL_HTTP_VERSION_1_1));
  set(CURLOPT_POST, 1L);
  set(CURLOPT_READFUNCTION, GiveData);
  set(CURLOPT_READDATA, this);
  set(CURLOPT_WRITEFUNCTION, TakeAnswer);
  set(CURLOPT_WRITEDATA, this);
  set(CURLOPT_NOSIGNAL, 1L);
  const HttpTestSettings& settings = HttpSettings();
  set(CURLOPT_CONNECTTIMEOUT, static_cast<long>(time_limit_.count()));
  if (!settings.certificate_authority.empty()) set(CURLOPT_CAINFO, settings.certificate_authority.c_str());
}

Request::~Request() {
  // Closing a connection may still write to it. The transfer leaves its driver before either is
  // cleaned up, and the headers go last because the transfer points to them.
  WithoutPipeSignal guard;
  curl_.curl_multi_remove_handle(driver_, transfer_);
  curl_.curl_easy_cleanup(transfer_);
  curl_.curl_multi_cleanup(driver_);
  curl_.curl_slist_free_all(header_list_);
}

void Request::AddHeader(std::u16string_view header) {
  // The colon is part of the name, so "Accept:" does not remove "Accept-Language: de". A header
  // without a colon would give an empty name that fits every known header; HttpAddHeader rejects
  // those beforehand.
  std::u16string_view name = header.substr(0, header.find(u':') + 1);
  std::erase_if(headers_,
                [&](std::u16string_view known) { return EqualNoCase(known.substr(0, name.size()), name); });
  headers_.emplace_back(header);
}

size_t Request::GiveData(char* buffer, size_t, size_t room, void* argument) {
  auto& request = *static_cast<Request*>(argument);
  request.wants_data_ = true;
  // Tells libcurl that the body is complete. This comes before the test for empty data, or a
  // finished body would pause or abort.
  if (request.left_to_send_ == 0) return 0;
  // Between writes an empty span means that more will come, so the transfer pauses. After Receive
  // nothing can come, and a body shorter than announced aborts the transfer.
  if (request.data_.empty()) return request.no_more_data_ ? CURL_READFUNC_ABORT : CURL_READFUNC_PAUSE;
  // With 10 bytes left, 4 in the span and a larger room, 4 are copied; 6 stay announced and the
  // next question pauses.
  size_t size = std::min({room, request.data_.size(), static_cast<size_t>(request.left_to_send_)});
  memcpy(buffer, request.data_.data(), size);
  request.data_ = request.data_.subspan(size);
  request.left_to_send_ -= size;
  return size;
}

// Ends the transfer when the answer's text begins: only its status counts.
size_t Request::TakeAnswer(char*, size_t, size_t, void* request) {
  // Taking 0 bytes makes libcurl end with a write error. The mark lets Receive tell this wanted
  // end from a real failure.
  static_cast<Request*>(request)->is_answered_ = true;
  return 0;
}

template <class Condition>
void Request::DriveUntil(Condition is_reached) {
  using Clock = std::chrono::steady_clock;
  // Covers each pass through libcurl below and is undone on every way out.
  WithoutPipeSignal guard;
  auto last_progress = Clock::now();
  while (!has_ended_ && !is_reached()) {
    int running, waiting, events = 0;
    if (curl_.curl_multi_perform(driver_, &running) != CURLM_OK) return End(CURLE_FAILED_INIT);
    while (CURLMsg* message = curl_.curl_multi_info_read(driver_, &waiting)) {
      if (message->msg == CURLMSG_DONE) End(message->data.result);
    }
    // Asked again before the wait, since the pass above may have met the condition and the poll
    // could then idle for up to a second.
    if (has_ended_ || is_reached()) return;
    curl_.curl_multi_poll(driver_, nullptr, 0, 1000, &events);
    // Activity on the connection restarts the limit, so a slow but moving transfer goes on. The
    // poll returns after 1000 ms at the latest, which is how often a silent one is checked.
    if (events > 0) last_progress = Clock::now();
    if (Clock::now() - last_progress >= time_limit_) return End(CURLE_OPERATION_TIMEDOUT);
  }
}

bool Request::Send(uint64_t total_length) {
  left_to_send_ = total_length;
  // Replaces one from the caller, too. Otherwise libcurl may ask for "100-continue" and hold the
  // body back for a while.
  AddHeader(u"Expect:");  // a header without a value is not sent
  for (const std::u16string& header : headers_)
    header_list_ = curl_.curl_slist_append(header_list_, Utf8(header).c_str());
  curl_.curl_easy_setopt(transfer_, CURLOPT_HTTPHEADER, header_list_);
  curl_.curl_easy_setopt(transfer_, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(total_length));
  if (curl_.curl_multi_add_handle(driver_, transfer_) != CURLM_OK) return false;
  DriveUntil([this] { return wants_data_; });
  // A transfer may end without asking for data; then libcurl's result decides.
  return wants_data_ || result_ == CURLE_OK;
}

bool Request::Write(const void* data, size_t size) {
  // More than announced is refused before a byte is taken: after 6 of 10, a write of 5 fails.
  // Before Send nothing is announced, so a write that is not empty fails as well.
  if (size > left_to_send_) return false;
  // Must be in place before the transfer wakes, or its first question would find nothing and pause
  // again.
  data_ = {static_cast<const char*>(data), size};
  curl_.curl_easy_pause(transfer_, CURLPAUSE_CONT);
  DriveUntil([this] { return data_.empty(); });
  // The span points into the caller's memory and must not outlast the call. Empty means that
  // libcurl has taken the data, not that they have arrived, so a failure may show in a later call.
  return std::exchange(data_, {}).empty();
}

bool Request::Receive() {
  // Set before waking the transfer: if 6 of 10 announced bytes were written, GiveData now aborts
  // instead of pausing for ever.
  no_more_data_ = true;
  curl_.curl_easy_pause(transfer_, CURLPAUSE_CONT);
  DriveUntil([] { return false; });
  return is_answered_ || result_ == CURLE_OK;
}

bool Request::QueryStatus(uint32_t& status) {
  // libcurl writes a long here. It stays 0 until an answer's head has come, which counts as
  // failure.
  long code = 0;
  curl_.curl_easy_getinfo(transfer_, CURLINFO_RESPONSE_CODE, &code);
  status = static_cast<uint32_t>(code);
  return code > 0;
}

bool Succeeded(bool success) { return success || Fail(kErrorGeneralFailure); }

}  // namespace

bool WinHttpGetIEProxyConfigForCurrentUser(HttpProxyConfig& config) {
  config = {};
  if (HttpSettings().config_fails) return Fail(kErrorFileNotFound);
  if (HttpSettings().config) {
    config = *HttpSettings().config;
    return true;
  }
  std::u16string plain, secure, direct;
  GetEnvironmentText(u"http_proxy", plain);
  GetEnvironmentText(u"https_proxy", secure);
  GetEnvironmentText(u"no_proxy", direct);
  // Two different values become "http=a:1;https=b:2", which ProxyOfKind takes apart again. With
  // just one set, the other kind finds an empty entry and goes direct.
  if (plain == secure)
    config.proxy = plain;
  else
    config.proxy = u"http=" + plain + u";https=" + secure;
  if (!config.proxy.empty()) config.bypass = BypassFromEnvironment(direct);
  return true;
}

bool WinHttpGetProxyForUrl(Handle, const char16_t*, const HttpProxyOptions&, HttpProxy& proxy) {
  // Nothing is searched for: an answer exists only where the test settings hold one.
  if (!HttpSettings().proxy_for_url) return Fail(kErrorGeneralFailure);
  proxy = *HttpSettings().proxy_for_url;
  return true;
}

Handle HttpOpenSession(const char16_t* user_agent, uint32_t access_type, const char16_t* proxy,
                       const char16_t* bypass) {
  if (!TheCurl()) return Fail(kErrorModuleNotFound, nullptr);
  auto session = std::make_shared<Session>();
  session->user_agent = Utf8(user_agent);
  // Any other access type leaves the proxy empty, and the request then connects directly.
  if (access_type == WINHTTP_ACCESS_TYPE_NAMED_PROXY)
    session->proxy = {proxy ? proxy : u"", bypass ? bypass : u""};
  return AddHandle(session);
}

Handle HttpConnect(Handle session_handle, const char16_t* host, uint16_t port) {
  auto session = FindObject<Session>(session_handle);
  if (!session) return nullptr;
  // The host becomes part of an address, in which these would begin another part.
  if (!*host || std::u16string_view(host).find_first_of(u"/\\?#@ ") != std::u16string_view::npos)
    return Fail(kErrorInvalidParameter, nullptr);
  auto connection = std::make_shared<Connection>();
  connection->session = std::move(session);
  connection->host = host;
  connection->port = port;
  return AddHandle(connection);
}

Handle HttpOpenRequest(Handle connection_handle, const char16_t* method, const char16_t* page,
                       uint32_t flags) {
  auto connection = FindObject<Connection>(connection_handle);
  if (!connection) return nullptr;
  if (!EqualNoCase(method, u"POST")) return Fail(kErrorInvalidParameter, nullptr);
  // TheCurl() cannot be null here: a connection needs a session, HttpOpenSession makes none
  // without libcurl, and the outcome does not change later.
  return AddHandle(std::make_shared<Request>(*TheCurl(), *connection, page, flags & WINHTTP_FLAG_SECURE));
}

bool HttpAddHeader(Handle handle, const char16_t* text) {
  auto request = FindObject<Request>(handle);
  if (!request) return false;
  std::u16string_view header = text;
  if (header.ends_with(u"\r\n")) header.remove_suffix(2);
  // A line end inside would begin another header, and AddHeader relies on the colon.
  if (header.find(u':') == header.npos || header.find_first_of(u"\r\n") != header.npos)
    return Fail(kErrorInvalidParameter);
  request->AddHeader(header);
  return true;
}

bool HttpSend(Handle handle, uint64_t total_length) {
  auto request = FindObject<Request>(handle);
  if (!request || Planned(Operation::kHttpConnect, request->host()).fails) return false;
  return Succeeded(request->Send(total_length));
}

bool HttpWrite(Handle handle, const void* data, uint32_t size, uint32_t* written) {
  *written = 0;
  auto request = FindObject<Request>(handle);
  if (!request || Planned(Operation::kHttpWrite, request->host()).fails) return false;
  // All or nothing for the caller: after a failure the count stays 0, though libcurl may have
  // taken a part.
  if (!request->Write(data, size)) return Fail(kErrorGeneralFailure);
  *written = size;
  return true;
}

bool HttpReceive(Handle handle) {
  auto request = FindObject<Request>(handle);
  return request && Succeeded(request->Receive());
}

bool HttpQueryStatus(Handle handle, uint32_t& status) {
  auto request = FindObject<Request>(handle);
  return request && Succeeded(request->QueryStatus(status));
}

bool HttpClose(Handle handle) { return CloseHandle(handle); }

HttpTestSettings& HttpSettings() {
  // One object for the process, not destroyed and without a lock. A request reads it when it is
  // made, so later changes leave that request's time limit as it was.
  static auto* settings = new HttpTestSettings;
  return *settings;
}

}  // namespace platform
