// The names of the XML elements of a card, and the search for the fewest prefixes that keep their kinds
// apart.
#include <bit>
#include <unordered_set>

#include "rowsets/cards/registry.h"
#include "zqkrnl/ginstfile.h"

using namespace cards;

namespace {

constexpr uint32_t kAllPrefixBits = kCardPrefixBit | kCardGroupPrefixBit | kFieldPrefixBit;
// Stands in for the card prefix when there is no card, so that the tests for blank and equal
// prefixes in CardDefFindXMLMinPrefixE don't fail over a prefix nobody needs.
constexpr char16_t kPrefixWithoutCard[] = u"\\dummy$";

std::u16string ElementName(const char16_t* prefix, const char16_t* name) {
  // The limit applies to the name alone, so the result can be longer by the prefix. Null counts as
  // empty for both.
  return std::u16string(TextOrEmpty(prefix)).append(TextOrEmpty(name).substr(0, kMostXmlName));
}

_XMLPrefixS PrefixesOf(uint32_t bits, const _XMLPrefixS& given) {
  // A prefix whose bit is off, or that is null, becomes an empty text, so the result has no null
  // members.
  const auto pick = [&](uint32_t bit, const char16_t* prefix) { return bits & bit && prefix ? prefix : u""; };
  return {pick(kCardPrefixBit, given.card), pick(kCardGroupPrefixBit, given.card_group),
          pick(kFieldPrefixBit, given.field)};
}

std::u16string Capitals(std::u16string name) {
  // The count takes in the terminator, which the function needs to find within the size it is
  // given. Capitals make names that differ only in case count as equal.
  platform::_wcsupr(name.data(), name.size() + 1);
  return name;
}

// The names of a subject's elements under one set of prefixes, in capitals.
class ElementNames {
 public:
  ElementNames(const XmlSubject& subject, bool class_names, const _XMLPrefixS& prefixes)
      : class_names_(class_names), prefixes_(prefixes) {
    if (subject.card) card_ = Capitals(CardElementName(*subject.card, class_names, prefixes));
    // Without a card group, the field group alone supplies one line, one sequence and the fields.
    if (!subject.card_group) Add(nullptr, *subject.group);
    // The top card group uses the subject's field group, which the caller may have chosen in place
    // of its own. The others use their own, which Complete has made sure of.
    for (const _CardGrpS& card_group : TreeOf(subject.card_group))
      Add(&card_group, &card_group == subject.card_group ? *subject.group : *card_group.group);
  }

  // Returns the bits of the two prefixes that could end the first clash, of which the lower is tried first,
  // or 0 without a clash.
  uint32_t Remedies() const {
    // With groups ORDER and seqORDER, the sequence of the first equals the line of the second. The
    // card group prefix parts them, because it goes between "seq" and the name: with L_ they are
    // seqL_ORDER and L_seqORDER.
    if (Meet(sequences_, lines_)) return kCardGroupPrefixBit;
    if (card_ && (lines_.contains(*card_) || sequences_.contains(*card_)))
      return kCardPrefixBit | kCardGroupPrefixBit;
    if (card_ && fields_.contains(*card_)) return kCardPrefixBit | kFieldPrefixBit;
    if (Meet(lines_, fields_) || Meet(sequences_, fields_)) return kCardGroupPrefixBit | kFieldPrefixBit;
    return 0;
  }

 private:
  using Names = std::unordered_set<std::u16string>;

  // Only names of different kinds are compared. Equal names of one kind fall together in their set
  // and are no clash.
  static bool Meet(const Names& some, const Names& others) {
    return std::ranges::any_of(some, [&](const std::u16string& name) { return others.contains(name); });
  }

  void Add(const _CardGrpS* card_group, const KXGrp& group) {
    const std::u16string line = LineElementName(card_group, group, class_names_, prefixes_);
    lines_.insert(Capitals(line));
    // The sequence prefix is put before the finished line name, prefix included. The schema builds
    // its names in the same way, and the two must stay alike.
    sequences_.insert(Capitals(kXmlSequencePrefix + line));
    for (const _FldS& field : FieldsOf(&group))
      fields_.insert(Capitals(FieldElementName(field, class_names_, prefixes_)));
  }

