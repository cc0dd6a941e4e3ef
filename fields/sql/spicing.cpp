// SQL spicing of a group: its statements, joins and computed fields. In a local file:
//
//   u8 present | 6 x u32 length with the terminator, 0 for none | the statements with their terminators |
//   u32 joins | u32 computed fields, each count followed by its records
//
//   join             source table | join table | alias | u32 type | u32 n, n x 2 columns | u32 n, n fields
//   computed field   field | alias | expression
#include "zqkrnl/spicing.h"

#include <vector>

#include "environment/files/checked_reader.h"
#include "fields/definitions/group.h"
#include "fields/sql/spicing_texts.h"
#include "foundation/errors/internal_error.h"
#include "foundation/text/text_block.h"
#include "siblings/xml.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/strcnv.h"

namespace {

// Keeps the SQL additions of a field group in one record, which the group owns through spicing_
// and which carries a list of joins and a list of computed fields. The XML parser, the file reader
// and the clone fill it with the same Add functions, which make one block per item and append it
// when it is complete. A new record needs its empty lists before the first append. Replacing the
// record also drops the join texts built in the group's fields. Lookups return pointers into the
// lists, good until the item is forgotten or the spicing replaced.
constexpr uint32_t kNotFreed = Place(Module::KXGrp, 20), kNotRead = Place(Module::KXGrp, 21),
                   kNotWritten = Place(Module::KXGrp, 22);

using Text = std::u16string_view;
using Name = char16_t[kMostFieldName + 1];
using Statements = std::array<const char16_t*, kSpicingTexts>;

// Lets a unique_ptr give kernel blocks back through MemFreeF, which delete[] could not do. A
// unique_ptr that holds null does not call it.
struct FreeBlock {
  void operator()(void* block) const { Expect(MemFreeF(block), kNotFreed); }
};
template <class Unit>
using OwnedBlock = std::unique_ptr<Unit[], FreeBlock>;

// ---- Making. All return null without memory, and so does adding to a join that is null.

// Copies the text without trailing blanks to `room`, moves `room` past the copy, and returns the copy.
const char16_t* Store(char16_t*& room, Text text) {
  // The new position is worked out, and the text copied, before exchange moves `room`. For "AB"
  // with two blanks behind it, "AB" and its terminator are stored and `room` moves by 3, though
  // the caller reserved 5, so trimming never makes the reserved room too small.
  return std::exchange(room, room + CopyCut(room, text.size() + 1, TrimRight(text)) + 1);
}

template <class Item>
void InitList(_ListHeaderS& list) {
  // The list finds its links by the offset of `next` in the item, so a list must be set up with
  // the type that is later appended to it.
  ListInitHeaderV(&list, offsetof(Item, next), kSinglyLinked, nullptr);
}

// Passes null on, so that it can wrap an allocation directly and its caller tests for lack of
// memory only once.
_GrpSqlSpicingInfoS* WithEmptyLists(_GrpSqlSpicingInfoS* spicing) {
  if (!spicing) return nullptr;
  InitList<_JoinDefS>(spicing->joins);
  InitList<_ComputedFldS>(spicing->computed_fields);
  return spicing;
}

_GrpSqlSpicingInfoS* CreateSqlSpicingInfop(SpicingTexts statements) {
  return WithEmptyLists(NewSpicing<_GrpSqlSpicingInfoS>(statements, TrailingBlanks::kDrop));
}

// The three texts lie in the join's own block, while its columns and destinations are blocks of
// their own. Freeing a join therefore takes FreeJoin, not MemFreeF alone.
_JoinDefS* AddJoinDefp(_GrpSqlSpicingInfoS& spicing, Text source_table, Text join_table, Text alias,
                       _JoinTypeE type) {
  // The 3 is for the terminators. Texts of 6, 5 and 1 characters need room for 15.
  auto* join = NewRecordWithRoom<_JoinDefS>(source_table.size() + join_table.size() + alias.size() + 3);
  if (!join) return nullptr;
  char16_t* room = RoomOf(join);
  join->source_table = Store(room, source_table);
  join->join_table = Store(room, join_table);
  join->alias = Store(room, alias);
  join->type = type;
  InitList<_JoinColS>(join->columns);
  InitList<_DestFldS>(join->destinations);
  // Appended last, when nothing can fail any more, so the list never holds a half-made join.
  ListAppendItemV(&spicing.joins, join);
  return join;
}

_JoinColS* AddJoinColp(_JoinDefS* join, Text source_column, Text join_column) {
  auto* pair = join ? NewRecordWithRoom<_JoinColS>(source_column.size() + join_column.size() + 2) : nullptr;
  if (!pair) return nullptr;
  char16_t* room = RoomOf(pair);
  pair->source_column = Store(room, source_column);
  pair->join_column = Store(room, join_column);
  ListAppendItemV(&join->columns, pair);
  return pair;
}

_DestFldS* AddDestFldp(_JoinDefS* join, Text name) {
  auto* destination = join ? NewRecordWithRoom<_DestFldS>(0) : nullptr;
  if (!destination) return nullptr;
  // Cut first and trimmed second: when the cut falls just behind a blank inside a long name, that
  // blank goes too.
  CopyCut(destination->name, TrimRight(name.substr(0, kMostFieldName)));
  ListAppendItemV(&join->destinations, destination);
  return destination;
}

// Takes the expression before the alias, whereas the local file holds the alias first. The
// destination is kept in the record itself, so only the other two texts need room behind it.
_ComputedFldS* AddComputedFldp(_GrpSqlSpicingInfoS& spicing, Text destination, Text expression, Text alias) {
  auto* computed = NewRecordWithRoom<_ComputedFldS>(expression.size() + alias.size() + 2);
  if (!computed) return nullptr;
  char16_t* room = RoomOf(computed);
  CopyCut(computed->destination, TrimRight(destination));
  computed->expression = Store(room, expression);
  computed->alias = Store(room, alias);
  ListAppendItemV(&spicing.computed_fields, computed);
  return computed;
}

// ---- XML

// The names in XML, in the order of _SpicingTextE and of _JoinTypeE.
constexpr Text kStatementNames[] = {u"SelectCmd", u"InsertCmd", u"UpdateCmd",
                                    u"DeleteCmd", u"OrderBy",   u"GroupBy"};
// The index in this table is cast to _JoinTypeE, so moving an entry changes which join a document
// asks for.
constexpr Text kJoinTypeNames[] = {u"Inner", u"Left Outer", u"Right Outer", u"Full Outer", u"Cross"};

// Works in two steps on one room. ParseStatements piles up the statements at its start, and
// ParseElements then uses what is left as scratch space for one attribute or text at a time. So
// the statement pointers stay good while the joins are read, as long as the caller keeps the room.
class SpicingParser {
 public:
  // `room` is as long as the document, so that all its texts together fit.
  SpicingParser(XmlInterface& xml, std::span<char16_t> room) : xml_(xml), room_(room) {}

