// The line that the fields of a group hold, as XML: one element for each field.
//
//   <F_PRICE FieldState="67">1234.5</F_PRICE>      in program form, so the same under every locale
//   <F_RATE FieldStored="...">0.13</F_RATE>        with the packed value of its row, which says more
//   <F_SENT>2019-12-25T08:30:00</F_SENT>           dates and times as XML writes them
//   <F_LOGO>00FF10</F_LOGO>                        raw data, whole
//   <F_NOTE xsi:nil="1"/>
#include "fields/definitions/group.h"
#include "fields/values/value.h"
#include "foundation/errors/internal_error.h"
#include "siblings/database.h"
#include "siblings/xml.h"
#include "zqkrnl/flddisp.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/fldspt.h"
#include "zqkrnl/maskstr.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/strcode.h"
#include "zqkrnl/strpad.h"

namespace {

using Text = std::u16string_view;

constexpr uint32_t kTextNotFreed = Place(Module::KXGrp, 42);
constexpr const char16_t *kStateAttribute = u"FieldState", *kNilAttribute = u"nil",
                         *kStoredAttribute = u"FieldStored";
constexpr uint32_t kLongestElementName = 110;

// Returns the packed value that the row holds, where the element's text alone would give another one; it is
// empty when nobody knows it. A text that is set gets the case of a name or of a mask, which a loaded one
// need not have.
std::optional<std::string> StoredValueOf(const _FldS& field) {
  if (const WholeDbValue* whole = WholeOf(field))
    return std::string(reinterpret_cast<const char*>(whole->data()), whole->size);
  const bool may_change_case = field.display_flags & kDispNameCase || field.type == kFldFormattedString;
  if (!field.stored.KeepsDbForm() || (!may_change_case && SaysAll(field))) return {};
  std::string packed = siblings::PackDbForm(field.type, field.db_value, field.db_size);
  return packed.empty() ? std::nullopt : std::optional(std::move(packed));
}

// Returns the element's text, which is empty for a screen form that is no value of its field. Returns nothing
// without memory.
std::optional<std::u16string> ContentOf(_FldS& field) {
  if (IsBlankValue(field, field.Value())) return u"";
  if (field.type == kFldRaw) {
    std::u16string digits(2 * field.value_size, 0);
    StrCnvBinToXmlHexV(field.Value().Bytes().data(), field.value_size, digits.data());
    return digits;
  }
  char16_t buffer[256];
  if (_DatePacketS packet; field.Type().db_content == Content::kPacket) {
    if (field.stored.KeepsDbForm()) {  // the screen form may lack the seconds, or the century
      memcpy(&packet, field.db_value, sizeof packet);
    } else if (FldCnvValToDatePacketF(&field, &packet) != kSuccess) {
      return u"";
    }
    DatCnvDatePacketToXmlDateV(&packet, field.type, buffer, std::size(buffer));
    return std::u16string(buffer);
  }
  char16_t* text;
  bool must_free;
  if (FldCnvTxtToPrgValF(&field, field.value, buffer, std::size(buffer), &text, &must_free) != kSuccess)
    return {};
  std::u16string content(TextOrEmpty(text));
  if (must_free) Expect(MemFreeF(text), kTextNotFreed);
  return content;
}

// ---- Writing

bool WriteElement(XmlInterface& writer, _FldS& field, const char16_t* name, bool with_state) {
  const FieldRef living(&field);
  const std::optional<std::string> stored = StoredValueOf(field);
  const std::optional<std::u16string> content = living ? ContentOf(field) : u"";
  if (!living) return true;
  if (!content || !writer.StartElemB(nullptr, name, nullptr)) return false;
  if (with_state && !writer.WriteAttrB(kStateAttribute, field.state & ~kValProposed)) return false;
  if (stored) {
    const auto size = static_cast<uint32_t>(stored->size());
    WorkText digits(2 * size);
    StrCnvBinToXmlHexV(reinterpret_cast<const uint8_t*>(stored->data()), size, digits.data());
    if (!writer.WriteAttrB(kStoredAttribute, Text(digits.data(), digits.length()))) return false;
  }
  const bool written =
      IsBlankValue(field, field.Value())
          ? writer.WriteAttrB(u"xsi", kNilAttribute, XmlInterface::kSchemaInstanceNamespace, u"1")
          : writer.WriteTextB(*content);
  return written && writer.EndElemB();
}

// ---- Reading

// Reads the elements of one line. What can't be taken is traced, and never with its text. Its field stays
// empty, and counts as unknown: no statement may write NULL there.
class LineReader {
 public:
  LineReader(const KXGrp& group, XmlInterface& reader) : reader_(reader) {
    CopyCut(group_name_, group.GetNamePsz());
  }

