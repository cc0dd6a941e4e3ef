// Atoms in memory. Each stands in its module's list of its bank and type, and, unless it is removed, in the
// data instance's index of that bank and type.
#include "modules/atoms.h"

#include "foundation/instances/instance_table.h"
#include "foundation/memory/live_records.h"
#include "foundation/text/text_block.h"
#include "modules/override_index.h"
#include "siblings/scripts.h"
#include "zqkrnl/tasks.h"

namespace {

constexpr uint32_t kBadType = AtomPlace(0), kBadBank = AtomPlace(1), kOtherList = AtomPlace(2),
                   kNotUnlinked = AtomPlace(3), kNotFreed = AtomPlace(4), kScriptNotGiven = AtomPlace(5);

using AtomIndex = OverrideIndex<_AtomS, IndexOrder::kByName>;

struct AtomIndexes {
  AtomIndex of[kBankCount][kAtomTypeCount];
};

InstanceTable<AtomIndexes> indexes;

// No handle counts as live without a data instance, so code behind this check may use the index
// without asking for it again.
_AtomS* Live(_AtomS* atom) { return indexes.Current() ? LiveOrNull<_AtomS>(atom) : nullptr; }

bool IsList(uint32_t bank, uint32_t type) { return bank < kBankCount && type < kAtomTypeCount; }

// Returns null without a data instance, and for a bad bank or type.
AtomIndex* IndexOf(uint32_t bank, uint32_t type) {
  AtomIndexes* all = indexes.Current();
  return all && IsList(bank, type) ? &all->of[bank][type] : nullptr;
}

// Unlike the look-up above, this one checks nothing: the atom must have passed Live, or been made
// after the checks of CreateAtom.
AtomIndex& IndexOf(const _AtomS& atom) { return indexes.Current()->of[atom.bank][atom.type]; }
ModuleAtoms& ListOf(const _AtomS& atom) { return atom.module->atoms[atom.bank][atom.type]; }

_AtomS* FindEffective(const char16_t* name, uint32_t bank, uint32_t type) {
  const AtomIndex* index = IndexOf(bank, type);
  if (!index || !name) return nullptr;
  if (_AtomS* atom = index->Find(name)) return atom;
  // Allocate cuts names to kMostAtomName, so a longer name is tried again at that length. If
  // nothing was cut off, the second try would only repeat the first and is left out.
  const std::u16string_view cut = NameOf(name, kMostAtomName);
  return name[cut.size()] ? index->Find(std::u16string(cut).c_str()) : nullptr;
}

// Finds an atom of the module, whether it is removed or not.
_AtomS* FindInModule(_ModuleS& module, const char16_t* name, uint32_t bank, uint32_t type) {
  // The index does not hold removed atoms, so the module's list is searched for them, and only
  // when the counter says that there are some. The name must be in upper case already, as stored
  // names are compared exactly. Bank and type must be valid.
  if (_AtomS* atom = IndexOf(bank, type)->Find(name, &module)) return atom;
  const ModuleAtoms& atoms = module.atoms[bank][type];
  auto* atom = static_cast<_AtomS*>(atoms.removed > 0 ? atoms.list.head : nullptr);
  while (atom && platform::wcscmp(atom->name, name) != 0) atom = atom->next_in_module;
  return atom;
}

_AtomS* SkipRemoved(_AtomS* atom, bool removed_too) {
  while (atom && atom->removed && !removed_too) atom = atom->next_in_module;
  return atom;
}

// ---- What the script module has to know

// Tells the script module that `effective`, or nothing for null, now has the name of `atom`.
void PublishScript(const _AtomS& atom, const _AtomS* effective) {
  if (atom.bank != 0 || atom.type < kAtomScript) return;
  Expect(siblings::SptSetSourceF(static_cast<siblings::ScriptKind>(atom.type), atom.name,
                                 effective ? effective->text : nullptr,
                                 effective && IsKernelModule(*effective->module)),
         kScriptNotGiven);
}

void ForgetCompiledScript(const _AtomS& atom) {
  if (atom.type == kAtomScript) siblings::SptDelSptF(atom.name);
  if (atom.type == kAtomMetaScript) siblings::SptDelMetaSptF(atom.name);
}

// ---- Coming and going

ResultCode EnterIndex(_AtomS& atom, AtomSource source) {
  const auto [result, is_effective] = IndexOf(atom).Link(&atom);
  // Covers a failed link as well as a successful one behind an atom that hides this one; in the
  // second case the script module keeps the source it has.
  if (!is_effective) return result;
  if (atom.shadowed && source == AtomSource::kCaller) ForgetCompiledScript(atom);
  PublishScript(atom, &atom);
  return kSuccess;
}

// Takes the atom out of the index and hands its name to the promoted atom, if any. The compiled
// script goes too, since the text it stands for no longer counts. The atom's name is still needed
// here, so this comes before Free.
void LeaveIndex(_AtomS& atom) {
  const auto [result, was_effective, promoted] = IndexOf(atom).Unlink(&atom);
  Expect(result, kNotUnlinked);
  if (!was_effective) return;
  PublishScript(atom, promoted);
  ForgetCompiledScript(atom);
}

// Returns the text that lies in the atom's own block, after its names.
const char16_t* FirstText(const _AtomS& atom) {
  // With the names AB and Ab, each followed by its end mark, the text starts at unit 6.
  return atom.name_as_written + platform::wcslen(atom.name_as_written) + 1;
}

void FreeText(const _AtomS& atom, const char16_t* text) {
  // The first text goes with the atom's own block and must not be freed by itself.
  if (text != FirstText(atom)) Expect(MemFreeF(const_cast<char16_t*>(text)), kNotFreed);
}

void Free(_AtomS& atom) {
  // Both pointers may name one block, which must be freed once.
  if (atom.text != atom.saved_text) FreeText(atom, atom.text);
  FreeText(atom, atom.saved_text);
  atom.tag = kDeadTag;
  Expect(MemFreeF(&atom), kNotFreed);
}

// A removed atom has left the index already, so only the counter changes. Leaving the index and
// the list needs the atom's name and links, so Free comes last. Names and texts handed out earlier
// die with the atom.
void Delete(_AtomS& atom) {
  if (atom.removed) {
    --ListOf(atom).removed;
  } else {
    LeaveIndex(atom);
  }
  ListRemoveItemV(&ListOf(atom).list, &atom);
  Free(atom);
}

// Makes an atom, which is in no list yet. Returns null without memory.
_AtomS* Allocate(_ModuleS* module, const NewAtom& wanted) {
  const std::u16string_view name = TrimRight(wanted.name.substr(0, kMostAtomName));
  const std::u16string_view written = TrimRight(wanted.name_as_written.substr(0, kMostAtomName));
  // The 3 is for the end marks. The name MAX with no written form and the text 10 takes 2 + 3 + 3
  // + 3 = 11 units.
  const size_t units = wanted.text.size() + name.size() + (written.empty() ? name : written).size() + 3;
  // The end marks and the fields that are not set below, such as `removed` and `shadowed`, are
  // never written here: the code counts on MemAllocP to give zeroed memory.
  auto* atom = static_cast<_AtomS*>(MemAllocP(sizeof(_AtomS) + units * sizeof(char16_t)));
  if (!atom) return nullptr;

  // The name comes first: look-ups read it together with the record.
  auto* upper = reinterpret_cast<char16_t*>(atom + 1);
  char16_t* as_written = std::ranges::transform(name, upper, platform::towupper).out + 1;
  char16_t* text = 1 + (written.empty() ? std::ranges::transform(name, as_written, platform::towlower).out
                                        : std::ranges::copy(written, as_written).out);
  std::ranges::copy(wanted.text, text);
  atom->tag = _AtomS::kTag;
  atom->bank = static_cast<uint8_t>(wanted.bank);
  atom->type = static_cast<uint8_t>(wanted.type);
  atom->language = wanted.language;
  atom->name = upper;
  atom->name_as_written = as_written;
  atom->text = atom->saved_text = text;
  atom->module = module;
  return atom;
}

bool ReportBadList(uint32_t bank, uint32_t type) {
  if (bank < kBankCount || type < kAtomTypeCount) return false;
  ReportAndBreak(kBadBank, u"String type=%u Bank = %u", {type, bank});
  return true;
}

// Checks a handle whose caller also says in which list the atom stands.
ResultCode CheckPlace(_AtomS* atom, uint32_t bank, uint32_t type) {
  if (ReportBadList(bank, type)) return kBadParameter;
  if (!Live(atom)) return kBadHandle;
  return atom->bank == bank && atom->type == type ? kSuccess : ReportMissing(kOtherList, kBadParameter);
}

}  // namespace

