// A fixture with two printers, the raw device, and a program that notes and handles the events of printing.
#pragma once

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "platform/code_page.h"
#include "platform/desktop/printing.h"
#include "platform/paths.h"
#include "platform/test_hooks.h"
#include "tests/support/desktop_driver.h"
#include "tests/support/instance.h"
#include "tests/support/shown_boxes.h"
#include "tests/support/window.h"
#include "zqkrnl/prt.h"
#include "zqkrnl/prtdialog.h"
#include "zqkrnl/prtprinter.h"

using Lines = std::vector<std::string>;

// Returns the texts of a printed sheet at their places in the grid of its font, without empty lines at the
// end.
inline Lines LinesOf(const std::vector<platform::DrawingCall>& sheet) {
  std::vector<std::u16string> grid;
  for (const platform::DrawingCall& call : sheet) {
    if (call.kind != platform::DrawingCall::kText) continue;
    const size_t line = call.place.top / call.place.Height();
    const size_t column = call.place.left / (call.place.Width() / call.text.size());
    grid.resize(std::max(grid.size(), line + 1));
    grid[line].resize(column, u' ');
    grid[line] += call.text;
  }
  Lines lines;
  for (const std::u16string& line : grid) lines.push_back(platform::Utf8(line));
  return lines;
}

class WithPrinters : public virtual WithInstance {
 protected:
  using Handler = std::function<void(uint32_t event, void* object, uint64_t argument, uint64_t& answer)>;

  WithPrinters() {
    char name[] = "/tmp/zq-printing-XXXXXX";
    folder_ = std::filesystem::canonical(mkdtemp(name));
    platform::UseFixedMetrics(true);
    platform::RecordDrawing(true);
    platform::SetPrinters(
        {{.name = u"Office", .folder = folder_, .is_default = true},
         {.name = u"Labels", .folder = folder_, .port = u"LPT1", .paper_size = platform::DMPAPER_A5}});
    std::ofstream(folder_ / "raw").close();
    platform::SetRawPrinterDevice(folder_ / "raw");
    platform::SetDrive(u'P', folder_.string());
    platform::SetCurrentDirectoryW(u"P:\\");
    PrgSetGlobWndV(window_);
    PrgSetClientWndV(window_);
    PrgRegisterEventHandlerP(Answer);
  }
  void TearDown() override {
    EXPECT_TRUE(platform::IsWindowEnabled(window_));
    EXPECT_THAT(boxes_.TakeTexts(), testing::IsEmpty()) << "nobody expected these boxes";
    on_event_ = nullptr;
    PrtCloseVPPF(kPrtAbortSilently);
    PrgSetGlobWndV(nullptr);
    EndWindowTest();
    std::filesystem::remove_all(folder_);
  }

  void WriteTable(uint32_t columns, uint32_t lines, size_t size = 4160) {
    std::string table(4160, 0);
    table.replace(4096, 2, "\033E");
    const uint32_t page[] = {columns, lines};
    table.replace(4128, sizeof page, reinterpret_cast<const char*>(page), sizeof page);
    std::ofstream(folder_ / "PRINTER.TBL") << table.substr(0, size);
  }
  void OpenRaw(uint32_t columns, uint32_t lines) {
    WriteTable(columns, lines);
    ASSERT_EQ(PrtOpenVPPForPRNF(), kSuccess);
  }
  // Closes the job and returns what it has printed, with "|" at the end of each line and "#" at that of each
  // page.
  std::string CloseRaw() {
    EXPECT_EQ(PrtCloseVPPF(kPrtFinish), kSuccess);
    std::ifstream file(folder_ / "raw");
    std::string text(std::istreambuf_iterator<char>(file), {});
    std::ofstream(folder_ / "raw").close();
    for (size_t at; (at = text.find("\r\n")) != text.npos;) text.replace(at, 2, "|");
    std::ranges::replace(text, '\f', '#');
    return text;
  }
  size_t CountDocuments() const {
    return std::ranges::count_if(std::filesystem::directory_iterator(folder_),
                                 [](const auto& file) { return file.path().extension() == ".pdf"; });
  }

  // Returns the words of the only document, and deletes it. An option of pdftotext adds their places.
  std::string TakeWords(const std::string& option = "-layout") const {
    EXPECT_EQ(CountDocuments(), 1u);
    const std::string documents = folder_.string() + "/*.pdf";
    FILE* pipe = popen(("pdftotext " + option + " " + documents + " - && rm " + documents).c_str(), "r");
    std::string words;
    for (int c; (c = fgetc(pipe)) != EOF;) words += static_cast<char>(c);
    EXPECT_EQ(pclose(pipe), 0);
    return words;
  }

  std::filesystem::path folder_;
  ShownBoxes boxes_;
  platform::Handle window_ = CreateTestWindow({.place = {0, 0, 900, 700}});
  static inline bool wants_header_ = true;
  static inline std::vector<uint32_t> events_;
  static inline Handler on_event_;

 private:
  static void Answer(uint32_t event, void* object, void* argument, uint64_t* answer) {
    events_.push_back(event);
    if (event == kEventBeforePageHeader && !wants_header_) *answer = 1;
    if (on_event_) on_event_(event, object, reinterpret_cast<uint64_t>(argument), *answer);
  }
};
