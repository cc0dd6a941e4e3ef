// The program's modules with their version data: the list, its list view, and the dialog around that.
#include <cstring>

#include "environment/error_places.h"
#include "environment/files/paths.h"
#include "environment/windows/dialog_base.h"
#include "environment/windows/window_state.h"
#include "foundation/errors/internal_error.h"
#include "platform/desktop/controls.h"
#include "platform/memory.h"
#include "platform/modules.h"
#include "platform/text.h"
#include "resources/environment.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/wut.h"

using namespace platform;

namespace {

constexpr uint32_t kMostTextLength = 255, kMostCellLength = 4095;
constexpr int32_t kEmptyColumnWidth = 100, kWidthOfContent = -1;

// What each column shows, in the order of the columns' titles.
constexpr const char16_t* _ModuleVerInfoS::*kColumns[] = {&_ModuleVerInfoS::name, &_ModuleVerInfoS::company,
                                                          &_ModuleVerInfoS::version,
                                                          &_ModuleVerInfoS::description};
constexpr int32_t kColumnCount = std::size(kColumns);

int64_t Send(Handle window, uint32_t message, uint64_t wparam, const void* record) {
  return SendMessageW(window, message, wparam, reinterpret_cast<int64_t>(record));
}

// ---- The list

class VersionData {
 public:
  explicit VersionData(const char16_t* file) : block_(file ? GetFileVersionInfoSizeW(file) : 0) {
    if (exists() && !GetFileVersionInfoW(file, static_cast<uint32_t>(block_.size()), block_.data()))
      block_.clear();
    const void* translations;
    if (Query(u"\\VarFileInfo\\Translation", translations) >= sizeof translation_) {
      std::memcpy(translation_, translations, sizeof translation_);
    }
  }

  bool exists() const { return !block_.empty(); }

  // Returns one of the version data's texts; empty when it is missing.
  std::u16string_view Text(const char16_t* name) const {
    char16_t query[64];
    FormatText(query, std::size(query), u"\\StringFileInfo\\%04x%04x\\%s", translation_[0], translation_[1],
               name);
    const void* text;
    return Query(query, text) ? static_cast<const char16_t*>(text) : u"";
  }

 private:
  uint32_t Query(const char16_t* query, const void*& value) const {
    uint32_t length = 0;
    return exists() && VerQueryValueW(block_.data(), query, &value, &length) ? length : 0;
  }

  std::vector<uint8_t> block_;
  uint16_t translation_[2] = {0, 0x04E4};  // language, code page
};

struct ListBuilder {
  _ModuleVerInfoS* first = nullptr;
  _ModuleVerInfoS** end = &first;
  size_t folder_length = 0;  // how much of each path its name leaves out

  // Returns false without memory.
  bool Append(const char16_t* path) {
    VersionData data(path);
    std::u16string_view texts[] = {path + folder_length, data.Text(u"CompanyName"),
                                   data.Text(u"FileDescription"), data.Text(u"FileVersion")};
    size_t size = sizeof(_ModuleVerInfoS);
    for (auto& text : texts) {
      text = text.substr(0, kMostTextLength);
      size += (text.size() + 1) * sizeof(char16_t);
    }
    bool is_kernel_block = MisIsInstInitializedB();
    auto node = static_cast<_ModuleVerInfoS*>(is_kernel_block ? MemAllocP(size) : PlainMalloc(size));
    if (!node) return false;
    auto room = reinterpret_cast<char16_t*>(node + 1);
    auto keep = [&](std::u16string_view text) {
      return std::exchange(room, room + CopyCut(room, text.size() + 1, text) + 1);
    };
    *node = {keep(texts[0]), keep(texts[1]), keep(texts[2]), keep(texts[3]), nullptr, is_kernel_block};
    *end = node;
    end = &node->next;
    return true;
  }
};

void AppendProcessModules(ListBuilder& list) {
  std::vector<Handle> modules;
  if (!EnumProcessModules(modules)) return;
  for (Handle module : modules) {
    char16_t path[kPathSize];
    if (GetModuleFileNameExW(module, path, kPathSize) && !list.Append(path)) return;
  }
}

void AppendProductFiles(ListBuilder& list) {
  std::u16string folder = WithOneSeparator(EnvGetDirPsz(kFolderModules));
  if (folder.empty()) return;
  list.folder_length = folder.size();
  auto append = [](void* builder, const char16_t* path, const _FindDataS*) -> int32_t {
    return static_cast<ListBuilder*>(builder)->Append(path);
  };
  WutExecOnFileV(folder.c_str(), true, u"exe,dll,drv,ocx", append, &list);
}

// ---- The list view

std::u16string Title(uint32_t id) {
  char16_t title[kMostTextLength + 1];
  Expect(WutGetTxtFromInstResF(nullptr, id, title, kMostTextLength), Place(WutError::kTextMissing));
  return title;
}

std::u16string CellText(Handle list_view, int64_t row, int32_t column) {
  char16_t text[kMostCellLength + 1];
  text[0] = 0;
  ListViewItem cell{static_cast<int32_t>(row), column, text, std::size(text)};
  Send(list_view, LVM_GETITEMTEXT, row, &cell);
  return text;
}

std::u16string RowsAsText(Handle list_view) {
  std::u16string text;
  for (int64_t row = 0, rows = SendMessageW(list_view, LVM_GETITEMCOUNT, 0, 0); row < rows; ++row) {
    for (int32_t column = 0; column < kColumnCount; ++column) {
      text += CellText(list_view, row, column);
      text += column + 1 < kColumnCount ? u"\t" : u"\r\n";
    }
  }
  return text;
}

// ---- The dialog

class ModulesDialog {
 public:
  explicit ModulesDialog(bool of_process) : of_process_(of_process) {}

