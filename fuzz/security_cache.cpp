// Fuzzes the local copy of the rights.
#include "fuzz/fixture.h"
#include "program/security/lists.h"
#include "tests/support/program.h"

namespace {

// Each input is read into lists of its own, which end with the call. Input that the reader refuses
// is a normal outcome; only a failed second reading stops the fuzzer.
class SecurityCache : public ReaderOn<WithProgram> {
  static constexpr const char16_t* kPath = u"D:\\rights";

  std::vector<std::string> Seeds() override {
    PrgSetBatchModeV(kBatchNoInterface);
    StartProgram(u"ORDERS");
    const std::string body = GetBody(u"D:\\cache\\ZQWIN64\\TALVIK32.DAU", kMVltSecuritySignature);
    NewInstance();
    LeaveDisk();
    return {body};
  }

  void Read(const std::string& bytes) override {
    PutBody(kPath, kMVltSecuritySignature, bytes);
    // Declared before the lists that are given it, and so destroyed after them.
    const security::HostMemory memory(nullptr, nullptr);
    security::Lists lists(memory);
    // Rights that could be read must be writable, and readable again.
    if (security::ReadCacheFile(kPath, nullptr, lists) && security::WriteCacheFile(kPath, {}, lists)) {
      // Fresh lists, so that the second reading starts empty. It reads what WriteCacheFile has put
      // in place of the input.
      security::Lists again(memory);
      if (!security::ReadCacheFile(kPath, nullptr, again)) std::abort();
    }
    Boxes();
  }
};

}  // namespace

std::unique_ptr<Reader> MakeReader() { return std::make_unique<SecurityCache>(); }
