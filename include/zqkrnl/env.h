// Environment block: the settings of a data instance, by numbered entry or through getters.
#pragma once

#include "zqkrnl/base.h"

struct _EnvBlockS;

enum _EnvEntryE : uint32_t {
  kEnvHomeFolder = 2,
  kEnvHeapCheck = 3,
  kEnvCommitDelay = 4,
  kEnvConfirmation = 5,
  kEnvCaretSize = 6,
  kEnvDateOrder = 7,
  kEnvDateSeparator = 8,
  kEnvValue9 = 9,
  kEnvMicroRepositoryPaths = 11,
  kEnvLanguage = 12,
  kEnvMostChoices = 14,
  kEnvMostRows = 15,
  kEnvCompatibility = 16,
  kEnvMultiFetchPool = 17,
  kEnvInstanceCachePages = 18,
  kEnvSelectionBufferPages = 19,
  kEnvListBackground = 20,
  kEnvListGridColour = 21,
  kEnvRecordBackground = 22,
  kEnvMouseCursor = 23,
  kEnvStation = 24,
  kEnvTimeSeparator = 25,
  kEnvToolBox = 26,
  kEnvHostValue1 = 27,  // to 32
  kEnvLoginCompanyCode = 33,
  kEnvLoginCompanyName = 34,
  kEnvLoginUser = 35,
  kEnvCatalogPath = 36,
  kEnvModuleFolder = 38,
  kEnvCurrency = 39,
  kEnvDecimalSeparator = 40,
  kEnvThousandsSeparator = 41,
  kEnvProtectMemory = 42,
  kEnvAsynchronous = 43,
  kEnvSettingsPath = 44,
  kEnvSkipDateCheck = 45,
  kEnvSafeCommit = 46,
  kEnvMostVisibleLines = 47,
  kEnvDatabaseConfigFolder = 48,
  kEnvShowProgress = 49,
  kEnvLogFile = 50,
  kEnvChainMenus = 51,
  kEnvHtmlFolder = 52,
  kEnvImportLogFile = 53,
  kEnvTestMode = 54,
};

// Null block: that of the current data instance. Number entries write a u32, separators a 16-bit character,
// text entries a pointer into the block. 30 for an entry that does not exist.
ZQ_API ResultCode EnvGetEntryValF(const _EnvBlockS* block, uint32_t entry, void* value);

ZQ_API uint32_t EnvGetCurLangU();                  // 1 French, 2 English, up to 5; 2 without an instance
ZQ_API int32_t EnvGetConfigInfoI(uint32_t index);  // 0 date separator, 1 time separator
ZQ_API uint32_t EnvGetDefDateFormatU();            // 1 year-month-day, 2 day-month-year, 3 month-day-year
ZQ_API void EnvGetCurDateV(uint32_t format,
                           void* date);  // 0xFFFFFFFF: a date packet; else text of that format
ZQ_API ResultCode EnvGetQrvlIniFullPathNameF(char16_t* path);                     // room for 261 characters
ZQ_API void EnvBuildDllFullPathNameV(const char16_t* base_name, char16_t* path);  // room for 261 characters

// Keys of the settings file in use; a null section is "WEXHOLM".
ZQ_API int32_t IniReadPrivateProfileStrI(const char16_t* section, const char16_t* key,
                                         const char16_t* default_text, char16_t* buffer,
                                         uint32_t length);  // room for length + 1 characters
ZQ_API int32_t IniWritePrivateProfileStrI(const char16_t* section, const char16_t* key,
                                          const char16_t* value);
ZQ_API uint32_t IniReadPrivateProfileIntU(const char16_t* section, const char16_t* key,
                                          uint32_t default_value);
ZQ_API int32_t IniWritePrivateProfileIntI(const char16_t* section, const char16_t* key, uint32_t value);
