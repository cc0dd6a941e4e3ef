// The XML form of documents. The details of a line stand after its element, not inside it:
//
//   <Order>                                            only in the document of a card
//     <seqORD ChangedSinceReset="0" State="1">
//       <ORD><NO>7</NO></ORD>
//       <seqLINE CurrentLine="1" DeletedLineCount="1" ChangedSinceReset="1" State="1">
//         <LINE LineState="0"><NO FieldState="71">1</NO></LINE>
//         <LINE LineState="3">...</LINE>               the deleted-line list comes last
//       </seqLINE>
//     </seqORD>
//     <seqORD>...</seqORD>                             the key copy, where the card has one
//   </Order>
//
// A reader needs none of the attributes.
#include "siblings/xml.h"

#include <unordered_map>

#include "rowsets/documents/documents.h"
#include "rowsets/sql/statements.h"
#include "siblings/forms.h"
#include "zqkrnl/fldcnv.h"
#include "zqkrnl/fldvalid.h"

using namespace rowsets;

namespace documents {

namespace {

constexpr uint32_t kUnknownLineState = Place(Module::ginstser, 20);
constexpr const char16_t *kCurrentLineAttribute = u"CurrentLine", *kDeletedAttribute = u"DeletedLineCount",
                         *kChangedAttribute = u"ChangedSinceReset", *kStateAttribute = u"State",
                         *kLineStateAttribute = u"LineState", *kSignatureAttribute = u"Signature";

// The names of the elements of one document.
class Names {
 public:
  struct Pair {
    std::u16string line, sequence;
  };

  Names(const Document& document, const Settings& settings)
      : by_class_(settings.Has(kDocClassNames)), prefixes_(settings.prefixes) {
    if (!document.card) return;
    card_ = cards::CardElementName(*document.card->definition, by_class_, prefixes_);
    card_groupless_ = document.card->definition->root;
  }

  const std::u16string& OfCard() const { return card_; }
  const Pair& Of(const _CardGrpS* card_group, const KXGrp& group) {
    const auto [entry, is_new] = pairs_.try_emplace(card_group);
    if (is_new) {
      entry->second.line = cards::LineElementName(card_group, group, by_class_, prefixes_);
      entry->second.sequence = cards::kXmlSequencePrefix + entry->second.line;
    }
    return entry->second;
  }
  const Pair& Of(const _GrpInstS& instance) {
    return Of(instance.card_group ? instance.card_group : card_groupless_, *instance.group);
  }

 private:
  bool by_class_;
  _XMLPrefixS prefixes_;
  std::u16string card_;
  // An instance without a card group gets the names of this one. Such an instance is the key copy, which is
  // named like the root.
  const _CardGrpS* card_groupless_ = nullptr;
  std::unordered_map<const _CardGrpS*, Pair> pairs_;
};

// ---- Writing

ResultCode Written(bool succeeded) { return succeeded ? kSuccess : kOutOfMemory; }

class XmlWriter : public Writer {
 public:
  XmlWriter(const Document& document, XmlInterface& xml, const Settings& settings)
      : Writer(settings), xml_(xml), names_(document, settings) {}

  ResultCode WriteLineDocument(_GrpInstS& instance) {
    ResultCode result = Written(Start(names_.Of(instance).sequence));
    if (!result) result = WriteCurrentLine(instance);
    return result ? result : EndInstance();
  }

  ResultCode WriteInstanceDocument(_GrpInstS& instance) {
    return WriteInstance(instance, settings_.with_children, settings_.only_modified);
  }

  ResultCode WriteCard(_CardInstS& card) {
    const InstanceRef key_copy(card.key_copy);
    ResultCode result = Written(Start(names_.OfCard(), true));
    if (!result && card.root) result = WriteInstance(*card.root, true, settings_.only_modified);
    if (!result && key_copy) result = WriteInstance(*key_copy.Get(), false, false);
    return result ? result : Written(xml_.EndElemB());
  }

 private:
  // Begins an element. The outermost one declares the namespace, which the others inherit.
  bool Start(const std::u16string& name, bool declares_xsi = false) {
    const bool has_space =
        !std::exchange(has_begun_, true) && !TrimRight(TextOrEmpty(settings_.name_space)).empty();
    if (!xml_.StartElemB(nullptr, name.c_str(), has_space ? settings_.name_space : nullptr)) return false;
    return !(has_space || declares_xsi) ||
           xml_.DeclarePrefixB(u"xsi", XmlInterface::kSchemaInstanceNamespace);
  }

  ResultCode BeginInstance(_GrpInstS& instance, const InstanceHeader& header) override {
    bool written = Start(names_.Of(instance).sequence);
    if (!written || !settings_.Has(kDocInstanceState)) return Written(written);
    if (instance.IsHorizontal()) {
      const bool leaves_deleted_out = instance.HasDeletedList() && !settings_.Has(kDocLineStates);
      written = xml_.WriteAttrB(kCurrentLineAttribute, header.current_line) &&
                xml_.WriteAttrB(kDeletedAttribute, leaves_deleted_out ? 0 : header.deleted_lines);
    }
    return Written(written && xml_.WriteAttrB(kChangedAttribute, header.changed_since_reset) &&
                   xml_.WriteAttrB(kStateAttribute, header.state_word));
  }

