// The class ids that a module lists as its components. In a file: a u32 count, then each as a text.
#include "siblings/common/file_section.h"
#include "siblings/common/module.h"
#include "siblings/ole.h"
#include "zqkrnl/ctl.h"
#include "zqkrnl/mem.h"

namespace siblings {

namespace {

constexpr uint32_t kMostNames = 4096;

struct TypeName {
  TypeName* next;
  ClassId id;
};

_ListHeaderS* ListOf(_ModuleS* module) {
  return module ? ModGetListHeaderPt(module, kModuleTypeNames) : nullptr;
}

TypeName* Find(const _ListHeaderS& list, const ClassId& id) {
  auto* name = static_cast<TypeName*>(list.head);
  while (name && name->id != id) name = name->next;
  return name;
}

ResultCode Add(_ListHeaderS& list, const ClassId& id) {
  if (Find(list, id)) return kAlreadyExists;
  if (list.count >= kMostNames) return kOverflow;
  auto* name = static_cast<TypeName*>(MemAllocP(sizeof(TypeName)));
  if (!name) return kOutOfMemory;
  name->id = id;
  ListAppendItemV(&list, name);
  return kSuccess;
}

}  // namespace

void OleModInitTypeInfoNameListV(_ListHeaderS* list) {
  ListInitHeaderV(list, offsetof(TypeName, next), kSinglyLinked, nullptr);
}

ResultCode OleModLoadTypeInfoNameFromVltF(_ModuleS*) { return kSuccess; }

ResultCode OleModSaveTypeInfoNameFromMVltF(_ModuleS* module, _BufFileS* file) {
  return Operate(ListOf(module), module, [&](const _ListHeaderS& list) {
    SectionWriter writer(file);
    writer.Number(list.count);
    for (auto* name = static_cast<const TypeName*>(list.head); name; name = name->next) {
      char16_t text[kClassIdLength + 1];
      VarCnvGuidToStrBufF(&name->id, text, kClassIdLength, 0);
      writer.Text(text);
    }
    return writer.result();
  });
}

ResultCode OleModLoadTypeInfoNameFromMVltF(_ModuleS* module, _BufFileS* file) {
  return Operate(ListOf(module), module, [&](_ListHeaderS& list) -> ResultCode {
    SectionReader reader(file);
    const uint32_t count = reader.Number();
    std::vector<ClassId> ids(reader.Expect(count <= kMostNames) ? count : 0);
    for (ClassId& id : ids) reader.Expect(VarCnvStrToGuidF(reader.Text().c_str(), &id) == kSuccess);
    if (reader.result()) return reader.result();
    for (const ClassId& id : ids) {
      if (ResultCode result = Add(list, id); result && result != kAlreadyExists) return result;
    }
    return kSuccess;
  });
}

bool OleModIsTypeInfoNameExistB(_ModuleS* module, const ClassId* id) {
  const _ListHeaderS* list = ListOf(module);
  return list && id && Find(*list, *id);
}

ResultCode OleModAddTypeInfoNameF(_ModuleS* module, const ClassId* id) {
  return Operate(ListOf(module), module,
                 [&](_ListHeaderS& list) { return id ? Add(list, *id) : kBadParameter; });
}

ResultCode OleModDelTypeInfoNameF(_ModuleS* module, const ClassId* id) {
  return Operate(ListOf(module), module, [&](_ListHeaderS&) -> ResultCode {
    if (!id || !Find(*ListOf(module), *id)) return kNotFound;
    if (!CtlModOnInsertComponentB(0, id, 1, module, nullptr, nullptr, nullptr)) return kInUse;
    _ListHeaderS* list = ListOf(module);  // anew: the question may have led to anything
    TypeName* name = list ? Find(*list, *id) : nullptr;
    if (!name) return kNotFound;
    ListRemoveItemV(list, name);
    return MemFreeF(name);
  });
}

}  // namespace siblings
