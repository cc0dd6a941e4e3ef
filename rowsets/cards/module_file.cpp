// The cards of a module in its local file. A name is a u16 count and the characters.
//
//   section      cards | u8 0
//   card         u8 1 | name | class name | u32 delete optimisation | attribute list | its root, or u8 0
//   card group   u8 2 | image | attribute list | spicing | its children | u8 0
//   spicing      u8 0, or u8 1 | the six texts (spicing_texts.h) | u8 whether the WHERE text replaces
#include <cstddef>

#include "fields/sql/spicing_texts.h"
#include "rowsets/cards/registry.h"
#include "zqkrnl/attr.h"
#include "zqkrnl/err.h"
#include "zqkrnl/mod.h"

using namespace cards;

namespace {

constexpr uint32_t kNotWritten = Place(Module::carddef, 30), kNotRead = Place(Module::carddef, 31),
                   kTooDeep = Place(Module::carddef, 32);
constexpr uint8_t kEndMarker = 0, kCardMarker = 1, kCardGroupMarker = 2;
constexpr uint32_t kMostLevels = 256;

// The settings of a card group as the file holds them. There is no padding, so every byte that is not set is
// 0. The tag and the reserved words are not read.
struct Image {
  uint16_t tag, reserved_1;
  uint32_t type, options, sql_cache_option, cache_size, deleted_cache_size, keep_values, delayed, key_broken;
  char16_t group_name[31], sequence_name[31], class_name[1025];
  uint16_t reserved_2;
  uint32_t auto_increment_mode, most_lines, reserved_3;
};
static_assert(offsetof(Image, group_name) == 36 && offsetof(Image, class_name) == 160 &&
              offsetof(Image, auto_increment_mode) == 2212 && sizeof(Image) == 2224 &&
              std::has_unique_object_representations_v<Image>);

// Makes settings from an image, or an image from settings. A text need not be terminated.
template <class Target, class Source>
Target Converted(const Source& source) {
  Target target = {};
  target.type = source.type;
  target.options = source.options;
  target.sql_cache_option = source.sql_cache_option;
  target.cache_size = source.cache_size;
  target.deleted_cache_size = source.deleted_cache_size;
  target.keep_values = source.keep_values;
  target.delayed = source.delayed;
  target.key_broken = source.key_broken;
  CopyCut(target.group_name, NameOf(source.group_name, kMostCardName));
  CopyCut(target.sequence_name, NameOf(source.sequence_name, kMostCardName));
  CopyCut(target.class_name, NameOf(source.class_name, kMostCardGroupClassName));
  target.auto_increment_mode = source.auto_increment_mode;
  target.most_lines = source.most_lines;
  return target;
}

// ---- Writing. The file remembers the first failure.

template <class Value>
void Write(_BufFileS* file, const Value& value) {
  FileWriteNByteF(file, &value, sizeof value);
}

void WriteCardGroup(_BufFileS* file, const _CardGrpS& card_group) {
  auto image = Converted<Image>(card_group.settings);
  image.tag = _CardGrpS::kTag;
  Write(file, kCardGroupMarker);
  Write(file, image);
  AttrSaveListToUVltF(file, &card_group.attributes);
  Write(file, uint8_t{card_group.spicing != nullptr});
  if (card_group.spicing) {
    WriteSpicingTexts(file, card_group.spicing->texts);
    Write(file, uint8_t{card_group.spicing->replaces_where});
  }
  for (const _CardGrpS& child : ChildrenOf(card_group)) WriteCardGroup(file, child);
  Write(file, kEndMarker);
}

void WriteCard(_BufFileS* file, const _CardDefS& card) {
  Write(file, kCardMarker);
  FileWriteStrV(file, card.name, kNotWritten);
  FileWriteStrV(file, card.class_name, kNotWritten);
  Write(file, card.delete_optimization);
  AttrSaveListToUVltF(file, &card.attributes);
  if (card.root) {
    WriteCardGroup(file, *card.root);
  } else {
    Write(file, kEndMarker);
  }
}

// ---- Reading

void ShowCreationFailure(ResultCode result) {
  if (result == kOutOfMemory) return ErrDispOOMV();
  char16_t text[256];
  ErrGetErrTextFromErrCodeF(result, text, std::size(text));
  ErrDispVAErrV(u"%s", nullptr, kIconExclamation, text);
}

// Reads the cards of a module. The functions return only failures that the user has been told of. When the
// reader itself has failed, all loops end, and its Finish reports that.
class SectionReader {
 public:
  SectionReader(_ModuleS* module, _BufFileS* file) : module_(module), file_(file), reader_(file) {}

