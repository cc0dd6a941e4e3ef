// Environment block: the settings of a data instance, by numbered entry or through getters.
//
// The block is filled when the instance starts: by the supervising process when there is one, else from the
// section WEXHOLM of the settings file. That is the file that the host names, else the first QRVL.INI in the
// current folder, in the folder above it, beside the kernel, or in BIN below the product's root. The
// separators, the currency and the date order follow the locale of the calling thread.
//
// Without a data instance the getters return neutral values: English, year-month-day, empty paths.
#pragma once

#include "zqkrnl/base.h"

struct _EnvBlockS;  // envblock.h
struct _DbConnectS;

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

// ---- Entries. A null block is that of the current data instance.

// Writes the value of an entry to `value`: a u32 for a number, a 16-bit character for a separator, a pointer
// into the block for a text. Returns kNotFound for an entry that does not exist.
ZQ_API ResultCode EnvGetEntryValF(_EnvBlockS* block, uint32_t entry, void* value);
// Sets an entry. `value` points to a u32, to one byte (date order, separators) or to a text, which loses its
// trailing blanks and is cut to the entry's size. Returns kNotFound for an entry that cannot be set (42, 44
// to 54), and without a block.
ZQ_API ResultCode EnvSetEntryValF(_EnvBlockS* block, uint32_t entry, const void* value);

// Fills a block from a settings file; with a null path the file is looked for. Returns kAlreadyShown when no
// home folder can be found.
ZQ_API ResultCode EnvRetrieveEnvInfoF(uint32_t unused, _EnvBlockS* block, const char16_t* settings_path);
// Fills the current block again, as at a start that names no settings file. kEnvValue9, the user and the
// company's name stay. Returns kNotFound without a data instance.
ZQ_API ResultCode EnvResyncPrgEnvBlockF();
// Returns the colour that a text "red,green,blue" stands for. Green and blue default to 255; a part above 255
// gives white.
ZQ_API uint32_t EnvParseRgbU(const char16_t* text);

// ---- Language

ZQ_API uint32_t EnvGetCurLangU();               // 1 French, 2 English, up to 5
ZQ_API uint32_t EnvGetCurToolLangU();           // of the kernel's own tools: 1 or 2
ZQ_API uint32_t EnvGetCurLangOffsetU();         // 0 for French, else 1
ZQ_API const char16_t* EnvGetCurLangPsz();      // the number as a text that belongs to the data instance
ZQ_API void EnvSetCurLangV(uint32_t language);  // a change is told to the supervisor and to the menus

// ---- Getters. Texts lie in the block.

ZQ_API uint32_t EnvGetDefDateFormatU();  // 1 year-month-day, 2 day-month-year, 3 month-day-year
ZQ_API uint32_t EnvGetCursSizeU();
// Returns the setting with this index: 0 date separator, 1 time separator, 2 COMMIT, 3 CONFIRM, 4 TOOLBOX.
// Returns 0 for any other.
ZQ_API int32_t EnvGetConfigInfoI(uint32_t index);
ZQ_API const char16_t* EnvGetLoginUsrCodePsz();
ZQ_API const char16_t* EnvGetLoginCompanyCodePsz();
ZQ_API const char16_t* EnvGetLoginCompanyNamePsz();
ZQ_API const char16_t* EnvGetConsoleNamePsz();
ZQ_API const char16_t* EnvGetOsEnvVarValPsz(const char16_t* name);  // always null

// ---- Folders and files. A `path` has room for kPathSize characters; one that would be longer comes out
// empty.

enum : uint32_t {
  kFolderHome = 0,
  kFolderModules = 1,
  kFolderMicroRepository = 2,
  kFolderDatabaseConfig = 3,
  kFolderHtml = 4,
  kFolderLogFile = 5,
};
ZQ_API const char16_t* EnvGetDirPsz(uint32_t kind);  // null for any other kind
// Returns the micro-repository folders of a connection, or those of the block when it is null or names none.
ZQ_API const char16_t* EnvGetMicroVltDirPsz(_DbConnectS* connection);
ZQ_API ResultCode EnvGetQrvlIniFullPathNameF(char16_t* path);
ZQ_API ResultCode EnvGetHomeDirF(char16_t* path);
// Builds the path of one of the product's libraries, which lie in the folder of its modules.
ZQ_API void EnvBuildDllFullPathNameV(const char16_t* base_name, char16_t* path);
// Makes up the name of a temporary file that does not exist yet. It is empty when none fits the buffer.
ZQ_API void EnvBuildTmpFileNameV(const char16_t* prefix, char16_t* buffer, uint32_t size);
// Copies, sends or puts away the dumps of earlier crashes, as the settings say.
ZQ_API void EnvProcessMiniDumpFilesV();

// ---- Clock and identifiers

ZQ_API void EnvGetUidV(char16_t* id);        // 16 letters and digits, and the terminator
ZQ_API void EnvGetCurTimeV(char16_t* text);  // "08:30:15" with the locale's separator, and the terminator
ZQ_API void EnvGetCurTimeExtV(char16_t* text, uint32_t size, bool with_milliseconds);
// Gives today's date: with the format 0xFFFFFFFF as a date packet, else as a text in that date format, which
// needs room for 11 characters.
ZQ_API void EnvGetCurDateV(uint32_t format, void* date);

// ---- Keys of the settings file in use, read at every call. A null section is "WEXHOLM".

// Reads a key's text, or the default. The buffer has room for length + 1 characters. Returns the number read.
ZQ_API int32_t IniReadPrivateProfileStrI(const char16_t* section, const char16_t* key,
                                         const char16_t* default_text, char16_t* buffer, uint32_t length);
ZQ_API uint32_t IniReadPrivateProfileIntU(const char16_t* section, const char16_t* key,
                                          uint32_t default_value);
// These return 0, or 1 when the file cannot be written.
ZQ_API int32_t IniWritePrivateProfileStrI(const char16_t* section, const char16_t* key,
                                          const char16_t* value);
ZQ_API int32_t IniWritePrivateProfileIntI(const char16_t* section, const char16_t* key, uint32_t value);