  ResultCode WriteValues(_GrpInstS& instance, uint32_t state, bool) override {
    const bool is_list = instance.IsHorizontal();
    if (!Start(names_.Of(instance).line)) return kOutOfMemory;
    if (is_list && settings_.Has(kDocLineStates) && !xml_.WriteAttrB(kLineStateAttribute, state))
      return kOutOfMemory;
    const ResultCode result = instance.group->SaveToXMLF(
        false, settings_.Has(kDocValueStates), settings_.Has(kDocClassNames), &xml_, &settings_.prefixes);
    return result ? result : Written(xml_.EndElemB());
  }

  ResultCode WriteValuesOfRow(_GrpInstS& record) override {
    return WriteValues(record, kLineUnchanged, false);
  }

  ResultCode BeginChild(bool) override { return kSuccess; }

  // Writes nothing when states are not wanted: without theirs, deleted lines would come back as new ones.
  ResultCode WriteDeletedLines(_GrpInstS& list) override {
    if (!settings_.Has(kDocLineStates)) return kSuccess;
    const InstanceRef living(list);
    const SuppressedLineEvents no_line_changes(list);
    ResultCode result = kSuccess;
    for (uint32_t entry = CountDeletedRows(list) + 1; !result && entry <= list.deleted_lines; ++entry) {
      result = GinstReadDelLineF(&list, entry, nullptr);
      if (!result) result = Reselect(living);
      if (!result) result = WriteValues(list, kLineDeleted, false);
      if (!result) result = Reselect(living);
    }
    return result;
  }

  ResultCode EndInstance() override { return Written(xml_.EndElemB()); }

  XmlInterface& xml_;
  Names names_;
  bool has_begun_ = false;
};

// ---- Reading

ResultCode Expected(bool is_so) { return is_so ? kSuccess : kBadParameter; }

class XmlReader {
 public:
  XmlReader(const Document& document, XmlInterface& xml, const Settings& settings)
      : xml_(xml), settings_(settings), names_(document, settings) {}

  ResultCode ReadLineDocument(_GrpInstS& instance) {
    if (!Enter(names_.Of(instance).sequence)) return kBadParameter;
    const InstanceRef living(instance);
    GinstDelCurLineChildrenV(instance, false);
    ResultCode result = living ? GinstSaveGrpActiveLineF(&instance) : kBadHandle;
    if (!result) result = Reselect(living);
    return result ? result : ReadLineOrRecord(instance);
  }

  ResultCode ReadInstanceDocument(_GrpInstS& instance, bool checks_signature) {
    const ResultCode result = EmptyForReading(instance);
    return result ? result : ReadSequence(instance, checks_signature);
  }

  ResultCode ReadCard(_CardInstS& card) {
    const InstanceRef root(card.root), key_copy(card.key_copy);
    ResultCode result = EmptyForReading(*card.root);
    if (!result) result = Expected(Enter(names_.OfCard()));
    if (!result) result = ReadSequence(*root.Get(), false);
    if (!result && key_copy && xml_.PeekElemB()) {
      const FrozenLineEvents frozen(key_copy.Get(), kFreezeBoth);
      result = ReadSequence(*key_copy.Get(), false);
    }
    return result ? result : Expected(xml_.LeaveElemB());
  }

 private:
  bool Enter(const std::u16string& name) {
    return xml_.SelectElemB() && xml_.IsThisNameB(nullptr, name.c_str());
  }
  uint32_t Attribute(const char16_t* name, uint32_t otherwise) {
    xml_.ReadAttrB(name, &otherwise);
    return otherwise;
  }

  // Reads a sequence element into an empty instance.
  ResultCode ReadSequence(_GrpInstS& instance, bool checks_signature) {
    TemporarySelection selected(instance);
    if (selected.failure()) return selected.failure();
    if (!Enter(names_.Of(instance).sequence)) return kBadParameter;
    uint32_t state_word = kAllLinesRead;
    if (xml_.ReadAttrB(kStateAttribute, &state_word)) {
      instance.all_lines_read = state_word & kAllLinesRead;
      if (settings_.Has(kDocAllowances)) TakeAllowances(instance, state_word);
    }
    if (uint32_t signature; checks_signature && xml_.ReadAttrB(kSignatureAttribute, &signature) &&
                            signature != SignatureOf(instance)) {
      return kBadParameter;
    }
    const bool changed_since_reset = Attribute(kChangedAttribute, 1);
    ResultCode result = instance.IsVertical() ? ReadLineOrRecord(instance) : ReadLines(instance);
    if (!result) result = selected.Resume();
    if (!result) result = Expected(xml_.LeaveElemB());
    if (result) return result;
    instance.changed_since_reset = changed_since_reset;
    if (instance.IsVertical()) TakeRecordState(instance, state_word);
    return kSuccess;
  }

