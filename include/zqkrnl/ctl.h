// Control definitions: which windows the forms of a group show, where, and for which field or action. Each
// form makes an *instance* of every definition of its group (ctlinst.h).
//
// A definition belongs to its module and lives until it, its group, its field or its action is deleted. Names
// hold 30 characters and are found without regard to case. Texts that come back stay the definition's. A bad
// handle returns kBadHandle, null, 0 or false.
#pragma once

#include "zqkrnl/fldtypes.h"
#include "zqkrnl/wrp.h"

struct _BufFileS;
struct _ListHeaderS;

// The type says how the kernel treats the window; its class is the definition's choice.
enum _CtlTypeE : uint32_t {
  kCtlLabel = 1,  // labels, frames, group boxes and rectangles only show something
  kCtlFrame = 2,
  kCtlButton = 3,  // fires the action whose name it has
  kCtlGroupBox = 4,
  kCtlRectangle = 5,
  kCtlListBox = 6,
  kCtlComboBox = 7,
  kCtlRadioButtons = 8,  // one definition for each choice of the field; its id is the choice's number, from 1
  kCtlCheckBoxes = 9,    // the same
  kCtlEdit = 10,
  kCtlPicture = 11,  // its text names a blob of the repository
  kCtlOther = 12,
  kCtlMultiLineEdit = 13,
  kCtlRichEdit = 14,
  kCtlFormattedEdit = 15,
  kCtlDateEdit = 16,
  kCtlPositionMark = 17,
  kCtlHosted = 18,          // an ActiveX control; its class name is a class id
  kCtlMultipleChoice = 19,  // only as the default control type of a field
};

inline constexpr uint32_t kCtlAutomaticId = 10;  // lists and edits then get one from their unique index
inline constexpr uint32_t kCtlHiddenId = 9999;   // such a control of a field has no WS_VISIBLE of its own
inline constexpr uint32_t kCtlNextUniqueIndex = 0xFFFFFFFF;

// ---- Fonts and colours

struct QrvlFont {
  int32_t size;    // points; below 0 pixels; 0: no font of its own
  uint32_t style;  // _CtlFontStyleE
  char16_t face[32];
  uint32_t reserved;
};
static_assert(sizeof(QrvlFont) == 76);

enum _CtlFontStyleE : uint32_t {
  kCtlFontItalic = 0x1,
  kCtlFontUnderline = 0x2,
  kCtlFontStrikeOut = 0x4,
  kCtlFontVariablePitch = 0x8,
  kCtlFontFamily = 0x70,
  kCtlFontProofQuality = 0x80,
  kCtlFontOutputPrecision = 0x700,
  kCtlFontClipCharacter = 0x800,
  kCtlFontClipStroke = 0x1000,
  kCtlFontClipMask = 0x2000,
  kCtlFontClipAngles = 0x4000,
  kCtlFontClipEmbedded = 0x8000,
  kCtlFontWeight = 0xFFFF0000,
};

// These convert to and from the desktop's font description of 92 bytes. With `rescale` the font grows as the
// forms do.
ZQ_API void CtlCnvQrvlFontToLogFontV(const QrvlFont* font, void* logical_font, bool rescale);
ZQ_API void CtlCnvLogFontToQrvlFontV(const void* logical_font, QrvlFont* font);

struct _CtlColorsS {
  uint32_t flags;  // which of the two are set
  uint32_t text, background;
};
enum : uint32_t { kCtlTextColorSet = 1, kCtlBackgroundColorSet = 2 };

// ---- Making and deleting
//
// `field`, `font` and `colors` may be null. With `replaces_field` the control shows the field in the place of
// a virtual screen. The user handles are only kept. The bitmaps of an owner-drawn button become the
// definition's. Place and size are in dialog units. A text that begins with ":", "@" or "#" names a field, a
// global text or an action, and stands for its prompt, text or button text; "!" on a button names a blob.

// Makes a definition without instances. Returns null without memory, and for a bad module or group.
ZQ_API _CtlS* CtlCreateCtlDefH(_ModuleS* module, KXGrp* group, _FldS* field, const char16_t* name,
                               uint32_t type, uint32_t id, uint32_t unique_index, uint32_t tab_index,
                               uint32_t replaces_field, const char16_t* class_name, const char16_t* text,
                               uint32_t style, void* user_1, void* user_2, void* user_3, void* normal_bitmap,
                               void* pushed_bitmap, void* disabled_bitmap, uint32_t accelerator,
                               const QrvlFont* font, const _CtlColorsS* colors, int32_t x, int32_t y,
                               int32_t width, int32_t height);