// Must run for a data instance before atoms can be made in it; until then CreateAtom returns
// kBadHandle.
ResultCode AtomInitTaskF(uint32_t instance) { return indexes.Make(instance); }

void AtomInitModListV(_ListHeaderS* list) {
  // The module's list runs through its own pair of links, as `next` and `previous` belong to the
  // index.
  ListInitHeaderV(list, offsetof(_AtomS, next_in_module), offsetof(_AtomS, previous_in_module),
                  NameComesFirst<_AtomS>);
}

_ListHeaderS* ModuleAtoms::InOrder() {
  // Sorts only when an atom was added out of order. If the sort fails, the flag stays set, the
  // list is returned as it stands and the next call tries again.
  if (unsorted) unsorted = ListSortF(&list, CompareByName<_AtomS>, nullptr) != kSuccess;
  return &list;
}

// Returns whether this is a type of atoms. Any other is reported.
static bool IsAtomType(uint32_t type) {
  if (type >= kAtomTypeCount) ReportAndBreak(kBadType, u"String type=%u", {type});
  return type < kAtomTypeCount;
}

ResultCode CreateAtom(_ModuleS* module, const NewAtom& wanted, AtomSource source, _AtomS** made) {
  if (!IsList(wanted.bank, wanted.type)) {
    ReportAndBreak(kBadType, u"String type=%u", {wanted.type});
    return kBadParameter;
  }
  if (!indexes.Current() || !ModIsHndValidB(module)) return kBadHandle;
  // The new atom is made first: its texts may be those of the one that it replaces.
  _AtomS* atom = Allocate(module, wanted);
  if (!atom) return kOutOfMemory;
  _AtomS* old =
      source == AtomSource::kFile ? nullptr : FindInModule(*module, atom->name, atom->bank, atom->type);
  // In bank 0 a name that the module already has, removed or not, is refused. In another bank the
  // new atom replaces the old one.
  if (old && atom->bank != 0) Delete(*old);
  if (ResultCode result = old && atom->bank == 0 ? kAlreadyExists : EnterIndex(*atom, source)) {
    Free(*atom);
    return result;
  }
  ModuleAtoms& atoms = ListOf(*atom);
  // Comparing with the tail alone is enough while the list is in order: after A and C, a D changes
  // nothing, but a B sets the flag and InOrder sorts later.
  if (!atoms.unsorted && atoms.list.tail) atoms.unsorted = NameComesFirst<_AtomS>(atom, atoms.list.tail);
  ListAppendItemV(&atoms.list, atom);
  if (made) *made = atom;
  return kSuccess;
}