  void Open(Handle dialog) {
    dialog_ = dialog;
    list_view_ = GetDlgItem(dialog, kModulesList);
    Rect client, list = PlaceOf(kModulesList);
    GetClientRect(dialog, client);
    list_margins_ = {client.right - list.right, client.bottom - list.bottom};
    buttons_from_bottom_ = client.bottom - PlaceOf(IDOK).top;

    SendMessageW(list_view_, LVM_SETEXTENDEDLISTVIEWSTYLE, 0, LVS_EX_FULLROWSELECT);
    WutInitVerInfoListViewV(list_view_);
    _ModuleVerInfoS* modules = WutBuildModuleVerInfoPt(of_process_);
    WutFillVerInfoListViewV(list_view_, modules);
    WutFreeModuleVerInfoV(modules);
    SortBy(0);
    EnableWindow(GetDlgItem(dialog, kModulesCopy), MisIsInstInitializedB());
  }

  void Resize(int32_t width, int32_t height) const {
    Rect list = PlaceOf(kModulesList), ok = PlaceOf(IDOK), copy = PlaceOf(kModulesCopy);
    list.right = std::max(list.left, width - list_margins_.x);
    list.bottom = std::max(list.top, height - list_margins_.y);
    Move(kModulesList, list);
    int32_t across = (width - ok.left - copy.right) / 2, down = height - buttons_from_bottom_ - ok.top;
    Move(IDOK, ok.MovedBy(across, down));
    Move(kModulesCopy, copy.MovedBy(across, down));
  }

  // Sorts the rows by a column. The same column again turns the order round.
  void SortBy(int32_t column) {
    is_ascending_ = column != sorted_column_ || !is_ascending_;
    sorted_column_ = column;
    Handle header = AsHandle(SendMessageW(list_view_, LVM_GETHEADER, 0, 0));
    for (int32_t each = 0; each < kColumnCount; ++each) {
      HeaderItem item = {};
      Send(header, HDM_GETITEM, each, &item);
      item.format &= ~(HDF_SORTUP | HDF_SORTDOWN);
      if (each == column) item.format |= is_ascending_ ? HDF_SORTUP : HDF_SORTDOWN;
      Send(header, HDM_SETITEM, each, &item);
    }
    SendMessageW(list_view_, LVM_SORTITEMSEX, AsNumber(this),
                 reinterpret_cast<int64_t>(ListViewCompare{CompareRows}));
  }

  void Command(int32_t id) const {
    if (id == kModulesCopy) WutCopyTextToClipboardF(RowsAsText(list_view_).c_str());
    if (id == IDOK || id == IDCANCEL) EndDialog(dialog_, 1);
  }

 private:
  // Compares two rows. The files of a folder come before those of the folders below.
  static int32_t CompareRows(int64_t first, int64_t second, int64_t context) {
    const auto& self = *reinterpret_cast<const ModulesDialog*>(context);
    std::u16string a = CellText(self.list_view_, first, self.sorted_column_);
    std::u16string b = CellText(self.list_view_, second, self.sorted_column_);
    auto order = static_cast<int32_t>(std::ranges::count(a, u'\\') - std::ranges::count(b, u'\\'));
    if (order == 0) order = CompareNoCase(a, b);
    return self.is_ascending_ ? order : -order;
  }