// These do the same, but add a group that is missing, and put the control on the group's open forms: null
// also when one of them cannot have it.
ZQ_API _CtlS* CtlAttachCtlToFldH(_ModuleS* module, const char16_t* group, _FldS* field, const char16_t* name,
                                 uint32_t type, uint32_t id, uint32_t unique_index, uint32_t tab_index,
                                 uint32_t replaces_field, const char16_t* class_name, const char16_t* text,
                                 uint32_t style, void* normal_bitmap, void* pushed_bitmap,
                                 void* disabled_bitmap, uint32_t accelerator, const QrvlFont* font,
                                 const _CtlColorsS* colors, int32_t x, int32_t y, int32_t width,
                                 int32_t height);
ZQ_API _CtlS* CtlAttachCtlToFldExH(_ModuleS* module, const char16_t* group, _FldS* field,
                                   const char16_t* name, uint32_t type, uint32_t id, uint32_t unique_index,
                                   uint32_t tab_index, uint32_t replaces_field, const char16_t* class_name,
                                   const char16_t* text, uint32_t style, void* user_1, void* user_2,
                                   void* user_3, uint32_t accelerator, const QrvlFont* font,
                                   const _CtlColorsS* colors, int32_t x, int32_t y, int32_t width,
                                   int32_t height);

// These delete controls with their instances on all forms.
ZQ_API ResultCode CtlDelCtlF(_CtlS* control);
ZQ_API ResultCode CtlDelAllCtlOfFldF(_FldS* field);
ZQ_API void CtlForgetGrpV(KXGrp* group);  // for a group that is being deleted: its controls go with it

// Checks a name. Returns kBadParameter unless it has 1 to 30 letters, digits and "_" and begins with no
// digit; kAlreadyExists when a field or a control of the group has that name.
ZQ_API ResultCode CtlValidCtlNameF(KXGrp* group, const char16_t* name);

// ---- Reading and changing. The pointers of a filled record point into the definition.

struct _CtlInfoS {
  uint32_t type, id;
  const char16_t *class_name, *text;
  uint32_t style;
  int32_t x, y, width, height;
  void* user_handles[3];
  void* bitmaps[3];  // normal, pushed, disabled
  const QrvlFont* font;
  const _CtlColorsS* colors;
  uint32_t accelerator, tab_index;
};
struct _CtlExInfoS : _CtlInfoS {
  const char16_t* name;
};

enum _CtlChangeE : uint32_t {
  kCtlChangeType = 0x1,
  kCtlChangeId = 0x2,
  kCtlChangeClass = 0x4,
  kCtlChangeText = 0x8,
  kCtlChangeStyle = 0x10,
  kCtlChangePlace = 0x20,
  kCtlChangeSize = 0x40,
  kCtlChangeHandles = 0x80,  // an exchange: bitmaps that a caller had given are the caller's again
  kCtlChangeFont = 0x100,
  kCtlChangeColors = 0x200,
  kCtlChangeAccelerator = 0x400,
  kCtlChangeTabIndex = 0x800,
  kCtlChangeName = 0x1000,
};

ZQ_API ResultCode CtlExGetCtlInfoF(_CtlS* control, _CtlExInfoS* info);
ZQ_API ResultCode CtlGetCtlInfoF(_CtlS* control, _CtlInfoS* info);
// Changes what the mask names, and fills in the rest of the record. The change shows at once on all forms;
// kOutOfMemory when a window could not be made again.
ZQ_API ResultCode CtlExChgCtlF(_CtlS* control, uint32_t mask, _CtlExInfoS* info);
// Does the same, but changes neither tab index nor name and fills nothing in.
ZQ_API ResultCode CtlChgCtlF(_CtlS* control, uint32_t mask, const _CtlInfoS* info);
// Shows or hides a control. Returns kBadParameter for one that replaces its field: that shows and hides with
// the field.
ZQ_API ResultCode CtlShowCtlF(_CtlS* control, bool show);

ZQ_API _CtlS* CtlValidHndH(void* control);
ZQ_API uint32_t CtlGetCtlTypeE(_CtlS* control);
ZQ_API const char16_t* CtlGetNamePsz(_CtlS* control);
ZQ_API ResultCode CtlGetNameF(_CtlS* control, const char16_t** name);
ZQ_API KXGrp* CtlGetGrpH(_CtlS* control);
ZQ_API _FldS* CtlGetFldH(_CtlS* control);
ZQ_API uint32_t CtlGetCtlStyleU(_CtlS* control);  // with the bits that its field gives it now

// Gives label and value of a row, 1 to 3, in a property editor; row 0 is a placeholder. Returns kNotFound
// beyond them.
ZQ_API ResultCode CtlGetOcxPropInfoF(_CtlS* control, uint32_t row, char16_t* name, uint32_t name_size,
                                     char16_t* value, uint32_t value_size);

// The first returns the scripts' type of a hosted control, once the second has found one for it.
ZQ_API const void* CtlGetUserDefTypeH(_CtlS* control);
ZQ_API void CtlAttachAllCtlToUDTV();

