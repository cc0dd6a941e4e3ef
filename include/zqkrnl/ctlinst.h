// Controls on forms. A form has one *set* (_GCtlInstS) with an *instance* (_CtlInstS) of each definition of
// its group (ctl.h): a child window; of a hosted control a notice. Of a group's sets one is *active*: the
// fields point to the instances in it. What the user types or picks stands in the field's value at once.
//
// Sets belong to their forms, instances to their sets. Whatever sends a message or raises an event may end
// either. A bad handle returns kBadHandle, null, 0 or false. Arguments without a name are for hosted
// controls, and mean nothing to a notice.
#pragma once

#include "zqkrnl/ctl.h"

struct _PersItemS;
struct _RectS;

// ---- Sets

// Makes the set of controls for a form, which is the active one then. Returns kOutOfMemory without memory,
// kUnknownError when one of its controls cannot be made: there is no set then.
ZQ_API ResultCode CtlCreateGrpCtlInstF(void* form, _GCtlInstS** set);
ZQ_API ResultCode CtlDelGrpCtlInstF(_GCtlInstS* set);
ZQ_API ResultCode CtlSelGrpCtlInstF(_GCtlInstS* set);  // makes it the active one

// In design all controls are shown, and keys and mouse go to the form's window instead.
enum : uint32_t { kCtlModeRun = 0, kCtlModeDesign = 1 };
ZQ_API ResultCode CtlSetGrpCtlInstModeF(_GCtlInstS* set, uint32_t mode);
ZQ_API uint32_t CtlGetGrpCtlInstModeU(_GCtlInstS* set);
ZQ_API uint32_t CtlGetWndModeU(WindowHandle window);  // of a control's set; 0 for any other window

// Draws the set's controls on any device context, from the bottom one to the top one.
ZQ_API ResultCode CtlDrawGrpCtlF(_GCtlInstS* set, void* context, int32_t x_offset, int32_t y_offset);

// ---- Instances

// Makes one control of a set. Returns null when its window cannot be made. Without `stack` the window lies
// below all others.
ZQ_API _CtlInstS* CtlCreateCtlInstH(_GCtlInstS* set, _CtlS* control, bool stack);
// Gives a new window its procedure, limits, state, choices or picture, font and value.
ZQ_API ResultCode CtlInitCtlContentF(_CtlInstS* instance, const char16_t* text, bool build_choices,
                                     bool stack);
// Updates an instance after a change of its definition (_CtlChangeE). Returns kOutOfMemory when the window
// had to be made again and could not: the instance is gone then.
ZQ_API ResultCode CtlUpdateCtlInstF(_CtlInstS* instance, uint32_t mask);

// ---- Places, in pixels of the client area of the form's window

ZQ_API ResultCode CtlResetGrpCtlPosF(_GCtlInstS* set);       // after scrolling or resizing
ZQ_API ResultCode CtlCheckGrpCtlAlignPosF(_GCtlInstS* set);  // only tests the handle
ZQ_API ResultCode CtlGetScrollingPosF(_GCtlInstS* set, int32_t* x, int32_t* y);
ZQ_API ResultCode CtlGetRealPixPosF(_CtlInstS* instance, int32_t* x, int32_t* y, int32_t* width,
                                    int32_t* height);
// Gives the unscrolled rectangle around the group's visible controls and the origin. Returns kBadHandle, and
// zeros, when none is visible.
ZQ_API ResultCode CtlGrpComputeCtlExtentF(const char16_t* group, int32_t* left, int32_t* top, int32_t* right,
                                          int32_t* bottom);

// Where an instance belongs now: its definition's place, resized and scrolled.
struct _CtlPlaceS {
  WindowHandle form_window;
  int32_t x, y, width, height;
};
ZQ_API ResultCode CtlGetWantedPlaceF(_CtlInstS* instance, _CtlPlaceS* place);

// ---- Focus and state

inline constexpr uint32_t kCtlCaretAtEnd = 255;  // any other `caret` leaves it alone
// Sets the focus. Radio buttons and check boxes pass it on to the marked or the next usable one of their
// field.
ZQ_API ResultCode CtlSetFocusToCtlF(_CtlInstS* instance, bool select_all, uint32_t caret);
ZQ_API ResultCode CtlKillFocusFromCtlF(_CtlInstS* instance, uint64_t = 0, uint64_t = 0, uint64_t = 0);

