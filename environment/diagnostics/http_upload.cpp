// Sends a file and text fields as one POST of a form, and crash reports in this way.
//
//   --boundary, head of the part "file" | its bytes | for each field: --boundary, head, value | --boundary--
#include <algorithm>
#include <memory>

#include "environment/diagnostics/crash_dumps.h"
#include "environment/files/paths.h"
#include "foundation/ciphers/secrets.h"
#include "foundation/text/digits.h"
#include "foundation/text/fixed_text.h"
#include "platform/code_page.h"
#include "platform/files.h"
#include "platform/handles.h"
#include "platform/http.h"
#include "platform/modules.h"
#include "platform/process.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/strcrypt.h"
#include "zqkrnl/wut.h"

using namespace platform;

namespace {

template <auto kClose>
struct Closer {
  void operator()(Handle handle) const { kClose(handle); }
};
using HttpHandle = std::unique_ptr<void, Closer<HttpClose>>;
using FileHandle = std::unique_ptr<void, Closer<CloseHandle>>;

// ---- The session

HttpProxy ProxyFor(const char16_t* host, const char16_t* user_agent) {
  HttpProxyConfig config;
  if (!WinHttpGetIEProxyConfigForCurrentUser(config)) return {};
  if (config.detects_automatically || !config.script.empty()) {
    const HttpHandle session(HttpOpenSession(user_agent, WINHTTP_ACCESS_TYPE_NO_PROXY));
    HttpProxy found;
    if (session && WinHttpGetProxyForUrl(session.get(), host, {true, config.script}, found)) return found;
  }
  return {config.proxy, config.bypass};
}

Handle HTTPOpenSessionH(const char16_t* host, const char16_t* user_agent) {
  const HttpProxy way = ProxyFor(host, user_agent);
  if (way.proxy.empty()) return HttpOpenSession(user_agent, WINHTTP_ACCESS_TYPE_NO_PROXY);
  return HttpOpenSession(user_agent, WINHTTP_ACCESS_TYPE_NAMED_PROXY, way.proxy.c_str(), way.bypass.c_str());
}

// ---- The body

// Quotes a name so that nothing in it can end the quotes or the line.
std::string QuotedName(std::u16string_view name) {
  std::string quoted = "\"";
  for (char c : Utf8(name)) {
    quoted += c == '"' ? "%22" : c == '\r' ? "%0D" : c == '\n' ? "%0A" : std::string_view(&c, 1);
  }
  return quoted + '"';
}

// What is sent before and after the file's bytes.
struct Form {
  std::u16string content_type;
  std::string head, tail;

  Form(std::u16string_view file_name, const char16_t* const* names, const char16_t* const* values,
       uint32_t count) {
    char16_t boundary[40];
    FormatText(boundary, std::size(boundary), u"---------------------%015I64x", DatGetTickCountU64());
    content_type.append(u"Content-Type: multipart/form-data; boundary=").append(boundary).append(u"\r\n");
    const std::string line = "--" + Utf8(boundary);
    const std::string part = line + "\r\nContent-Disposition: form-data; name=";
    head = part + "\"file\"; filename=" + QuotedName(file_name) +
           "\r\nContent-Type: application/octet-stream\r\n\r\n";
    for (uint32_t i = 0; i < count; ++i)
      tail += "\r\n" + part + QuotedName(TextOrEmpty(names[i])) + "\r\n\r\n" + Utf8(TextOrEmpty(values[i]));
    tail += "\r\n" + line + "--\r\n\r\n";
  }
};

constexpr uint32_t kPieceSize = 8192;

// Sends the body in full pieces; Flush sends the rest.
class BodyWriter {
 public:
  explicit BodyWriter(Handle request) : request_(request) {}

  bool Add(std::string_view bytes) {
    while (!bytes.empty()) {
      const size_t count = bytes.copy(piece_ + used_, kPieceSize - used_);
      bytes.remove_prefix(count);
      used_ += static_cast<uint32_t>(count);
      if (used_ == kPieceSize && !Flush()) return false;
    }
    return true;
  }
  bool AddFile(Handle file, uint32_t size) {
    char bytes[kPieceSize];
    for (uint32_t count = 0; size > 0; size -= count) {
      const uint32_t wanted = std::min(size, kPieceSize);
      if (!ReadFile(file, bytes, wanted, &count) || count != wanted || !Add({bytes, count})) return false;
    }
    return true;
  }
  bool Flush() {
    const uint32_t count = std::exchange(used_, 0);
    uint32_t written = 0;
    return count == 0 || (HttpWrite(request_, piece_, count, &written) && written == count);
  }