// These set and return the bank, 0 or 1, in which controls look for actions, blobs and atoms.
ZQ_API void CtlSetActiveBankV(uint32_t bank);
ZQ_API uint32_t CtlGetActiveBankU();

ZQ_API void CtlRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                                WrapperFunc add_reference, WrapperFunc release);
ZQ_API void* CtlGetWrapperObjP(_CtlS* control, uint32_t kind);

// ---- Finding

ZQ_API _CtlS* CtlFindCtlDefUsingNameH(KXGrp* group, const char16_t* name);            // null: in any group
ZQ_API _CtlS* CtlFindPushButtonCtlH(const char16_t* group, uint32_t id, uint32_t n);  // the n-th, from 0

// The controls of a field form a *chain*, in the order of their ids.
ZQ_API _CtlS* CtlFindFldCtlUsingNameH(_FldS* field, const char16_t* name);
ZQ_API _CtlS* CtlGetFldCtlByPosH(_FldS* field, uint32_t n);  // from 1; 0 is the first, too
ZQ_API uint32_t CtlGetFldCtlCountU(_FldS* field);

// These walk through the controls of a group in the order of their tab indexes; null gives the first.
ZQ_API _CtlS* CtlGetNextCtlGrpH(KXGrp* group, _CtlS* control);
ZQ_API uint32_t CtlGetCtlGrpCountU(const char16_t* group);
// These walk through the controls of a group in the order in which forms make them: radio buttons and check
// boxes by their unique index, then the others that take input, then those that only show something; both by
// area, then by id.
ZQ_API _CtlS* CtlGrpGetFirstCtlH(KXGrp* group);
ZQ_API _CtlS* CtlGrpGetNextCtlH(_CtlS* control);
ZQ_API bool CtlCmpCtlSizef(const void* first, const void* second);  // whether the first comes earlier in it
// These walk through the controls of a module in the order of their making.
ZQ_API _CtlS* CtlModGetFirstCtlH(_ModuleS* module);
ZQ_API _CtlS* CtlModGetNextCtlH(_CtlS* control);

// ---- Passing a change of a field on to its controls on all forms

// Brings this control and those after it in the chain up to date, up to the first failure.
ZQ_API ResultCode CtlRefreshFldCtlF(_CtlS* control);
ZQ_API ResultCode CtlSetFldCtlSelStateF(_FldS* field, _CtlS* control, bool selectable);
ZQ_API ResultCode CtlChgCtlMaskF(_CtlS* control, const char16_t* mask);         // of a masked or date edit
ZQ_API ResultCode CtlResetDateFormatF(_CtlS* control, const char16_t* format);  // of a date edit
// Gives a choice list to this control and to those after it in the chain: list boxes and combo boxes get its
// rows, radio buttons and check boxes their labels. Returns kBadParameter when there is none of these.
// `selected` may be null.
ZQ_API ResultCode CtlSetCtlChoiceListF(_CtlS* control, bool fixed_font, const char16_t* list,
                                       const char16_t* selected);

struct _ActionS;
// This is the trigger by which a button follows its action (act.h).
ZQ_API void CtlProcessActionNotifV(uint32_t event, _ActionS* action, void* control);
ZQ_API void CtlRefreshButtonStateV(_CtlS* button);

// ---- For the loader of modules. Definitions that a failed load has made stay.

ZQ_API void CtlInitModCtlListV(_ListHeaderS* list);
// Makes the module's controls from the repository. Returns kSqlParseError without a cursor, kOutOfMemory
// without memory, or the database's failure.
ZQ_API ResultCode CtlReadAllCtlOfModFromDbF(_ModuleS* module, uint32_t language);
// Makes them from the module's local file. Returns kNotFound for a section that ends early, kAlreadyShown for
// a damaged one, kOutOfMemory without memory.
ZQ_API ResultCode CtlReadAllCtlFromFileF(_ModuleS* module, _BufFileS* file);
ZQ_API ResultCode CtlWriteAllCtlToFileF(_ModuleS* module, _BufFileS* file);  // texts up to 240 characters

// Returns false to refuse that a component (named by its class id of 16 bytes) is taken out of a module whose
// controls use it. It looks only when `inserts` is 0 and `checks` is not. With a null system the three names
// are the module's.
ZQ_API bool CtlModOnInsertComponentB(uint32_t inserts, const void* class_id, uint32_t checks,
                                     _ModuleS* module, const char16_t* system, const char16_t* section,
                                     const char16_t* name);

// The tag of a hosted control's stored state: group and control name in ANSI, 31 bytes each.
inline constexpr uint32_t kCtlPersistenceKeySize = 62;
ZQ_API void CtlBuildPersistenceKeyV(const char16_t* group, const char16_t* control, void* key);