// The first returns whether this is an enabled button, picture, or control that replaces its field; the
// second, whether it is also a tab stop.
ZQ_API bool CtlIsSelectableB(_CtlInstS* instance, uint64_t = 0, uint64_t = 0, uint64_t = 0);
ZQ_API bool CtlIsSelectableByTabB(_CtlInstS* instance, uint64_t = 0, uint64_t = 0, uint64_t = 0);
// These walk through the buttons and pictures that are enabled, visible and tab stops, in the order of the
// set.
ZQ_API _CtlInstS* CtlGetFirstSelectableCtlH(void* form);
ZQ_API _CtlInstS* CtlGetLastSelectableCtlH(void* form);
ZQ_API _CtlInstS* CtlGetNextSelectableCtlH(_CtlInstS* instance);
ZQ_API _CtlInstS* CtlGetPrevSelectableCtlH(_CtlInstS* instance);

// These do what the desktop's calls of these names do.
ZQ_API bool CtlIsVisibleB(_CtlInstS* instance);
ZQ_API bool CtlInvalidateRectB(_CtlInstS* instance, const _RectS* area, bool erase);
ZQ_API bool CtlUpdateWindowB(_CtlInstS* instance);

// Enables or disables a button, which passes the focus on before it is disabled. Returns kNotFound when the
// form has no such button.
ZQ_API ResultCode CtlEnableButtonF(void* form, uint32_t action_id, bool enable);

enum _CtlButtonLookE : uint32_t {
  kCtlLookOfWindow = 0,  // normal, pushed or disabled, as the window is
  kCtlLookNormal = 1,
  kCtlLookMarked = 2,
  kCtlLookDisabled = 3,
};
ZQ_API ResultCode CtlSetOwnerDrawButtonStateF(_CtlInstS* instance, uint32_t look);

// ---- What the form's window passes on

// Handles WM_COMMAND. A button fires its action; a change goes into the field and raises
// kEventFldAnswerChanged.
ZQ_API void CtlDispatchCmdV(uint64_t wparam, WindowHandle control);
ZQ_API ResultCode CtlProcessCtlNotifF(_CtlInstS* instance, uint32_t notification);
// Handles the colour messages. Returns a brush that stays its owner's, or null for the default.
ZQ_API void* CtlProcessCtlColorMsgV(WindowHandle control, void* context, bool set_background,
                                    uint32_t message);
inline constexpr ResultCode kCtlNotAControl = 0xFFFFFFFF;
// Handles WM_DRAWITEM, with the record that its lparam points to. Returns kCtlNotAControl for the item of any
// other window.
ZQ_API ResultCode CtlPaintOwnerDrawButtonF(const void* draw_item);

// This is the procedure of every control's window, and of its children.
ZQ_API int64_t CtlProcessSubClassVsFormCtlL(WindowHandle window, uint32_t message, uint64_t wparam,
                                            int64_t lparam);

// ---- Showing values. None of this raises an event.

ZQ_API ResultCode CtlDispFldValInCtlF(_CtlInstS* instance);
// Shows the value also in the other controls of its field, but only when the form shows the active instance
// of its group, or the group has none.
ZQ_API ResultCode CtlDispCtlInstValF(_CtlInstS* instance);

// Fills any list box or combo box (`type` says which) with the codes and descriptions of a choice list, and
// selects the codes of `selected`, which may be null. Returns the characters of the column of codes:
// `code_width`, or for 0 those of the longest code.
ZQ_API uint32_t CtlSetChoiceListU(WindowHandle window, uint32_t type, uint32_t field_type, bool fixed_font,
                                  const char16_t* list, const char16_t* selected, uint32_t code_width);
// Copies a combo box's text up to the first tab. The buffer holds `length` characters and the terminator.
ZQ_API void CtlGetCBTxtV(WindowHandle combo_box, char16_t* buffer, uint32_t length);

// ---- Finding

ZQ_API _GCtlInstS* CtlValidGrpHndH(void* set);
ZQ_API _CtlInstS* CtlValidInstHndH(void* instance);

ZQ_API _GCtlInstS* CtlFindGrpInstH(void* form);  // null gives the newest set of all
ZQ_API void* CtlGetGrpCtlFormH(_GCtlInstS* set);

