/*
 * Tests which locale a thread starts with and what GetLocaleInfoW answers for it. The starting
 * locale comes from the desktop's settings file or else from the environment, and the tests call
 * ResetAll after changing either, so that it is worked out afresh. Item wraps the query and checks
 * its return value each time.
 */
#include "platform/locale.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <thread>

#include "platform/test_hooks.h"
#include "tests/support/reset_all.h"

namespace platform {
namespace {

std::u16string Item(uint32_t identifier, LocaleItem item, int size = 13) {
  char16_t value[13] = u"untouched";
  int written = GetLocaleInfoW(identifier, item, value, size);
  // A failed call must return 0 and leave the buffer alone, so "untouched" stands for failure. On
  // success the count includes the terminator: "$" gives 2.
  std::u16string text = value;
  EXPECT_EQ(written, text == u"untouched" ? 0 : static_cast<int>(text.size()) + 1);
  return text;
}

TEST(Locale, EveryThreadHasItsOwn) {
  SetThreadLocale(0x0C0C);
  std::thread([] { EXPECT_NE(GetThreadLocale(), 0x0C0Cu); }).join();
  EXPECT_EQ(GetThreadLocale(), 0x0C0Cu);
  EXPECT_EQ(Item(0x0C0C, LOCALE_SCURRENCY), u"$");
  EXPECT_EQ(Item(0x0C0C, LOCALE_IDATE), u"2");
  EXPECT_EQ(Item(0x0C0C, LOCALE_SMONTHOUSANDSEP), u"\u00A0");
  EXPECT_EQ(Item(0x0407, LOCALE_SDATE), u".");
  ResetAll();
}

TEST(Locale, StartsWithTheHosts) {
  // LC_ALL goes before LC_MONETARY, and that before LANG; an empty one counts as unset. Encoding
  // and "@euro" are ignored. A country that isn't known falls back to its language, as fr_BE does
  // to 0x040C, and an unknown language to 0x0409.
  struct {
    const char *all, *monetary, *language;
    uint32_t identifier;
  } cases[] = {
      {"", "", "", 0x0409},
      {"C.UTF-8", "fr_FR", "fr_FR", 0x0409},
      {"", "fr_CA.UTF-8", "de_DE", 0x0C0C},
      {"", "", "fr_BE@euro", 0x040C},
      {"en_GB.ISO-8859-1", "", "", 0x0809},
      {"", "", "es", 0x0C0A},
      {"", "", "en_AU.UTF-8", 0x0C09},
      {"", "", "pl", 0x0415},
      {"", "", "xx_XX", 0x0409},
  };
  for (const auto& row : cases) {
    setenv("LC_ALL", row.all, 1);
    setenv("LC_MONETARY", row.monetary, 1);
    setenv("LANG", row.language, 1);
    ResetAll();
    EXPECT_EQ(GetThreadLocale(), row.identifier) << row.all << '|' << row.monetary << '|' << row.language;
  }
}

TEST(Locale, TheDesktopsSettingsGoFirst) {
  const std::filesystem::path folder = std::filesystem::path(getenv("ZQ_TEST_TEMPORARY")) / "locale";
  std::filesystem::create_directories(folder / "zqkrnl");
  // The stream is a temporary, so the file is closed and complete before ResetAll.
  std::ofstream(folder / "zqkrnl/desktop.ini") << "[Locale]\nName=de_CH\nDateSeparator=-\nCurrency=Fr.\n";
  setenv("XDG_CONFIG_HOME", folder.c_str(), 1);
  setenv("LC_ALL", "en_US.UTF-8", 1);
  ResetAll();
  EXPECT_EQ(GetThreadLocale(), 0x0807u);
  EXPECT_EQ(Item(0x0807, LOCALE_SDATE), u"-");
  EXPECT_EQ(Item(0x0807, LOCALE_SCURRENCY), u"Fr.");
  // The file sets no decimal sign, so this one comes from the locale itself.
  EXPECT_EQ(Item(0x0807, LOCALE_SDECIMAL), u".");
  EXPECT_EQ(Item(0x0409, LOCALE_SCURRENCY), u"$") << "they are the user's, not those of another country";
  std::filesystem::remove_all(folder);
}

TEST(Locale, SingleItemsCanFail) {
  EXPECT_EQ(Item(kFreeLocale, LOCALE_SDATE), u"untouched");
  SetFreeLocaleItem(LOCALE_SDATE, u"~");
  // These 13 characters need 14 places with the terminator, one more than Item's buffer has.
  SetFreeLocaleItem(LOCALE_SCURRENCY, u"thirteen long");
  EXPECT_EQ(Item(kFreeLocale, LOCALE_SDATE), u"~");
  EXPECT_EQ(Item(kFreeLocale, LOCALE_STIME), u"untouched");
  EXPECT_EQ(Item(kFreeLocale, LOCALE_SCURRENCY), u"untouched");
  // A null pointer takes the item away again, and the query fails as it did at first.
  SetFreeLocaleItem(LOCALE_SDATE, nullptr);
  EXPECT_EQ(Item(kFreeLocale, LOCALE_SDATE), u"untouched");
  EXPECT_EQ(Item(0x7FFF, LOCALE_SDATE), u"untouched");
  EXPECT_EQ(Item(0x0409, LOCALE_SDATE, 1), u"untouched");
  ResetAll();
}

}  // namespace
}  // namespace platform
