// The XML Schema of the documents of a card, which look like this:
//
//   <Card>
//     <seqORDER CurrentLine="1">       the sequence element of a card group
//       <ORDER LineState="0">          a line element, with its fields in any order
//         <NO FieldState="3">7</NO>
//       </ORDER>
//       <seqLINE>...</seqLINE>         the children of that line, after it
//     </seqORDER>
//   </Card>
#include "fields/choices/choice_text.h"
#include "rowsets/cards/registry.h"
#include "siblings/xml.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/ginstfile.h"
#include "zqkrnl/strhtml.h"

using namespace cards;

namespace {

using Text = std::u16string_view;
using Values = std::vector<std::u16string>;

constexpr uint32_t kUnknownFieldType = Place(Module::cardgrp, 30);
// The largest size at which a whole number is described as xs:int. Above it, RestrictToValuesOf
// turns to xs:decimal without fraction digits.
constexpr uint32_t kMostDigitsOfInt = 8;

std::u16string Encoded(const std::u16string& name) {
  // The size function returns how many characters the encoding adds. When it is 0 the name is
  // returned as it stands.
  std::u16string tag(name.size() + StrGetXmlTagEncodingSizeU(name.c_str()), 0);
  if (tag.size() == name.size()) return name;
  return StrEncodeXmlTagPsz(name.c_str(), tag.data(), static_cast<uint32_t>(tag.size() + 1));
}

// Returns the values of a field's choices. Documents hold these, not the codes.
Values ChoiceValuesOf(const _FldS& field) {
  Values values;
  for (ChoiceReader reader(field.texts[kChoicesText], ChoiceRules::Current()); reader.Next();) {
    // An explicit value goes first. Without one, an alphanumeric choice is written as its code,
    // and any other as its position counted from 1, so index 2 becomes "3".
    if (!reader->value.empty()) {
      values.emplace_back(reader->value);
    } else if (field.type == kFldAlphanumericChoice) {
      values.emplace_back(reader->code);
    } else {
      const std::string number = std::to_string(reader.index() + 1);
      // The digits are plain ASCII, so each char can be widened to a char16_t by itself.
      values.emplace_back(number.begin(), number.end());
    }
  }
  return values;
}

// Tells whether a text is a whole number within 32 bits, with or without a sign.
bool IsInt(Text value) {
  const bool is_negative = value.starts_with(u'-');
  if (is_negative || value.starts_with(u'+')) value.remove_prefix(1);
  int64_t number = 0;
  for (char16_t c : value) {
    number = number * 10 + (c - u'0');
    // Subtracting the sign lets the negative side reach one further: for -2147483648 the test sees
    // 2147483647 and passes, while +2147483648 fails. As it runs after every digit, the 64-bit
    // number can't overflow.
    if (c < u'0' || c > u'9' || number - is_negative > INT32_MAX) return false;
  }
  // An empty text or a lone sign gets through the loop and is turned down here.
  return !value.empty();
}

bool IsBoolean(Text value) { return value == u"0" || value == u"1"; }

// Writes the schema depth first, straight into the XML writer. Each Open needs its Close, and
// Close(n) ends the n innermost elements, so a new Open means checking the count that closes it.
class SchemaWriter {
 public:
  SchemaWriter(XmlInterface& xml, bool class_names, const _XMLPrefixS& prefixes)
      : xml_(xml), class_names_(class_names), prefixes_(prefixes) {}

  bool Write(const XmlSubject& subject, Text target_namespace) {
    Open(u"schema");
    // With a blank namespace the three attributes are left out, and the elements belong to no
    // namespace.
    if (!TrimRight(target_namespace).empty()) {
      Attribute(u"xmlns", target_namespace);
      Attribute(u"elementFormDefault", u"qualified");
      Attribute(u"targetNamespace", target_namespace);
    }
    if (subject.card) {
      Open(u"element");
      Attribute(u"name", Encoded(CardElementName(*subject.card, class_names_, prefixes_)));
      Open(u"complexType");
      Open(u"sequence");
      DescribeSequence(subject.card_group, *subject.group);
      // Ends sequence, complexType and element of the card.
      Close(3);
    } else {
      // Without a card only the field group is described, as a list, even when a card group was
      // given. Its children don't appear.
      DescribeSequence(nullptr, *subject.group);
    }
    Close();
    // This waits until the walk is over: anything can be deleted while a report is shown.
    if (has_unknown_type_) ReportAndBreak(kBadParameter, kUnknownFieldType);
    // An unknown field type is reported but doesn't count as a failure, since the field has been
    // described as a string.
    return is_good_;
  }

