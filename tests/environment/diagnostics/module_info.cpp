/*
 * Checks how version details of modules are read, listed and shown in a dialog. The fixture builds
 * a small module folder behind drive D: and registers version texts for two of its files. The
 * tests start with single texts, go on to linked lists with their memory, and end with the list
 * view and the dialog that present them. Dialog steps are queued first and run while the call that
 * shows the dialog is still active.
 */
#include <filesystem>
#include <fstream>

#include "platform/desktop/controls.h"
#include "platform/desktop/test_hooks.h"
#include "platform/failure_plan.h"
#include "platform/modules.h"
#include "platform/test_hooks.h"
#include "tests/environment/desktop.h"

namespace {

using namespace platform;
namespace step = driver::step;
using testing::ElementsAre, testing::HasSubstr;
using Text = std::u16string;

// The product's modules lie on drive D:.
class Modules : public WithDesktop {
 protected:
  Modules() {
    char name[] = "/tmp/modules-XXXXXX";
    folder_ = mkdtemp(name);
    SetDrive(u'D', folder_.string());
    std::filesystem::create_directory(folder_ / "b");
    // The files are empty; only their names and the registered versions count. The text file must
    // not show up among the modules.
    for (const char* file : {"a.exe", "Z.DLL", "b/a.ocx", "notes.txt"}) std::ofstream{folder_ / file};
    RegisterVersion(u"D:\\Z.DLL",
                    {{u"CompanyName", u"Acme"}, {u"FileDescription", u"Zips"}, {u"FileVersion", u"1.2"}});
    RegisterVersion(u"D:\\a.exe", {{u"CompanyName", u"base"}});
    EnvSetEntryValF(nullptr, kEnvModuleFolder, u"D:\\");
  }
  ~Modules() override { std::filesystem::remove_all(folder_); }