  ResultCode ReadAll() {
    while (reader_.Marker<uint8_t>()) {
      if (ResultCode result = ReadCard()) return result;
    }
    return reader_.Finish(kNotRead);
  }

 private:
  ResultCode ReadCard() {
    char16_t name[kMostCardName + 1], class_name[kMostCardClassName + 1];
    reader_.Name(name);
    reader_.Name(class_name);
    const auto delete_optimization = reader_.Number<uint32_t>();
    if (!reader_) return kSuccess;

    _CardDefS* card;
    if (ResultCode result = CardDefCreateCardF(module_, name, delete_optimization, &card)) {
      if (result == kAlreadyExists) {
        ShowDefinedTwice(module_, name);
      } else {
        ShowCreationFailure(result);
      }
      return kAlreadyShown;
    }
    CardDefSetClassNameF(card, class_name);
    if (ResultCode result = AttrLoadListFromUVltF(file_, &card->attributes)) return result;
    return reader_.Marker<uint8_t>() ? ReadCardGroup(card, nullptr, 1) : kSuccess;
  }

  ResultCode ReadCardGroup(_CardDefS* card, _CardGrpS* father, uint32_t level) {
    if (level > kMostLevels) {
      ReportAndBreak(kOverflow, kTooDeep);
      return kAlreadyShown;
    }
    Image image;
    if (!reader_.Block(&image, sizeof image)) return kSuccess;
    _CardGrpS* card_group;
    ResultCode result =
        CreateCardGroup(card, father, nullptr, Converted<CardGroupSettings>(image), nullptr, card_group);
    if (result != kSuccess) {
      ShowCreationFailure(result);
      return result;
    }
    result = AttrLoadListFromUVltF(file_, &card_group->attributes);
    if (result != kSuccess) return result;
    if (!CardGrpIsHndValidB(card_group)) return kBadHandle;  // it was deleted while a report was shown
    if (reader_.Marker<uint8_t>()) ReadSpicingOf(*card_group);
    while (result == kSuccess && reader_.Marker<uint8_t>())
      result = ReadCardGroup(card, card_group, level + 1);
    return result;
  }

  void ReadSpicingOf(_CardGrpS& card_group) {
    card_group.spicing = ReadSpicing<_CardGrpSqlSpicingS>(reader_);
    if (!card_group.spicing) return reader_.Fail(kOutOfMemory);
    card_group.spicing->replaces_where = reader_.Marker<uint8_t>();
  }

  _ModuleS* const module_;
  _BufFileS* const file_;
  CheckedReader reader_;
};

}  // namespace

ResultCode CardDefSaveToUVltF(_ModuleS* module, _BufFileS* file) {
  if (!ModGetNamePsz(module) || !FileValidHndH(file)) return kBadHandle;
  for (_CardDefS* card = CardDefModGetFirstH(module); card && !HasWritingFailed(file);
       card = CardDefModGetNextH(card)) {
    WriteCard(file, *card);
  }
  const ResultCode result = FileWriteNByteF(file, &kEndMarker, sizeof kEndMarker);
  return result ? result : WritingResult(file);
}

ResultCode CardDefLoadFromUVltF(_ModuleS* module, _BufFileS* file) {
  if (!ModGetNamePsz(module) || !FileValidHndH(file)) return kBadHandle;
  return SectionReader(module, file).ReadAll();
}