  ResultCode ReadLines(_GrpInstS& list) {
    const InstanceRef living(list);
    const uint32_t current = Attribute(kCurrentLineAttribute, 0);
    while (xml_.PeekElemB()) {
      if (!xml_.IsThisNameB(nullptr, names_.Of(list).line.c_str())) return kBadParameter;
      ResultCode result = GinstExAppendEmptyLineF(&list, kLineUnchanged, false, false, 0, false);
      if (!result) result = living ? HeldLine(list, list.added_line).Resume() : kBadHandle;
      if (!result) result = ReadLine(list);
      if (!result) result = Reselect(living);
      if (result) return result;
    }
    const uint32_t line = list.HasLine(current) ? current : list.line_count;
    return line == list.current_line ? kSuccess : GinstExSelLineF(&list, line, 0, 0);
  }

  ResultCode ReadLineOrRecord(_GrpInstS& instance) {
    const ResultCode result = ReadLine(instance);
    const bool is_first = !result && instance.IsVertical() && xml_.PeekElemB() &&
                          xml_.IsThisNameB(nullptr, names_.Of(instance).line.c_str());
    return is_first ? ReadUnderEditedKey(instance, [&] { return ReadLine(instance); }) : result;
  }

  // Reads a line element and the details after it into the current line of an active instance.
  ResultCode ReadLine(_GrpInstS& instance) {
    if (!Enter(names_.Of(instance).line)) return kBadParameter;
    const HeldLine held(instance);
    const bool is_list = instance.IsHorizontal();
    const uint32_t state = is_list ? Attribute(kLineStateAttribute, kLineInserted) : kLineUnchanged;
    if (state > kLineDeleted) {
      ReportAndBreak(kUnknownLineState, u"LineState=%u", {state});
      return kBadParameter;
    }
    const bool goes_to_list = state == kLineDeleted && !instance.Has(kGinstKeepsDeletedLines);
    const ReplacedLine line(instance);
    ResultCode result = line.Conclude(ReadValues(instance));
    if (!result && is_list)
      result = GinstExSetLineStateF(&instance, goes_to_list ? kLineUnchanged : state, ScriptsWantKeyEvents(),
                                    false);
    if (!result) result = held.Resume();
    if (!result) result = Expected(xml_.LeaveElemB());
    if (!result && settings_.Has(kDocValidate)) result = Validate(instance);
    if (!result) result = held.Resume();
    if (!result) result = ReadChildren(instance);
    return !result && goes_to_list ? GinstDelLineF(&instance) : result;
  }

  ResultCode ReadValues(_GrpInstS& instance) {
    const FieldsInUse held(instance);
    ResultCode result =
        instance.group->ReadFromXMLF(settings_.Has(kDocClassNames), &xml_, &settings_.prefixes);
    if (!result) result = held.Resume();
    if (result) return result;
    FldGrpCnvAllValToDbValF(instance.GroupName());  // the document does not hold the db forms
    return held.Resume();
  }

  static ResultCode Validate(_GrpInstS& instance) {
    siblings::Form* form = siblings::FormOfGInstH(&instance);
    return FldGrpValidAllValF(instance.GroupName(), true, true, form ? siblings::FormScreenH(form) : nullptr,
                              form ? siblings::FormWindowH(form) : nullptr, nullptr, nullptr);
  }

  // Returns the child card group whose sequence comes next, or null. When several have that name, it is the
  // first of them from that slot on.
  const _CardGrpS* NextChild(const _GrpInstS& instance, uint32_t from_slot) {
    if (instance.child_count == 0 || !xml_.PeekElemB()) return nullptr;
    const _CardGrpS* found = nullptr;
    for (const _CardGrpS& child : cards::ChildrenOf(*instance.card_group)) {
      if (!child.group || !xml_.IsThisNameB(nullptr, names_.Of(&child, *child.group).sequence.c_str()))
        continue;
      if (child.id >= from_slot) return &child;
      found = &child;
    }
    return found;
  }

  ResultCode ReadChildren(_GrpInstS& instance) {
    const HeldLine line(instance);
    for (const _CardGrpS* next = NextChild(instance, 0); next; next = NextChild(instance, next->id + 1)) {
      _GrpInstS* child = ChildToRead(instance, next->id);
      ResultCode result = child ? ReadSequence(*child, false) : kOutOfMemory;
      if (result || (result = line.Resume())) return result;
    }
    return kSuccess;
  }

  XmlInterface& xml_;
  const Settings settings_;
  Names names_;
};

}  // namespace

ResultCode WriteXml(const Document& document, XmlInterface& xml, const Settings& settings) {
  XmlWriter writer(document, xml, settings);
  if (document.subject == Subject::kCard) return writer.WriteCard(*document.card);
  return document.subject == Subject::kLine ? writer.WriteLineDocument(*document.instance)
                                            : writer.WriteInstanceDocument(*document.instance);
}

ResultCode ReadXml(const Document& document, XmlInterface& xml, const Settings& settings,
                   bool checks_signature) {
  XmlReader reader(document, xml, settings);
  if (document.subject == Subject::kCard) return reader.ReadCard(*document.card);
  return document.subject == Subject::kLine
             ? reader.ReadLineDocument(*document.instance)
             : reader.ReadInstanceDocument(*document.instance, checks_signature);
}

}  // namespace documents
