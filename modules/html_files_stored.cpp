// The HTML files of a module in the repository and in its local file. The section there, with names as a u16
// count and the characters:
//
//   u8 0, or:      u8 1 | options | u32 count | files
//   a file:        name | options | u32 count | assignments | attribute list
//   an assignment: form | control | group | field | u32 type
//   options:       u32 of two bits each, the first lowest | u8 multi-language | u32 count | description
#include <memory>

#include "environment/files/checked_reader.h"
#include "modules/html_files.h"
#include "modules/loading/module.h"
#include "zqkrnl/attr.h"
#include "zqkrnl/err.h"

namespace {

using siblings::DbText;

constexpr uint32_t HtmlPlace(uint16_t number) { return Place(Module::modhtmlfile, number); }
constexpr uint32_t kNoAssignmentCursor = HtmlPlace(42), kNoFileCursor = HtmlPlace(54),
                   kNotBound = HtmlPlace(60), kNotDefined = HtmlPlace(61), kNotExecuted = HtmlPlace(62),
                   kNotFetched = HtmlPlace(63), kNotClosed = HtmlPlace(64), kBadAttributes = HtmlPlace(65),
                   kNoAssignments = HtmlPlace(66), kNotRead = HtmlPlace(67);

constexpr char16_t kVersion[] = u"V1.00";
constexpr char16_t kContainerRow[] = u"$GLOBAL";
constexpr uint32_t kMostControlName = 255, kMostDescription = 8192;  // forms have names as long as controls
constexpr int32_t kCursorOption = 4;

constexpr char16_t kFileQuery[] =
    u"SELECT HTMLFILENAME,HTMLOPT,ISMULTILANGUAGE,ATTRSVAL,HTMLFILEDESC FROM MODHTMLFILE WHERE "
    u"APPSYSTNAME=:APPSYSTNAME AND MODNAME=:MODNAME ORDER BY HTMLFILENAME";
constexpr char16_t kAssignmentQuery[] =
    u"SELECT HTMLFORMNAME,HTMLCTLNAME,GRPNAME,FLDNAME,ASSIGNTYPE FROM MODHTMLFILEASSIGN WHERE "
    u"APPSYSTNAME=:APPSYSTNAME AND MODNAME=:MODNAME AND HTMLFILENAMEUC=:HTMLFILENAMEUC ORDER BY "
    u"HTMLFORMNAME,HTMLCTLNAME";

// Unpacks options, which the repository and the local file hold alike. The description is borrowed, and null
// when it is empty.
HtmlOptions Unpack(uint32_t packed, bool multi_language, char16_t* description) {
  HtmlOptions options = {{}, multi_language, *description ? description : nullptr};
  for (uint32_t i = 0; i < kHtmlOptionCount; ++i) options.values[i] = packed >> 2 * i & 3;
  return options;
}

ResultCode ShowOutOfMemory() {
  ErrDispOOMV();
  return kOutOfMemory;
}

ResultCode SetOptions(_ModHTMLFileS* container, const HtmlOptions& options) {
  const ResultCode result =
      ModHTMLFileChgOptF(container, options.values, options.multi_language, options.description);
  return result == kOutOfMemory ? ShowOutOfMemory() : result;
}

_HTMLFileS* AddFile(_ModHTMLFileS* container, const char16_t* name, const HtmlOptions& options) {
  return ModHTMLFileAddHTMLFileH(container, name, options.values, options.multi_language,
                                 options.description);
}

// ---- From the repository

// Hands each row of a query to `take_row`. `file_name` is null for the query that has no such input.
template <class TakeRow, class... Outputs>
ResultCode ReadRows(const char16_t* text, uint32_t place, _ModuleS* module, const char16_t* file_name,
                    TakeRow take_row, Outputs&... outputs) {
  if (!ModIsHndValidB(module)) return kBadHandle;
  const ModuleKey key(*module);
  RepositoryQuery query(kNotClosed);
  if (ResultCode result = query.OpenOn(nullptr, text, static_cast<int32_t>(place), kCursorOption))
    return result;
  const ResultCode bound = query.BindAll(
      {{u":APPSYSTNAME", key.system.text}, {u":MODNAME", key.name.text}, {u":HTMLFILENAMEUC", file_name}});
  if (query.Check(bound, OnFailure::kInternalError, kNotBound)) return bound;
  if (ResultCode result = query.Check(query.DefineAll(outputs...), OnFailure::kInternalError, kNotDefined))
    return result;
  if (ResultCode result = query.Execute(kNotExecuted)) return result;
  return query.ForEachRow(OnFailure::kShow, kNotFetched, take_row);
}

struct FileRow {
  DbText<kMostPathLength> name;
  DbNumber<12> options, multi_language;
  DbText<255> attributes;
  DbText<kMostDescription> description;
};

ResultCode TakeFileRow(_ModHTMLFileS* container, FileRow& row) {
  row.description.text[row.description.length] = 0;
  const HtmlOptions options =
      Unpack(row.options.Value(), row.multi_language.Value() != 0, row.description.text);
  if (platform::EqualNoCase(row.name.Trimmed(), kContainerRow)) return SetOptions(container, options);
  _HTMLFileS* file = AddFile(container, row.name.Cut(), options);
  if (!file) return ShowOutOfMemory();
  Expect(AttrParseListF(&file->attributes, row.attributes.Cut()), kBadAttributes);
  Expect(HTMLFileReadAssignmentFromDBF(file), kNoAssignments);
  return kSuccess;
}

// ---- In the local file

template <class Integer>
void WriteNumber(_BufFileS* out, Integer number) {
  FileWriteNByteF(out, &number, sizeof number);
}

template <class Count>
void WriteText(_BufFileS* out, const char16_t* text, size_t most) {
  const auto count = static_cast<Count>(std::min(TextOrEmpty(text).size(), most));
  WriteNumber(out, count);
  if (count > 0) FileWriteNByteF(out, text, count * sizeof(char16_t));
}

void WriteOptions(_BufFileS* out, const HtmlOptions& options) {
  uint32_t packed = 0;
  for (uint32_t i = 0; i < kHtmlOptionCount; ++i) packed |= (options.values[i] & 3) << 2 * i;
  WriteNumber(out, packed);
  WriteNumber<uint8_t>(out, options.multi_language);
  WriteText<uint32_t>(out, options.description, kMostDescription);
}

ResultCode WriteFile(_BufFileS* out, _HTMLFileS& file) {
  WriteText<uint16_t>(out, file.name, kMostPathLength);
  WriteOptions(out, file.options);
  WriteNumber(out, file.assignments.count);
  for (const _HTMLCtlAssignS* assignment = HTMLFileGetFirstAssignmentH(&file); assignment;
       assignment = assignment->next) {
    for (const char16_t* name :
         {assignment->form, assignment->control, +assignment->group, +assignment->field})
      WriteText<uint16_t>(out, name, kMostControlName);
    WriteNumber(out, assignment->type);
  }
  return AttrSaveListToUVltF(out, &file.attributes);
}

HtmlOptions ReadOptions(CheckedReader& reader, std::span<char16_t> description) {
  const auto packed = reader.Number<uint32_t>();
  const bool multi_language = reader.Marker<uint8_t>();
  reader.WholeText(description);
  return Unpack(packed, multi_language, description.data());
}

void ReadAssignments(CheckedReader& reader, _HTMLFileS* file) {
  for (uint32_t left = reader.Count(4 * sizeof(uint16_t) + sizeof(uint32_t)); left > 0 && reader; --left) {
    char16_t form[kMostControlName + 1], control[kMostControlName + 1];
    char16_t group[kMostFieldName + 1], field[kMostFieldName + 1];
    reader.WholeText<uint16_t>(form);
    reader.WholeText<uint16_t>(control);
    reader.WholeText<uint16_t>(group);
    reader.WholeText<uint16_t>(field);
    const auto type = reader.Number<uint32_t>();
    if (reader) HTMLFileAddCtlAssignmentH(file, form, control, group, field, type);
  }
}

}  // namespace

