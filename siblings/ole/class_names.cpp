// The list of a module is always empty. A file holds its count, 0.
#include "siblings/common/file_section.h"
#include "siblings/ole.h"
#include "zqkrnl/list.h"

namespace siblings {

void OleModInitTypeInfoNameListV(_ListHeaderS* list) { ListInitHeaderV(list, 0, kSinglyLinked, nullptr); }

ResultCode OleModLoadTypeInfoNameFromVltF(_ModuleS*) { return kSuccess; }

ResultCode OleModSaveTypeInfoNameFromMVltF(_ModuleS*, _BufFileS* file) {
  SectionWriter writer(file);
  writer.Number(0);
  return writer.result();
}

ResultCode OleModLoadTypeInfoNameFromMVltF(_ModuleS*, _BufFileS* file) {
  SectionReader reader(file);
  reader.Expect(reader.Number() == 0);
  return reader.result();
}

bool OleModIsTypeInfoNameExistB(_ModuleS*, const ClassId*) { return false; }

}  // namespace siblings
