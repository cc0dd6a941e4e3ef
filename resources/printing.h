// Numbers of the dialogs of printing, their controls, and the messages.
#pragma once

#include <cstdint>

inline constexpr uint32_t kAbortPrintingDialog = 277, kReportFormatDialog = 280, kPrinterSetupDialog = 312,
                          kPrintDialog = 313;
inline constexpr uint32_t kBadPrintCursorMessage = 70, kPrinterFailedMessage = 72,
                          kTooFewColumnsMessage = 170, kTooFewLinesMessage = 171;

enum ReportFormatControl : int32_t {
  kReportIncluded = 80,
  kReportFields = 91,
  kReportFieldTitle = 101,
  kReportPosition = 161,
  kReportLength = 162,
  kReportPresentPosition = 163,
  kReportMostLength = 164,
  kReportLineLength = 165,
};

enum PrintControl : int32_t {
  kPrinterProperties = 188,
  kPrinterType = 190,
  kPrinterPort = 191,
  kPrinterComment = 192,
  kPrinterNames = 193,
  kPrintFaces = 194,
  kPrintSizes = 195,
  kPrintCopies = 196,
  kPrintColumns = 197,
  kPrintLines = 198,
  kPrintDraft = 199,
  kPrintToScreen = 200,
  kPrintCopiesArrows = 201,
};
