// The records of controls, and what the sources of ui/ share about them.
//
//   data instance ── definitions, by group and in the order of their making on a form
//                 ├─ sets ── instances, in the order of their windows
//                 └─ subclassed windows, each with its instance and former procedure
//
// A definition also stands in its module's list, among its group's members, and in its field's chain. The
// chain of a field on one form is not stored: it is that of the definitions, as far as the set has them.
//
// Every message to a window, every event and every box may delete any of these records. Whoever goes on after
// one holds a Ref and asks it, and walks over a list of them.
#pragma once

#include <map>
#include <optional>
#include <set>
#include <unordered_map>
#include <vector>

#include "fields/definitions/field.h"
#include "foundation/errors/internal_error.h"
#include "platform/desktop/graphics.h"
#include "zqkrnl/ctlinst.h"
#include "zqkrnl/mem.h"

namespace siblings {
struct Form;
}

namespace controls {

inline constexpr uint32_t kMostName = 30, kMostClassName = 48, kMostChildren = 4;

// The part of a definition that local files hold byte for byte.
struct Head {
  uint16_t tag;
  uint16_t reserved_1;
  uint32_t id, unique_index, type, replaces_field;
  uint32_t stored_style;
  char16_t field_name[kMostName + 1], class_name[kMostClassName + 1], name[kMostName + 1];
  uint16_t reserved_2;
  uint32_t tab_index, accelerator;
  int32_t x, y, width, height;  // dialog units
  QrvlFont font;
  _CtlColorsS colors;
};
static_assert(sizeof(Head) == 360 && std::has_unique_object_representations_v<Head> &&
              offsetof(Head, id) == 4 && offsetof(Head, stored_style) == 20 &&
              offsetof(Head, field_name) == 24 && offsetof(Head, class_name) == 86 &&
              offsetof(Head, name) == 184 && offsetof(Head, tab_index) == 248 && offsetof(Head, x) == 256 &&
              offsetof(Head, font) == 272 && offsetof(Head, colors) == 348);

// What some types have in common.
enum Kind : uint8_t {
  kStatic = 0x1,  // lies below those that take input
  kGetsAutomaticId = 0x2,
  kTabObject = 0x4,  // has a place of its own in the tab order, unless it replaces a field
  kEdit = 0x8,
  kAlwaysMultiLine = 0x10,
  kList = 0x20,
  kChoiceMember = 0x40,
};
inline constexpr uint8_t kKindsOfType[] = {
    0,
    kStatic,                   // kCtlLabel
    kStatic,                   // kCtlFrame
    kTabObject,                // kCtlButton
    kStatic,                   // kCtlGroupBox
    kStatic,                   // kCtlRectangle
    kList | kGetsAutomaticId,  // kCtlListBox
    kList | kGetsAutomaticId,  // kCtlComboBox
    kChoiceMember,             // kCtlRadioButtons
    kChoiceMember,             // kCtlCheckBoxes
    kEdit | kGetsAutomaticId,  // kCtlEdit
    kStatic | kTabObject,      // kCtlPicture
    kGetsAutomaticId,          // kCtlOther
    kEdit | kAlwaysMultiLine,  // kCtlMultiLineEdit
    kEdit | kAlwaysMultiLine,  // kCtlRichEdit
    kEdit | kGetsAutomaticId,  // kCtlFormattedEdit
    kEdit | kGetsAutomaticId,  // kCtlDateEdit
    kStatic,                   // kCtlPositionMark
    kTabObject,                // kCtlHosted
};
static_assert(std::size(kKindsOfType) == kCtlHosted + 1);

enum Bitmap : uint8_t { kNormalBitmap, kPushedBitmap, kDisabledBitmap };

template <class Record>
struct Links {
  Record *next, *previous;
};

}  // namespace controls

struct _CtlS : controls::Head {
  static constexpr uint16_t kTag = 261;

  uint64_t unique_id;
  uint64_t arrival;  // in the order of definitions: decides between equal ones
  controls::Links<_CtlS> in_module;
  _CtlS* next_of_field;
  _CtlInstS* first_instance;  // one for each set that has it
  _ModuleS* module;
  KXGrp* group;
  KXGrpObj* member;
  _FldS* field;      // or null
  _ActionS* action;  // of a button, or null
  char16_t* text;    // a kernel block

  uint32_t style;  // the stored one with the bits of the field
  int32_t pixel_width, pixel_height;
  uint32_t area;
  void* user_handles[3];
  platform::Handle bitmaps[3];
  bool bitmaps_are_from_blob;
  bool is_hidden;                       // by CtlShowCtlF, whatever its field does
  platform::Handle font_handle, brush;  // the font is the cache's
  void* wrappers[kWrapperKinds];