ResultCode ModHTMLFileReadFromDBF(_ModHTMLFileS* container) {
  if (!ModHTMLFileIsHndValidB(container)) return kBadHandle;
  const auto row = std::make_unique<FileRow>();
  bool has_rows = false;
  const auto take_row = [&] {
    has_rows = true;
    return TakeFileRow(container, *row);
  };
  const ResultCode result =
      ReadRows(kFileQuery, kNoFileCursor, container->module, nullptr, take_row, row->name, row->options,
               row->multi_language, row->attributes, row->description);
  return result || has_rows ? result : kNotFound;
}

ResultCode HTMLFileReadAssignmentFromDBF(_HTMLFileS* file) {
  if (!HTMLFileIsHndValidB(file)) return kBadHandle;
  KeyText<kMostPathLength> name;
  name.Set(file->name);
  DbText<kMostControlName> form, control;
  DbText<kMostFieldName> group, field;
  DbNumber<12> type;
  const auto take_row = [&]() -> ResultCode {
    return HTMLFileAddCtlAssignmentH(file, form.Cut(), control.Cut(), group.Cut(), field.Cut(), type.Value())
               ? kSuccess
               : ShowOutOfMemory();
  };
  return ReadRows(kAssignmentQuery, kNoAssignmentCursor, file->container->module, name.text, take_row, form,
                  control, group, field, type);
}

