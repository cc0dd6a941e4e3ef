// Places of internal errors: (source module << 16) | number. Each call site has a number of its own within
// its source module; a report names both.
#pragma once

#include <cstdint>

// Every source module of the kernel; its id is its place in this list, ten to a line.
// clang-format off
#define ZQ_SOURCE_MODULES(X) \
  X(PROGRAM) X(ATOMLST) X(CNVCAT) X(TBARDEF) X(CARDH) X(CARDMAIN) X(CARDP) X(CARDV) X(CDNMAIN) X(INIFILE) \
  X(CHOICE) X(CTLCLASS) X(CTLDEF) X(CTLGRP) X(CTLINST) X(SBARDEF) X(CTLVAL) X(PERSPRG) X(PERSMAIN) X(PERSFRM) \
  X(ENVMAIN) X(ERRDISP) X(FILEMAIN) X(FILEPART) X(FILEZIP) X(FLDATTR) X(FLDCFLD) X(FLDDB) X(FLDDEF) X(FLDDEFLT) \
  X(FLDDFDLG) X(FLDDISP) X(FLDMEMO) X(FLDSEL) X(FLDSTATE) X(FMTDATE) X(FMTMAIN) X(GINST) X(HLPMAIN) X(HLPMAIN2) \
  X(LSTHND) X(LSTUTIL) X(MACCOMPL) X(MACDEF) X(MACDEL) X(MACINT) X(MACREP) X(MACSIMPL) X(MASKNUM) X(MASKSTR) \
  X(MBOXMAIN) X(MENUDEF) X(MENUGEN) X(MISMAIN) X(PRGACT) X(PRGCFG) X(PRGHFRM) X(PRGINFO) X(PRGINIT) X(PRGMAIN) \
  X(VLTBLOB) X(PRGVFRM) X(PROTFILE) X(PROTMAIN) X(PRTDLGF) X(PRTDLGP) X(PRTFRM) X(PRTSTDIM) X(PRTSTDV) X(PRTVPP) \
  X(SBOXMAIN) X(MEMALLOC) X(STRCNV) X(VINST) X(VSMAIN1) X(VSMAIN2) X(VSMAIN3) X(VSWEDT) X(VSWFRM) X(VSWSELVW) \
  X(VSWVIEW) X(WNDUTIL) X(ZIPINTF) X(ZQVAL) X(MODDEF) X(ACTION) X(BCD) X(BCDRAW) X(UNDOBUF) X(KXGrp) \
  X(ZqMemory) X(ginstdb) X(ginstspt) X(fldspt) X(carddef) X(cardinst) X(cardgrp) X(ginstser) X(KXStream) X(KXChoiceLst) \
  X(modhtmlfile) X(attrdef) X(PRTDLG) X(PRTUTIL) X(HASHLIST) X(MQAMAIN) X(KXScratchMem) X(FileMgr) X(VarArray) X(FldInst) \
  X(GLineContainer) X(GLine) X(FldVal) X(ChoiceList) X(FldValid) X(ChoiceListDyn) X(ChoiceListCache) X(Event) X(VarUtil)
// clang-format on

enum class Module : uint16_t {
#define ZQ_MODULE_ID(name) name,
  ZQ_SOURCE_MODULES(ZQ_MODULE_ID)
#undef ZQ_MODULE_ID
};

constexpr uint32_t Place(Module module, uint16_t number) {
  return static_cast<uint32_t>(module) << 16 | number;
}

static_assert(Place(Module::VarUtil, 0) >> 16 == 118);
