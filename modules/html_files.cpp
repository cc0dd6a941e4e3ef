// The HTML files of modules in memory: containers, files and the assignments of their controls.
#include "modules/html_files.h"

#include "foundation/errors/internal_error.h"
#include "foundation/instances/instance_table.h"
#include "foundation/memory/live_records.h"
#include "foundation/text/text_block.h"
#include "zqkrnl/attr.h"
#include "zqkrnl/env.h"
#include "zqkrnl/mod.h"
#include "zqkrnl/tasks.h"

namespace {

constexpr uint32_t kNotFreed = Place(Module::modhtmlfile, 0);
constexpr HtmlOptions kDefaultOptions = {{1, 1, 1, 1, 1, 1, 0, 1, 1, 1, 0, 1, 1}, false, nullptr};

struct Containers {
  Containers() { ListInitHeaderV(&list, offsetof(_ModHTMLFileS, next), kSinglyLinked, nullptr); }
  _ListHeaderS list;
};

InstanceTable<Containers> containers;
_WrpClassS container_wrappers, file_wrappers;

template <class Record>
Record* Live(Record* record) {
  return LiveOrNull<Record>(record);
}

template <class Record>
Record* Allocate(size_t text_units = 0) {
  auto* record = static_cast<Record*>(MemAllocP(sizeof(Record) + text_units * sizeof(char16_t)));
  if (record) record->tag = Record::kTag;
  return record;
}

template <class Record>
void Free(Record* record) {
  if constexpr (requires { record->options; }) {
    if (record->options.description) Expect(MemFreeF(record->options.description), kNotFreed);
  }
  record->tag = 0;
  Expect(MemFreeF(record), kNotFreed);
}

template <class Record>
ResultCode GetOptions(Record* record, uint32_t* values) {
  if (!Live(record)) return kBadHandle;
  if (!values) return kBadParameter;
  std::ranges::copy(record->options.values, values);
  return kSuccess;
}

template <class Record>
ResultCode SetOptions(Record* record, const uint32_t* values, bool multi_language,
                      const char16_t* description) {
  if (!Live(record)) return kBadHandle;
  HtmlOptions& options = record->options;
  if (description && (!options.description || TextOrEmpty(description) != options.description)) {
    char16_t* copy = NewText(TextOrEmpty(description));
    if (!copy) return kOutOfMemory;
    if (char16_t* old = std::exchange(options.description, copy)) Expect(MemFreeF(old), kNotFreed);
  }
  if (values) std::copy_n(values, kHtmlOptionCount, options.values);
  options.multi_language = multi_language;
  return kSuccess;
}

bool IsCalled(const _HTMLFileS& file, std::u16string_view name) {
  const std::u16string_view whole = file.name;
  return platform::EqualNoCase(whole, name) ||
         platform::EqualNoCase(whole.substr(0, whole.rfind(u'.')), name);
}

void DetachWrappers(_HTMLFileS& file) {
  WrpDetachFromWrapperV(&file_wrappers, file.wrappers);
  AttrDelAllAttrV(&file.attributes);
}

const char16_t* TextOr(const char16_t* text, const char16_t* otherwise) {
  return text && *text ? text : otherwise;
}

}  // namespace

ResultCode ModHtmlInitTaskF(uint32_t instance) { return containers.Make(instance); }

void ModHtmlCleanUpTaskV() {
  for (_ModHTMLFileS* container = ModHTMLFileGetNextH(nullptr); container; container = container->next) {
    for (_HTMLFileS* file = ModHTMLFileGetFirstHTMLFileH(container); file; file = file->next)
      DetachWrappers(*file);
    WrpDetachFromWrapperV(&container_wrappers, container->wrappers);
  }
}

// ---- Containers

_ModHTMLFileS* ModHTMLFileCreateH(_ModuleS* module, const char16_t* version) {
  auto* container = containers.Current() ? Allocate<_ModHTMLFileS>() : nullptr;
  if (!container) return nullptr;
  container->module = module;
  CopyCut(container->version, TextOrEmpty(version));
  container->options = kDefaultOptions;
  ListInitHeaderV(&container->files, offsetof(_HTMLFileS, next), kSinglyLinked, nullptr);
  ListAppendItemV(&containers.Current()->list, container);
  return container;
}

ResultCode ModHTMLFileDelF(_ModHTMLFileS* container) {
  if (!Live(container) || !containers.Current()) return kBadHandle;
  if (ListRemoveItemF(&containers.Current()->list, container) != kSuccess) return kBadHandle;
  while (_HTMLFileS* file = ModHTMLFileGetFirstHTMLFileH(container)) HTMLFileDelF(file);
  WrpDetachFromWrapperV(&container_wrappers, container->wrappers);
  Free(container);
  return kSuccess;
}

bool ModHTMLFileIsHndValidB(const void* container) {
  return HasTag(container, &_ModHTMLFileS::tag, _ModHTMLFileS::kTag);
}