  Rect PlaceOf(int32_t id) const { return PlaceIn(dialog_, GetDlgItem(dialog_, id)); }

  void Move(int32_t id, const Rect& to) const {
    MoveWindow(GetDlgItem(dialog_, id), to.left, to.top, to.Width(), to.Height(), true);
  }

  bool of_process_;
  Handle dialog_ = nullptr, list_view_ = nullptr;
  int32_t sorted_column_ = -1;
  bool is_ascending_ = true;
  Point list_margins_;  // to the right of the list, and below it
  int32_t buttons_from_bottom_ = 0;
};

}  // namespace

bool WutGetModuleVerInfoB(const char16_t* file, char16_t* company, uint32_t company_size,
                          char16_t* description, uint32_t description_size, char16_t* version,
                          uint32_t version_size) {
  VersionData data(file);
  if (company) CopyCut(company, company_size, data.Text(u"CompanyName"));
  if (description) CopyCut(description, description_size, data.Text(u"FileDescription"));
  if (version) CopyCut(version, version_size, data.Text(u"FileVersion"));
  return data.exists();
}

_ModuleVerInfoS* WutBuildModuleVerInfoPt(bool of_process) {
  ListBuilder list;
  of_process ? AppendProcessModules(list) : AppendProductFiles(list);
  return list.first;
}

void WutFreeModuleVerInfoV(_ModuleVerInfoS* list) {
  // A list whose data instance has ended is gone already.
  while (!IsBadWritePtr(list, sizeof *list)) {
    _ModuleVerInfoS* node = std::exchange(list, list->next);
    if (node->is_kernel_block) {
      Expect(MemFreeF(node), Place(WutError::kModuleNotFreed));
    } else {
      PlainFree(node);
    }
  }
}

WindowHandle WutCreateVerInfoListViewH(WindowHandle parent, int32_t id) {
  Rect area;
  if (!GetClientRect(parent, area)) return nullptr;
  Handle list_view = CreateWindowExW(WS_EX_CLIENTEDGE, u"SysListView32", Title(kTextModules).c_str(),
                                     WS_CHILD | WS_VISIBLE | WS_BORDER | LVS_REPORT | LVS_SHOWSELALWAYS, 0, 0,
                                     area.Width(), area.Height(), parent, id, KernelModule(), nullptr);
  if (list_view) WutInitVerInfoListViewV(list_view);
  return list_view;
}

void WutInitVerInfoListViewV(WindowHandle list_view) {
  for (int32_t column = 0; column < kColumnCount; ++column) {
    std::u16string title = Title(kTextFirstModuleColumn + column);
    ListViewColumn description{kEmptyColumnWidth, title.c_str()};
    Send(list_view, LVM_INSERTCOLUMN, column, &description);
  }
}

void WutFillVerInfoListViewV(WindowHandle list_view, const _ModuleVerInfoS* list) {
  SendMessageW(list_view, LVM_DELETEALLITEMS, 0, 0);
  for (int32_t row = 0; list; list = list->next, ++row) {
    for (int32_t column = 0; column < kColumnCount; ++column) {
      ListViewItem cell{row, column, const_cast<char16_t*>(list->*kColumns[column]), 0};
      Send(list_view, column == 0 ? LVM_INSERTITEM : LVM_SETITEMTEXT, row, &cell);
    }
  }
  for (int32_t column = 0; column < kColumnCount; ++column)
    SendMessageW(list_view, LVM_SETCOLUMNWIDTH, column, kWidthOfContent);
}

int32_t WutShowVerInfoDlgBoxV(WindowHandle owner, bool of_process) {
  ModulesDialog state(of_process);
  return static_cast<int32_t>(ShowDialog(kModulesDialog, owner, WutShowVerInfoDlgProcB, &state));
}

int64_t WutShowVerInfoDlgProcB(WindowHandle dialog, uint32_t message, uint64_t wparam, int64_t lparam) {
  ModulesDialog* state = DialogState<ModulesDialog>(dialog);
  if (!state) return 0;
  switch (message) {
    case WM_INITDIALOG:
      state->Open(dialog);
      return 1;
    case WM_SIZE:
      state->Resize(LowWord(lparam), HighWord(lparam));
      return 1;
    case WM_COMMAND:
      state->Command(LowWord(wparam));
      return 1;
    case WM_NOTIFY:
      if (reinterpret_cast<const NotifyHeader*>(lparam)->code != LVN_COLUMNCLICK) return 0;
      state->SortBy(reinterpret_cast<const ListViewNotice*>(lparam)->column);
      return 1;
    default:
      return 0;
  }
}
