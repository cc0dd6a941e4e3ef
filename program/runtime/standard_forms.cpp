#include "program/runtime/standard_forms.h"

#include <algorithm>

#include "fields/definitions/group.h"
#include "foundation/errors/internal_error.h"
#include "foundation/errors/messages.h"
#include "platform/desktop/desktop.h"
#include "platform/process.h"
#include "program/runtime/instance.h"
#include "resources/messages.h"
#include "rowsets/sql/statements.h"
#include "siblings/forms.h"
#include "zqkrnl/card.h"
#include "zqkrnl/cardinst.h"
#include "zqkrnl/cardstd.h"
#include "zqkrnl/fldline.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/ginst.h"
#include "zqkrnl/kxgrp.h"
#include "zqkrnl/mod.h"
#include "zqkrnl/prgforms.h"
#include "zqkrnl/safe.h"
#include "zqkrnl/tasks.h"

using namespace siblings;

namespace {

constexpr uint32_t kCacheOfSettings = 0xFFFFFFFF;

struct Share {
  int32_t value = 0;

  // Takes a new share, cut to the range, and returns the one that holds.
  int32_t Update(int32_t share) {
    if (share != kPrgKeptShare) value = std::clamp(share, 0, kPrgWholeHeight);
    return value;
  }
};
InstanceTable<Share> record_shares, list_shares;

platform::Rect ClientArea() {
  platform::Rect area = {};
  platform::GetClientRect(PrgGetClientWndH(), area);
  return area;
}

platform::Rect RecordFormPlace(int32_t share) {
  platform::Rect place = ClientArea();
  share = record_shares.Current()->Update(share);
  if (!PrgIsStdWindowUseDockingB()) place.bottom = platform::MulDiv(place.bottom, share, kPrgWholeHeight);
  return place;
}

platform::Rect ListFormPlace(int32_t share) {
  platform::Rect place = ClientArea();
  place.top =
      platform::MulDiv(place.bottom, kPrgWholeHeight - list_shares.Current()->Update(share), kPrgWholeHeight);
  return place;
}

FormCreation Creation(FormKind kind, const platform::Rect& place, _GrpInstS* instance) {
  return {.parent = PrgGetClientWndH(),
          .y = place.top,
          .width = place.right,
          .height = place.bottom - place.top,
          .kind = kind,
          .instance = instance};
}

void Move(Form* form, const platform::Rect& place, uint32_t error_place) {
  // A main window that is being destroyed has taken its forms along.
  if (FormKindU(form) && PrgGetClientWndH())
    Expect(FormMoveF(form, 0, place.top, place.right, place.bottom - place.top), error_place);
}

_GrpInstS* NewInstance(const char16_t* group, _GrpInstTypeE type) {
  return GinstCreateGInstH(group, type, true, kCacheOfSettings, kCacheOfSettings);
}

_GrpInstS* ListInstanceOfMainCard(KXGrp* group) {
  _GrpInstS* root = CardInstGetRootGInstH(Program().main_card);
  _CardGrpS* child = CardGrpFindChildH(GinstGetCardGrpH(root), group);
  return child ? GinstGetChildGInstH(root, CardGrpGetIdU(child), 0, false, false) : nullptr;
}

}  // namespace

ResultCode PrgVFrmInitTaskF(uint32_t instance) { return record_shares.Make(instance); }
ResultCode PrgHFrmInitTaskF(uint32_t instance) { return list_shares.Make(instance); }

ResultCode CreateRecordForm(int32_t share) {
  _PrgInstS& program = *CurrentProgram();
  const char16_t* group = PrgGetStdVGrpNamePsz();
  if (!KXGrp::FindGrpPo(group)) KXGrp::AddGrpPo(ModFindPrivateModuleH(), group);
  _GrpInstS* instance =
      program.main_card ? CardInstGetRootGInstH(program.main_card) : NewInstance(group, kVerticalInstance);
  return FormCreateF(Creation(kStandardRecordForm, RecordFormPlace(share), instance), &program.record_form);
}

ResultCode CreateListForm(int32_t share, WindowHandle docking_parent) {
  _PrgInstS& program = *CurrentProgram();
  const char16_t* name = PrgGetStdHGrpNamePsz();
  KXGrp* group = KXGrp::FindGrpPo(name);
  if (!group) return kOutOfMemory;
  if (FldComputeAllGrpFldValSizeU(name) == 0) {
    ShowMessage(kMessageNoKey, {name});
    SafeEmergencyExitV(0);
  }
  _GrpInstS* instance =
      program.main_card ? ListInstanceOfMainCard(group) : NewInstance(name, kHorizontalInstance);
  if (!instance) return kOutOfMemory;

  FormCreation creation = Creation(kStandardListForm, ListFormPlace(share), instance);
  if (PrgIsStdWindowUseDockingB()) {
    creation.parent = docking_parent;
    creation.docking = kFormDockedList;
  }
  return FormCreateF(creation, &program.list_form);
}

void* PrgGetStdVFormHndH() { return Program().record_form; }
void* PrgGetStdHFormHndH() { return Program().list_form; }
_VsScrnS* PrgGetStdVVsHndH() { return FormScreenH(Program().record_form); }
WindowHandle PrgGetStdVWndHndH() { return FormWindowH(Program().record_form); }

int32_t PrgGetStdVFormSizeI() { return record_shares.Current() ? record_shares.Current()->value : 0; }

void PrgSetStdVFormSizeV(int32_t share) {
  if (!CurrentProgram() || share == kPrgKeptShare) return;
  list_shares.Current()->Update(kPrgWholeHeight - record_shares.Current()->Update(share));
}

void PrgResizeAllFormsV(int32_t record_share) {
  if (!CurrentProgram()) return;
  PrgSetStdVFormSizeV(record_share);
  Move(Program().record_form, RecordFormPlace(kPrgKeptShare), Place(Module::PRGVFRM, 1));
  if (!PrgIsStdWindowUseDockingB())
    Move(Program().list_form, ListFormPlace(kPrgKeptShare), Place(Module::PRGHFRM, 1));
  if (FormNeedsLayoutB(Program().record_form)) FormLayoutF(Program().record_form);
}

void PrgComputeStdFormSizeV(int32_t pixels_down) {
  platform::Rect list;
  const int32_t whole = ClientArea().bottom;
  if (whole == 0 || !platform::GetWindowRect(FormWindowH(Program().list_form, kFormFrameWindow), list))
    return;
  const int64_t height = std::clamp<int64_t>(int64_t{list.bottom} - list.top - pixels_down, 0, whole);
  const int32_t share = platform::MulDiv(static_cast<int32_t>(height), kPrgWholeHeight, whole);
  if (share != list_shares.Current()->value) PrgResizeAllFormsV(kPrgWholeHeight - share);
}

void PrgResetStdVStateV() {
  CardVSaveKeyV();
  Expect(FldGrpSetAllValChgStateF(PrgGetStdVGrpNamePsz(), false), Place(Module::PRGVFRM, 2));
  Expect(FldGrpSetAllValidFlagF(PrgGetStdVGrpNamePsz(), true), Place(Module::PRGVFRM, 3));
  if (KXGrp* group = KXGrp::FindGrpPo(PrgGetStdVGrpNamePsz())) {
    rowsets::ExpectRow(*group);
    rowsets::TakeFetchedRow(*group);
  }
}
