// Properties of fields, and questions about them.
//
// A null, foreign or deleted handle gives kBadHandle, or null, 0 or false; a null output pointer gives
// kBadParameter. Texts that are handed out stay the field's, until that property changes; those that may be
// absent are null then. Texts that are given are copied without their trailing blanks; a setter returns
// kOutOfMemory without memory. A change that shows is passed on to the field's controls and raises
// kEventFldDisplayChanged and kEventFldPropertyChanged.
#pragma once

#include "zqkrnl/fld.h"

// ---- Names

ZQ_API ResultCode FldGetNameF(_FldS* field, const char16_t** name);
// The name is empty when the group has been deleted.
ZQ_API ResultCode FldGetGrpNameF(_FldS* field, const char16_t** name);
ZQ_API ResultCode FldGetModF(_FldS* field, _ModuleS** module);
ZQ_API ResultCode FldGetPropNameF(_FldS* field, const char16_t** name);  // its name when it has none
ZQ_API ResultCode FldSetPropNameF(_FldS* field, const char16_t* name);   // at most 80 characters
ZQ_API ResultCode FldGetAttachedTblNameF(_FldS* field, const char16_t** table);
ZQ_API ResultCode FldGetAttachedColNameF(_FldS* field, const char16_t** column);
// Gives the name by which the database knows the column.
ZQ_API ResultCode FldGetAttachedColPhysNameF(_FldS* field, const char16_t** column);
// The names of the atoms that hold the field's SQL texts. The getters copy into room for 81 characters.
ZQ_API ResultCode FldGetJoinAtomNameF(_FldS* field, char16_t* name);
ZQ_API ResultCode FldChgJoinAtomNameF(_FldS* field, const char16_t* name);
ZQ_API ResultCode FldGetChoiceListAtomNameF(_FldS* field, char16_t* name);
ZQ_API ResultCode FldChgChoiceListAtomNameF(_FldS* field, const char16_t* name);
ZQ_API bool FldIsThisFldHandleB(_FldS* field, const char16_t* group, const char16_t* name);

// ---- Type and sizes

ZQ_API uint32_t FldGetTypeU(_FldS* field);
ZQ_API uint32_t FldGetMaxValSizeU(_FldS* field);  // of the screen form: characters, or bytes of raw data
ZQ_API uint32_t FldGetMinValSizeU(_FldS* field);  // characters that must be entered
ZQ_API uint32_t FldGetDbValSizeU(_FldS* field);   // characters, or bytes of dates, times and raw data
ZQ_API uint32_t FldGetValDispSizeU(_FldS* field);
ZQ_API ResultCode FldSetValDispSizeF(_FldS* field, uint32_t size);  // 0: that of the screen form
ZQ_API uint32_t FldGetValMaxNbOfDecU(_FldS* field);
ZQ_API ResultCode FldSetValMaxNbOfDecF(_FldS* field, uint32_t decimals);
ZQ_API Bcd* FldGetMinValH(_FldS* field);  // the field's own, or null
ZQ_API Bcd* FldGetMaxValH(_FldS* field);

ZQ_API bool FldIsChoiceTypeB(_FldS* field);
// Returns whether the field has choices: by its type (but for the logical one), by SQL, or by a list of its
// own.
ZQ_API bool FldIsChoiceAvailableB(_FldS* field);
ZQ_API bool FldIsMemoTypeB(_FldS* field);
ZQ_API bool FldIsNumTypeB(_FldS* field);
ZQ_API bool FldIsDbNumTypeB(_FldS* field);

// ---- Place and look

ZQ_API ResultCode FldGetLogPosF(_FldS* field, uint32_t* position);
ZQ_API bool FldGrpIsFirstFldB(_FldS* field);
ZQ_API bool FldGrpIsLastFldB(_FldS* field);
// Places are columns and lines of a virtual screen; 0 is no place.
ZQ_API ResultCode FldGetPromptVsPosF(_FldS* field, uint32_t* x, uint32_t* y);
ZQ_API ResultCode FldSetPromptPosInVsF(_FldS* field, uint32_t x, uint32_t y);
ZQ_API ResultCode FldGetValPosInVsF(_FldS* field, uint32_t* x, uint32_t* y);
ZQ_API ResultCode FldSetValPosInVsF(_FldS* field, uint32_t x, uint32_t y);
ZQ_API ResultCode FldGetPromptColorF(_FldS* field, uint32_t* colour);
ZQ_API ResultCode FldSetPromptColorF(_FldS* field, uint32_t colour);
ZQ_API ResultCode FldGetValColorF(_FldS* field, uint32_t* colour);
ZQ_API ResultCode FldSetValColorF(_FldS* field, uint32_t colour);
ZQ_API ResultCode FldGetDispFlagF(_FldS* field, uint32_t* flags);  // _FldDispFlagE
ZQ_API ResultCode FldSetDispFlagF(_FldS* field, uint32_t flags);