  const bool class_names_;
  const _XMLPrefixS prefixes_;
  std::optional<std::u16string> card_;
  Names lines_, sequences_, fields_;
};

// Adds prefixes to `bits` until no names clash. Each of them can make another clash, so all is tested anew.
uint32_t SearchPrefixes(_CardDefS* card, _CardGrpS* card_group, KXGrp* group, bool class_names,
                        const _XMLPrefixS& given, uint32_t bits) {
  XmlSubject subject = {card, card_group, group};
  // A subject that can't be completed gives the same answer as a clash that no prefix ends.
  if (subject.Complete() != kSuccess) return kNoPrefixesHelp;
  while (const uint32_t remedies = ElementNames(subject, class_names, PrefixesOf(bits, given)).Remedies()) {
    // Every round either adds a bit that was missing or returns, so the search ends after at most
    // three additions.
    const uint32_t untried = remedies & ~bits;
    if (untried == 0) return kNoPrefixesHelp;
    // Takes the lowest bit that is left: from 6, which is binary 110, it adds 2.
    bits |= 1u << std::countr_zero(untried);
  }
  return bits;
}

}  // namespace

// Must run before the names are collected or the schema is written, since both use the field
// groups without testing them for null.
ResultCode XmlSubject::Complete() {
  if (card) {
    if (!CardDefIsHndValidB(card)) return kBadHandle;
    if (!card->root) return kNotFound;
    // A card outweighs the other two members: its root and that root's field group take their
    // place.
    card_group = card->root;
    group = nullptr;
  }
  if ((card_group && !CardGrpIsHndValidB(card_group)) || (group && !KXGrp::IsGrpValidB(group)))
    return kBadHandle;
  // A field group given together with a card group is kept, even where the card group has another.
  if (card_group && !group) group = card_group->group;
  for (const _CardGrpS& node : TreeOf(card_group)) {
    // The top is let off because `group` stands for it, and that is tested at the end.
    if (&node != card_group && !node.group) return kBadParameter;
  }
  return group ? kSuccess : kBadParameter;
}

std::u16string cards::CardElementName(const _CardDefS& card, bool class_names, const _XMLPrefixS& prefixes) {
  return ElementName(prefixes.card, class_names ? ClassNameOf(card) : card.name);
}

std::u16string cards::LineElementName(const _CardGrpS* card_group, const KXGrp& group, bool class_names,
                                      const _XMLPrefixS& prefixes) {
  if (!class_names) return ElementName(prefixes.card_group, group.GetNamePsz());
  // A class name set on the card group goes before that of the field group. An empty one counts as
  // not set.
  const bool has_its_own = card_group && *card_group->settings.class_name;
  return ElementName(prefixes.card_group,
                     has_its_own ? card_group->settings.class_name : group.GetClassNamePsz());
}

std::u16string cards::FieldElementName(const _FldS& field, bool class_names, const _XMLPrefixS& prefixes) {
  return ElementName(prefixes.field, class_names ? field.PropertyName() : field.name);
}

ResultCode cards::SelectXmlPrefixes(_CardDefS* card, _CardGrpS* card_group, KXGrp* group, uint32_t options,
                                    const _XMLPrefixS& given, _XMLPrefixS& chosen) {
  uint32_t bits = kAllPrefixBits;
  // Without this option all the given prefixes are used, and no clash is looked for here.
  if (options & kDocFewestPrefixes) {
    bits = CardDefFindXMLMinPrefixE(card, card_group, group, options & kDocClassNames, given.card,
                                    given.card_group, given.field);
  }
  chosen = PrefixesOf(bits, given);
  return bits == kNoPrefixesHelp ? kBadParameter : kSuccess;
}

bool CardDefCheckForXMLNameClashB(_CardDefS* card, _CardGrpS* card_group, KXGrp* group, bool class_names,
                                  const char16_t* card_prefix, const char16_t* card_group_prefix,
                                  const char16_t* field_prefix) {
  const _XMLPrefixS given = {card_prefix, card_group_prefix, field_prefix};
  // The search starts with all bits set, so nothing is left to add and the first clash ends it. A
  // bad handle therefore also comes back as true.
  return SearchPrefixes(card, card_group, group, class_names, given, kAllPrefixBits) == kNoPrefixesHelp;
}

uint32_t CardDefFindXMLMinPrefixE(_CardDefS* card, _CardGrpS* card_group, KXGrp* group, bool class_names,
                                  const char16_t* card_prefix, const char16_t* card_group_prefix,
                                  const char16_t* field_prefix) {
  const _XMLPrefixS given = {card ? card_prefix : kPrefixWithoutCard, card_group_prefix, field_prefix};
  for (const char16_t* prefix : {given.card, given.card_group, given.field}) {
    // The search takes it that switching on a prefix changes the names, so a blank one is refused
    // at the start.
    if (TrimRight(TextOrEmpty(prefix)).empty()) return kNoPrefixesHelp;
  }
  if (platform::EqualNoCase(given.card_group, given.card) ||
      platform::EqualNoCase(given.card_group, given.field))
    return kNoPrefixesHelp;
  // Starting from no prefixes, the search can return 0, which means that the plain names don't
  // clash.
  return SearchPrefixes(card, card_group, group, class_names, given, 0);
}