 private:
  // ---- After the first failure nothing is written.

  void Open(const char16_t* name) {
    // Once is_good_ is false, the && keeps the writer from being called again. The callers can
    // therefore go on without testing each step.
    is_good_ = is_good_ && xml_.StartElemB(u"xs", name, XmlInterface::kSchemaNamespace);
  }
  void Close(uint32_t elements = 1) {
    while (elements-- > 0) is_good_ = is_good_ && xml_.EndElemB();
  }
  template <class Value>
  void Attribute(const char16_t* name, const Value& value) {
    is_good_ = is_good_ && xml_.WriteAttrB(name, value);
  }
  template <class Value>
  void Facet(const char16_t* name, const Value& value) {
    Open(name);
    Attribute(u"value", value);
    Close();
  }
  void OpenRestriction(Text base) {
    Open(u"restriction");
    Attribute(u"base", base);
  }

  // ---- Card groups. Null stands for the field group alone, as a list.

  void DescribeSequence(const _CardGrpS* card_group, const KXGrp& group) {
    const bool is_list = !card_group || card_group->settings.type == kHorizontalInstance;
    const std::u16string line_name = LineElementName(card_group, group, class_names_, prefixes_);
    Open(u"element");
    // A list can be empty and a child can be missing, so both are optional. A root that isn't a
    // list gets no minOccurs, which in XML Schema means that it must be there.
    if (card_group && (is_list || card_group->father)) {
      Attribute(u"minOccurs", 0u);  // documents leave out children that are unread or unchanged
    } else if (card_group && card_group->card->has_delayed_groups) {
      Attribute(u"maxOccurs", 2u);  // the key copy follows the root
    }
    Attribute(u"name", Encoded(kXmlSequencePrefix + line_name));
    Open(u"complexType");
    Open(u"sequence");
    // The inner sequence holds a line together with the sequences of its children. It is what
    // repeats in a list, so every line is followed by its own children and not by those of all
    // lines.
    Open(u"sequence");
    if (is_list) {
      Attribute(u"minOccurs", 0u);
      Attribute(u"maxOccurs", u"unbounded");
    }
    DescribeLine(line_name, group, is_list);
    // The test of is_good_ spares the walk through the descendants after a failure. The field
    // groups of the children can be used directly because Complete refuses a tree in which one is
    // missing.
    if (card_group && is_good_) {
      for (const _CardGrpS& child : ChildrenOf(*card_group)) DescribeSequence(&child, *child.group);
    }
    // Both sequences must be closed before the attributes, since a complexType takes its
    // attributes after its content.
    Close(2);
    for (Text name : {u"CurrentLine", u"DeletedLineCount", u"ChangedSinceReset", u"State"}) {
      Open(u"attribute");
      Attribute(u"type", u"xs:integer");
      Attribute(u"name", name);
      Attribute(u"use", u"optional");
      Close();
    }
    Close(2);
  }

  void DescribeLine(const std::u16string& name, const KXGrp& group, bool is_list) {
    Open(u"element");
    // A record whose key was edited also comes under the key of its row.
    if (!is_list) Attribute(u"maxOccurs", 2u);
    Attribute(u"name", Encoded(name));
    Open(u"complexType");
    // In xs:all the fields can come in any order, each of them once.
    Open(u"all");
    for (_FldS& field : FieldsOf(&group)) DescribeField(field);
    Close();
    Open(u"attribute");
    Attribute(u"name", u"LineState");
    Attribute(u"use", u"optional");
    Open(u"simpleType");
    OpenRestriction(u"xs:integer");
    for (Text state : {u"0", u"1", u"2", u"3"}) Facet(u"enumeration", state);
    // Ends restriction, simpleType, attribute, complexType and element, in this order.
    Close(5);
  }

  // ---- Fields