  // Reads the statements, whose texts stay in the room.
  ResultCode ParseStatements(Statements& statements) {
    while (xml_.PeekElemB()) {
      char16_t name[32];
      if (!xml_.ReadNameB(name, std::size(name))) return kBadParameter;
      const size_t which = IndexOfName(kStatementNames, name);
      // The element has only been peeked at, so the first one that is no statement is still there
      // for ParseElements. A statement that follows a join is therefore refused there as an
      // unknown element.
      if (which == kSpicingTexts) break;
      xml_.SelectElemB();
      ReadText();
      statements[which] = room_.data();
      // Steps over the text and its terminator, so a text of 8 characters takes 9. If a statement
      // occurs twice, the later text wins and the earlier one just stays in the room.
      room_ = room_.subspan(LastRead().size() + 1);
      if (!xml_.LeaveElemB()) return kBadParameter;
    }
    return kSuccess;
  }

  ResultCode ParseElements(_GrpSqlSpicingInfoS& spicing) {
    while (xml_.SelectElemB()) {
      const ResultCode result = xml_.IsThisNameB(u"", u"Join")            ? ParseJoinDeff(spicing)
                                : xml_.IsThisNameB(u"", u"ComputedField") ? ParseComputedFldf(spicing)
                                                                          : kBadParameter;
      if (result != kSuccess) return result;
      // Both parsing functions return with the reader still on their own element, and this call
      // leaves it. Without it the next SelectElemB would look inside the element instead of behind
      // it.
      if (!xml_.LeaveElemB()) return kBadParameter;
    }
    return kSuccess;
  }