ResultCode ModHTMLFileModLoadFromVltF(_ModuleS* module) {
  if (!ModIsHndValidB(module)) return kBadHandle;
  _ModHTMLFileS* container = ModHTMLFileCreateH(module, kVersion);
  if (!container) return ShowOutOfMemory();
  const ResultCode result = ModHTMLFileReadFromDBF(container);
  return result == kNotFound ? ModHTMLFileDelF(container) : result;
}

ResultCode ModHTMLFileModSaveToUVltF(_ModuleS* module, _BufFileS* out) {
  if (!ModIsHndValidB(module) || !FileValidHndH(out)) return kBadHandle;
  _ModHTMLFileS* container = ModHTMLFileFindH(module);
  WriteNumber<uint8_t>(out, container != nullptr);
  if (!container) return WritingResult(out);
  WriteOptions(out, container->options);
  WriteNumber(out, container->files.count);
  for (_HTMLFileS* file = ModHTMLFileGetFirstHTMLFileH(container); file; file = file->next) {
    if (ResultCode result = WriteFile(out, *file)) return result;
  }
  return WritingResult(out);
}

ResultCode ModHTMLFileModLoadFromUVltF(_ModuleS* module, _BufFileS* in) {
  if (!ModIsHndValidB(module) || !FileValidHndH(in)) return kBadHandle;
  CheckedReader reader(in);
  if (!reader.Marker<uint8_t>()) return reader.Finish(kNotRead);
  _ModHTMLFileS* container = ModHTMLFileCreateH(module, kVersion);
  if (!container) return ShowOutOfMemory();
  char16_t name[kPathSize], description[kMostDescription + 1];
  if (ResultCode result = SetOptions(container, ReadOptions(reader, description))) return result;

  constexpr uint32_t kLeastFileBytes = 19;
  for (uint32_t left = reader.Count(kLeastFileBytes); left > 0; --left) {
    reader.WholeText<uint16_t>(name);
    const HtmlOptions options = ReadOptions(reader, description);
    if (!reader) break;
    _HTMLFileS* file = AddFile(container, name, options);
    if (!file) return ShowOutOfMemory();
    ReadAssignments(reader, file);
    if (!reader) break;
    if (ResultCode result = AttrLoadListFromUVltF(in, &file->attributes)) return result;
  }
  return reader.Finish(kNotRead);
}
