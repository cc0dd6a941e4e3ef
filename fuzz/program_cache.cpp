// Fuzzes the local copy of a program: its description, tables, and what its users have saved.
#include "fuzz/fixture.h"
#include "program/loading/program_file.h"
#include "tests/support/program.h"
#include "zqkrnl/mod.h"

namespace {

// Each input passes through the readers of a program file in the order of its parts. They share
// one open file, so each begins where the one before it stopped.
class ProgramCache : public ReaderOn<WithProgram> {
  static constexpr const char16_t* kPath = u"D:\\program";

  std::vector<std::string> Seeds() override {
    PrgSetBatchModeV(kBatchNoInterface);
    StartProgram(u"ORDERS");
    const std::string body = GetBody(u"D:\\cache\\ZQWIN64\\SHOP\\ORDERS.P02u", kMVltSignature);
    NewInstance();
    LeaveDisk();
    return {body};
  }

  void Read(const std::string& bytes) override {
    // Comes first, so that what the previous input loaded is gone, however far its reading got.
    NewInstance();
    PutBody(kPath, kMVltSignature, bytes);
    _BufFileS* file = FileOpenFileExH(kPath, kFileRead | kFileCompressed, nullptr);
    // PutBody has just written this header; the check is needed to bring the file to the first
    // byte of the body.
    FileCheckMVltFileF(file, nullptr, kMVltSignature);
    if (ReadDescription(file) == kSuccess && ModLoadPrgModulesFromUVltF(file) == kSuccess &&
        ReadTableInformation(file) == kSuccess)
      for (const UserSection& section : UserSections()) section.read(file);
    FileCloseFileF(file);
    Boxes();
  }
};

}  // namespace

std::unique_ptr<Reader> MakeReader() { return std::make_unique<ProgramCache>(); }
