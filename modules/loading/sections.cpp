// The table of a module's sections, with the little that each kind needs to fit it.
#include "modules/loading/sections.h"

#include "modules/actions/action.h"
#include "siblings/ole.h"
#include "zqkrnl/act.h"
#include "zqkrnl/card.h"
#include "zqkrnl/ctl.h"
#include "zqkrnl/fld.h"
#include "zqkrnl/fldload.h"
#include "zqkrnl/htmlfile.h"
#include "zqkrnl/kxgrp.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/menu.h"
#include "zqkrnl/pers.h"
#include "zqkrnl/vltblob.h"

namespace {

// Makes an entry of the table from a reader that needs no room for long texts.
template <auto kRead>
ResultCode Read(_ModuleS* module, _BufFileS* file, char16_t*) {
  return kRead(module, file);
}

// Makes an entry of the table from a loader that needs no language.
template <auto kLoad>
ResultCode Load(RepositoryLoad& load) {
  return kLoad(load.module);
}

// Deletes the items of a list. Deleting one may take others with it.
template <class Item, class Delete>
void DeleteAll(const _ListHeaderS& list, Delete delete_item) {
  for (uint32_t left = list.count; left > 0 && list.head; --left) delete_item(static_cast<Item*>(list.head));
}

void EmptyAtoms(_ModuleS* module) {
  for (uint32_t type = 0; type < kAtomTypeCount; ++type)
    DeleteAll<_AtomS>(module->atoms[0][type].list, [&](_AtomS* atom) { AtomHndDelAtomF(atom, 0, type); });
}

void EmptyGroups(_ModuleS* module) {
  for (KXGrp* group = KXGrp::ModGetFirstGrpPo(module); group;)
    KXGrp::DelGrpF(std::exchange(group, KXGrp::ModGetNextGrpPo(group)));
}

ResultCode LoadCards(RepositoryLoad& load) {
  bool of_definitions = false, of_groups = false;
  ResultCode result = CardDefReadFromVltF(load.module, nullptr, nullptr, &of_definitions);
  if (!result) result = CardGrpReadFromVltF(load.module, nullptr, nullptr, &of_groups);
  load.clash |= of_definitions || of_groups;
  return result;
}

void EmptyCards(_ModuleS* module) {
  for (_CardDefS* card = CardDefModGetFirstH(module); card;)
    CardDefDelCardF(std::exchange(card, CardDefModGetNextH(card)));
}

// Returns the size of a module's name, which the persistence items of its forms carry as their user data.
uint32_t NameBytes(const _ModuleS* module) {
  return static_cast<uint32_t>(TextOrEmpty(module->name).size() * sizeof(char16_t));
}

bool IsFormItemOf(_PersItemS* item, const _ModuleS* module) {
  uint32_t category = 0, type = 0, tag_size = 0;
  const void* tag = nullptr;
  PersGetCatF(item, &category);
  PersGetTypeF(item, &type);
  PersGetTagF(item, &tag, &tag_size);
  return category == kPersForms &&
         PersFindPersistenceH(item, type, tag, tag_size, module->name, NameBytes(module)) == item;
}

void EmptyPersistence(_ModuleS* module) {
  for (_PersItemS* next = PersFindNextPersistenceH(nullptr); next;) {
    _PersItemS* item = std::exchange(next, PersFindNextPersistenceH(next));
    if (IsFormItemOf(item, module)) PersDelPersistenceF(item);
  }
}

constexpr ModuleSection kSections[] = {
    {
        .step = LoadingStep::kAtoms,
        .load =
            [](RepositoryLoad& load) {
              return AtomModLoadAllAtomFromVltF(load.module, nullptr, nullptr, load.language, nullptr, 0);
            },
        .write = AtomModSaveToUVltF,
        .read = AtomModLoadFromUVltF,
        .empty = EmptyAtoms,
    },
    {
        .step = LoadingStep::kBlobs,
        .load =
            [](RepositoryLoad& load) {
              return VltBlobModLoadAllFromVltF(load.module, nullptr, nullptr, load.language, 0);
            },
        .write = VltBlobModSaveToUVltF,
        .read = Read<VltBlobModLoadFromUVltF>,
        .empty = [](_ModuleS* module) { DeleteAll<_VltBlobS>(module->blobs[0], VltBlobDelBlobF); },
    },
    {
        .step = LoadingStep::kActions,
        .load =
            [](RepositoryLoad& load) {
              return actions::LoadActions(load.module, nullptr, nullptr, load.language, 0, load.clash);
            },
        .write = ActModSaveAllActionToUVltF,
        .read = ActModLoadAllActionFromUVltF,
        .empty = [](_ModuleS* module) { DeleteAll<_ActionS>(module->actions[0], ActFreeActionV); },
    },
    {
        .step = LoadingStep::kMenus,
        .load = Load<MenuLoadItemsFromVltF>,
        .write = MenuSaveItemsToMVltF,
        .read = Read<MenuLoadItemsFromMVltF>,
        .empty = [](_ModuleS* module) { DeleteAll<_MenuItemS>(module->menu_items, MenuDestroyItemV); },
    },
    {
        .step = LoadingStep::kTypeNames,
        .load = Load<siblings::OleModLoadTypeInfoNameFromVltF>,
        .write = siblings::OleModSaveTypeInfoNameFromMVltF,
        .read = Read<siblings::OleModLoadTypeInfoNameFromMVltF>,
        .empty = [](_ModuleS* module) { ListEmptyListF(&module->type_names, MemFreeF); },
    },
    {
        .step = LoadingStep::kNone,
        .load = [](RepositoryLoad& load) { return KXGrp::ReadGrpFromVltF(load.module, load.language); },
        .write = KXGrp::SaveGrpToUVltF,
        .read = Read<KXGrp::LoadGrpFromUVltF>,
        .empty = EmptyGroups,
        .shows_its_failures = true,
    },
    {
        .step = LoadingStep::kFields,
        .load = [](RepositoryLoad& load) { return FldReadAllFldOfModFromDbF(load.module, load.language); },
        .write = FldWriteAllFldToFileF,
        .read = FldReadAllFldFromFileF,
        .empty = FldModDelAllFldV,
    },
    {
        .step = LoadingStep::kForms,
        .load = [](RepositoryLoad& load) { return CtlReadAllCtlOfModFromDbF(load.module, load.language); },
        .write = CtlWriteAllCtlToFileF,
        .read = Read<CtlReadAllCtlFromFileF>,
        .empty = [](_ModuleS* module) { DeleteAll<_CtlS>(module->controls, CtlDelCtlF); },
    },
    {
        .step = LoadingStep::kNone,
        .load = LoadCards,
        .write = CardDefSaveToUVltF,
        .read = Read<CardDefLoadFromUVltF>,
        .empty = EmptyCards,
    },
    {
        .step = LoadingStep::kNone,
        .load = Load<ModHTMLFileModLoadFromVltF>,
        .write = ModHTMLFileModSaveToUVltF,
        .read = Read<ModHTMLFileModLoadFromUVltF>,
        .empty = [](_ModuleS* module) { ModHTMLFileDelF(ModHTMLFileFindH(module)); },
    },
    {
        .step = LoadingStep::kPersistence,
        .load =
            [](RepositoryLoad& load) {
              return PersLoadFormPersistenceFromVltF(load.module->system, load.module->name, nullptr,
                                                     load.language, nullptr);
            },
        .write =
            [](_ModuleS* module, _BufFileS* file) {
              return PersSaveCatToUVltF(file, kPersForms, module->name, NameBytes(module));
            },
        .read = [](_ModuleS*, _BufFileS* file, char16_t*) { return PersLoadCatFromUVltF(file, kPersForms); },
        .empty = EmptyPersistence,
        .is_optional = true,
    },
};

}  // namespace

std::span<const ModuleSection> ModuleSections() { return kSections; }