_ModHTMLFileS* ModHTMLFileFindH(_ModuleS* module) {
  _ModHTMLFileS* container = ModHTMLFileGetNextH(nullptr);
  while (container && container->module != module) container = container->next;
  return container;
}

_ModHTMLFileS* ModHTMLFileGetNextH(_ModHTMLFileS* container) {
  if (container) return Live(container) ? container->next : nullptr;
  return containers.Current() ? static_cast<_ModHTMLFileS*>(containers.Current()->list.head) : nullptr;
}

_ModuleS* ModHTMLFileGetModuleH(_ModHTMLFileS* container) {
  return Live(container) ? container->module : nullptr;
}
ResultCode ModHTMLFileGetOptF(_ModHTMLFileS* container, uint32_t* options) {
  return GetOptions(container, options);
}

bool ModHTMLFileIsMultiLanguageB(_ModHTMLFileS* container) {
  return Live(container) && container->options.multi_language;
}

const char16_t* ModHTMLFileGetDescPsz(_ModHTMLFileS* container) {
  return Live(container) ? container->options.description : nullptr;
}

ResultCode ModHTMLFileChgOptF(_ModHTMLFileS* container, const uint32_t* options, bool multi_language,
                              const char16_t* description) {
  return SetOptions(container, options, multi_language, description);
}

uint32_t ModHTMLFileGetCountU(_ModHTMLFileS* container) {
  return Live(container) ? container->files.count : 0;
}

_HTMLFileS* ModHTMLFileGetFirstHTMLFileH(_ModHTMLFileS* container) {
  return Live(container) ? static_cast<_HTMLFileS*>(container->files.head) : nullptr;
}

_HTMLFileS* ModHTMLFileFindHTMLFileH(_ModHTMLFileS* container, const char16_t* name) {
  _HTMLFileS* file = name ? ModHTMLFileGetFirstHTMLFileH(container) : nullptr;
  while (file && !IsCalled(*file, name)) file = file->next;
  return file;
}

_HTMLFileS* ModHTMLFileAddHTMLFileH(_ModHTMLFileS* container, const char16_t* name, const uint32_t* options,
                                    bool multi_language, const char16_t* description) {
  auto* file = Live(container) ? Allocate<_HTMLFileS>() : nullptr;
  if (!file) return nullptr;
  if (SetOptions(file, options, multi_language, description) != kSuccess) {
    Free(file);
    return nullptr;
  }
  CopyCut(file->name, NameOf(name, kMostPathLength));
  file->container = container;
  ListInitHeaderV(&file->assignments, offsetof(_HTMLCtlAssignS, next), kSinglyLinked, nullptr);
  AttrInitListV(&file->attributes);
  ListAppendItemV(&container->files, file);
  return file;
}

// ---- Files

ResultCode HTMLFileDelF(_HTMLFileS* file) {
  if (!Live(file)) return kBadHandle;
  DetachWrappers(*file);
  ListRemoveItemV(&file->container->files, file);
  HTMLFileEmptyAssignmentF(file);
  Free(file);
  return kSuccess;
}

bool HTMLFileIsHndValidB(const void* file) { return HasTag(file, &_HTMLFileS::tag, _HTMLFileS::kTag); }
_HTMLFileS* HTMLFileGetNextHTMLFileH(_HTMLFileS* file) { return Live(file) ? file->next : nullptr; }
_ModHTMLFileS* HTMLFileGetFatherH(_HTMLFileS* file) { return Live(file) ? file->container : nullptr; }
const char16_t* HTMLFileGetFileNamePsz(_HTMLFileS* file) { return Live(file) ? file->name : nullptr; }
_ListHeaderS* HTMLFileGetAttrListP(_HTMLFileS* file) { return Live(file) ? &file->attributes : nullptr; }
ResultCode HTMLFileGetOptF(_HTMLFileS* file, uint32_t* options) { return GetOptions(file, options); }
bool HTMLFileIsMultiLanguageB(_HTMLFileS* file) { return Live(file) && file->options.multi_language; }
const char16_t* HTMLFileGetDescPsz(_HTMLFileS* file) {
  return Live(file) ? file->options.description : nullptr;
}

ResultCode HTMLFileChgF(_HTMLFileS* file, const uint32_t* options, bool multi_language,
                        const char16_t* description) {
  return SetOptions(file, options, multi_language, description);
}

ResultCode HTMLFileGetFullPathF(_HTMLFileS* file, uint32_t, char16_t* buffer, uint32_t size) {
  if (!Live(file)) return kBadHandle;
  if (!buffer) return kBadParameter;
  _ModuleS* module = file->container->module;
  const std::u16string path = std::u16string(TextOr(EnvGetDirPsz(kFolderHtml), u".\\")) +
                              TextOr(ModGetSysNamePsz(module), kKernelSystemName) + u'\\' +
                              TextOr(ModGetNamePsz(module), kKernelModuleName) + u'\\' + file->name;
  CopyCut(buffer, size_t{size} + 1, NameOf(path.c_str(), size));
  return kSuccess;
}

