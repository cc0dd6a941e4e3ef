#include "tour.h"

#include <cstdio>
#include <cstdlib>
#include <sstream>

#include "values.h"

namespace {

namespace fs = std::filesystem;

constexpr const char16_t *kOrder = u"ORDER", *kLine = u"ORDERLINE";
constexpr uint32_t kBoxListener = 1;

bool has_met_box = false;

// Cancels a message box, and tells its text. The tour expects no box: one means that something went wrong.
int32_t AnswerBox(uint32_t, const char16_t*, const char16_t* text, uint32_t, uint32_t* answer) {
  std::fprintf(stderr, "The program says: %s\n", fs::path(text).c_str());
  has_met_box = true;
  *answer = kAnswerCancel;
  return 0;
}

// Returns the pattern with the next value in place of each "{}".
template <class... Values>
std::string Format(std::string_view pattern, const Values&... values) {
  std::ostringstream text;
  const auto put = [&](const auto& value) {
    const size_t place = pattern.find("{}");
    text << pattern.substr(0, place) << value;
    pattern.remove_prefix(place + 2);
  };
  (put(values), ...);
  text << pattern;
  return text.str();
}

bool Tell(bool is_done, const std::string& step) {
  is_done = is_done && !has_met_box;
  std::fprintf(is_done ? stdout : stderr, "%s%s\n", is_done ? "" : "FAILED: ", step.c_str());
  return is_done;
}

// Returns a field's value as the form shows it.
std::string Shown(const char16_t* group, const char16_t* field) {
  char16_t* value = nullptr;
  if (FldGetValF(FldGrpFindFldH(group, field), &value) != kSuccess) return {};
  const std::u16string text = value;
  const size_t first = text.find_first_not_of(u' '), last = text.find_last_not_of(u' ');
  return first == text.npos ? "" : fs::path(text.substr(first, last + 1 - first)).string();
}

bool Type(const char16_t* group, const char16_t* field, const std::string& value) {
  uint32_t refusal = 0;
  return FldSptSelFldF(FldGrpFindFldH(group, field), 0, 0, &refusal) == kSuccess && !refusal &&
         SetValue(group, field, value);
}

// Does what happens when the user leaves a field: the value is checked, and its join runs. Returns why the
// value is refused, or an empty text.
std::string Check(const char16_t* group, const char16_t* field) {
  ResultCode code = kSuccess;
  char16_t reason[200] = {};
  FldSptValidateFldF(FldGrpFindFldH(group, field), &code, reason, std::size(reason) - 1);
  return code == kSuccess ? "" : *reason ? fs::path(reason).string() : "refused";
}

bool FindOrders() {
  const bool is_typed = Type(kOrder, u"CUSTOMER_ID", "1001");
  PrgProcessActionL(kActDirectSearch, 0);
  return Tell(is_typed && SboxGetNbOfCardIdUl() > 1,
              Format("{} finds {} orders of {}.", fs::path(EnvGetLoginUsrCodePsz()).string(),
                     SboxGetNbOfCardIdUl(), GetValue(kOrder, u"CUSTOMER_NAME")));
}

bool OpenNextOrder() {
  PrgProcessActionL(kActNextRow, 0);
  return Tell(SboxGetCurPosUl() == 2 && CountLines(kLine) > 0,
              Format("He opens order {}: {} lines, total {}.", Shown(kOrder, u"ORDER_ID"), CountLines(kLine),
                     Shown(kOrder, u"TOTAL")));
}

bool TypeWrongQuantity() {
  const std::string former = GetValue(kLine, u"QUANTITY");
  const std::string reason = Type(kLine, u"QUANTITY", "0") ? Check(kLine, u"QUANTITY") : "";
  const bool is_mended = SetValue(kLine, u"QUANTITY", former) && Check(kLine, u"QUANTITY").empty();
  return Tell(!reason.empty() && is_mended, "A quantity of 0 is refused: " + reason);
}

bool AddLine() {
  const uint32_t before = CountLines(kLine);
  PrgProcessActionL(kActInsertLine, 0);
  const bool is_typed = Type(kLine, u"PRODUCT_ID", "162") && Check(kLine, u"PRODUCT_ID").empty() &&
                        Type(kLine, u"QUANTITY", "2") && Check(kLine, u"QUANTITY").empty();
  return Tell(is_typed && CountLines(kLine) == before + 1,
              Format("He adds line {}: {} x {} at {}.", Shown(kLine, u"LINE_NO"), Shown(kLine, u"QUANTITY"),
                     Shown(kLine, u"PRODUCT_NAME"), Shown(kLine, u"PRICE")));
}

bool Save() {
  const bool is_saved = PrgProcessActionL(kActUpdateRecord, 0) == kSuccess;
  return Tell(is_saved, Format("He saves order {}: {} lines, total {}.", Shown(kOrder, u"ORDER_ID"),
                               CountLines(kLine), Shown(kOrder, u"TOTAL")));
}

// Takes the save back, so that the data stay as they were. The order is read again.
bool Undo() {
  const uint32_t lines = CountLines(kLine);
  PrgProcessActionL(kActUndoRecord, 0);
  return Tell(CountLines(kLine) == lines - 1,
              Format("He takes that back: {} lines, total {}.", CountLines(kLine), Shown(kOrder, u"TOTAL")));
}

// Prints the orders found as a PDF. The page is opened here, since the report's own dialog would find nobody
// to answer it.
bool Print(const fs::path& folder) {
  const bool is_open = PrtOpenVPPF(u"Orders", u"Courier New", 9, false, false) == kSuccess;
  if (is_open) PrgProcessActionL(kActPrintReport, 0);
  const bool is_printed = is_open && PrtCloseVPPF(kPrtFinish) == kSuccess;
  fs::path newest;
  for (const fs::directory_entry& entry : fs::recursive_directory_iterator(folder)) {
    const fs::path& file = entry.path();
    if (file.extension() == ".pdf" &&
        (newest.empty() || fs::last_write_time(file) > fs::last_write_time(newest)))
      newest = file;
  }
  return Tell(is_printed && !newest.empty(), "He prints the orders found: " + newest.string());
}

}  // namespace

void PrepareTour(const fs::path& folder) {
  fs::create_directories(folder);
  setenv("ZQ_VIEWER", "0", true);
  setenv("ZQ_USER", "BEN", false);
  // The tour doesn't use the user's own printers and their folders.
  setenv("XDG_CONFIG_HOME", folder.c_str(), true);
  setenv("XDG_DATA_HOME", folder.c_str(), true);
}

void AllowUndo() {
  constexpr uint32_t kSeconds = 60;
  EnvSetEntryValF(nullptr, kEnvCommitDelay, &kSeconds);
}

bool TakeTour(WindowHandle window, const fs::path& folder) {
  const fs::path picture = folder / "window.png";
  MboxAddCallBackV(kBoxListener, AnswerBox);
  const bool is_done = FindOrders() && OpenNextOrder() && TypeWrongQuantity() && AddLine() && Save() &&
                       Tell(SaveWindowPicture(window, picture.c_str()), "His window: " + picture.string()) &&
                       Undo() && Print(folder);
  MboxRemoveCallBackF(kBoxListener);
  return is_done;
}
