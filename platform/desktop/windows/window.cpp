// Window classes; the life of a window; its data, texts and relatives.
//
// A window's record is found through its handle until WM_NCDESTROY has returned. Its memory lives on until
// the last WindowPin is gone, so that procedures which are still running for it find their control intact.
#include "platform/desktop/windows/window.h"

#include <cstring>

#include "platform/desktop/graphics.h"
#include "platform/desktop/viewer.h"
#include "platform/failure_plan.h"
#include "platform/process.h"
#include "platform/text.h"

namespace platform {
namespace {

constinit HandleTable<Window> windows{HandleKind::kWindow};

// ---- Classes

constinit const StandardClass* first_standard_class = nullptr;

// The list is never freed, so it can still be used while static objects are destroyed. Windows
// point to their class record; each record has its own allocation, so its address stays the same
// when the vector grows.
std::vector<std::unique_ptr<ClassRecord>>& Classes() {
  static auto& classes = *new std::vector<std::unique_ptr<ClassRecord>>;
  return classes;
}

ClassRecord& AddClass(const WindowClass& data) {
  auto record = std::make_unique<ClassRecord>();
  record->data = data;
  record->name = data.name;
  // The copied data still points to the caller's strings, which may go away after the call. From
  // here on it points to the record's own.
  record->data.name = record->name.c_str();
  if (data.menu_name) {
    record->menu_name = data.menu_name;
    record->data.menu_name = record->menu_name.c_str();
  }
  return *Classes().emplace_back(std::move(record));
}

// Finds a class by its name. The standard classes are registered when somebody asks for them.
ClassRecord* FindClass(const char16_t* name) {
  if (!name) return nullptr;
  for (const auto& record : Classes())
    if (EqualNoCase(record->name, name)) return record.get();
  // Registered classes come first, so a standard class is added once and found above from then on.
  // Because a mere lookup may add a record, it needs the lock like any change.
  for (const StandardClass* standard = first_standard_class; standard; standard = standard->next) {
    if (!EqualNoCase(standard->name, name)) continue;
    WindowClass data;
    data.style = standard->style | CS_GLOBALCLASS;
    data.procedure = standard->procedure;
    data.name = standard->name;
    data.cursor = LoadCursorW(nullptr, standard->cursor);
    return &AddClass(data);
  }
  return nullptr;
}

// ---- 64-bit and 32-bit values among the extra bytes

bool HasExtra(const std::vector<uint8_t>& extra, int32_t offset, size_t size) {
  // With 8 extra bytes, a 32-bit value fits at offset 4 but a 64-bit one does not, as 4 + 8 is
  // more than 8. Reads out of range give 0, and writes there do nothing.
  return offset >= 0 && static_cast<size_t>(offset) + size <= extra.size();
}

template <class T>
T ReadExtra(const std::vector<uint8_t>& extra, int32_t offset) {
  T value = 0;
  // Offsets need not be aligned for the type, hence memcpy and not a cast pointer.
  if (HasExtra(extra, offset, sizeof value)) std::memcpy(&value, extra.data() + offset, sizeof value);
  return value;
}

template <class T>
T ExchangeExtra(std::vector<uint8_t>& extra, int32_t offset, T value) {
  const T former = ReadExtra<T>(extra, offset);
  if (HasExtra(extra, offset, sizeof value)) std::memcpy(extra.data() + offset, &value, sizeof value);
  return former;
}

// ---- The tree

void Unlink(Window& window) {
  // A window without a parent is in no list. As the links are cleared at the end, unlinking twice
  // does no harm.
  if (!window.parent) return;
  (window.previous ? window.previous->next : window.parent->first_child) = window.next;
  if (window.next) window.next->previous = window.previous;
  window.parent = window.next = window.previous = nullptr;
}

}  // namespace

// Without a sibling the window becomes the first child, which is the front. A sibling must already
// be a child of the same parent.
void LinkBehind(Window& window, Window& parent, Window* sibling) {
  Unlink(window);
  window.parent = &parent;
  for (Window* around = &parent; around; around = around->parent)
    around->due_inside |= window.paint_is_due || window.due_inside;
  window.previous = sibling;
  // This is the pointer that shall lead to the window: the sibling's next or the parent's first
  // child. Its old value has to be read into window.next before it is overwritten.
  Window*& link = sibling ? sibling->next : parent.first_child;
  window.next = link;
  if (window.next) window.next->previous = &window;
  link = &window;
}

Window::~Window() = default;

Window* FindWindow(Handle handle) { return windows.Find(handle); }
// Finds windows of the calling thread only. The callers here use it without the lock, while those
// of FindWindow hold it.
Window* FindOwnWindow(Handle handle) { return windows.FindOwned(handle, GetCurrentThreadId()); }

// The root of the tree is made when first asked for. It gets no thread, and by that
// TopLevelHandle, AddWindow and GetWindowThreadProcessId tell it from the windows of a program.
Window& DesktopWindow() {
  static Window& desktop = []() -> Window& {
    auto window = std::make_unique<Window>();
    Window& record = *window;
    static ClassRecord desktop_class{{}, u"#32769", {}, {}};
    record.window_class = &desktop_class;
    record.style = WS_VISIBLE;
    record.handle = windows.Add(std::move(window));
    return record;
  }();
  return desktop;
}

// Returns a copy, so that the caller can send messages without the lock while the list changes. A
// handle in it may be stale by the time it is used and must be looked up again.
std::vector<Handle> ChildrenOf(Handle handle) {
  DesktopLock lock;
  std::vector<Handle> children;
  if (const Window* window = FindWindow(handle))
    for (const Window* child = window->first_child; child; child = child->next)
      children.push_back(child->handle);
  return children;
}

Window* TopLevelOf(Window* window) {
  while (window && window->parent && !IsTopLevel(*window)) window = window->parent;
  return window;
}

Handle TopLevelHandle(Handle handle) {
  DesktopLock lock;
  const Window* window = TopLevelOf(FindWindow(handle));
  return window && window->thread ? window->handle : nullptr;
}

// A window counts as inside itself. The result is false when either one is null.
bool IsInside(const Window* window, const Window* ancestor) {
  while (window && window != ancestor) window = window->parent;
  return window && ancestor;
}

bool IsShown(const Window& window) {
  // The walk must get past the root to succeed, so a single hidden ancestor is enough to hide the
  // window. The desktop has WS_VISIBLE for this reason.
  const Window* at = &window;
  while (at && at->style & WS_VISIBLE) at = at->parent;
  return !at;
}

bool IsUsable(const Window& window) {
  const Window* at = &window;
  while (at && !(at->style & WS_DISABLED)) at = at->parent;
  return !at;
}

// ---- Standard classes and their controls

StandardClass::StandardClass(const char16_t* a_name, WindowProcedure a_procedure, uint32_t a_style,
                             uint32_t a_cursor)
    : name(a_name), procedure(a_procedure), style(a_style), cursor(a_cursor), next(first_standard_class) {
  // Each object puts itself in front of the list. The head is constinit and therefore ready before
  // any constructor of a static object runs, whatever the order of the files.
  first_standard_class = this;
}

int64_t ReceiveForControl(WindowProcedure procedure, ControlMaker make, Handle handle, uint32_t message,
                          uint64_t wparam, int64_t lparam) {
  WindowPin window(handle);
  if (!window) return 0;
  // The control is made with the first WM_NCCREATE that gets here, and the window remembers whose
  // procedure made it.
  if (!window->control && message == WM_NCCREATE) {
    window->control = make(handle);
    window->control_procedure = procedure;
  }
  // Messages go to the default procedure while there is no control yet, and also when this
  // procedure is called for a window whose control belongs to another one.
  if (window->control_procedure != procedure) return DefWindowProcW(handle, message, wparam, lparam);
  return window->control->Receive(message, wparam, lparam);
}

Control* ControlOf(Handle handle) {
  const Window* window = FindOwnWindow(handle);
  return window ? window->control.get() : nullptr;
}

bool Control::Notify(uint32_t code) const {
  // The parent may destroy this window while it handles the message. The caller has to stop using
  // the window when the result is false.
  SendMessageW(GetParent(window_), WM_COMMAND, MakeLong(GetDlgCtrlID(window_), code), AsNumber(window_));
  return IsWindow(window_);
}

int64_t Control::ReceiveUsual(uint32_t message, uint64_t wparam, int64_t lparam) {
  switch (message) {
    case WM_SETFONT:
      font_ = AsHandle(wparam);
      [[fallthrough]];
    case WM_ENABLE:
      Repaint();
      return 0;
    case WM_GETFONT:
      return AsNumber(font_);
    case WM_PAINT: {
      PaintRecord paint;
      if (const Handle context = BeginPaint(window_, paint)) {
        // Selected first, so that Paint draws its text in the font from WM_SETFONT without having
        // to care about it.
        SelectObject(context, font_);
        Paint(context);
        EndPaint(window_, paint);
      }
      return 0;
    }
    default:
      return DefWindowProcW(window_, message, wparam, lparam);
  }
}

Rect Control::Client() const {
  Rect client;
  GetClientRect(window_, client);
  return client;
}

// ---- Classes

bool RegisterClassExW(const WindowClass& window_class) {
  if (!window_class.name || !*window_class.name || !window_class.procedure) return false;
  DesktopLock lock;
  // The lookup also registers a standard class of that name, so a program can't take the name of
  // one, whether it has been used before or not.
  if (FindClass(window_class.name)) return false;
  AddClass(window_class);
  return true;
}

bool RegisterHostClass(WindowClass window_class) {
  // A system colour is passed as its number plus one, because colour 0 could not be told from no
  // brush.
  if (!window_class.background) window_class.background = AsHandle(COLOR_BACKGROUND + 1);
  if (!window_class.cursor) window_class.cursor = LoadCursorW(nullptr, IDC_ARROW);
  // Held over both steps, so that no other thread finds the class before it is marked as the
  // host's. RegisterClassExW takes the lock once more, so it has to allow nesting.
  DesktopLock lock;
  if (!RegisterClassExW(window_class)) return false;
  FindClass(window_class.name)->is_of_host = true;
  return true;
}

bool GetClassInfoExW(Handle, const char16_t* name, WindowClass& window_class) {
  DesktopLock lock;
  // The instance is ignored: names are shared by the whole process. When nothing is found, the
  // caller's record stays as it was.
  const ClassRecord* found = FindClass(name);
  if (found) window_class = found->data;
  return found;
}

int64_t GetClassLongPtrW(Handle handle, int32_t number) {
  DesktopLock lock;
  const Window* window = FindWindow(handle);
  if (!window) return 0;
  const WindowClass& data = window->window_class->data;
  switch (number) {
    case GCLP_HBRBACKGROUND:
      return AsNumber(data.background);
    case GCLP_HICON:
      return AsNumber(data.icon);
    case GCLP_HICONSM:
      return AsNumber(data.small_icon);
    default:
      return 0;
  }
}

int32_t GetClassNameW(Handle handle, char16_t* buffer, int32_t size) {
  if (!buffer || size <= 0) return 0;
  DesktopLock lock;
  const Window* window = FindWindow(handle);
  return window ? CopyCut(buffer, size, window->window_class->name) : 0;
}

// ---- Creating

namespace {

// WS_CAPTION consists of two bits, WS_BORDER and WS_DLGFRAME. Both must be set, or a window with a
// mere border would count as well.
bool HasSizeLimits(uint32_t style) { return (style & WS_CAPTION) == WS_CAPTION || style & WS_THICKFRAME; }

Window* LastChild(const Window& parent) {
  Window* child = parent.first_child;
  while (child && child->next) child = child->next;
  return child;
}

// Makes the record and links it in: a child behind its sibling windows, a top-level window in front of all.
Window* AddWindow(const CreateRecord& creation) {
  ThreadState& thread = CurrentThread();
  DesktopLock lock;
  ClassRecord* window_class = FindClass(creation.window_class);
  if (!window_class || thread.is_ending) return nullptr;
  Window* relative = FindWindow(creation.parent);
  // A relative that is being destroyed, or the desktop, counts as none. A top-level window is then
  // made without an owner, but a child is refused. A child must also be on its parent's thread.
  if (relative && (relative->stage != Window::kLives || !relative->thread)) relative = nullptr;
  const bool is_child = creation.style & WS_CHILD;
  if (is_child && (!relative || relative->thread != &thread)) return nullptr;

  auto record = std::make_unique<Window>();
  Window& window = *record;
  window.thread = &thread;
  window.window_class = window_class;
  window.instance = creation.instance;
  window.procedure = window_class->data.procedure;
  window.extra.resize(static_cast<size_t>(std::max(window_class->data.window_extra, 0)));
  // The window stays hidden while it handles its creation messages. CreateWindowExW shows it at
  // the end if the caller asked for WS_VISIBLE.
  window.style = creation.style & ~WS_VISIBLE;
  window.extended_style = creation.extended_style;
  if (is_child) {
    window.id = static_cast<int64_t>(creation.id_or_menu);
  } else {
    window.menu = AsHandle(creation.id_or_menu);
    if (!window.menu && window_class->data.menu_name)
      window.menu = LoadMenuW(window_class->data.instance, window_class->data.menu_name);
    // An owner is always a top-level window: when a dialog names a button as its parent, the
    // window around the button becomes the owner.
    window.owner = TopLevelOf(relative);
  }
  window.place = window.normal = BoundedPlace(creation.x, creation.y, creation.width, creation.height);
  window.handle = windows.Add(std::move(record), thread.id);
  if (!window.handle) return nullptr;
  Window& parent = is_child ? *relative : DesktopWindow();
  LinkBehind(window, parent, is_child ? LastChild(parent) : nullptr);
  // Only the place changes. The bounds from the caller stay in window.normal.
  if (window.style & WS_MAXIMIZE) window.place = MaximizedPlace(window);
  UpdateClient(window);
  return &window;
}

// Removes a window whose messages have all been sent.
void RemoveWindow(Window& window) {
  const Handle handle = window.handle;
  ForgetInput(window);
  DesktopLock lock;
  DestroyMenu(window.menu);
  DestroyMenu(window.system_menu);
  ThreadState& thread = *window.thread;
  // Without this, timers and posted messages would still go out for a handle that stands for
  // nothing.
  std::erase_if(thread.timers, [&](const Timer& timer) { return timer.window == handle; });
  std::erase_if(thread.posted, [&](const Message& message) { return message.window == handle; });
  // Owned windows that are still there would otherwise keep a pointer to memory that is about to
  // go.
  for (Window* other = DesktopWindow().first_child; other; other = other->next)
    if (other->owner == &window) other->owner = nullptr;
  Unlink(window);
  // Takes the record out of the table without freeing it. The caller must hold a WindowPin, as the
  // window is still written to afterwards.
  windows.Remove(handle).release();
  window.exists = false;
}

// Notes how far a window has come on its way out. Returns false when it had come so far before.
bool Enter(Window& window, Window::Stage stage) {
  DesktopLock lock;
  // Stages only go up. That is why a window gets WM_DESTROY and WM_NCDESTROY once at most, even if
  // its procedure calls DestroyWindow again while it handles them.
  if (window.stage >= stage) return false;
  window.stage = stage;
  return true;
}

// Sends WM_DESTROY from the outside in, while everything inside still exists.
void SendDestroy(Window& window) {
  WindowPin pin(&window);
  if (Enter(window, Window::kDestroySent)) SendMessageW(window.handle, WM_DESTROY, 0, 0);
  // The children are listed after the window's own WM_DESTROY, whose handler may have removed some
  // or made new ones. Each is looked up again, since the one before may have taken it along.
  for (Handle handle : ChildrenOf(window.handle))
    if (Window* child = FindOwnWindow(handle)) SendDestroy(*child);
}

// Sends WM_NCDESTROY from the inside out.
void SendNcDestroy(Window& window) {
  WindowPin pin(&window);
  // Fetches the first child anew each round instead of walking the list, because every call
  // unlinks the child it ends and handlers may change the rest.
  const auto end_children = [&] {
    while (Window* child = FindOwnWindow(GetWindow(window.handle, GW_CHILD))) SendNcDestroy(*child);
  };
  end_children();
  // For a withdrawn window Enter returns false: the message is left out, but the window is still
  // removed below.
  if (window.exists && Enter(window, Window::kNcDestroySent)) SendMessageW(window.handle, WM_NCDESTROY, 0, 0);
  end_children();  // the list of a combo box comes back when it closes
  if (window.exists) RemoveWindow(window);
}

void DestroyOwnedWindows(const Window& owner) {
  // The handles are collected under the lock and the windows destroyed without it, each on its own
  // thread, since their procedures run during that.
  std::vector<Handle> owned;
  {
    DesktopLock lock;
    for (const Window* other = DesktopWindow().first_child; other; other = other->next)
      if (other->owner == &owner) owned.push_back(other->handle);
  }
  for (Handle handle : owned) RunOnThreadOf(handle, [handle] { return DestroyWindow(handle); });
}

// The order matters: the window is hidden and gives up the input first, then its owned windows go,
// and then its own tree. Any step may run a procedure that ends the window, hence the tests of
// exists. Those need a WindowPin held by the caller.
void DestroyWithAll(Window& window) {
  ShowWindow(window.handle, SW_HIDE);
  if (window.exists) LeaveInput(window);  // hidden windows may have the focus, too
  DestroyOwnedWindows(window);
  if (window.exists) SendDestroy(window);
  if (window.exists) SendNcDestroy(window);
}

// Removes a window that has refused WM_NCCREATE. It gets no message about its end, but what it has made
// meanwhile does.
void Withdraw(Window& window) {
  // Jumps over the earlier stages, so that neither WM_DESTROY nor WM_NCDESTROY is sent to this
  // window. Its children have stages of their own and get both.
  Enter(window, Window::kNcDestroySent);
  DestroyWithAll(window);
}

}  // namespace

Handle CreateWindowExW(uint32_t extended_style, const char16_t* window_class, const char16_t* text,
                       uint32_t style, int32_t x, int32_t y, int32_t width, int32_t height, Handle parent,
                       uint64_t id_or_menu, Handle instance, void* data) {
  if (!window_class || Planned(Operation::kCreateWindow, window_class).fails) return nullptr;
  if (!(style & WS_CHILD)) HasViewer();  // opens with the first window at the latest
  CreateRecord creation{data, instance, id_or_menu, parent, height,       width,
                        y,    x,        style,      text,   window_class, extended_style};
  // Any message below may destroy the window. The pin keeps the record readable, so that exists
  // can be tested after each step.
  WindowPin window(AddWindow(creation));
  if (!window) return nullptr;
  const Handle handle = window->handle;
  // The record lies on the stack: a procedure may read it during WM_NCCREATE and WM_CREATE but
  // must not keep the pointer.
  const auto creation_record = reinterpret_cast<int64_t>(&creation);

  if (!SendMessageW(handle, WM_NCCREATE, 0, creation_record)) {
    if (window->exists) Withdraw(*window);
    return nullptr;
  }
  // Done before WM_CREATE, so that its handler already finds the size within the limits.
  if (window->exists && HasSizeLimits(style)) ApplySizeLimits(handle);
  if (window->exists && SendMessageW(handle, WM_CREATE, 0, creation_record) == -1) {
    // Unlike a refused WM_NCCREATE, this goes the usual way out, with WM_DESTROY and WM_NCDESTROY.
    DestroyWindow(handle);
    return nullptr;
  }
  if (window->exists) TellSize(handle);
  if (window->exists) TellPlace(handle);
  // Tests the caller's style, since AddWindow has taken WS_VISIBLE out of the window's own.
  if (window->exists && style & WS_VISIBLE) ShowWindow(handle, SW_SHOW);
  return window->exists ? handle : nullptr;
}

// ---- Destroying

bool DestroyWindow(Handle handle) {
  WindowPin window(handle);
  if (!window) return false;
  // A second call while the window is on its way out does nothing and still returns true.
  if (Enter(*window, Window::kLeaves)) DestroyWithAll(*window);
  return true;
}

void DestroyOwnWindows() {
  for (Handle handle : TopLevelWindows()) DestroyWindow(handle);  // refuses those of other threads
}

void TellTopLevelWindows(uint32_t message, uint64_t wparam) {
  for (Handle window : TopLevelWindows()) SendMessageW(window, message, wparam, 0);
}

bool IsWindow(Handle handle) {
  // Own windows are found without the lock. It is taken only for handles of other threads and for
  // stale ones.
  if (FindOwnWindow(handle)) return true;
  DesktopLock lock;
  return FindWindow(handle);
}

// ---- Data

namespace {

// Reads when `value` is null, otherwise writes; both return the former value. Offsets from 0 on
// lie in the extra bytes, negative ones name fields.
int64_t ExchangeWindowLong(Handle handle, int32_t offset, const int64_t* value) {
  DesktopLock lock;
  Window* window = FindWindow(handle);
  if (!window) return 0;
  if (offset >= 0)
    return value ? ExchangeExtra(window->extra, offset, *value) : ReadExtra<int64_t>(window->extra, offset);
  switch (offset) {
    case GWLP_WNDPROC: {
      const WindowProcedure former = window->procedure;
      // A null procedure is ignored, so the window keeps one that can be called.
      if (value && *value) window->procedure = reinterpret_cast<WindowProcedure>(*value);
      return reinterpret_cast<int64_t>(former);
    }
    case GWLP_HINSTANCE: {
      const Handle former = window->instance;
      if (value) window->instance = AsHandle(*value);
      return AsNumber(former);
    }
    case GWLP_ID:
      return std::exchange(window->id, value ? *value : window->id);
    case GWL_STYLE:
      // The style is unsigned and is widened with zeros: WS_POPUP alone reads as 2147483648 here,
      // and as the same 32 bits with a minus sign through GetWindowLongW.
      return value ? window->style.exchange(static_cast<uint32_t>(*value)) : window->style.load();
    case GWL_EXSTYLE:
      return value ? window->extended_style.exchange(static_cast<uint32_t>(*value))
                   : window->extended_style.load();
    default:
      return 0;
  }
}

}  // namespace

int64_t GetWindowLongPtrW(Handle window, int32_t offset) {
  return ExchangeWindowLong(window, offset, nullptr);
}
int64_t SetWindowLongPtrW(Handle window, int32_t offset, int64_t value) {
  return ExchangeWindowLong(window, offset, &value);
}

int32_t GetWindowLongW(Handle handle, int32_t offset) {
  if (offset < 0) return static_cast<int32_t>(GetWindowLongPtrW(handle, offset));
  DesktopLock lock;
  const Window* window = FindWindow(handle);
  // Reads four bytes on its own. The 64-bit way would return 0 for a value in the last four extra
  // bytes, as eight don't fit there.
  return window ? ReadExtra<int32_t>(window->extra, offset) : 0;
}

int32_t SetWindowLongW(Handle handle, int32_t offset, int32_t value) {
  if (offset < 0) return static_cast<int32_t>(SetWindowLongPtrW(handle, offset, value));
  DesktopLock lock;
  Window* window = FindWindow(handle);
  return window ? ExchangeExtra(window->extra, offset, value) : 0;
}

int64_t CallWindowProcW(WindowProcedure procedure, Handle window, uint32_t message, uint64_t wparam,
                        int64_t lparam) {
  return procedure ? procedure(window, message, wparam, lparam) : 0;
}

bool SetWindowTextW(Handle window, const char16_t* text) {
  // Zero and negative answers, such as LB_ERRSPACE, both count as failure.
  return SendMessageW(window, WM_SETTEXT, 0, reinterpret_cast<int64_t>(text)) > 0;
}

int32_t GetWindowTextW(Handle window, char16_t* buffer, int32_t size) {
  if (!buffer || size <= 0) return 0;
  // If the procedure leaves the buffer alone, the caller still gets an empty, terminated text.
  buffer[0] = 0;
  return static_cast<int32_t>(
      SendMessageW(window, WM_GETTEXT, static_cast<uint64_t>(size), reinterpret_cast<int64_t>(buffer)));
}

int32_t GetWindowTextLengthW(Handle window) {
  return static_cast<int32_t>(SendMessageW(window, WM_GETTEXTLENGTH, 0, 0));
}

// ---- Properties

namespace {

// The pointer leads into the vector, so it holds only under the lock and until a property is added
// or removed.
Handle* FindProperty(Window& window, const char16_t* name) {
  for (auto& [known, value] : window.properties)
    if (EqualNoCase(known, name)) return &value;
  return nullptr;
}

}  // namespace

bool SetPropW(Handle handle, const char16_t* name, Handle value) {
  DesktopLock lock;
  Window* window = FindWindow(handle);
  if (!window || !name) return false;
  // Names are compared without regard to case, so setting "Data" after "data" replaces the value
  // and adds no second entry.
  if (Handle* place = FindProperty(*window, name)) {
    *place = value;
  } else {
    window->properties.emplace_back(name, value);
  }
  return true;
}

Handle GetPropW(Handle handle, const char16_t* name) {
  DesktopLock lock;
  Window* window = FindWindow(handle);
  const Handle* value = window && name ? FindProperty(*window, name) : nullptr;
  return value ? *value : nullptr;
}

Handle RemovePropW(Handle handle, const char16_t* name) {
  // One lock spans the reading and the erasing, so the value returned is the one removed. GetPropW
  // takes it again inside.
  DesktopLock lock;
  const Handle value = GetPropW(handle, name);
  if (Window* window = FindWindow(handle); window && name)
    std::erase_if(window->properties, [&](const auto& known) { return EqualNoCase(known.first, name); });
  return value;
}

// ---- Relatives

static Handle HandleOf(const Window* window) { return window ? window->handle : nullptr; }

Handle GetParent(Handle handle) {
  DesktopLock lock;
  const Window* window = FindWindow(handle);
  if (!window || !window->parent) return nullptr;
  if (!IsTopLevel(*window)) return window->parent->handle;
  // An owner is reported for popups only. An overlapped window gives null here even if it has one,
  // which GW_OWNER would return.
  return window->style & WS_POPUP ? HandleOf(window->owner) : nullptr;
}

Handle GetWindow(Handle handle, uint32_t relation) {
  DesktopLock lock;
  const Window* window = FindWindow(handle);
  if (!window) return nullptr;
  switch (relation) {
    case GW_HWNDFIRST:
      // The desktop has no parent and therefore no siblings, so it is its own first.
      return HandleOf(window->parent ? window->parent->first_child : window);
    case GW_HWNDNEXT:
      return HandleOf(window->next);
    case GW_HWNDPREV:
      return HandleOf(window->previous);
    case GW_OWNER:
      return HandleOf(window->owner);
    case GW_CHILD:
      return HandleOf(window->first_child);
    default:
      return nullptr;
  }
}

Handle GetDlgItem(Handle handle, int32_t id) {
  DesktopLock lock;
  const Window* window = FindWindow(handle);
  if (!window) return nullptr;
  // Looks at direct children only. If several share an id, the first in the list is returned; new
  // children are added at its end.
  const Window* child = window->first_child;
  while (child && static_cast<int32_t>(child->id) != id) child = child->next;
  return HandleOf(child);
}

int32_t GetDlgCtrlID(Handle window) { return static_cast<int32_t>(GetWindowLongPtrW(window, GWLP_ID)); }

Handle GetDesktopWindow() {
  DesktopLock lock;
  return DesktopWindow().handle;
}

uint32_t GetWindowThreadProcessId(Handle handle, uint32_t* process) {
  DesktopLock lock;
  const Window* window = FindWindow(handle);
  // Null and stale handles and the desktop give 0, and `process` is then left as it was.
  if (!window || !window->thread) return 0;
  if (process) *process = GetCurrentProcessId();
  return window->thread->id;
}

}  // namespace platform