// ---- Effective atoms

ResultCode AtomGetTxtF(const char16_t* name, uint32_t bank, const char16_t** text, uint32_t type) {
  if (!IsAtomType(type)) return kBadParameter;
  const _AtomS* atom = FindEffective(name, bank, type);
  if (!atom) return kNotFound;
  // The text stays the atom's. It may be freed when the atom gets another text or is deleted, so
  // callers must not keep the pointer beyond that.
  if (text) *text = atom->text;
  return kSuccess;
}

ResultCode AtomGetSqlCmdF(const char16_t* name, const char16_t** text) {
  return AtomGetTxtF(name, 0, text, kAtomSqlCommand);
}

ResultCode AtomGetGTxtF(const char16_t* name, const char16_t** text) {
  return AtomGetTxtF(name, 0, text, kAtomGlobalText);
}

_AtomS* AtomFindAtomH(const char16_t* name, uint32_t bank, uint32_t type) {
  return IsAtomType(type) ? FindEffective(name, bank, type) : nullptr;
}

_AtomS* AtomGetFirstAtomH(uint32_t bank, uint32_t type) {
  AtomIndex* index = IndexOf(bank, type);
  return index ? index->First() : nullptr;
}

_AtomS* AtomGetFirstAtomExP(uint32_t bank, uint32_t type) { return AtomGetFirstAtomH(bank, type); }
_AtomS* AtomGetNextAtomH(_AtomS* atom) { return Live(atom) ? IndexOf(*atom).Next(atom) : nullptr; }
_AtomS* AtomGetNextAtomExP(_AtomS* atom) { return AtomGetNextAtomH(atom); }