  std::filesystem::path folder_;
};

TEST_F(Modules, VersionTextsAreCutOrEmpty) {
  // Room for 3 cuts "Acme" to "Ac". The description is not wanted and is passed as null with size
  // 0.
  char16_t company[3], version[9];
  EXPECT_TRUE(WutGetModuleVerInfoB(u"D:\\Z.DLL", company, 3, nullptr, 0, version, 9));
  EXPECT_EQ(Text(company) + version, u"Ac1.2");
  // The buffers still hold the earlier texts, so a failing call has to empty them.
  EXPECT_FALSE(WutGetModuleVerInfoB(u"D:\\notes.txt", company, 3, nullptr, 0, version, 9));
  EXPECT_EQ(Text(company) + version, u"");
}

TEST_F(Modules, ListsAreFreedWhereverTheyCameFrom) {
  uint32_t blocks = MemGetHeapInfoP()->blocks;
  _ModuleVerInfoS* list = WutBuildModuleVerInfoPt(false);
  std::vector<Text> lines;
  for (auto* node = list; node; node = node->next) {
    lines.push_back(Text(node->name) + u'|' + node->company + u'|' + node->description + u'|' +
                    node->version);
  }
  // The order ignores case, subfolders are included, and a module without version details has
  // empty texts instead of null ones.
  EXPECT_THAT(lines, ElementsAre(u"a.exe|base||", u"b\\a.ocx|||", u"Z.DLL|Acme|Zips|1.2"));
  WutFreeModuleVerInfoV(list);
  EXPECT_EQ(MemGetHeapInfoP()->blocks, blocks);

  // This list is built with a data instance and freed after its end; the last one below is built
  // without an instance and freed with one. Freeing must not depend on the instance that is
  // current.
  list = WutBuildModuleVerInfoPt(true);
  instance_.reset();
  WutFreeModuleVerInfoV(list);
  EXPECT_EQ(WutBuildModuleVerInfoPt(false), nullptr);

  SetProcessModules({{KernelModule(), KernelModule(), KernelModule()}});
  // The second allocation fails, so of three modules only the first is listed. The list ends
  // properly there, and its node is complete.
  PlanFailure({.operation = Operation::kMalloc, .pass = 1, .fail = 1});
  list = WutBuildModuleVerInfoPt(true);
  ASSERT_NE(list, nullptr);
  EXPECT_EQ(list->next, nullptr);
  EXPECT_TRUE(*list->company && *list->description && *list->version);
  instance_.emplace();
  WutFreeModuleVerInfoV(list);
}

TEST_F(Modules, AListViewFillsItsParent) {
  Handle view = WutCreateVerInfoListViewH(main_window_, 7);
  EXPECT_EQ(PlaceOf(view), PlaceOf(main_window_));
  WutFillVerInfoListViewV(view, WutBuildModuleVerInfoPt(false));
  EXPECT_EQ(SendDlgItemMessageW(main_window_, 7, LVM_GETITEMCOUNT, 0, 0), 3);
  // A null list clears the view.
  WutFillVerInfoListViewV(view, nullptr);
  EXPECT_EQ(SendDlgItemMessageW(main_window_, 7, LVM_GETITEMCOUNT, 0, 0), 0);
}

TEST_F(Modules, TheDialogSortsAndCopiesItsRows) {
  // Rows are copied as name, company, version and description. Unlike in the plain list, the
  // module from the subfolder comes after those of the folder itself.
  const Text a = u"a.exe\tbase\t\t\r\n", z = u"Z.DLL\tAcme\t1.2\tZips\r\n", below = u"b\\a.ocx\t\t\t\r\n";
  auto expect = [](Text rows, std::string arrows) {
    // Captures by value, because the step runs in the dialog after this function has returned.
    return [=](const driver::ModalInfo& dialog) {
      EXPECT_EQ(driver::ClipboardText(), rows);
      for (int column = 0; column < 4; ++column) {
        HeaderItem item;
        SendMessageW(AsHandle(SendDlgItemMessageW(dialog.window, 91, LVM_GETHEADER, 0, 0)), HDM_GETITEM,
                     column, reinterpret_cast<int64_t>(&item));
        EXPECT_EQ(item.format & HDF_SORTUP ? '^' : item.format & HDF_SORTDOWN ? 'v' : '-', arrows[column]);
      }
    };
  };
  // A second click on the sorted column reverses it. A click on another column starts upwards
  // again: the empty company, then Acme, then base.
  driver::QueueSteps({step::Press(181), expect(a + z + below, "^---"), step::ClickColumn(91, 0),
                      step::Press(181), expect(below + z + a, "v---"), step::ClickColumn(91, 1),
                      step::Press(181), expect(below + z + a, "-^--"), step::Key(VK_ESCAPE)});
  EXPECT_EQ(WutShowVerInfoDlgBoxV(main_window_, false), 1);
}

TEST_F(Modules, TheDialogKeepsItsMarginsWhenItGrows) {
  auto grow = [](const driver::ModalInfo& dialog) {
    auto place = [&](int32_t id) { return PlaceOf(GetDlgItem(dialog.window, id), dialog.window); };
    Rect frame = PlaceOf(dialog.window), list = place(91), ok = place(IDOK), copy = place(181);
    MoveWindow(dialog.window, 0, 0, frame.Width() + 100, frame.Height() + 40, true);
    EXPECT_EQ(place(91), (Rect{list.left, list.top, list.right + 100, list.bottom + 40}));
    // The list takes up all the growth. The buttons move down by the full 40 but sideways by only
    // half of 100, which keeps them centred.
    EXPECT_EQ(place(IDOK), ok.MovedBy(50, 40));
    EXPECT_EQ(place(181), copy.MovedBy(50, 40));
  };
  driver::QueueSteps({grow, step::Press(IDOK)});
  EXPECT_EQ(WutShowVerInfoDlgBoxV(main_window_, false), 1);
}

TEST_F(Modules, TheDialogCopiesNothingWithoutADataInstance) {
  instance_.reset();
  driver::QueueSteps({[](const driver::ModalInfo& dialog) {
                        EXPECT_GT(SendDlgItemMessageW(dialog.window, 91, LVM_GETITEMCOUNT, 0, 0), 1);
                        // Without a data instance the rows are still shown, but copying is
                        // disabled.
                        EXPECT_FALSE(IsWindowEnabled(GetDlgItem(dialog.window, 181)));
                      },
                      step::Close()});
  EXPECT_EQ(WutShowVerInfoDlgBoxV(nullptr, true), 1);
}

TEST_F(Modules, DialogsAreCentredAndSpeakTheUserLanguage) {
  WutSetDefIconV(LoadIconW(nullptr, IDI_ASTERISK));
  // Each language has its own dialog number, even where the title is the same.
  for (auto [language, number, title] : {std::tuple{1u, 314u, u"Liste des modules"},
                                         {5u, 570u, u"Modules List"},
                                         {9u, 378u, u"Modules List"}}) {
    UseLanguage(language);
    driver::QueueSteps({[&](const driver::ModalInfo& dialog) {
                          EXPECT_EQ(std::pair(dialog.number, dialog.title), std::pair(number, Text(title)));
                          Rect place = PlaceOf(dialog.window);
                          // A centred dialog has edges that add up to the monitor's size, give or
                          // take one for odd sizes. The 800 shows that the whole monitor counts,
                          // not the work area of 760 or the owner's place.
                          EXPECT_NEAR(place.left + place.right, 1000, 1);
                          EXPECT_NEAR(place.top + place.bottom, 800, 1);
                          EXPECT_EQ(AsHandle(SendMessageW(dialog.window, WM_GETICON, ICON_BIG, 0)),
                                    WutGetDefIconH());
                        },
                        step::Key(VK_RETURN)});
    EXPECT_EQ(WutShowVerInfoDlgBoxV(main_window_, false), 1);
  }
}

TEST_F(Modules, OnlyADialogThatCannotBeMadeMeansALackOfMemory) {
  PlanFailure({.operation = Operation::kCreateDialog, .fail = 1});
  EXPECT_EQ(WutShowVerInfoDlgBoxV(main_window_, false), -1);
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("memory")));
  // A quit message also ends in -1 but must show no box; the fixture's teardown would find its
  // text.
  driver::QueueSteps({[](const driver::ModalInfo&) { PostQuitMessage(0); }});
  EXPECT_EQ(WutShowVerInfoDlgBoxV(main_window_, false), -1);
}

}  // namespace