  bool Is(uint8_t any_of_kinds) const {
    return type < std::size(controls::kKindsOfType) && controls::kKindsOfType[type] & any_of_kinds;
  }
  bool HasClass(std::u16string_view upper_case_name) const { return class_name == upper_case_name; }
  bool IsMasked() const { return type == kCtlFormattedEdit || type == kCtlDateEdit; }
  bool IsMultiLine() const {
    return Is(controls::kAlwaysMultiLine) || (type == kCtlEdit && style & ES_MULTILINE);
  }
  bool IsHosted() const { return type == kCtlHosted; }  // no field's chain on a form has it
  bool IsDropDownList() const { return (style & CBS_DROPDOWNLIST) == CBS_DROPDOWNLIST; }
};

struct _GCtlInstS {
  static constexpr uint16_t kTag = 263;

  uint16_t tag;
  uint32_t mode;
  uint64_t unique_id;
  siblings::Form* form;
  platform::Handle form_window;
  _VsScrnS* screen;  // or null
  KXGrp* group;      // null when it has been deleted
  _ListHeaderS instances;
  _GCtlInstS* next;
  void* wrappers[kWrapperKinds];

  _CtlInstS* First() const { return static_cast<_CtlInstS*>(instances.head); }
  bool IsActive() const { return group && group->GetActiveGrpCtlH() == this; }
};

struct _CtlInstS {
  static constexpr uint16_t kTag = 262;

  uint16_t tag;
  bool is_checked;
  bool is_giving;  // what the user does in it is on its way to the field
  uint64_t unique_id;
  _CtlS* control;
  _GCtlInstS* set;
  controls::Links<_CtlInstS> in_set;
  _CtlInstS* next_of_control;

  platform::Handle window, children[controls::kMostChildren];
  uint32_t order_key;  // the definition's area when it took its place in the set
  uint32_t look;       // _CtlButtonLookE
  uint32_t guard;      // not 0 while the kernel sets its text or makes its window again
  void* wrappers[kWrapperKinds];
};

namespace controls {

// ---- The controls of a data instance

struct DefinitionOrder {  // by group, then as CtlCmpCtlSizef says
  using is_transparent = void;
  bool operator()(const _CtlS* a, const _CtlS* b) const;
  bool operator()(const _CtlS* a, const KXGrp* b) const { return std::less<const KXGrp*>()(a->group, b); }
  bool operator()(const KXGrp* a, const _CtlS* b) const { return std::less<const KXGrp*>()(a, b->group); }
};

struct SharedFont {
  platform::Handle handle = nullptr;
  uint32_t uses = 0;
};

struct SubclassedWindow {
  _CtlInstS* instance;  // null while the window is on its way out
  platform::WindowProcedure former_procedure;
};

struct Task {
  std::set<_CtlS*, DefinitionOrder> definitions;
  std::map<std::tuple<int32_t, uint32_t, std::u16string>, SharedFont> fonts;
  std::unordered_map<platform::Handle, SubclassedWindow> windows;
  _GCtlInstS* first_set = nullptr;
  uint32_t bank = 0, highest_unique_index = 0;
  uint32_t displays = 0;  // not 0 while the kernel writes into any control
};
Task* CurrentTask();  // null without a data instance

uint64_t NewSerial();

// Makes an empty record in a kernel block. Returns null without memory.
template <class Record>
Record* NewRecord() {
  void* memory = MemAllocP(sizeof(Record));
  if (!memory) return nullptr;
  auto* record = new (memory) Record();
  record->tag = Record::kTag;
  record->unique_id = NewSerial();
  return record;
}
template <class Record>
void FreeRecord(Record& record) {
  record.tag = kDeadTag;
  MemFreeF(&record);
}

// Visits the records that still live when their turn comes. A visit that returns a code other than 0 ends the
// walk.
template <class Record, class Visit>
ResultCode ForEach(const std::vector<Ref<Record>>& records, Visit visit) {
  for (const Ref<Record>& reference : records) {
    Record* record = reference.Get();
    if (!record) continue;
    if constexpr (std::is_void_v<decltype(visit(*record))>) {
      visit(*record);
    } else if (const ResultCode result = visit(*record)) {
      return result;
    }
  }
  return kSuccess;
}
using Instances = std::vector<Ref<_CtlInstS>>;
Instances InstancesOf(const _CtlS& control);
Instances InstancesOf(const _GCtlInstS& set);

// While one of these lives, what the controls notify is not taken for the user's input.
class DisplayScope {
 public:
  DisplayScope() { Count(1); }
  ~DisplayScope() { Count(-1); }
  DisplayScope(const DisplayScope&) = delete;