  // Returns the field that the current element names, or null.
  _FldS* FindField(const KXGrp& group, const char16_t* prefix, bool by_property) {
    if (!reader_.ExtractNameB(prefix, name_, std::size(name_))) {
      char16_t tag[256];
      Trace(u"Unknown tag %s found in group '%s'\n",
            {reader_.ReadNameB(tag, std::size(tag)) ? tag : u"??? too long ???", +group_name_});
      return nullptr;
    }
    _FldS* field = by_property ? group.FindFldByPropNameH(name_) : group.FindFldH(name_);
    if (!field) Trace(u"Unknown field %s found in group '%s'\n", {+name_, +group_name_});
    return field;
  }

  void ReadInto(_FldS& field) {
    const FieldRef living(&field);
    if (field.Has(kAttrOutOfLine)) FldClearValF(&field);  // the clearing of the group has passed it over
    if (IsNil() || !reader_.ReadTextB(&text_)) text_.clear();
    std::u16string stored;
    const bool has_stored = reader_.ReadAttrB(kStoredAttribute, &stored);
    if (living && (stored.empty() || !TakeStoredValue(field, stored))) {
      const bool is_known = (text_.empty() || TakeText(field)) && !(has_stored && stored.empty());
      if (living && !is_known) LoadWhole(field, {});
    }
    uint32_t state = kNoState;
    reader_.ReadAttrB(kStateAttribute, &state);
    if (living) TakeStoredState(field, state);
  }

 private:
  static void Trace(const char16_t* format, FormatArguments arguments) {
    siblings::TraceWriteV(SerializeChannel(), 1, format, arguments);
  }
  // Returns true for success, and traces a failure.
  bool Check(ResultCode result, const char16_t* attempt) const {
    if (result)
      Trace(u"Unable to %s of the field %s.%s. Code = %d\n", {attempt, +group_name_, +name_, result});
    return result == kSuccess;
  }

  bool IsNil() {
    char16_t nil[8];
    return reader_.ReadAttrB(kNilAttribute, nil, std::size(nil)) &&
           (Text(nil) == u"1" || platform::EqualNoCase(nil, u"true"));
  }

  // Takes the packed value. Returns false when somebody has given the element another text since.
  bool TakeStoredValue(_FldS& field, const std::u16string& digits) {
    std::vector<uint8_t> bytes(digits.size() / 2);
    const auto length = static_cast<uint32_t>(digits.size());
    if (StrCnvXmlHexToBinF(digits.c_str(), length, bytes.data()) != kSuccess || !LoadWhole(field, bytes))
      return false;
    const FieldRef living(&field);
    ShowDbForm(field, field.SameValue());
    const bool is_shown = ContentOf(field) == text_;
    if (!living) return true;
    // A choice that the present list lacks can't be shown.
    const bool is_meant = is_shown || (field.Type().Is(kKindChoice) && field.DbValue().Text() == text_);
    if (!is_meant) {
      PutClearedValue(field, field.NewValue());
      return false;
    }
    FldDispValF(nullptr, &field);
    if (living) AnnounceNewValue(field, kReasonCaller);
    return true;
  }

