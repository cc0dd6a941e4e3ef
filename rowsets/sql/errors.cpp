// Failures of reads and writes, as the error list and the user get them.
#include "rowsets/sql/errors.h"

#include "fields/definitions/group.h"
#include "foundation/errors/messages.h"
#include "rowsets/cards/card.h"
#include "rowsets/instances/instance.h"
#include "siblings/database.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldvalid.h"
#include "zqkrnl/kxerror.h"
#include "zqkrnl/prg.h"

namespace rowsets {

namespace {

constexpr uint32_t kErrorTextSize = 256;

// Returns the atom of the application's message for a code, or null.
const char16_t* AtomOf(ResultCode code) {
  switch (code) {
    case kOutOfMemory:
      return u"$OOM";
    case kInvalidValue:
      return u"$IAN";
    case kAlreadyExists:
      return u"$RAD";
    case kReferentialIntegrity:
      return u"$REF";
    default:
      return nullptr;
  }
}

_CardDefS* CardOf(const ErrorSource& source) {
  return CardInstGetCardDefH(GinstGetCardInstH(source.instance));
}
KXGrp* GroupOf(const ErrorSource& source) {
  return source.group ? source.group : GinstGetGrpH(source.instance);
}

std::u16string TextOf(ResultCode code, const char16_t* atom) {
  const char16_t* text = nullptr;
  if (ErrGetTxtF(atom, &text) == kSuccess && text && *text) return text;
  char16_t standard[kErrorTextSize] = {};
  ErrGetErrTextFromErrCodeF(code, standard, kErrorTextSize);
  return standard;
}

bool HoldsWord(std::u16string_view text, std::u16string_view word) {
  const auto is_part = [](char16_t c) { return platform::iswalnum(c) || c == u'_'; };
  while (!text.empty()) {
    const auto start = std::ranges::find_if(text, is_part);
    const auto end = std::find_if_not(start, text.end(), is_part);
    if (start != end && platform::EqualNoCase({start, end}, word)) return true;
    text = {end, text.end()};
  }
  return false;
}

std::u16string_view ColumnOf(_FldS& field) {
  const char16_t* column = nullptr;
  FldGetAttachedColPhysNameF(&field, &column);
  return NameOf(column);
}

// Returns the prompts of the fields whose columns the database has refused, or the names of other columns.
// Returns nothing for a key that is there already, which needs no name.
std::u16string RefusedFields(const ErrorSource& source, ResultCode code) {
  const std::u16string names = siblings::NamesInRefusal(source.cursor, code);
  if (names.empty()) return {};
  std::u16string prompts;
  bool is_key = true;
  for (_FldS* field : FieldsNamedIn(names, GroupOf(source))) {
    const std::u16string_view prompt = TrimRight(field->Text(kPromptText));
    (prompts += prompts.empty() ? u"" : u", ") += prompt.empty() ? ColumnOf(*field) : prompt;
    is_key &= field->Has(kAttrKey);
  }
  if (code == kAlreadyExists && is_key && !prompts.empty()) return {};
  return prompts.empty() ? names : prompts;
}

// Returns the message for a code with the names of what was refused, or nothing where the database names
// nothing.
std::u16string TextWithNames(const ErrorSource& source, ResultCode code, const char16_t* atom) {
  constexpr TwoLanguages kColon = {u" : ", u": "};
  const std::u16string names = RefusedFields(source, code);
  if (names.empty()) return {};
  std::u16string text = TextOf(code, atom);
  if (text.ends_with(u'.')) text.pop_back();
  return text + kColon.Now() + names + u".";
}

// Shows what a handler has entered in the error list about the card or the group, or about anything when
// there is neither.
void ShowEntryOfHandler(const ErrorSource& source) {
  const void *card = CardOf(source), *group = GroupOf(source);
  const KXErrors* errors = PrgGetErrorListH();
  for (uint32_t i = 0; errors && i < errors->CountU(); ++i) {
    const KXError* error = errors->GetErrorH(i);
    const void* object = error->GetObjP();
    if ((card || group) && !(object && (object == card || object == group))) continue;
    ErrDispVAErrV(u"%s", nullptr, kIconExclamation, error->GetMsgStr().c_str());
    return;
  }
}

// Returns "Name (CONTACT): why" for the first value in the line that a check refuses, among those that a form
// may show or among the others. A number that the database gives is empty until then.
std::u16string FirstInvalidValue(_GrpInstS* instance, bool hidden) {
  constexpr uint32_t kWithoutEvents = kCheckQuietly | kCheckNoCharacterEvent;
  if (!IsInstance(instance)) return {};
  for (_FldS& field : FieldsOf(instance->group)) {
    if (field.Type().ValueContent() != Content::kText || field.Has(kAttrHidden) != hidden ||
        (field.Has(kAttrAutoIncrement) && FldIsValNullB(&field)))
      continue;
    std::u16string text(field.value, field.value_size);
    const bool lacks_key = field.Has(kAttrKey) && FldIsValNullB(&field);
    const ResultCode code =
        lacks_key ? kValueRequired : FldCheckValF(nullptr, nullptr, &field, text.data(), kWithoutEvents);
    const char16_t* reason = code ? ErrFindFldAnsTxtPsz(code, &field) : nullptr;
    if (!reason) continue;
    const std::u16string_view prompt = platform::TrimRight(field.Text(kPromptText));
    const std::u16string name(prompt.empty() ? std::u16string_view(field.name) : prompt);
    return u"\r\r" + name + u" (" + instance->GroupName() + u"): " + reason;
  }
  return {};
}

// Shows a failure for which the application has a message. `named` is what the database says of it, or empty.
// A check of a value that the user sees says more.
void ShowWordedFailure(const char16_t* atom, ResultCode code, _GrpInstS* instance,
                       const std::u16string& named) {
  std::u16string place = code == kInvalidValue ? FirstInvalidValue(instance, false) : u"";
  if (code == kInvalidValue && place.empty() && named.empty()) place = FirstInvalidValue(instance, true);
  if (place.empty() && !named.empty()) {
    if (PrgTriggerEventUl(kEventErrorMessage, atom, nullptr) != kProgrammerRefused)
      ShowText(u"%s", nullptr, kIconExclamation, {named.c_str()});
  } else if (const char16_t* text = FindAtomMessage(atom)) {
    ShowText(u"%s%s", nullptr, kIconExclamation, {text, place.c_str()});
  }
}

}  // namespace

bool IsWorded(ResultCode code) { return AtomOf(code) && code != kOutOfMemory; }

std::vector<_FldS*> FieldsNamedIn(std::u16string_view names, const KXGrp* group) {
  std::vector<_FldS*> fields;
  for (_FldS& field : FieldsOf(group)) {
    if (!field.Has(kAttrNotInMainTable) && HoldsWord(names, ColumnOf(field))) fields.push_back(&field);
  }
  return fields;
}

void AddDbError(const ErrorSource& source, ResultCode code, const char16_t* message) {
  _CardDefS* card = CardOf(source);
  PrgAddErrorH(true, static_cast<int32_t>(code), kLevelError, message, u"",
               card ? kObjectCardDefinition : kObjectGroup,
               card ? static_cast<void*>(card) : GroupOf(source));
}

ResultCode AddConnectionError(const ErrorSource& source, ResultCode code) {
  char16_t text[kErrorTextSize] = {};
  DbConnErrTxtV(source.connection, text);
  AddDbError(source, code, text);
  return code;
}

void ReportMissingRow(_GrpInstS* instance, bool show) {
  constexpr TwoLanguages kRowIsGone = {
      u"Rien n'est enregistré : la fiche ou une de ses lignes est introuvable, quelqu'un l'a peut-être "
      u"supprimée. Relisez la fiche, et refaites vos modifications.",
      u"Nothing is saved: the record or one of its lines is not found any more, somebody may have deleted "
      u"it. Read the record again, and make your changes anew."};
  if (OwnReportOfMissingRows::IsWanted()) return;
  AddDbError({.instance = instance}, kBadRecord, kRowIsGone.Now());
  if (show) ShowText(kRowIsGone.Now(), nullptr, kIconExclamation, {});
}

ResultCode ReportSqlError(const ErrorSource& source, ResultCode code, bool show) {
  const char16_t* atom = AtomOf(code);
  const bool is_worded = code == kProgrammerRefused || IsWorded(code);
  const bool may_be_named = code == kInvalidValue || code == kAlreadyExists;
  const std::u16string named = may_be_named ? TextWithNames(source, code, atom) : u"";
  if (atom) {
    AddDbError(source, code, (named.empty() ? TextOf(code, atom) : named).c_str());
  } else if (code != kProgrammerRefused && source.connection) {
    AddConnectionError(source, code);
  }
  if (!show) return is_worded ? kSuccess : code;

  if (code == kProgrammerRefused) {
    ShowEntryOfHandler(source);
  } else if (is_worded) {
    ShowWordedFailure(atom, code, source.instance, named);
  } else if (source.cursor) {
    DbReportV(source.cursor, code, kReportAlways);
  }
  return is_worded ? kSuccess : code;
}

}  // namespace rowsets