// ---- Texts and masks

ZQ_API ResultCode FldGetPromptTxtF(_FldS* field, const char16_t** prompt);
ZQ_API ResultCode FldChgPromptF(_FldS* field, const char16_t* prompt);
ZQ_API ResultCode FldGetReportColTitle1F(_FldS* field, const char16_t** title);
ZQ_API ResultCode FldChgReportColTitle1F(_FldS* field, const char16_t* title);
ZQ_API ResultCode FldGetReportColTitle2F(_FldS* field, const char16_t** title);
ZQ_API ResultCode FldChgReportColTitle2F(_FldS* field, const char16_t* title);
ZQ_API ResultCode FldGetHelpF(_FldS* field, const char16_t** help);  // never null
ZQ_API ResultCode FldSetHelpF(_FldS* field, const char16_t* help);   // null: none
ZQ_API ResultCode FldGetChoiceListF(_FldS* field, const char16_t** choices);
ZQ_API _ListHeaderS* FldGetAttrListP(_FldS* field);  // attr.h

// The setters of these three return kBadParameter for null.
ZQ_API ResultCode FldGetCdnCmdF(_FldS* field, const char16_t** formula);
ZQ_API ResultCode FldSetCdnCmdF(_FldS* field, const char16_t* formula);
// The input mask. A format mask that is not valid becomes an empty one; the value keeps size and meaning.
ZQ_API ResultCode FldGetStrMaskF(_FldS* field, const char16_t** mask);
ZQ_API ResultCode FldChgStrMaskF(_FldS* field, const char16_t* mask);
// The display mask. With `resize` the value takes the size of the mask, and may move; without it a mask that
// needs more room gives kBadParameter.
ZQ_API ResultCode FldGetNumMaskF(_FldS* field, const char16_t** mask);
ZQ_API ResultCode FldChgNumMaskF(_FldS* field, const char16_t* mask, bool resize);
// Returns whether a text matches the field's regular expression. It returns true also for a blank text and
// for a field without one.
ZQ_API bool FldMatchInputMaskB(_FldS* field, const char16_t* text);

// ---- Attributes

ZQ_API uint32_t FldGetFldAttrUl(_FldS* field);  // _FldAttrE
ZQ_API ResultCode FldSetFldAttrF(_FldS* field, uint32_t attributes);
ZQ_API ResultCode FldSetPrimKeyAttrF(_FldS* field);
ZQ_API ResultCode FldSetAutoIncrementF(_FldS* field, bool on);
ZQ_API ResultCode FldSetUserFlagF(_FldS* field, bool on);
ZQ_API ResultCode FldSetValRequiredF(_FldS* field, bool required);  // false takes the user's mark away, too
ZQ_API ResultCode FldSetSelStateF(_FldS* field, bool selectable);

// A field is visible when neither the program nor the user hides it. FldChgPrgVisibleFlagF reaches only the
// field's own control: its prompt and the lists stay as they are.
enum : uint32_t { kVisibleForUser = 1, kVisibleForProgram = 2 };
ZQ_API ResultCode FldGetVisibleStateF(_FldS* field, uint32_t* visible_for);
ZQ_API ResultCode FldChgAllVisibleFlagF(_FldS* field, uint32_t visible_for);
ZQ_API ResultCode FldChgPrgVisibleFlagF(_FldS* field, bool visible);
ZQ_API ResultCode FldChgUserVisibleFlagF(_FldS* field, bool visible);