 private:
  uint32_t RoomSize() const { return static_cast<uint32_t>(room_.size()); }
  // This is a view of the room, not a copy. The next read overwrites it, so it must be used or
  // copied before that.
  Text LastRead() const { return TextOrEmpty(room_.data()); }
  bool ReadText() { return xml_.ReadTextB(room_.data(), RoomSize()); }
  bool ReadAttribute(const char16_t* attribute) {
    return xml_.ReadAttrB(attribute, room_.data(), RoomSize());
  }
  // Reads an attribute that holds a name. It is cut like all names, and empty when it is missing.
  bool ReadName(const char16_t* attribute, Name& name) {
    const bool found = ReadAttribute(attribute);
    CopyCut(name, LastRead());
    return found;
  }

  ResultCode ParseJoinDeff(_GrpSqlSpicingInfoS& spicing) {
    Name source_table, join_table, alias, type_name;
    ReadName(u"JoinTableAlias", alias);
    // The alias may be missing, but these four may not. DestField is a list that can be longer
    // than a name, so it is not copied to a Name, and it is read last because it has to stay in
    // the room for the loop below.
    if (!ReadName(u"SourceTableName", source_table) || !ReadName(u"JoinTableName", join_table) ||
        !ReadName(u"Type", type_name) || !ReadAttribute(u"DestField")) {
      return kBadParameter;
    }
    const size_t type = IndexOfName(kJoinTypeNames, type_name);
    // An unknown name gives the size of the table, which lies past kJoinCross, the last entry.
    if (type > kJoinCross) return kBadParameter;
    _JoinDefS* join = AddJoinDefp(spicing, source_table, join_table, alias, static_cast<_JoinTypeE>(type));

    const Text fields = LastRead();
    // "A,B" gives A from 0 to 1 and B from 2 to 3, and then start is 4 and the loop ends. An empty
    // list still runs once and adds an empty name, so a join that got no memory is noticed here in
    // every case.
    for (size_t start = 0, end; start <= fields.size(); start = end + 1) {
      end = std::min(fields.find(u',', start), fields.size());
      if (!AddDestFldp(join, fields.substr(start, end - start))) return kOutOfMemory;
    }
    while (xml_.PeekElemB() && xml_.IsThisNameB(u"", u"JoinCol")) {
      xml_.SelectElemB();
      Name source_column, join_column;
      if (!ReadName(u"SourceTableCol", source_column) || !ReadName(u"JoinTableCol", join_column))
        return kBadParameter;
      if (!AddJoinColp(join, source_column, join_column)) return kOutOfMemory;
      if (!xml_.LeaveElemB()) return kBadParameter;
    }
    return kSuccess;
  }

  ResultCode ParseComputedFldf(_GrpSqlSpicingInfoS& spicing) {
    Name destination, alias;
    ReadName(u"ExprAlias", alias);
    // The expression is read after the names because it stays in the room until AddComputedFldp
    // copies it. It may be longer than a name, while the names are already safe in their own
    // arrays.
    if (!ReadName(u"DestField", destination) || !ReadText()) return kBadParameter;
    return AddComputedFldp(spicing, destination, LastRead(), alias) ? kSuccess : kOutOfMemory;
  }