 private:
  static void Count(int step) {
    if (Task* task = CurrentTask()) task->displays += step;
  }
};
// While one of these lives, what this one control notifies is not taken for the user's input.
class GuardScope {
 public:
  explicit GuardScope(_CtlInstS& instance) : instance_(&instance) { ++instance.guard; }
  ~GuardScope() {
    if (_CtlInstS* instance = instance_.Get()) --instance->guard;
  }
  GuardScope(const GuardScope&) = delete;

 private:
  const Ref<_CtlInstS> instance_;
};

// ---- Definitions

// All that a definition is made of. Of the head, tag and field name are not read, and its texts need no
// terminator.
struct Draft : Head {
  Draft() : Head() {}

  _ModuleS* module = nullptr;
  KXGrp* group = nullptr;
  _FldS* field = nullptr;
  std::u16string_view text;
  void* user_handles[3] = {};
  platform::Handle bitmaps[3] = {};
};
// Makes the definition of a control. Returns kOutOfMemory without memory, kBadHandle for a bad module or
// group and when a message's handler has deleted the definition.
ResultCode MakeDefinition(const Draft& draft, _CtlS** made);
// Makes a definition, and its controls on the open forms of the group, which is added when it is missing.
// Returns kUnknownError when a form cannot have it.
ResultCode AttachDefinition(Draft draft, const char16_t* group_name, _CtlS** made);
KXGrp* FindOrAddGroup(_ModuleS* module, const char16_t* name);

uint32_t StyleOfField(const _CtlS& control);

platform::Handle UseFont(const QrvlFont& font);  // null for size 0
void ReleaseFont(const QrvlFont& font);

// Returns the blob of that name in the active bank, or null.
void* FindPicture(const char16_t* name);

// ---- Instances

_CtlInstS* InstanceIn(const _GCtlInstS& set, const _CtlS& control);  // or null
// These follow the chain of a field's controls on one form.
_CtlInstS* FirstOfField(const _GCtlInstS& set, const _FldS* field);
_CtlInstS* NextOfField(const _CtlInstS& instance);
Instances ChainOf(_CtlInstS& instance);  // all of it; without a field only the instance
// Call this after the chain has changed: if the set is the active one, the field points to the first control
// in it.
void PointFieldAt(const _GCtlInstS& set, _FldS* field);

bool ShowsControls(const _GCtlInstS& set);  // its form is a record form

void DestroyInstance(_CtlInstS& instance);

// The window class of the label that stands on a form in the place of a hosted control.
inline constexpr char16_t kNoticeClass[] = u"STATIC";
std::u16string NoticeFor(const _CtlS& hosted);

// Returns the control itself if it is an edit, or the edit in a combo box. Null where no text stands.
platform::Handle EditOf(const _CtlInstS& instance);
void Stack(const _CtlInstS& instance);        // puts its window behind that of its predecessor in the set
void MoveToPlace(const _CtlInstS& instance);  // and to its size, after a change of the definition
_CtlPlaceS PlaceOf(const _CtlInstS& instance);

void Subclass(_CtlInstS& instance);
// Takes the windows away from the instance. Returns its own, for the caller to destroy.
platform::Handle DisownWindows(_CtlInstS& instance);

void RefreshState(_CtlInstS& instance);  // shown, enabled, read-only, marked

// Returns the place of the mark that an edit has at its right edge when there is a list of choices for its
// field; else empty.
platform::Rect ChoiceMarkOf(const _CtlInstS& instance);
void PaintChoiceMark(const _CtlInstS& instance);
// Selects the text as when the user comes, so that the next key replaces it. Several lines must not go so
// easily: there the caret is set to the end.
void SelectForUser(const _CtlInstS& instance);
// Returns the next (1) or previous (-1) control of its field that can take the focus, around the ends; else
// itself.
_CtlInstS& UsableNeighbour(_CtlInstS& instance, int direction);

// Returns the entry of the field's list that a radio button or check box stands for: the one of its id or,
// for the box of a logical field, that for "true". kNoChoice when there is none.
uint32_t EntryOf(const _CtlS& member);
inline constexpr char16_t kNoSuchChoice[] = u"???";
// Returns the label that the list has now for the entry of a radio button or check box, or kNoSuchChoice.
// Returns nothing where there is no list.
std::optional<std::u16string> LabelOf(const _CtlS& member);
void SetMask(platform::Handle window, const char16_t* mask);
void ShowValueIfActive(_CtlInstS& instance);  // in this one only

// ---- Small things

inline int64_t AsParameter(const void* pointer) { return reinterpret_cast<int64_t>(pointer); }
inline uint32_t WindowStyle(platform::Handle window) {
  return static_cast<uint32_t>(platform::GetWindowLongW(window, platform::GWL_STYLE));
}
constexpr uint32_t Switched(uint32_t word, uint32_t bits, bool on) { return on ? word | bits : word & ~bits; }
platform::Handle MainWindow();

}  // namespace controls