ZQ_API bool FldIsVisibleB(_FldS* field);
ZQ_API bool FldIsSelectableB(_FldS* field);   // and visible
ZQ_API bool FldIsValRequiredB(_FldS* field);  // by the program or by the user
ZQ_API bool FldIsPartOfPrimKeyB(_FldS* field);
ZQ_API bool FldIsPartOfMainTblB(_FldS* field);
ZQ_API bool FldIsValUpdatableInDbB(_FldS* field);
ZQ_API bool FldIsAutoIncrementB(_FldS* field);
ZQ_API bool FldIsUserFlagB(_FldS* field);
ZQ_API bool FldIsEchoOffB(_FldS* field);
ZQ_API bool FldIsDefValChangeableB(_FldS* field);
ZQ_API bool FldIsAutoSkipB(_FldS* field);
// Returns whether searches may use the field, as its attributes say. Without such an attribute they may when
// the program shows it, it is no memo, and a column, a join or an expression fills it.
ZQ_API bool FldIsSearchableB(_FldS* field);

// ---- The state of the value

ZQ_API uint32_t FldGetValStateU(_FldS* field);  // _FldValStateE
ZQ_API ResultCode FldSetValStateF(_FldS* field, uint32_t state);
ZQ_API bool FldIsValSetB(_FldS* field);
ZQ_API bool FldIsValValidB(_FldS* field);
ZQ_API bool FldIsValChgB(_FldS* field);
ZQ_API bool FldIsFlagSetB(_FldS* field, uint32_t user_flag);  // 1 to 9
// These return whether a value is blank: nothing but blanks and the literals of a format mask, or for raw
// data nothing but zeros.
ZQ_API bool FldIsValNullB(_FldS* field);
ZQ_API bool FldIsFmtValNullB(_FldS* field, const char16_t* screen_value);
ZQ_API bool FldIsDbValNullB(_FldS* field);

// These ask about a whole group. Fields that are out of line do not count, but for FldGrpIsAnyValChgExceptB.
ZQ_API bool FldGrpIsThisFlagSetInAnyFldB(const char16_t* group, uint32_t user_flag);
ZQ_API bool FldGrpIsAnyValChgB(const char16_t* group);
ZQ_API bool FldGrpIsAnyValChgExceptB(const char16_t* group, _FldS* field);  // changed and not blank
ZQ_API bool FldGrpHasOnlyDefValB(const char16_t* group);  // nothing typed or loaded; true without the group
ZQ_API bool FldGrpHasNoLineFldB(const char16_t* group);   // all are out of line; true without the group

// ---- For forms and controls

ZQ_API uint32_t FldGetDefCtlTypeE(_FldS* field);
ZQ_API ResultCode FldSetDefCtlTypeF(_FldS* field, uint32_t control_type);
ZQ_API ResultCode FldGetCtlPropF(_FldS* field, uint32_t* word);  // a word that is the forms' own
ZQ_API ResultCode FldChgCtlPropF(_FldS* field, uint32_t word);
ZQ_API _CtlS* FldFindFirstAttachedCtlH(_FldS* field);
ZQ_API ResultCode FldSetFirstAttachedCtlF(_FldS* field, _CtlS* control);
ZQ_API _CtlInstS* FldFindFirstAttachedCtlInstH(_FldS* field);
ZQ_API ResultCode FldSetFirstAttachedCtlInstF(_FldS* field, _CtlInstS* control);
ZQ_API ResultCode FldSetCtlBoundStateF(_FldS* field, uint32_t bound);
ZQ_API bool FldIsClassicFldB(_FldS* field);  // bound to no control: a virtual screen draws it

// ---- For property editors. Texts are in the current language, and cut to the sizes.

// Gives the label and the value of one row, from 0. Returns kNotFound after the last. A password shows as
// asterisks.
ZQ_API ResultCode FldGetPropInfoF(_FldS* field, uint32_t row, char16_t* name, uint32_t name_size,
                                  char16_t* value, uint32_t value_size);

// The properties whose values are computed.
enum _FldDecodedPropE : uint32_t {
  kFldPropFullName = 0,
  kFldPropTypeName = 1,
  kFldPropValue = 2,
  kFldPropDbValue = 3,
  kFldPropVisible = 4,
  kFldPropSelectable = 5,
  kFldPropKey = 6,
  kFldPropRequired = 7,
  kFldPropChanged = 8,
};
// Writes the value of one of these properties. The text is empty for a bad handle. Any other number gives
// "???" and an internal error.
ZQ_API void FldDecodePropValV(uint32_t property, _FldS* field, char16_t* buffer, uint32_t size);
