#include <gtest/gtest.h>

#include "platform/desktop/graphics.h"
#include "platform/modules.h"
#include "resources/templates.h"

namespace {

using namespace platform;

TEST(DesktopResources, AreFoundByModuleKindAndName) {
  static constexpr MenuItem kFirst[] = {rows::Command(1, {u"Un", u"One"})}, kSecond[] = {rows::Separator()};
  const Handle other = AsHandle(0x1234);
  const InFiveLanguages named(u"SOMEMENU", kFirst);
  const Resource numbered(nullptr, u"#2000", kFirst), foreign(other, 2000, kSecond);
  const struct {
    Handle module;
    ResourceName name;
    const MenuItem* table;
    Language language = Language::kEnglish;
  } cases[] = {{nullptr, u"somemenu1", kFirst, Language::kFrench},
               {KernelModule(), u"SOMEMENU5", kFirst},
               {nullptr, 2000, kFirst},
               {other, u"#2000", kSecond},
               {other, u"SOMEMENU1", nullptr},
               {nullptr, u"SOMEMENU0", nullptr},
               {nullptr, u"SOMEMENU6", nullptr},
               {nullptr, u"SOMEMENU", nullptr},
               {nullptr, u"", nullptr},
               {nullptr, u"#2000x", nullptr},
               {nullptr, 2064, nullptr}};
  for (const auto& row : cases) {
    const auto found = FindMenuTemplate(row.module, row.name);
    EXPECT_EQ(found.table.data(), row.table) << &row - cases;
    EXPECT_EQ(found.language, row.language) << &row - cases;
  }
  EXPECT_EQ(FindDialogTemplate(nullptr, 2000).table, nullptr);
  {
    const Resource later(nullptr, 2000, kSecond);
    EXPECT_EQ(FindMenuTemplate(nullptr, 2000).table.data(), kSecond);
  }
  EXPECT_EQ(FindMenuTemplate(nullptr, 2000).table.data(), kFirst);
}

TEST(DesktopResources, APictureIsWhiteAsABitmapAndClearAsAnIconWhereItHasNoInk) {
  static constexpr const char* kRows[] = {"r.", "."};
  static constexpr PictureTemplate::Ink kInks[] = {{'r', RGB(255, 0, 0)}};
  static constexpr PictureTemplate kDot{kRows, kInks};
  const Resource dot(nullptr, 9000, &kDot);
  const Handle bitmap = LoadBitmapW(nullptr, 9000), context = CreateCompatibleDC(nullptr);
  EXPECT_EQ(GetBitmapPicture(bitmap).pixels, (std::vector<uint32_t>{0xFFFF0000, ~0u, ~0u, ~0u}));
  SelectObject(context, bitmap);
  FillRect(context, {0, 0, 2, 2}, GetStockObject(BLACK_BRUSH));
  DrawIcon(context, 0, 0, LoadIconW(nullptr, 9000));
  EXPECT_EQ(GetBitmapPicture(bitmap).pixels,
            (std::vector<uint32_t>{0xFFFF0000, 0xFF000000, 0xFF000000, 0xFF000000}));
  EXPECT_EQ(LoadIconW(nullptr, 9000), LoadIconW(nullptr, u"#9000"));
  EXPECT_EQ(LoadBitmapW(nullptr, 9001), nullptr);
  DeleteDC(context);
  DeleteObject(bitmap);
}

}  // namespace
