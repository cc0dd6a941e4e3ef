// Windows over virtual screens: editors, viewers of files, and modal forms with a message or with questions.
//
// An editor lives as long as its window, and has the keys at once. For anything that is no editor, functions
// return kBadHandle or null. A null parent stands for the program's client window.
#pragma once

#include "zqkrnl/vs.h"

struct _VsEdtS;

// ---- Editor windows

// Writes the next line of the source at the screen's cursor, where it finds a blank line. Returns 0, or
// anything else when the source has no more.
using VswFetchFunc = uint32_t (*)(_VsEdtS* editor);
using VswCloseQueryFunc = uint32_t (*)(_VsEdtS* editor);  // anything but 0 keeps the window open
using VswDestroyFunc = void (*)(_VsEdtS* editor);         // once, while the window is being destroyed

// Makes an editor. It clears the screen, which has the mode kVsOverflows and stays the caller's, and shows
// all its lines and `width` of its columns. Lines are fetched when they come into view; `editor` is set
// before the first one is. Only `close_query` may be null (kBadParameter). Returns kOutOfMemory without a
// window: no callback has run then.
ZQ_API ResultCode VswCreateVsEdtF(WindowHandle parent, _VsScrnS* screen, const char16_t* title, bool editable,
                                  uint32_t width, uint32_t height, VswFetchFunc fetch,
                                  VswCloseQueryFunc close_query, VswDestroyFunc destroy, _VsEdtS** editor);
ZQ_API ResultCode VswDelVsEdtF(_VsEdtS* editor);     // kProgrammerRefused when the close query says so
ZQ_API uint32_t VswIsVsEdtTxtChgF(_VsEdtS* editor);  // 1 once the user has changed the text, else 0
ZQ_API WindowHandle VswGetVsEdtWndH(_VsEdtS* editor);
ZQ_API _VsScrnS* VswGetVsEdtVsH(_VsEdtS* editor);
ZQ_API _VsEdtS* VswValidVsEdtHndH(void* editor);
// Finds the editor of a window. While an editor's window is being made, the editor adopts the first unknown
// window that is asked for.
ZQ_API _VsEdtS* VswFindVsEdtH(WindowHandle window);

// These stand beside the codes of real keys. The first brings scroll bars and caret up to date, the second
// leaves the insert mode.
inline constexpr uint32_t kVswKeyRefresh = 0xFFFE, kVswKeyOverwrite = 0xFFFF;
ZQ_API ResultCode VswProcessVsEdtKeyF(_VsEdtS* editor, uint32_t key_code);
ZQ_API int64_t VswProcessVsEdtMsgL(WindowHandle window, uint32_t message, uint64_t wparam, int64_t lparam);
ZQ_API uint32_t WinDummyf(_VsEdtS* editor);  // a close query that never refuses

// ---- Text files, in a screen of their own. Returns kNotFound when the file cannot be opened.

ZQ_API ResultCode VswCreateVsFileViewerF(const char16_t* path, WindowHandle parent, const char16_t* title,
                                         uint32_t width, uint32_t lines, uint32_t columns, _VsEdtS** editor);
// Makes an editor of a file. When it closes the user is asked whether to save. The old file is then kept with
// the extension ".BAK". A file with lines that the screen does not hold in full is never saved. The end of
// the session closes nothing: a host calls VswDelVsEdtF when its main window gets WM_QUERYENDSESSION.
ZQ_API ResultCode VswCreateVsFileEdtF(const char16_t* path, WindowHandle parent, const char16_t* title,
                                      uint32_t width, uint32_t lines, uint32_t columns, _VsEdtS** editor);
// Makes either of them on the caller's screen. `after_close` (may be null) runs when the window goes, the
// file still open.
ZQ_API ResultCode VswCreateVsBaseFileEdtF(const char16_t* path, WindowHandle parent, _VsScrnS* screen,
                                          const char16_t* title, bool editable, uint32_t width,
                                          uint32_t height, VswDestroyFunc after_close, _VsEdtS** editor);
ZQ_API void WinDestroyVsv(_VsEdtS* editor);  // for `after_close`: deletes the screen
ZQ_API void WinSaveFilev(_VsEdtS* editor);   // likewise: asks, saves, and deletes the screen
// These are the fetch and destroy callbacks of such windows.
ZQ_API uint32_t WinFetchFileLinef(_VsEdtS* editor);
ZQ_API void WinCloseFilev(_VsEdtS* editor);

// ---- A viewer of the caller's screen, which is cleared: fill it afterwards, and update

ZQ_API ResultCode VswCreateVsViewerF(WindowHandle parent, _VsScrnS* screen, const char16_t* title,
                                     _VsEdtS** editor);
ZQ_API ResultCode VswUpdateVsViewerF(_VsEdtS* editor);
ZQ_API uint32_t WinFetchDummyf(_VsEdtS* editor);  // its callbacks: no line, nothing to release
ZQ_API void WinCloseDummyv(_VsEdtS* editor);

// ---- Message and input forms

enum _VswIconE : uint32_t {
  kVswNoIcon = 0,
  kVswInformation = 1,
  kVswQuestion = 2,  // looks like a warning
  kVswWarning = 3,
  kVswStop = 4,
};
inline constexpr uint32_t kVswOk = 1, kVswOkCancel = 3;
inline constexpr uint32_t kVswNoForm = 65535;

// Shows the screen, or for null the text, until the user answers: kAnswerOk or kAnswerCancel. A message to
// quit cancels it and is posted again. With a group, its classic fields are filled in on the screen, and OK
// needs valid values. Returns kNotFound for an empty text, kBadHandle, kOutOfMemory when the text fits no
// screen, kVswNoForm when there is no window to be had. A null parent is none.
ZQ_API uint32_t VswCreateVsFormF(WindowHandle parent, const char16_t* text, uint32_t icon,
                                 const char16_t* group, uint32_t buttons, _VsScrnS* screen,
                                 const char16_t* title);
// These are the procedures of the form, of its text area and of its buttons.
ZQ_API int64_t VswProcessVsFormMsgL(WindowHandle window, uint32_t message, uint64_t wparam, int64_t lparam);
ZQ_API int64_t VswProcessVsFormChildMsgL(WindowHandle window, uint32_t message, uint64_t wparam,
                                         int64_t lparam);
ZQ_API int64_t VswProcessSubClassVsFormCtlL(WindowHandle window, uint32_t message, uint64_t wparam,
                                            int64_t lparam);
