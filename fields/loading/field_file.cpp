// Fields in local files. A module's section is u32 0xFFFFFFFF before each record, and u32 0 at the end.
//
//   record   u16 n, group name | FieldHead | minimum | maximum | nine texts | attribute list
//   bound    u32 n, the n bytes of the decimal's block; 0 for none
//   text     u32 n, n characters
#include "environment/files/checked_reader.h"
#include "fields/decimals/packed_digits.h"
#include "fields/definitions/field.h"
#include "zqkrnl/attr.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fldload.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/mod.h"

namespace {

constexpr uint32_t kNotWritten = Place(Module::FLDDB, 40), kNotRead = Place(Module::FLDDB, 41),
                   kDamagedBound = Place(Module::FLDDB, 42), kNotFreed = Place(Module::FLDDB, 43);
constexpr uint32_t kRecordFollows = 0xFFFFFFFF;
// A field with a larger size is refused: one wrong bit must not cost gigabytes of blanks.
constexpr uint32_t kMostBelievedSize = 1 << 24;

struct StoredText {
  FieldText which;
  uint32_t most;
};
constexpr StoredText kStoredTexts[] = {{kChoicesText, kChoiceBufferSize - 1},
                                       {kPromptText, 80},
                                       {kTitle1Text, 80},
                                       {kTitle2Text, 80},
                                       {kInputMaskText, 240},
                                       {kDisplayMaskText, 80},
                                       {kCheckDigitText, 240},
                                       {kDefaultText, 240},
                                       {kHelpText, 8191}};

// The room for all texts but the choices, which get the caller's buffer.
constexpr size_t kTextRoom = [] {
  size_t room = 0;
  for (auto [which, most] : kStoredTexts) room += which == kChoicesText ? 0 : most + 1;
  return room;
}();

ResultCode WriteNumber(_BufFileS* file, uint32_t number) {
  return FileWriteNByteF(file, &number, sizeof number);
}

void WriteCounted(_BufFileS* file, const void* units, uint32_t count, uint32_t unit_size) {
  WriteNumber(file, count);
  FileWriteNByteF(file, units, count * unit_size);
}

// Reads a minimum or a maximum. Returns null when there is none, or none that can be used; the reader has
// passed it all the same.
Bcd* ReadBound(CheckedReader& reader) {
  const uint32_t size = reader.Count(1);
  if (size == 0) return nullptr;
  void* block = MemAllocP(size);
  if (!block) {
    ErrDispOOMV();
    reader.Skip(size);
    return nullptr;
  }
  if (reader.Block(block, size) && IsWellFormedDecimal(block, size)) return static_cast<Bcd*>(block);
  Expect(MemFreeF(block), kNotFreed);
  if (reader) ReportAndBreak(kDamagedBound, u"Size=%u", {size});
  return nullptr;
}

// Reads a record and makes its field. When the reader fails, that is left to its owner, and this returns
// kSuccess.
ResultCode ReadRecord(CheckedReader& reader, _BufFileS* file, _ModuleS* module, KXGrp* group,
                      char16_t* choice_buffer) {
  char16_t group_name[kMostFieldName + 1];
  reader.Name(group_name);
  FieldDefinition definition;
  // The names in the head may lack their terminators: making the field cuts them.
  if (!reader.Block(static_cast<FieldHead*>(&definition), sizeof(FieldHead))) return kSuccess;
  if (definition.size > kMostBelievedSize) return kOutOfMemory;
  if (!group) group = KXGrp::FindGrpPo(group_name);
  if (!group) group = KXGrp::AddGrpPo(module, group_name);
  if (!group) return kOutOfMemory;

  definition.module = module, definition.group = group;
  definition.minimum = ReadBound(reader);
  definition.maximum = ReadBound(reader);
  char16_t texts[kTextRoom];
  for (char16_t* next = texts; auto [which, most] : kStoredTexts) {
    char16_t* room = which == kChoicesText ? choice_buffer : std::exchange(next, next + most + 1);
    definition.texts[which] = reader.Text({room, most + 1});
  }
  if (!reader) {
    BcdDeleteBcdF(definition.minimum), BcdDeleteBcdF(definition.maximum);
    return kSuccess;
  }
  _FldS* field;
  if (ResultCode result = MakeField(definition, &field)) return result;
  return AttrLoadListFromUVltF(file, &field->attribute_list);
}

ResultCode CheckArguments(_ModuleS* module, _BufFileS* file, const char16_t* choice_buffer) {
  if (!ModGetNamePsz(module) || !FileValidHndH(file)) return kBadHandle;
  return choice_buffer ? kSuccess : kBadParameter;
}

}  // namespace

ResultCode FldWriteFldToFileF(_BufFileS* file, _FldS* field) {
  if (!FileValidHndH(file) || !IsField(field)) return kBadHandle;
  FileWriteStrV(file, field->GroupName(), kNotWritten);
  if (ResultCode result = WritingResult(file)) return result;
  FieldHead head = *field;
  head.origin = Origin::kRepository;
  FileWriteNByteF(file, &head, sizeof head);
  for (const Bcd* bound : {field->minimum, field->maximum})
    WriteCounted(file, bound, BcdGetBcdSizeU(bound), 1);
  for (auto [which, most] : kStoredTexts) {
    const std::u16string_view text = field->Text(which).substr(0, most);
    WriteCounted(file, text.data(), static_cast<uint32_t>(text.size()), sizeof(char16_t));
  }
  return AttrSaveListToUVltF(file, &field->attribute_list);
}

ResultCode FldWriteAllFldToFileF(_ModuleS* module, _BufFileS* file) {
  if (!ModGetNamePsz(module) || !FileValidHndH(file)) return kBadHandle;
  for (_FldS* field = FldModFindFirstFldH(module); field; field = field->in_module.next) {
    if (field->origin == Origin::kProgram) continue;
    if (ResultCode result = WriteNumber(file, kRecordFollows)) return result;
    if (ResultCode result = FldWriteFldToFileF(file, field)) return result;
  }
  return WriteNumber(file, 0);
}

ResultCode FldReadFldFromFileF(_ModuleS* module, _BufFileS* file, KXGrp* group, bool more,
                               char16_t* choice_buffer) {
  if (ResultCode result = CheckArguments(module, file, choice_buffer)) return result;
  if (group && !KXGrp::IsGrpValidB(group)) return kBadHandle;
  CheckedReader reader(file);
  do {
    if (ResultCode result = ReadRecord(reader, file, module, group, choice_buffer)) return result;
  } while (more && reader.Marker<uint32_t>());
  return reader.Finish(kNotRead);
}

ResultCode FldReadAllFldFromFileF(_ModuleS* module, _BufFileS* file, char16_t* choice_buffer) {
  if (ResultCode result = CheckArguments(module, file, choice_buffer)) return result;
  if (CheckedReader reader(file); !reader.Marker<uint32_t>()) return reader.Finish(kNotRead);
  const OriginScope origin(Origin::kFile);
  return FldReadFldFromFileF(module, file, nullptr, true, choice_buffer);
}
