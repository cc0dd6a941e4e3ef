// The HTML files of a module.
#include <gmock/gmock.h>

#include "tests/support/database_witness.h"
#include "tests/support/modules.h"
#include "tests/support/small_shop.h"
#include "zqkrnl/attr.h"
#include "zqkrnl/file.h"
#include "zqkrnl/htmlfile.h"

namespace {

using platform::Utf8;

using HtmlFiles = WithSmallShop;

std::string Describe(_ModHTMLFileS* container) {
  uint32_t options[kHtmlOptionCount];
  ModHTMLFileGetOptF(container, options);
  std::string text = std::to_string(options[0]) + std::to_string(options[1]) + std::to_string(options[12]) +
                     Utf8(platform::TextOrEmpty(ModHTMLFileGetDescPsz(container)));
  for (auto* file = ModHTMLFileGetFirstHTMLFileH(container); file; file = HTMLFileGetNextHTMLFileH(file)) {
    text += " " + Utf8(HTMLFileGetFileNamePsz(file)) + (HTMLFileIsMultiLanguageB(file) ? "*" : "") +
            std::to_string(HTMLFileGetAttrListP(file)->count);
    for (auto* one = HTMLFileGetFirstAssignmentH(file); one; one = HTMLCtlAssignGetNextH(one))
      text += "," + Utf8(HTMLCtlAssignGetCtlNamePsz(one)) + "=" + Utf8(HTMLCtlAssignGetFldNamePsz(one));
  }
  return text;
}

TEST_F(HtmlFiles, ComeFromTheRepositoryAndAgainFromAFile) {
  ASSERT_EQ(siblings::DbRunScript(kRepository, R"(
      INSERT INTO MODHTMLFILE VALUES ('SHOP','WEB','$global',0x3000006,0,NULL,'All'),
        ('SHOP','WEB','b.htm',0,0,NULL,NULL), ('SHOP','WEB','a.htm',1,1,'X=1;Y=2','First');
      INSERT INTO MODHTMLFILEASSIGN VALUES ('SHOP','WEB','A.HTM','f','n','G','NAME',1),
        ('SHOP','WEB','A.HTM','f','c','G','CITY',2))"),
            u"");
  _ModuleS *web = ModuleOf(u"SHOP", u"Web"), *plain = ModuleOf(u"SHOP", u"PLAIN");
  _BufFileS* file = FileOpenFileExH(u"D:\\copy", kFileCreate, nullptr);
  for (_ModuleS* module : {plain, web}) {
    EXPECT_EQ(ModHTMLFileModLoadFromVltF(module), kSuccess);
    EXPECT_EQ(ModHTMLFileModSaveToUVltF(module, file), kSuccess);
  }
  FileCloseFileF(file);
  const char* expected = "213All a.htm*2,c=CITY,n=NAME b.htm0";
  EXPECT_EQ(Describe(ModHTMLFileFindH(web)), expected);
  EXPECT_EQ(ModHTMLFileDelF(ModHTMLFileFindH(web)), kSuccess);
  EXPECT_EQ(ModHTMLFileGetNextH(nullptr), nullptr);

  file = FileOpenFileExH(u"D:\\copy", kFileRead, nullptr);
  for (_ModuleS* module : {plain, web}) EXPECT_EQ(ModHTMLFileModLoadFromUVltF(module, file), kSuccess);
  FileCloseFileF(file);
  EXPECT_EQ(Describe(ModHTMLFileFindH(web)), expected);
  EXPECT_EQ(ModHTMLFileFindH(plain), nullptr);
}

TEST_F(HtmlFiles, AreFoundChangedAndDeleted) {
  _ModHTMLFileS* container = ModHTMLFileCreateH(ModuleOf(u"SHOP", u"Web"), u"V1.00");
  uint32_t options[kHtmlOptionCount];
  ModHTMLFileGetOptF(container, options);
  EXPECT_THAT(options, testing::ElementsAre(1, 1, 1, 1, 1, 1, 0, 1, 1, 1, 0, 1, 1));
  _HTMLFileS* file = ModHTMLFileAddHTMLFileH(container, u"a.b.htm  ", options, false, u"Kept");
  _HTMLFileS* later = ModHTMLFileAddHTMLFileH(container, u"a.b", options, false, nullptr);
  EXPECT_EQ(ModHTMLFileFindHTMLFileH(container, u"A.B"), file);
  EXPECT_EQ(ModHTMLFileFindHTMLFileH(container, u"a"), later);
  HTMLFileChgF(file, options, true, nullptr);
  EXPECT_EQ(Utf8(HTMLFileGetDescPsz(file)), "Kept");

  char16_t path[kPathSize];
  HTMLFileGetFullPathF(file, 0, path, kMostPathLength);
  EXPECT_THAT(Utf8(path), testing::EndsWith("\\SHOP\\Web\\a.b.htm"));
  HTMLFileGetFullPathF(file, 0, path, 2);
  EXPECT_EQ(Utf8(path).size(), 2u);

  _HTMLCtlAssignS* assignment = HTMLFileAddCtlAssignmentH(file, u"Form ", u"Ctl", u"G", u"F", 1);
  EXPECT_EQ(HTMLFileFindAssignmentH(file, u"FORM", u"ctl"), assignment);
  EXPECT_EQ(HTMLFileDelF(file), kSuccess);
  EXPECT_EQ(HTMLCtlAssignDelF(assignment), kBadHandle);
  EXPECT_EQ(ModHTMLFileGetCountU(container), 1u);
}

}  // namespace