// The order of a set is that of its windows, from the top: those that take input, then the others, each by
// area.
ZQ_API _CtlInstS* CtlGetFirstCtlInstH(_GCtlInstS* set);
ZQ_API _CtlInstS* CtlGetNextCtlInstH(_CtlInstS* instance);
ZQ_API _CtlInstS* CtlGetNCtlInstH(_GCtlInstS* set, uint32_t n);  // from 0
ZQ_API uint32_t CtlGetCtlInstCountU(_GCtlInstS* set);
ZQ_API _CtlInstS* CtlGetCtlInstH(_GCtlInstS* set, _CtlS* control);
ZQ_API _CtlInstS* CtlFindCtlInstUsingNameH(_GCtlInstS* set, const char16_t* name);

ZQ_API _CtlInstS* CtlFindCtlH(WindowHandle window);  // its own, or a child of that
// Returns a number with all bits set for the window of a control on that form, or of its child, else 0.
ZQ_API uint32_t CtlIsCtlWndAChildOfThisFormF(void* form, WindowHandle window);

// These look in the active set of the definition's group.
ZQ_API _GCtlInstS* CtlFindActiveGrpCtlUsingCtlDefH(_CtlS* control);
ZQ_API _CtlInstS* CtlFindActiveCtlInstH(_CtlS* control);
ZQ_API void* CtlFindFormUsingCtlDefH(_CtlS* control);

ZQ_API _CtlS* CtlFindPosCtlByNameH(void* form, const char16_t* text);  // a position mark
// Returns the id of the first enabled and visible control with that short key, or 0.
ZQ_API uint32_t CtlFindButtonByAccKeyU(void* form, uint32_t key);
ZQ_API WindowHandle CtlGetPictCtlWndH(void* form, uint32_t id);

// Returns the instance's own window for 0 and 1; from 2 on, those of the following controls of its field.
ZQ_API WindowHandle CtlGetCtlWndH(_CtlInstS* instance, uint32_t n);
ZQ_API _CtlS* CtlGetCtlDefH(_CtlInstS* instance);
ZQ_API _FldS* CtlGetCtlFieldH(_CtlInstS* instance);
ZQ_API uint32_t CtlGetCtlTypeInternalE(_CtlInstS* instance);
ZQ_API void* CtlGetFormH(_CtlInstS* instance);

ZQ_API void CtlGrpRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                                   WrapperFunc add_reference, WrapperFunc release);
ZQ_API void CtlInstRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                                    WrapperFunc add_reference, WrapperFunc release);
ZQ_API void* CtlGrpGetWrapperObjP(_GCtlInstS* set, uint32_t kind);
ZQ_API void* CtlInstGetWrapperObjP(_CtlInstS* instance, uint32_t kind);

// ---- Hosted controls. A notice shows in the place of each: the first three requests return kNotFound, and
// null. For a control of another type they return kBadParameter.

ZQ_API ResultCode CtlShowPropertyPagesF(WindowHandle parent, _CtlInstS* instance, uint64_t, uint64_t,
                                        uint64_t);
ZQ_API ResultCode CtlGetVerbsF(_CtlInstS* instance, uint64_t, uint64_t, uint64_t);
ZQ_API ResultCode CtlDoVerbF(_CtlInstS* instance, uint64_t, uint64_t, uint64_t);
// Gives the definition a size in pixels, and the control its place anew.
ZQ_API ResultCode CtlValidateSizeF(_CtlInstS* instance, uint64_t, int32_t* width, int32_t* height);
ZQ_API void* CtlGetAutoObjPo(_CtlInstS* instance, uint64_t, uint64_t, uint64_t);

struct _CtlPointS {
  int32_t x, y;
};
ZQ_API _CtlInstS* CtlFindOCXCtlInstFromPointH(void* form, _CtlPointS point);

// Returns the stored state of a hosted control, which is kept as it is.
ZQ_API _PersItemS* CtlGetPersistenceH(_CtlS* control);
ZQ_API bool CtlIsPersistenceDirtyB(_CtlInstS* instance, uint64_t, uint64_t, uint64_t);
// Gives the item of CtlGetPersistenceH, or none for a control of another type.
ZQ_API ResultCode CtlRegeneratePersistenceF(_CtlInstS* instance, _PersItemS** item, uint64_t reserved,
                                            uint32_t option);
