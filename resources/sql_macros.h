// The dialogs that make a macro-command in SQL, and the one that asks where the rows of a query go.
#pragma once

#include <cstdint>

inline constexpr uint32_t kSqlMacroDialog = 271, kSqlInputsDialog = 272, kSqlQuestionDialog = 273,
                          kDestinationDialog = 281;

enum : int32_t {
  kSqlMacroInfo = 7,
  kSqlMacroTables = 91,
  kSqlMacroColumns = 92,
  kSqlMacroNameLabel = 123,
  kSqlMacroPrefix = 147,
  kSqlMacroUniqueNameLabel = 148,
  kSqlMacroDescription = 161,
  kSqlMacroText = 162,
  kSqlMacroName = 163,
  kSqlMacroUniqueName = 164,
};

enum : int32_t {
  kSqlCreateButton = 10,
  kSqlInputsList = 91,
  kSqlQuestionFields = 91,
  kSqlQuestionName = 161,
  kSqlQuestionPrompt = 162,
  kSqlQuestionDefault = 163,
};

enum : int32_t {
  kToWindowButton = 150,
  kToClipboardButton,
  kToFileButton,
  kToPrinterButton,
  kDestinationPath = 161,
};