  void DescribeField(_FldS& field) {
    Open(u"element");
    Attribute(u"name", Encoded(FieldElementName(field, class_names_, prefixes_)));
    if (!FldIsValRequiredB(&field)) Attribute(u"nillable", u"true");
    Open(u"complexType");
    Open(u"simpleContent");
    // The element needs a simple value and attributes at once, hence simple content. A restriction
    // of xs:anyType must bring its own simpleType, and that is where the field's limits go.
    OpenRestriction(u"xs:anyType");
    Open(u"simpleType");
    RestrictToValuesOf(field);
    // Ends the restriction that RestrictToValuesOf left open, and its simpleType. The attributes
    // that follow belong to the outer restriction.
    Close(2);
    OptionalAttribute(u"FieldState", u"xs:int");
    OptionalAttribute(u"FieldStored", u"xs:hexBinary");
    Close(4);
  }

  void OptionalAttribute(const char16_t* name, const char16_t* type) {
    Open(u"attribute");
    Attribute(u"name", name);
    Attribute(u"use", u"optional");
    Attribute(u"type", type);
    Close(1);
  }

  // Restricts the values to those that the field takes. Like the functions below, it leaves the restriction
  // open.
  void RestrictToValuesOf(_FldS& field) {
    // The first test that fits decides, so the order counts. A field with both date and time has
    // to be caught before the test for time alone.
    const FieldType& type = field.Type();
    const uint32_t size = FldGetMaxValSizeU(&field);
    if (type.Is(kKindMasked)) {
      if (type.typing == Typing::kDecimal) return RestrictToDecimals(size, FldGetValMaxNbOfDecU(&field));
      // A size of 8 gives xs:int, and a size of 9 gives xs:decimal with 9 digits and no decimals.
      return size <= kMostDigitsOfInt ? OpenRestriction(u"xs:int") : RestrictToDecimals(size, 0);
    }
    if (type.Is(kKindDate)) {
      return type.Is(kKindTime) ? RestrictToDates(u"xs:dateTime", u"T00:00:00")
                                : RestrictToDates(u"xs:date", u"");
    }
    if (type.Is(kKindTime)) return OpenRestriction(u"xs:time");
    if (field.type == kFldLogical) {
      // Only when all choices are written as 0 or 1 can the type be xs:boolean. A single other
      // value makes it xs:int. A field without choices passes the test as well.
      const bool is_boolean = std::ranges::all_of(ChoiceValuesOf(field), IsBoolean);
      return OpenRestriction(is_boolean ? u"xs:boolean" : u"xs:int");
    }
    if (type.Is(kKindMultiple)) {
      if (type.Is(kKindDbNumber)) return OpenRestriction(u"xs:unsignedInt");
      OpenRestriction(u"xs:string");
      // The larger of the two sizes is used, so the limit never falls below either of them.
      return Facet(u"maxLength", std::max(size, FldGetDbValSizeU(&field)));
    }
    if (type.Is(kKindChoice)) return RestrictToChoices(field);
    if (!type.Is(kKindUnnamed))
      return RestrictToLengths(type.db_content == Content::kBytes ? u"xs:hexBinary" : u"xs:string", field);
    // Only noted here, because a report in the middle of the walk could let the records it runs
    // through be deleted. Write makes the report at the end.
    has_unknown_type_ = true;
    OpenRestriction(u"xs:string");
  }

  void RestrictToDecimals(uint32_t digits, uint32_t decimals) {
    OpenRestriction(u"xs:decimal");
    Facet(u"totalDigits", digits);
    Facet(u"fractionDigits", decimals);
  }

  // The first day is included and the last isn't, so dates run from 1701-01-01 to 2499-12-31.
  // `time` is added because a limit must have the form of its base type: 2500-01-01T00:00:00 for
  // xs:dateTime.
  void RestrictToDates(Text base, const std::u16string& time) {
    OpenRestriction(base);
    Facet(u"maxExclusive", u"2500-01-01" + time);
    Facet(u"minInclusive", u"1701-01-01" + time);
  }

  void RestrictToLengths(Text base, _FldS& field) {
    OpenRestriction(base);
    Facet(u"maxLength", FldGetMaxValSizeU(&field));
    // A required field needs at least one character even if its own minimum is 0, because true
    // counts as 1 in the comparison.
    Facet(u"minLength", std::max<uint32_t>(FldGetMinValSizeU(&field), FldIsValRequiredB(&field)));
  }