_AtomS* AtomHndGetNextH(_AtomS* atom, uint32_t bank, uint32_t type) {
  if (!IsList(bank, type)) return atom;
  return atom ? AtomGetNextAtomH(atom) : AtomGetFirstAtomH(bank, type);
}

char16_t* AtomGetNameListPsz(uint32_t bank, uint32_t type) {
  // Gives for example A,B for two atoms, and an empty text for none. The result is a new block
  // that belongs to the caller.
  std::u16string names;
  for (const _AtomS* atom = AtomGetFirstAtomH(bank, type); atom; atom = atom->next) {
    names += atom->name;
    if (atom->next) names += u',';
  }
  return NewText(names);
}

// ---- The atoms of one module

_AtomS* AtomModFindAtomH(_ModuleS* module, const char16_t* name, uint32_t bank, uint32_t type) {
  if (!IsList(bank, type)) ReportAndBreak(kBadBank, u"String type=%u, Bank = %u", {type, bank});
  // The index gives the atom on top, and the chain of shadowed ones leads to that of the module.
  // Removed atoms are not on it.
  _AtomS* atom = FindEffective(name, bank, type);
  while (atom && atom->module != module) atom = atom->shadowed;
  return atom;
}

_AtomS* AtomModFindFirstAtomExH(_ModuleS* module, uint32_t bank, uint32_t type, bool removed_too) {
  const _ListHeaderS* list = ModGetAtomListPt(module, bank, type);
  return list ? SkipRemoved(static_cast<_AtomS*>(list->head), removed_too) : nullptr;
}

_AtomS* AtomModFindNextAtomExH(_AtomS* atom, bool removed_too) {
  if (!Live(atom)) return nullptr;
  // An atom added during the walk may have left the list unsorted. Sorting comes before the link
  // is read, so that the walk follows the new order.
  ListOf(*atom).InOrder();
  return SkipRemoved(atom->next_in_module, removed_too);
}

_AtomS* AtomModFindFirstAtomH(_ModuleS* module, uint32_t bank, uint32_t type) {
  return AtomModFindFirstAtomExH(module, bank, type, false);
}

_AtomS* AtomModFindNextAtomH(_AtomS* atom) { return AtomModFindNextAtomExH(atom, false); }
_AtomS* AtomModFindNextSiblingAtomH(_AtomS* atom) { return Live(atom) ? atom->shadowed : nullptr; }

// ---- One atom

_AtomS* AtomValidHndH(_AtomS* atom) { return Live(atom); }
const char16_t* AtomHndGetNamePsz(_AtomS* atom) { return Live(atom) ? atom->name : nullptr; }
const char16_t* AtomHndGetNameCasePsz(_AtomS* atom) { return Live(atom) ? atom->name_as_written : nullptr; }
const char16_t* AtomHndGetTxtPsz(_AtomS* atom) { return Live(atom) ? atom->text : nullptr; }
uint32_t AtomHndGetLangU(_AtomS* atom) { return Live(atom) ? atom->language : 0; }
_ModuleS* AtomHndGetModuleH(_AtomS* atom) { return Live(atom) ? atom->module : nullptr; }
uint32_t AtomHndGetVcsModCodeU(_AtomS* atom) { return Live(atom) ? atom->log_code : 0; }

ResultCode AtomHndSetVcsModCodeF(_AtomS* atom, uint32_t code) {
  if (!Live(atom)) return kBadHandle;
  atom->log_code = code;
  return kSuccess;
}

// With `copy` false the atom takes over the block itself and frees it later with MemFreeF, so it
// must be a kernel block that the caller gives up.
ResultCode AtomHndSetTxtF(_AtomS* atom, const char16_t* text, bool copy) {
  if (!Live(atom)) return kBadHandle;
  if (!text) return kBadParameter;
  if (copy) text = NewText(TextOrEmpty(text));
  if (!text) return kOutOfMemory;
  const char16_t* old = std::exchange(atom->text, text);
  // The saved text is kept until AtomHndNotifySavedF. From saved S, setting T1 and then T2 frees
  // T1 and leaves S and T2.
  if (old != atom->saved_text && old != text) FreeText(*atom, old);
  if (IndexOf(*atom).IsEffective(atom)) PublishScript(*atom, atom);
  return kSuccess;
}

ResultCode AtomHndNotifySavedF(_AtomS* atom) {
  if (!Live(atom)) return kBadHandle;
  if (atom->saved_text != atom->text) FreeText(*atom, std::exchange(atom->saved_text, atom->text));
  return kSuccess;
}

