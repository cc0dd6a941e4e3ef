// Lets a fuzzer stand on a fixture of the tests.
#pragma once

#include <filesystem>
#include <fstream>
#include <iterator>

#include "fuzz/reader.h"
#include "platform/paths.h"
#include "platform/test_hooks.h"
#include "zqkrnl/file.h"
#include "zqkrnl/filevlt.h"

template <class Fixture>
class ReaderOn : public Fixture, public Reader {
 public:
  ReaderOn() { this->SetUp(); }
  void TestBody() override {}

 protected:
  // Puts drive D: on a new folder in memory, which fuzz/run makes and removes. No database is open there.
  void LeaveDisk() {
    std::filesystem::remove_all(this->folder_);
    this->folder_ = std::filesystem::temp_directory_path() / "drive";
    std::filesystem::create_directory(this->folder_);
    platform::SetDrive(u'D', this->folder_.string());
  }

  // Writes the bytes into a new file, since the kernel may remember what an unchanged one held.
  static void Put(const std::filesystem::path& path, std::string_view bytes) {
    std::filesystem::remove(path);
    std::ofstream(path, std::ios::binary) << bytes;
  }
  static std::string Get(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  // Writes a micro-repository file with this body. The fuzzer works on the body alone, since it would not see
  // through the compression of the file.
  static void PutBody(const char16_t* path, const char16_t* signature, std::string_view body) {
    const _DatePacketS date = {};
    _BufFileS* file = FileOpenFileExH(path, kFileCreate | kFileCompressed, nullptr);
    FileWriteMVltHeaderF(file, &date, signature);
    FileWriteNByteF(file, body.data(), static_cast<uint32_t>(body.size()));
    FileWriteMVltTrailerF(file, &date, signature);
    FileCloseFileF(file);
  }
  static std::string GetBody(const char16_t* path, const char16_t* signature) {
    _BufFileS* file = FileOpenFileExH(path, kFileRead | kFileCompressed, nullptr);
    std::string body;
    if (FileCheckMVltFileF(file, nullptr, signature) == kSuccess)
      for (char byte; FileReadNByteF(file, &byte, 1) == kSuccess;) body += byte;
    FileCloseFileF(file);
    return body;
  }
};
