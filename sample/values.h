// Functions that read and write fields in program form, which is the same whatever the user's locale. Line 0
// is the current one.
#pragma once

#include <zqkrnl/zqkrnl.h>

#include <filesystem>
#include <string>
#include <vector>

inline std::string GetValue(const char16_t* group, const char16_t* field, uint32_t line = 0) {
  char16_t* value = nullptr;
  bool is_ours = false;
  if (FldSptGetPrgValueF(nullptr, FldGrpFindFldH(group, field), line, false, nullptr, 0, &value, &is_ours))
    return {};
  const std::string text = std::filesystem::path(value).string();
  if (is_ours) MemFreeF(value);
  return text;
}

inline bool SetValue(const char16_t* group, const char16_t* field, const std::string& value,
                     uint32_t line = 0) {
  return FldSptSetPrgValueF(nullptr, FldGrpFindFldH(group, field), line,
                            std::filesystem::path(value).u16string().c_str(), true, kReasonCaller,
                            false) == kSuccess;
}

// Returns the numbers of the lines that are not deleted. In some cards deleted ones keep their place until
// the save.
inline std::vector<uint32_t> LinesOf(const char16_t* group) {
  _GrpInstS* const list = FldGrpFindGrpH(group)->GetActiveGInstH();
  std::vector<uint32_t> lines;
  for (uint32_t line = 1; line <= GinstGetNbOfLineU(list); ++line)
    if (GinstGetThisLineStateU(list, line) != kLineDeleted) lines.push_back(line);
  return lines;
}

inline size_t CountLines(const char16_t* group) { return LinesOf(group).size(); }