 private:
  Handle request_;
  char piece_[kPieceSize];
  uint32_t used_ = 0;
};

ResultCode Post(Handle request, const Form& form, Handle file) {
  const uint32_t size = GetFileSize(file);
  if (size == kNoFileValue) return kDestinationFull;
  if (!HttpAddHeader(request, form.content_type.c_str()) ||
      !HttpSend(request, form.head.size() + size + form.tail.size()))
    return kNotFound;
  BodyWriter body(request);
  uint32_t status = 0;
  const bool is_answered = body.Add(form.head) && body.AddFile(file, size) && body.Add(form.tail) &&
                           body.Flush() && HttpReceive(request) && HttpQueryStatus(request, status);
  return is_answered && status == 200 ? kSuccess : kDestinationFull;
}

// ---- The fields of a crash report

std::u16string TimeOfDump(std::u16string_view path, std::u16string_view process) {
  const std::u16string_view name = FileNameOf(path);
  const size_t start = process.size() + 1;
  return name.size() < start + kDumpTimeLength ? u"" : std::u16string(name.substr(start, kDumpTimeLength));
}

// Returns the digest by which the receiver knows a genuine report; empty without the secret.
std::u16string KeyOf(std::u16string_view time) {
  SecretBytes<kCrashReportWordSize> word;
  if (!ReadSecretOrTell(Secret::kCrashReportWord, word.bytes)) return {};
  _MD5CtxS context;
  StrMD5InitV(&context);
  StrMD5UpdateV(&context, reinterpret_cast<const uint8_t*>(time.data()),
                static_cast<uint32_t>(2 * time.size()));
  StrMD5UpdateV(&context, word.bytes, sizeof word.bytes);
  uint8_t digest[16];
  StrMD5FinalV(digest, &context);
  std::u16string key(2 * sizeof digest, 0);
  char16_t* end = key.data();
  for (uint8_t byte : digest) end = WriteDigits<16>(byte, 2, end, kHexCapitals);
  return key;
}

std::u16string KernelVersionText() {
  char16_t path[kPathSize], version[65] = u"";
  if (GetModuleFileNameW(KernelModule(), path, kPathSize))
    WutGetModuleVerInfoB(path, nullptr, 0, nullptr, 0, version, std::size(version));
  return version;
}

std::u16string SystemVersionText() {
  char16_t text[64] = u"";
  if (SystemVersion system; GetVersionExW(system)) {
    FormatText(text, std::size(text), u"%d.%d.%d (SP%d.%d)", system.major, system.minor, system.build,
               system.service_pack_major, system.service_pack_minor);
  }
  return text;
}

}  // namespace

ResultCode HTTPUploadFileF(const char16_t* path, const char16_t* user_agent, const char16_t* host,
                           const char16_t* page, uint16_t port, bool over_tls, const char16_t* const* names,
                           const char16_t* const* values, uint32_t count) {
  if (count > 0 && (!names || !values)) return kBadParameter;
  const Handle opened =
      path ? CreateFileW(path, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING) : kInvalidHandle;
  if (opened == kInvalidHandle) return kFileNotFound;
  const FileHandle file(opened);
  if (TextOrEmpty(host).empty()) return kNotFound;
  const HttpHandle session(HTTPOpenSessionH(host, user_agent ? user_agent : u""));
  const HttpHandle connection(session ? HttpConnect(session.get(), host, port) : nullptr);
  if (!connection) return kNotFound;
  const HttpHandle request(HttpOpenRequest(connection.get(), u"POST", page ? page : u"",
                                           over_tls ? uint32_t{WINHTTP_FLAG_SECURE} : 0));
  return request ? Post(request.get(), Form(FileNameOf(path), names, values, count), file.get()) : kNotFound;
}

ResultCode WutUploadMiniDumpF(const char16_t* path, const char16_t* process_name, const char16_t* host,
                              const char16_t* page, uint16_t port, bool over_tls, const char16_t* key) {
  const std::u16string time = TimeOfDump(TextOrEmpty(path), TextOrEmpty(process_name));
  const std::u16string sent_key = TextOrEmpty(key).empty() ? KeyOf(time) : key;
  if (sent_key.empty()) return kBadParameter;
  const std::u16string kernel = KernelVersionText(), system = SystemVersionText();

  static constexpr const char16_t* kNames[] = {u"ClientId", u"ProcessName", u"TickCount", u"VltVersion",
                                               u"Platform", u"OSVersion",   u"Key"};
  const char16_t* const values[std::size(kNames)] = {u"-1",  process_name,   time.c_str(),    kernel.c_str(),
                                                     u"x64", system.c_str(), sent_key.c_str()};
  return HTTPUploadFileF(path, u"TavrixMiniDump", host, page, port, over_tls, kNames, values,
                         std::size(kNames));
}