  void RestrictToChoices(_FldS& field) {
    const Values values = ChoiceValuesOf(field);
    // An enumeration without values would limit nothing, so the lengths are used in its place.
    if (values.empty()) return RestrictToLengths(u"xs:string", field);
    // One value that isn't a 32-bit number, say "A" or an empty text, makes the whole field a
    // string.
    const bool are_numbers = field.type == kFldNumericChoice && std::ranges::all_of(values, IsInt);
    OpenRestriction(are_numbers ? u"xs:int" : u"xs:string");
    for (Text value : values) Facet(u"enumeration", value);
  }

  XmlInterface& xml_;
  const bool class_names_;
  const _XMLPrefixS prefixes_;
  bool is_good_ = true, has_unknown_type_ = false;
};

// The subject is taken by value because Complete fills it in, and the caller's handles stay as
// they were.
ResultCode WriteSchema(XmlInterface& xml, XmlSubject subject, const char16_t* target_namespace,
                       uint32_t options, const _XMLPrefixS& given) {
  if (ResultCode result = subject.Complete()) return result;
  const auto& [card, card_group, group] = subject;
  const bool class_names = options & kDocClassNames;
  _XMLPrefixS chosen;
  // The prefixes are chosen first, then the names are tested with just those. Where all given
  // prefixes are used, this is the only test for clashes, and it comes before anything is written.
  if (SelectXmlPrefixes(card, card_group, group, options, given, chosen) != kSuccess ||
      CardDefCheckForXMLNameClashB(card, card_group, group, class_names, chosen.card, chosen.card_group,
                                   chosen.field)) {
    return kBadParameter;
  }
  SchemaWriter writer(xml, class_names, chosen);
  // The writer only tells that a step failed, and each such failure is returned as kOutOfMemory.
  return writer.Write(subject, TextOrEmpty(target_namespace)) ? kSuccess : kOutOfMemory;
}

const char16_t* EncodingOf(uint32_t options) { return options & kDocUtf16 ? u"UTF-16" : u"UTF-8"; }

}  // namespace

ResultCode CardDefCreateXMLSchemaToBufF(_CardDefS* card, _CardGrpS* card_group, KXGrp* group,
                                        const char16_t* target_namespace, uint32_t options,
                                        const char16_t* card_prefix, const char16_t* card_group_prefix,
                                        const char16_t* field_prefix, void** document, uint32_t* size) {
  // The outputs are reset before the work starts, so after a failure the caller finds size 0 and a
  // null document.
  if (size) *size = 0;
  if (!document) return kBadParameter;
  *document = nullptr;
  XmlInterface::Owner xml;
  ResultCode result = XmlInterface::CreateWriterToMemF(&xml, options & kDocIndented,
                                                       options & kDocFactoryFlag, EncodingOf(options));
  if (result != kSuccess) return result;
  result = WriteSchema(*xml, {card, card_group, group}, target_namespace, options,
                       {card_prefix, card_group_prefix, field_prefix});
  if (result != kSuccess) return result;
  *document = xml->TakeDocumentP(size);
  // The document is taken only after the whole schema was written. A null at this point counts as
  // a lack of memory.
  return *document ? kSuccess : kOutOfMemory;
}

ResultCode CardDefCreateXMLSchemaToFileF(const char16_t* path, _CardDefS* card, _CardGrpS* card_group,
                                         KXGrp* group, const char16_t* target_namespace, uint32_t options,
                                         const char16_t* card_prefix, const char16_t* card_group_prefix,
                                         const char16_t* field_prefix) {
  XmlInterface::Owner xml;
  ResultCode result = XmlInterface::CreateWriterToFileF(path, &xml, options & kDocIndented,
                                                        options & kDocFactoryFlag, EncodingOf(options));
  if (result != kSuccess) return result;
  result = WriteSchema(*xml, {card, card_group, group}, target_namespace, options,
                       {card_prefix, card_group_prefix, field_prefix});
  if (result != kSuccess) return result;
  // The schema counts as written only if finishing the document succeeds too.
  return xml->FinishB() ? kSuccess : kOutOfMemory;
}