  XmlInterface& xml_;
  std::span<char16_t> room_;
};

// ---- Local files. The readers return false when they have skipped something for lack of memory.

bool ReadJoin(CheckedReader& reader, _GrpSqlSpicingInfoS& spicing) {
  Name rooms[3];
  // Declarators are evaluated from left to right, so the names are read in file order. As
  // arguments of one call their order would be open.
  const Text source_table = reader.Name(rooms[0]), join_table = reader.Name(rooms[1]),
             alias = reader.Name(rooms[2]);
  const auto type = static_cast<_JoinTypeE>(reader.Number<uint32_t>());
  if (type > kJoinCross) reader.Fail(kBadParameter);
  // A failed reader is no lack of memory. It remembers its failure, which Finish returns at the
  // end, so true is right here.
  if (!reader) return true;
  _JoinDefS* join = AddJoinDefp(spicing, source_table, join_table, alias, type);
  // Without a join the reading goes on, since the columns and fields must be consumed for the next
  // record to start in the right place. The Add functions then return null.
  bool is_whole = join;
  // The columns reuse the rooms of the join's names, which AddJoinDefp has copied by now. The
  // smallest pair takes 4 bytes, the lengths of two empty names.
  for (uint32_t left = reader.Count(2 * sizeof(uint16_t)); left > 0 && reader; --left) {
    const Text source_column = reader.Name(rooms[0]), join_column = reader.Name(rooms[1]);
    if (reader && !AddJoinColp(join, source_column, join_column)) is_whole = false;
  }
  for (uint32_t left = reader.Count(sizeof(uint16_t)); left > 0 && reader; --left) {
    const Text name = reader.Name(rooms[0]);
    if (reader && !AddDestFldp(join, name)) is_whole = false;
  }
  return is_whole;
}

bool ReadComputedField(CheckedReader& reader, _GrpSqlSpicingInfoS& spicing) {
  Name rooms[2];
  const Text destination = reader.Name(rooms[0]), alias = reader.Name(rooms[1]);
  const uint32_t length = reader.Count<uint16_t>(sizeof(char16_t));
  const OwnedBlock<char16_t> room(NewText(uint64_t{length}));
  if (!room) {
    // Steps over the expression, so that the records behind it can still be read.
    reader.Skip(length * sizeof(char16_t));
    return false;
  }
  const Text expression = reader.Characters(length, {room.get(), length + 1});
  return !reader || AddComputedFldp(spicing, destination, expression, alias);
}

// ---- Deleting and finding

ResultCode FreeJoin(void* block) {
  // The lists are emptied first, because their headers lie in the join's block and are gone once
  // it is freed.
  auto* join = static_cast<_JoinDefS*>(block);
  Expect(ListEmptyListF(&join->columns, MemFreeF), kNotFreed);
  Expect(ListEmptyListF(&join->destinations, MemFreeF), kNotFreed);
  return MemFreeF(join);
}

template <class Item, class Condition>
void RemoveIf(_ListHeaderS& list, ListItemFunc free_item, Condition goes) {
  for (Item *item = static_cast<Item*>(list.head), *next; item; item = next) {
    // Taken before the test and the freeing, since the item may not exist afterwards.
    next = item->next;
    if (!goes(*item)) continue;
    ListRemoveItemV(&list, item);
    Expect(free_item(item), kNotFreed);
  }
}

const _GrpSqlSpicingInfoS* SpicingOf(const _FldS& field) {
  return field.group ? field.group->GetSqlSpicingInfoPt() : nullptr;
}

}  // namespace

// The statements need no freeing of their own, as they lie in the block of the spicing. Null is
// accepted because a group may have no spicing to replace.
void DeleteSpicing(_GrpSqlSpicingInfoS* spicing) {
  if (!spicing) return;
  Expect(ListEmptyListF(&spicing->joins, FreeJoin), kNotFreed);
  Expect(ListEmptyListF(&spicing->computed_fields, MemFreeF), kNotFreed);
  Expect(MemFreeF(spicing), kNotFreed);
}

void ForgetInSpicing(_GrpSqlSpicingInfoS& spicing, std::u16string_view field_name) {
  RemoveIf<_JoinDefS>(spicing.joins, FreeJoin, [&](_JoinDefS& join) {
    const uint32_t before = join.destinations.count;
    RemoveIf<_DestFldS>(join.destinations, MemFreeF, [&](const _DestFldS& field) {
      return platform::EqualNoCase(field.name, field_name);
    });
    // A join goes only when this call took its last destination. With destinations A and B,
    // forgetting A leaves 1 and the join stays, and forgetting B then removes it. A join read from
    // a file with no destinations at all is left alone.
    return before > 0 && join.destinations.count == 0;
  });
  RemoveIf<_ComputedFldS>(spicing.computed_fields, MemFreeF, [&](const _ComputedFldS& computed) {
    return platform::EqualNoCase(computed.destination, field_name);
  });
}

// The first join in list order that fills the field wins. The result is null for a field without a
// group and for a group without spicing.
const _JoinDefS* FindJoinOf(const _FldS& field) {
  const _GrpSqlSpicingInfoS* spicing = SpicingOf(field);
  if (!spicing) return nullptr;
  for (const _JoinDefS& join : ItemsOf<_JoinDefS>(spicing->joins)) {
    for (const _DestFldS& destination : ItemsOf<_DestFldS>(join.destinations)) {
      if (platform::EqualNoCase(destination.name, field.name)) return &join;
    }
  }
  return nullptr;
}

