// The saved settings in the program's local file. Each section is a series of a mark and a record, and ends
// with a mark of 0.
#include "environment/files/checked_reader.h"
#include "program/settings/saved_settings.h"
#include "zqkrnl/file.h"

using namespace saved;

namespace {

// Writes the three lists of CurrentSavedSettings to an open file and reads them back. The public
// functions choose the list, record type and mark, and two templates run the loops. After saving
// or loading, default answers and print definitions are dropped from memory, while screen formats
// go through PrgCfgKeepBestScrFormatV instead. An empty list leaves just its closing mark, so
// sections that share a file must be loaded in the order in which they were saved.
constexpr uint8_t kScreenFormatMark = 100;
constexpr uint32_t kDefaultAnswerMark = 771, kPrintDefinitionMark = 1028;

// Overwrites the last element of each array, so that a text read without its end can't run past
// it: of the 33 characters of owner.name, the one at index 32 becomes 0.
template <class... Texts>
void Terminate(Texts&... texts) {
  ((std::span(texts).back() = 0), ...);
}
void TerminateTexts(_ScrFormatS& record) { Terminate(record.owner.name); }
void TerminateTexts(_PrtDefCfgS& record) { Terminate(record.owner.name, record.group, record.field); }
void TerminateTexts(_ValDefCfgS& record) {
  Terminate(record.owner.name, record.group, record.field, record.constant, record.source, record.step_text);
}

template <class Record, class Mark>
ResultCode WriteSection(_BufFileS* file, const List& list, Mark mark) {
  for (const Owner* owner = list.First(); owner; owner = owner->next) {
    // The copy keeps the list's own link intact while the one written becomes null.
    Record record = As<Record>(*owner);
    record.owner.next = nullptr;
    FileWriteNByteF(file, &mark, sizeof mark);
    if (ResultCode result = FileWriteNByteF(file, &record, sizeof record)) return result;
  }
  // Reusing the parameter gives the closing mark the width of the others: one byte for screen
  // formats, four for the rest.
  mark = 0;
  const ResultCode result = FileWriteNByteF(file, &mark, sizeof mark);
  return result ? result : WritingResult(file);
}

// Reads a section into the list, which is empty after a failure.
template <class Record, class Mark>
ResultCode ReadSection(_BufFileS* file, List& list) {
  PrgCfgEmptyListV(&list);
  CheckedReader reader(file);
  ResultCode result = kSuccess;
  Record record;
  while (reader.Marker<Mark>() && reader.Block(&record, sizeof record)) {
    TerminateTexts(record);
    // Add puts each record at the head, so the list holds the section in reverse.
    if (result == kSuccess) result = list.Add(record);  // without memory the rest is passed over
  }
  // A damaged section outweighs a lack of memory.
  if (!reader) result = kBadRecord;
  if (result != kSuccess) PrgCfgEmptyListV(&list);
  return result;
}

}  // namespace

ResultCode PrgCfgSaveScrFormatToUVltF(_BufFileS* file) {
  _PrgCfgS* block = CurrentSavedSettings();
  if (!block || !file) return kBadParameter;
  const ResultCode result = WriteSection<_ScrFormatS>(file, block->screen_formats, kScreenFormatMark);
  PrgCfgKeepBestScrFormatV();
  return result;
}

ResultCode PrgCfgSaveValDefToUVltF(_BufFileS* file) {
  _PrgCfgS* block = CurrentSavedSettings();
  if (!block || !file) return kBadParameter;
  const ResultCode result = WriteSection<_ValDefCfgS>(file, block->default_answers, kDefaultAnswerMark);
  PrgCfgEmptyListV(&block->default_answers);
  return result;
}

ResultCode PrgCfgSavePrtDefToUVltF(_BufFileS* file) {
  _PrgCfgS* block = CurrentSavedSettings();
  if (!block || !file) return kBadParameter;
  const ResultCode result = WriteSection<_PrtDefCfgS>(file, block->print_definitions, kPrintDefinitionMark);
  PrgCfgEmptyListV(&block->print_definitions);
  return result;
}

ResultCode PrgCfgLoadScrFormatFromUVltF(_BufFileS* file) {
  _PrgCfgS* block = CurrentSavedSettings();
  if (!block || !file) return kBadParameter;
  const ResultCode result = ReadSection<_ScrFormatS, uint8_t>(file, block->screen_formats);
  PrgCfgKeepBestScrFormatV();
  return result;
}

ResultCode PrgCfgLoadValDefFromUVltF(_BufFileS* file) {
  _PrgCfgS* block = CurrentSavedSettings();
  if (!block || !file) return kBadParameter;
  ResultCode result = ReadSection<_ValDefCfgS, uint32_t>(file, block->default_answers);
  if (result == kSuccess) result = PrgCfgApplyValDefF();
  PrgCfgEmptyListV(&block->default_answers);
  return result;
}

ResultCode PrgCfgLoadPrtDefFromUVltV(_BufFileS* file) {
  _PrgCfgS* block = CurrentSavedSettings();
  if (!block || !file) return kBadParameter;
  const ResultCode result = ReadSection<_PrtDefCfgS, uint32_t>(file, block->print_definitions);
  PrgCfgApplyPrtDefF();  // a program runs without them, too
  PrgCfgEmptyListV(&block->print_definitions);
  // A lack of memory isn't reported either, since the section has still been read to its end.
  return result == kBadRecord ? kBadRecord : kSuccess;
}