_HTMLCtlAssignS* HTMLFileGetFirstAssignmentH(_HTMLFileS* file) {
  return Live(file) ? static_cast<_HTMLCtlAssignS*>(file->assignments.head) : nullptr;
}

_HTMLCtlAssignS* HTMLFileFindAssignmentH(_HTMLFileS* file, const char16_t* form, const char16_t* control) {
  for (_HTMLCtlAssignS* assignment = HTMLFileGetFirstAssignmentH(file); assignment;
       assignment = assignment->next) {
    if (platform::EqualNoCase(assignment->form, TextOrEmpty(form)) &&
        platform::EqualNoCase(assignment->control, TextOrEmpty(control)))
      return assignment;
  }
  return nullptr;
}

_HTMLCtlAssignS* HTMLFileAddCtlAssignmentH(_HTMLFileS* file, const char16_t* form, const char16_t* control,
                                           const char16_t* group, const char16_t* field, uint32_t type) {
  const std::u16string_view form_name = TrimRight(TextOrEmpty(form)),
                            control_name = TrimRight(TextOrEmpty(control));
  auto* assignment =
      Live(file) ? Allocate<_HTMLCtlAssignS>(form_name.size() + control_name.size() + 2) : nullptr;
  if (!assignment) return nullptr;
  auto* own_form = reinterpret_cast<char16_t*>(assignment + 1);
  char16_t* own_control = std::ranges::copy(form_name, own_form).out + 1;
  std::ranges::copy(control_name, own_control);
  assignment->form = own_form;
  assignment->control = own_control;
  assignment->file = file;
  HTMLCtlAssignChgF(assignment, group, field, type);
  ListAppendItemV(&file->assignments, assignment);
  return assignment;
}

ResultCode HTMLFileEmptyAssignmentF(_HTMLFileS* file) {
  if (!Live(file)) return kBadHandle;
  while (_HTMLCtlAssignS* assignment = HTMLFileGetFirstAssignmentH(file)) HTMLCtlAssignDelF(assignment);
  return kSuccess;
}

// ---- Assignments

ResultCode HTMLCtlAssignDelF(_HTMLCtlAssignS* assignment) {
  if (!Live(assignment)) return kBadHandle;
  ListRemoveItemV(&assignment->file->assignments, assignment);
  Free(assignment);
  return kSuccess;
}

bool HTMLCtlAssignIsHndValidB(const void* assignment) {
  return HasTag(assignment, &_HTMLCtlAssignS::tag, _HTMLCtlAssignS::kTag);
}

_HTMLCtlAssignS* HTMLCtlAssignGetNextH(_HTMLCtlAssignS* assignment) {
  return Live(assignment) ? assignment->next : nullptr;
}
const char16_t* HTMLCtlAssignGetFormNamePsz(_HTMLCtlAssignS* assignment) {
  return Live(assignment) ? assignment->form : nullptr;
}
const char16_t* HTMLCtlAssignGetCtlNamePsz(_HTMLCtlAssignS* assignment) {
  return Live(assignment) ? assignment->control : nullptr;
}
const char16_t* HTMLCtlAssignGetGrpNamePsz(_HTMLCtlAssignS* assignment) {
  return Live(assignment) ? assignment->group : nullptr;
}
const char16_t* HTMLCtlAssignGetFldNamePsz(_HTMLCtlAssignS* assignment) {
  return Live(assignment) ? assignment->field : nullptr;
}
uint32_t HTMLCtlAssignGetTypeU(_HTMLCtlAssignS* assignment) {
  return Live(assignment) ? assignment->type : 0;
}

ResultCode HTMLCtlAssignChgF(_HTMLCtlAssignS* assignment, const char16_t* group, const char16_t* field,
                             uint32_t type) {
  if (!Live(assignment)) return kBadHandle;
  CopyCut(assignment->group, NameOf(group));
  CopyCut(assignment->field, NameOf(field));
  assignment->type = type;
  return kSuccess;
}

// ---- Wrappers

void ModHTMLFileRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                                 WrapperFunc add_reference, WrapperFunc release) {
  WrpRegisterWrapperV(&container_wrappers, kind, create, detach, add_reference, release);
}

void* ModHTMLFileGetWrapperObjP(_ModHTMLFileS* container, uint32_t kind) {
  return Live(container) ? WrpGetWrapperObjP(container, &container_wrappers, kind, container->wrappers)
                         : nullptr;
}

void HTMLFileRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                              WrapperFunc add_reference, WrapperFunc release) {
  WrpRegisterWrapperV(&file_wrappers, kind, create, detach, add_reference, release);
}

void* HTMLFileGetWrapperObjP(_HTMLFileS* file, uint32_t kind) {
  return Live(file) ? WrpGetWrapperObjP(file, &file_wrappers, kind, file->wrappers) : nullptr;
}