// ---- Making and deleting

ResultCode AtomAddAtomF(_ModuleS* module, const char16_t* name, uint32_t flags, const char16_t* text,
                        uint32_t type, uint32_t language) {
  if (!name || !text) return kBadParameter;
  // Only the lowest bit of `flags` is used, as the bank: 0 or 1. The name serves for both forms,
  // one of which Allocate turns into upper case.
  return CreateAtom(module, {name, name, text, flags & 1, type, language}, AtomSource::kCaller);
}

ResultCode AtomModCloneAllAtomF(_ModuleS* source, uint32_t source_bank, _ModuleS* target,
                                uint32_t target_bank) {
  if (!ModIsHndValidB(source)) return kBadHandle;
  if (source_bank >= kBankCount) return kBadParameter;
  for (uint32_t type = 0; type < kAtomTypeCount; ++type) {
    // Within one list each copy replaces its original, so they are gathered first.
    std::vector<const _AtomS*> originals;
    for (_AtomS* atom = AtomModFindFirstAtomH(source, source_bank, type); atom;
         atom = AtomModFindNextAtomH(atom))
      originals.push_back(atom);
    for (const _AtomS* atom : originals) {
      const NewAtom copy = {atom->name, atom->name_as_written, atom->text, target_bank, type, atom->language};
      if (ResultCode result = CreateAtom(target, copy, AtomSource::kCaller)) return result;
    }
  }
  return kSuccess;
}

ResultCode AtomHndDelAtomF(_AtomS* atom, uint32_t bank, uint32_t type) {
  if (ResultCode result = CheckPlace(atom, bank, type)) return result;
  Delete(*atom);
  return kSuccess;
}

ResultCode AtomHndRemoveAtomFromListF(_AtomS* atom, uint32_t bank, uint32_t type) {
  if (ResultCode result = CheckPlace(atom, bank, type)) return result;
  if (atom->removed) return kBadParameter;
  // The atom stays in the module's list and its handle stays good, so that it can be put back or
  // dealt with after the check-in.
  LeaveIndex(*atom);
  atom->removed = true;
  ++ListOf(*atom).removed;
  return kSuccess;
}

ResultCode AtomHndAddAtomToListF(_AtomS* atom, uint32_t bank, uint32_t type) {
  if (ResultCode result = CheckPlace(atom, bank, type)) return result;
  if (!atom->removed) return kBadParameter;
  if (IndexOf(*atom).Find(atom->name, atom->module)) return kAlreadyExists;
  // The flag and the counter change only after the index has taken the atom, so a failure leaves
  // it removed.
  if (ResultCode result = EnterIndex(*atom, AtomSource::kCaller)) return result;
  atom->removed = false;
  --ListOf(*atom).removed;
  return kSuccess;
}

ResultCode AtomDelAtomF(const char16_t* name, uint32_t bank, uint32_t type) {
  if (ReportBadList(bank, type)) return kBadParameter;
  _AtomS* atom = FindEffective(name, bank, type);
  if (!atom) return kNotFound;
  Delete(*atom);
  return kSuccess;
}

ResultCode AtomDelAllAtomOfTypeF(uint32_t type, uint32_t bank) {
  if (!IsAtomType(type) || bank >= kBankCount) return kBadParameter;
  // An atom that a deleted one has shadowed takes its place, which the walk has left already.
  for (_AtomS* atom = AtomGetFirstAtomH(bank, type); atom;) Delete(*std::exchange(atom, atom->next));
  return kNotFound;
}

void AtomCleanUpV(uint32_t bank) {
  for (uint32_t type = 0; type < kAtomTypeCount; ++type) AtomDelAllAtomOfTypeF(type, bank);
}

void AtomModCleanUpAfterCheckInV(_ModuleS* module) {
  for (uint32_t type = kAtomSqlCommand; type <= kAtomScript; ++type) {
    for (_AtomS* next = AtomModFindFirstAtomExH(module, 0, type, true); next;) {
      // The successor is read before the atom may go. Removed atoms are part of the walk: those
      // with the code kAtomRemoved are deleted for good, while others only have their code reset.
      _AtomS& atom = *std::exchange(next, next->next_in_module);
      if (std::exchange(atom.log_code, kAtomUntouched) == kAtomRemoved) Delete(atom);
    }
  }
}