  // Gives a formatted string the element's text, which is always a db form, even where it looks like a screen
  // form.
  bool TakeFormattedString(_FldS& field) {
    const char16_t* mask = field.texts[kInputMaskText];
    WorkText shown(std::max<size_t>(text_.size(), field.value_size));
    MaskCnvFmtStrToExtF(text_.c_str(), shown.data(), mask, shown.length(), false);
    StrTrimStrRightU(shown.data());
    MaskValidFmtStrF(mask, shown.data(), nullptr);  // for the case of its letters
    return Check(FldSptSetPrgValueF(nullptr, &field, 0, shown.data(), true, kReasonCaller, true),
                 u"set the value");
  }

  // Takes the element's text. Returns false when the field can't hold all of it.
  bool TakeText(_FldS& field) {
    const char16_t* text = text_.c_str();
    if (field.type == kFldRaw) {
      const auto bytes = static_cast<uint32_t>(std::min<size_t>(text_.size() / 2, field.value_size));
      field.NewValue().Clear();
      return Check(StrCnvXmlHexToBinF(text, 2 * bytes, field.NewValue().Bytes().data()),
                   u"set the raw value") &&
             text_.size() / 2 == bytes;
    }
    if (text_.size() > kMostValueSize) return false;
    if (field.type == kFldFormattedString) return TakeFormattedString(field);
    char16_t moment[21];
    if (_DatePacketS packet; field.Type().db_content == Content::kPacket) {
      if (!Check(DatCnvXmlDateToDatePacketF(text, field.type, &packet), u"convert date/time value"))
        return false;
      DatCnvDatePacketToDateStrExV(&packet, kYearMonthDay, field.type, u"/", moment, std::size(moment));
      text = moment;
    } else if (field.type == kFldLogical) {
      text = Text(text) == u"true" ? u"1" : Text(text) == u"false" ? u"0" : text;
    }
    const FieldRef living(&field);
    const ResultCode result = FldSptSetPrgValueF(nullptr, &field, 0, text, true, kReasonCaller, false);
    // A part of a key would be another key.
    if (!Check(result, u"set the value") && living) FldClearValF(&field);
    return result == kSuccess;
  }

  XmlInterface& reader_;
  std::u16string text_;  // of the current element
  char16_t group_name_[kMostFieldName + 1], name_[kLongestElementName + 1];
};

}  // namespace

ResultCode KXGrp::SaveToXMLF(bool only_changed, bool states, bool by_property, XmlInterface* writer,
                             const _XMLPrefixS* prefixes) {
  if (!writer) return kBadParameter;
  const Text prefix = TextOrEmpty(prefixes ? prefixes->field : nullptr);
  WorkText name(prefix.size() + kMostAtomName);
  char16_t* behind_prefix = std::ranges::copy(prefix, name.data()).out;
  return WalkFields(*this, 0, [&](_FldS& field) -> ResultCode {
    if (only_changed && !FldIsValChgB(&field)) return kSuccess;
    CopyCut(behind_prefix, kMostAtomName + 1, TextOrEmpty(by_property ? field.PropertyName() : field.name));
    return WriteElement(*writer, field, name.data(), states) ? kSuccess : kOutOfMemory;
  });
}

ResultCode KXGrp::ReadFromXMLF(bool by_property, XmlInterface* reader, const _XMLPrefixS* prefixes) {
  if (!reader) return kBadParameter;
  LineReader line(*this, *reader);
  FldGrpClearAllValF(name_);
  while (IsGrpValidB(this)) {
    if (!reader->SelectElemB()) return kSuccess;
    if (_FldS* field = line.FindField(*this, prefixes ? prefixes->field : nullptr, by_property)) {
      line.ReadInto(*field);
    } else {
      reader->SkipRestB();
    }
    if (!reader->LeaveElemB()) return kSuccess;
  }
  return kBadHandle;
}