const _ComputedFldS* FindComputationOf(const _FldS& field) {
  const _GrpSqlSpicingInfoS* spicing = SpicingOf(field);
  if (!spicing) return nullptr;
  for (const _ComputedFldS& computed : ItemsOf<_ComputedFldS>(spicing->computed_fields)) {
    if (platform::EqualNoCase(computed.destination, field.name)) return &computed;
  }
  return nullptr;
}

void ForgetBuiltJoins(const KXGrp& group) {
  for (_FldS& field : FieldsOf(&group)) {
    // Only texts marked as built from a join are dropped. The flag is cleared in the same step,
    // and a join text that the field got in another way stays.
    if (std::exchange(field.join_sql_is_built, false)) AdoptText(field, kJoinSqlText, nullptr);
  }
}

// ---- The group's side

void KXGrp::ReplaceSpicing(_GrpSqlSpicingInfoS* spicing) {
  ForgetBuiltJoins(*this);
  // The new spicing is in place before the old one is freed, so the member never points to a freed
  // block.
  DeleteSpicing(std::exchange(spicing_, spicing));
}

ResultCode KXGrp::ParseSQLSpicingXmlF(const char16_t* system, const char16_t* xml, bool refresh,
                                      bool current_system) {
  // The old spicing goes in any case, so an empty or null document succeeds and leaves the group
  // without one.
  ReplaceSpicing(nullptr);
  const auto length = static_cast<uint32_t>(TextOrEmpty(xml).size());
  if (length == 0) return kSuccess;
  uint32_t bytes;
  const OwnedBlock<char16_t> room(NewText(uint64_t{length}));
  const OwnedBlock<char> utf8(StrCnvUTF16ToUTF8Psz(xml, length, &bytes));
  if (!room || !utf8) return kOutOfMemory;
  // Declared after the UTF-8 text, so it is destroyed before the memory it reads from.
  XmlInterface::Owner reader;
  if (ResultCode result = XmlInterface::CreateReaderFromMemF(utf8.get(), bytes, false, &reader))
    return result;
  if (!reader->SelectElemB()) return kBadParameter;

  SpicingParser parser(*reader, {room.get(), length + 1});
  Statements statements = {};
  if (ResultCode result = parser.ParseStatements(statements)) return result;
  // Can be assigned directly, since the member has been null since the start. The statements are
  // copied here, before the room is freed.
  spicing_ = CreateSqlSpicingInfop(statements);
  if (!spicing_) return kOutOfMemory;
  // After an error the group keeps the joins and computed fields read so far.
  if (ResultCode result = parser.ParseElements(*spicing_)) return result;
  ResolveJoinTblInfov(system, refresh, current_system);
  return kSuccess;
}

void KXGrp::ResolveJoinTblInfov(const char16_t* system, bool refresh, bool current_system) const {
  if (!spicing_) return;
  std::vector<std::u16string> tables;  // copies, since reading one may show a message
  for (const _JoinDefS& join : ItemsOf<_JoinDefS>(spicing_->joins)) tables.emplace_back(join.join_table);
  // Walks the copies only, so it does not matter if the spicing is replaced meanwhile. A table
  // that occurs in two joins is read twice.
  for (const std::u16string& table : tables)
    PrgReadTblInfoFromVltH(system, table.c_str(), refresh, current_system);
}

const char16_t* KXGrp::FindTblNameFromAliasPsz(const char16_t* alias) const {
  if (!spicing_ || !alias) return nullptr;
  for (const _JoinDefS& join : ItemsOf<_JoinDefS>(spicing_->joins)) {
    if (platform::EqualNoCase(join.alias, NameOf(alias))) return join.join_table;
  }
  return nullptr;
}

