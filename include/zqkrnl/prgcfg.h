// Settings that users have saved for a program.
#pragma once

#include "zqkrnl/base.h"

struct _BufFileS;

ZQ_API ResultCode PrgCfgReadAllScrFormatFromVltF(const char16_t* system, const char16_t* program);
ZQ_API ResultCode PrgCfgReadAllValDefFromVltF(const char16_t* system, const char16_t* program);
ZQ_API ResultCode PrgCfgReadAllPrtDefFromVltF(const char16_t* system, const char16_t* program);
ZQ_API ResultCode PrgCfgSaveScrFormatToUVltF(_BufFileS* file);
ZQ_API ResultCode PrgCfgSaveValDefToUVltF(_BufFileS* file);
ZQ_API ResultCode PrgCfgSavePrtDefToUVltF(_BufFileS* file);
ZQ_API ResultCode PrgCfgLoadScrFormatFromUVltF(_BufFileS* file);
ZQ_API ResultCode PrgCfgLoadValDefFromUVltF(_BufFileS* file);
ZQ_API ResultCode PrgCfgLoadPrtDefFromUVltV(_BufFileS* file);