ResultCode KXGrp::CloneSqlSpicingInfof(const _GrpSqlSpicingInfoS* source) {
  // The source must not be this group's own spicing: its statements are copied before the old
  // spicing is deleted, but its lists are read afterwards.
  ReplaceSpicing(source ? CreateSqlSpicingInfop(source->texts) : nullptr);
  if (!spicing_) return source ? kOutOfMemory : kSuccess;
  ResultCode result = kSuccess;
  // Notes a failure without stopping, and no later success clears it. The group keeps what could
  // be copied, and the caller still learns that something is absent.
  const auto note = [&](const void* copy) {
    if (!copy) result = kOutOfMemory;
  };
  for (const _JoinDefS& join : ItemsOf<_JoinDefS>(source->joins)) {
    _JoinDefS* copy = AddJoinDefp(*spicing_, join.source_table, join.join_table, join.alias, join.type);
    note(copy);
    for (const _JoinColS& pair : ItemsOf<_JoinColS>(join.columns))
      note(AddJoinColp(copy, pair.source_column, pair.join_column));
    for (const _DestFldS& field : ItemsOf<_DestFldS>(join.destinations)) note(AddDestFldp(copy, field.name));
  }
  for (const _ComputedFldS& computed : ItemsOf<_ComputedFldS>(source->computed_fields))
    note(AddComputedFldp(*spicing_, computed.destination, computed.expression, computed.alias));
  return result;
}

// Writes the spicing. A failure is reported at the end, since handlers of the report may delete the spicing.
void KXGrp::SaveSqlSpicingInfoToUVltv(_BufFileS* file) const {
  // The type of the value sets its width in the file, so changing the type of a count or of the
  // join type changes the format that the reader expects.
  const auto number = [&](auto value) { FileWriteNByteF(file, &value, sizeof value); };
  const auto characters = [&](const char16_t* text, size_t count) {
    FileWriteNByteF(file, text, static_cast<uint32_t>(count * sizeof(char16_t)));
  };
  const auto texts = [&](std::initializer_list<Text> list) {
    for (Text text : list) {
      // The length has 16 bits in the file. 65535 characters still fit, while 65536 would be
      // written as 0.
      if (text.size() > UINT16_MAX) FailWriting(file);
      number(static_cast<uint16_t>(text.size()));
      characters(text.data(), text.size());
    }
  };

  number(uint8_t{spicing_ != nullptr});
  if (spicing_) {
    WriteSpicingTexts(file, spicing_->texts);
    number(spicing_->joins.count);
    for (const _JoinDefS& join : ItemsOf<_JoinDefS>(spicing_->joins)) {
      texts({join.source_table, join.join_table, join.alias});
      number(join.type);
      number(join.columns.count);
      for (const _JoinColS& pair : ItemsOf<_JoinColS>(join.columns))
        texts({pair.source_column, pair.join_column});
      number(join.destinations.count);
      for (const _DestFldS& field : ItemsOf<_DestFldS>(join.destinations)) texts({field.name});
    }
    number(spicing_->computed_fields.count);
    for (const _ComputedFldS& computed : ItemsOf<_ComputedFldS>(spicing_->computed_fields))
      texts({computed.destination, computed.alias, computed.expression});
  }
  WriteAndReport(file, kNotWritten, WritingResult, file);
}

ResultCode KXGrp::ReadSqlSpicingInfoFromUVltf(_BufFileS* file) {
  CheckedReader reader(file);
  const bool is_present = reader.Marker<uint8_t>();
  ReplaceSpicing(is_present ? WithEmptyLists(ReadSpicing<_GrpSqlSpicingInfoS>(reader)) : nullptr);
  // Null here can also mean that the reader failed at the lengths. Finish is asked first below, so
  // that failure is returned rather than lack of memory.
  bool is_whole = !is_present || spicing_;
  if (spicing_) {
    constexpr uint32_t kThreeTexts = 3 * sizeof(uint16_t);
    // The smallest join takes 18 bytes: three u16 lengths, the u32 type and two u32 counts. The &=
    // always calls ReadJoin, whereas && would stop reading records after the first lack of memory.
    for (uint32_t left = reader.Count(kThreeTexts + 3 * sizeof(uint32_t)); left > 0 && reader; --left)
      is_whole &= ReadJoin(reader, *spicing_);
    for (uint32_t left = reader.Count(kThreeTexts); left > 0 && reader; --left)
      is_whole &= ReadComputedField(reader, *spicing_);
  }
  if (ResultCode result = reader.Finish(kNotRead)) return result;
  return is_whole ? kSuccess : kOutOfMemory;
}
