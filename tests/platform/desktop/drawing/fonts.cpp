/*
 * Checks the desktop's fonts: the metrics a description leads to, the widths of texts, the choice
 * of a face and the listing of families. Most tests hand a LogFont to Measure, which creates the
 * font, selects it into the fixture's screen context, reads metrics and extent, and puts the
 * former font back. That context is shared by the whole test, so a mapping set on it also applies
 * to what Measure returns. The listing test collects names through the callback List instead. The
 * last test stands outside the fixture and lays down its own cells.
 */
#include <gtest/gtest.h>

#include <set>

#include "platform/code_page.h"
#include "platform/desktop/graphics.h"
#include "platform/desktop/test_hooks.h"
#include "tests/support/reset_all.h"

namespace platform {
namespace {

// The tests of this fixture run with both sources of fonts: the installed ones, whatever they are, and fixed
// metrics.
class DesktopFonts : public testing::TestWithParam<bool> {
 protected:
  DesktopFonts() {
    UseFixedMetrics(GetParam());
    screen_ = GetDC(nullptr);
  }
  ~DesktopFonts() override {
    ReleaseDC(nullptr, screen_);
    // The context has to be released first, because ResetAll returns the names of what is still
    // open and the list must be empty. A font or bitmap forgotten by a test therefore fails here,
    // after its body.
    EXPECT_EQ(ResetAll(), std::vector<std::string>());
  }
  // Returns the font's metrics, and the width of a text in it.
  TextMetrics Measure(const LogFont& description, std::u16string_view text = {}, int32_t* width = nullptr) {
    // The two declarators are initialized in order, so the font exists when SelectObject takes it.
    const Handle font = CreateFontIndirectW(description), former = SelectObject(screen_, font);
    TextMetrics metrics{};
    EXPECT_TRUE(GetTextMetricsW(screen_, metrics));
    Point size;
    EXPECT_TRUE(GetTextExtentPoint32W(screen_, text.data(), static_cast<int32_t>(text.size()), size));
    if (width) *width = size.x;
    // Selecting the former font returns the one it replaces, which proves that ours was in use
    // while measuring. It must be out of the context before it is deleted.
    EXPECT_EQ(SelectObject(screen_, former), font);
    EXPECT_TRUE(DeleteObject(font));
    return metrics;
  }

  Handle screen_;
};
// The empty prefix and the name generator give test names that end in the source of the fonts
// rather than in 0 or 1.
INSTANTIATE_TEST_SUITE_P(, DesktopFonts, testing::Bool(), [](const auto& test) {
  return test.param ? "WithFixedMetrics" : "WithInstalledFonts";
});

TEST_P(DesktopFonts, TheHeightIsTheOneAskedForAndTextGrowsWithIt) {
  // Starting from 1 and not 0 also demands that the average width at height 1 is at least 1.
  int32_t last_width = 1, last_small_width = 1;
  for (int32_t height = 1; height <= 127; ++height) {
    // A positive height asks for the whole cell: 20 must give a height of exactly 20, with ascent
    // and descent adding up to it.
    const TextMetrics cell = Measure({.height = height, .face = u"Arial"});
    EXPECT_EQ(cell.height, height);
    EXPECT_EQ(cell.ascent + cell.descent, cell.height);
    EXPECT_GE(cell.internal_leading, 0);
    EXPECT_GE(cell.average_width, last_width) << height;
    EXPECT_GE(cell.maximum_width, cell.average_width);
    last_width = cell.average_width;

    // A negative height asks for the characters without the internal leading. For -20 a cell of 23
    // with a leading of 3 would pass, since 23 - 3 = 20, so these widths are compared only with
    // each other and not with those above.
    const TextMetrics characters = Measure({.height = -height, .face = u"Arial"});
    EXPECT_EQ(characters.height - characters.internal_leading, height);
    EXPECT_GE(characters.average_width, last_small_width) << height;
    last_small_width = characters.average_width;
  }
  // At the smallest sizes the average width must be exactly 1, whichever sign the height has.
  EXPECT_EQ(Measure({.height = 1, .face = u"Tahoma"}).average_width, 1);
  EXPECT_EQ(Measure({.height = -1, .face = u"Tahoma"}).average_width, 1);
  EXPECT_EQ(Measure({}).height, 16);
}

TEST_P(DesktopFonts, FixedPitchFontsGiveEveryCharacterTheAverageWidth) {
  // Each text is a single UTF-16 unit, so its extent can be compared directly with one average
  // width. The control character and the Chinese one must not fall out of the grid either.
  const char16_t* const texts[] = {u"i", u"W", u" ", u"\u00E9", u"\u4E2D", u"\u0001", u"\u2014"};
  for (const char16_t* face : {u"Courier New", u"courier", u"Fixedsys"})
    for (int32_t width : {0, 5, 13})
      for (int32_t weight : {FW_NORMAL, FW_BOLD})
        for (bool italic : {false, true})
          for (const char16_t* text : texts) {
            int32_t extent = 0;
            LogFont description{.height = -20, .width = width, .weight = weight, .italic = italic};
            // The copy writes no terminator. It relies on the units behind the name being zero
            // from the initialization above, and the limit of 31 keeps room for one.
            std::u16string_view(face).copy(description.face, 31);
            const TextMetrics metrics = Measure(description, text, &extent);
            EXPECT_EQ(extent, metrics.average_width) << Utf8(face) << " " << Utf8(text);
            EXPECT_EQ(metrics.maximum_width, metrics.average_width);
            EXPECT_EQ(metrics.pitch_and_family & TMPF_FIXED_PITCH, 0) << "set means variable";
            // Width 0 leaves the choice to the font, while any other width is met exactly: 13
            // gives 13, also in bold or italic.
            EXPECT_TRUE(width == 0 || metrics.average_width == width);
          }
  // A width asked for is also met by a face of variable pitch, where it sets the average.
  EXPECT_EQ(Measure({.width = 11, .face = u"Times New Roman"}).average_width, 11);
}

// Bold and italic text must look different even if the installed font has no such style.
TEST_P(DesktopFonts, BoldAndItalicCanBeTold) {
  // Draws the same three letters on a fresh bitmap and returns its pixels, so two results differ
  // only through the style of the font.
  const auto draw = [&](int32_t weight, bool italic) {
    const Handle context = CreateCompatibleDC(screen_), bitmap = CreateCompatibleBitmap(screen_, 80, 40);
    const Handle font =
        CreateFontIndirectW({.height = 30, .weight = weight, .italic = italic, .face = u"Courier New"});
    SelectObject(context, bitmap);
    SelectObject(context, font);
    TextOutW(context, 0, 0, u"Hil", 3);
    const std::vector<uint32_t> pixels = GetBitmapPicture(bitmap).pixels;
    // Deleting the context first means that neither the bitmap nor the font is still selected when
    // it is deleted in turn.
    DeleteDC(context);
    DeleteObject(bitmap);
    DeleteObject(font);
    return pixels;
  };
  // The two fonts of each pair differ in one attribute, so a failing line tells which style was
  // lost.
  EXPECT_NE(draw(FW_NORMAL, false), draw(FW_BOLD, false));
  EXPECT_NE(draw(FW_NORMAL, false), draw(FW_NORMAL, true));
  EXPECT_NE(draw(FW_BOLD, false), draw(FW_BOLD, true));
}

// Lists and reports find the columns of a text by counting its UTF-16 units.
TEST_P(DesktopFonts, AFixedPitchGivesEachUnitOfATextACell) {
  const LogFont fixed{.height = 17, .pitch_and_family = FIXED_PITCH, .face = u"Courier New"};
  const int32_t cell = Measure(fixed).average_width;
  for (const std::u16string_view text :
       {u"plain", u"\u4E2D\u6587", u"\U0001F600 \U00020BB7", u"\xD83D", u"\xDE00"}) {
    int32_t width = 0;
    Measure(fixed, text, &width);
    // The width counts units and not characters. The third text has two surrogate pairs and a
    // space, 2 + 1 + 2 = 5 units, and must be five cells wide; half a pair alone still takes one
    // cell.
    EXPECT_EQ(width, cell * std::ssize(text)) << Utf8(text);
  }
}

TEST_P(DesktopFonts, APrefixIsNeverWiderThanTheWhole) {
  // The text gathers what could make a width shrink as it grows: a combining accent, a tab, a
  // surrogate pair and a lone surrogate.
  const std::u16string text = u"Wi\u0301th\ttabs, \u4E2D \U0001F600 and \xD83D half a pair";
  for (const char16_t* face : {u"Arial", u"Courier New"}) {
    LogFont description{.height = 17};
    std::u16string_view(face).copy(description.face, 31);
    int32_t last = 0;
    // The prefixes are counted in units, so one of them ends between the halves of the pair.
    // Completing the character in the next step must not make the text narrower.
    for (size_t length = 1; length <= text.size(); ++length) {
      int32_t width = 0;
      Measure(description, std::u16string_view(text).substr(0, length), &width);
      EXPECT_GE(width, last) << length;
      last = width;
    }
  }
}

TEST_P(DesktopFonts, AKnownFaceWinsOverThePitchAskedFor) {
  const struct {
    LogFont description;
    bool is_variable;
  } rows[] = {
      {{.pitch_and_family = FIXED_PITCH, .face = u"arial"}, true},
      {{.pitch_and_family = VARIABLE_PITCH, .face = u"Courier New"}, false},
      {{.pitch_and_family = FIXED_PITCH, .face = u"No Such Face"}, false},
      {{.pitch_and_family = VARIABLE_PITCH, .face = u"No Such Face"}, true},
      {{.face = u"No Such Face"}, true},
  };
  // A face that is found decides the pitch by itself, whatever its letter case. The pitch asked
  // for matters only for a face nobody knows, and without either the font is variable.
  for (const auto& row : rows)
    EXPECT_EQ((Measure(row.description).pitch_and_family & TMPF_FIXED_PITCH) != 0, row.is_variable)
        << Utf8(row.description.face) << int{row.description.pitch_and_family};
}

TEST_P(DesktopFonts, AFontKeepsItsDescriptionAndItsName) {
  LogFont description{.height = -12,
                      .width = 0,
                      .escapement = 10,
                      .orientation = 20,
                      .weight = 700,
                      .italic = 1,
                      .underline = 1,
                      .strike_out = 1,
                      .character_set = 2,
                      .output_precision = 3,
                      .clip_precision = 128,
                      .quality = 2,
                      .pitch_and_family = 0x31};
  std::u16string(31, u'x').copy(description.face, 32);
  // The name of 40 units is cut to 31, which leaves room for the terminator, and so the font
  // equals the description that was filled with 31.
  const Handle font = CreateFontW(-12, 0, 10, 20, 700, true, true, true, 2, 3, 128, 2, 0x31,
                                  std::u16string(40, u'x').c_str());
  LogFont read;
  ASSERT_TRUE(GetObjectW(font, read));
  EXPECT_EQ(read, description);
  BitmapInfo info;
  // A font asked for the data of a bitmap must refuse instead of filling the wrong structure.
  EXPECT_FALSE(GetObjectW(font, info));
  const Handle former = SelectObject(screen_, font);
  char16_t face[32];
  // The count returned leaves out the terminator. With room for only 4 units, as below, the name
  // is cut to 3 and still terminated.
  EXPECT_EQ(GetTextFaceW(screen_, 32, face), 31);
  EXPECT_EQ(std::u16string(face), std::u16string(31, u'x'));
  EXPECT_EQ(GetTextFaceW(screen_, 4, face), 3);
  EXPECT_EQ(std::u16string(face), u"xxx");
  // Measure selects a second font over the first and puts the first one back, so the selection
  // undone at the end is still the right one.
  const TextMetrics metrics = Measure(description);
  EXPECT_EQ(metrics.weight, 700);
  EXPECT_TRUE(metrics.italic && metrics.underlined && metrics.struck_out);
  EXPECT_EQ(metrics.character_set, SYMBOL_CHARSET);
  SelectObject(screen_, former);
  DeleteObject(font);
}

TEST_P(DesktopFonts, WildDescriptionsGiveFontsOfSomeSize) {
  const Handle context = CreateCompatibleDC(screen_), bitmap = CreateCompatibleBitmap(screen_, 8, 8);
  SelectObject(context, bitmap);
  // The viewport extents set in the loop take effect only in a mapping mode that lets the program
  // choose them.
  SetMapMode(context, MM_ANISOTROPIC);
  for (int32_t extent : {1, INT32_MAX})
    for (int32_t height : {INT32_MIN, INT32_MAX, -1, 0})
      for (int32_t width : {INT32_MIN, INT32_MAX, 0}) {
        // The two rounds stretch one axis each to the limit: first 1 by INT32_MAX, then INT32_MAX
        // by 1. Scaling a large height by such a factor does not fit into 32 bits, and INT32_MIN
        // cannot even be negated there.
        SetViewportExtEx(context, extent, INT32_MAX / extent, nullptr);
        const Handle font = CreateFontIndirectW({.height = height, .width = width, .weight = INT32_MIN});
        const Handle former = SelectObject(context, font);
        TextMetrics metrics;
        EXPECT_TRUE(GetTextMetricsW(context, metrics));
        EXPECT_TRUE(TextOutW(context, 0, 0, u"Wild", 4));
        SelectObject(context, former);
        DeleteObject(font);
      }
  DeleteDC(context);
  DeleteObject(bitmap);
}

// Callers divide by these widths.
TEST_P(DesktopFonts, WidthsStayAboveZeroInLogicalUnits) {
  SetMapMode(screen_, MM_ANISOTROPIC);
  // One logical unit now spans 12 device units. The average letter of a font one unit high is
  // narrower than that, and its width must come out as 1 and not be rounded down to 0.
  SetViewportExtEx(screen_, 12, 12, nullptr);
  const TextMetrics metrics = Measure({.height = 1, .face = u"Arial"});
  EXPECT_EQ(metrics.average_width, 1);
  EXPECT_GE(metrics.maximum_width, 1);
}

using Listed = std::vector<std::string>;
// Callback of the listings. The caller passes the address of its list as the value, and each font
// adds a line such as "Courier New 4 bold fixed", made of face, type and style. It returns 0 at
// the line "Stop 4", which ends the enumeration there, and 1 otherwise.
int32_t List(const LogFont& description, const TextMetrics& metrics, uint32_t type, int64_t value) {
  EXPECT_GT(description.height, 0);
  EXPECT_GT(metrics.height, 0);
  auto& list = *reinterpret_cast<Listed*>(value);
  list.push_back(Utf8(description.face) + " " + std::to_string(type) +
                 (description.weight > 400 ? " bold" : "") + (description.italic ? " italic" : "") +
                 (description.pitch_and_family == FIXED_PITCH ? " fixed" : ""));
  return list.back() != "Stop 4";
}

TEST_P(DesktopFonts, FamiliesAndStylesAreListed) {
  const LogFont every{.character_set = DEFAULT_CHARSET};
  Listed list;
  // The enumeration returns what the callback returned last, so 1 means that it ran to its end.
  EXPECT_EQ(EnumFontFamiliesExW(screen_, every, List, reinterpret_cast<int64_t>(&list), 0), 1);
  EXPECT_EQ(std::count(list.begin(), list.end(), "Courier New 4 fixed"), 1);
  EXPECT_EQ(std::count(list.begin(), list.end(), "Arial 4"), 1);
  EXPECT_EQ(std::set<std::string>(list.begin(), list.end()).size(), list.size()) << "every family once";

  // Naming a face lists its styles instead of the families, and the letter case of the name does
  // not matter.
  list.clear();
  EnumFontFamiliesExW(screen_, {.character_set = DEFAULT_CHARSET, .face = u"COURIER NEW"}, List,
                      reinterpret_cast<int64_t>(&list), 0);
  EXPECT_EQ(list, (Listed{"Courier New 4 fixed", "Courier New 4 bold fixed", "Courier New 4 italic fixed",
                          "Courier New 4 bold italic fixed"}));

  // From here on the fonts are the ones given, independent of the machine. Small comes in two
  // sizes to tell a listing of families from one of a single face.
  SetScreenTraits({.fonts = {{{.height = 10, .face = u"Small"}, RASTER_FONTTYPE},
                             {{.height = 20, .face = u"Small"}, RASTER_FONTTYPE},
                             {{.height = 10, .character_set = SYMBOL_CHARSET, .face = u"Signs"}},
                             {{.height = 10, .face = u"Stop"}},
                             {{.height = 10, .face = u"Behind"}}}});
  list.clear();
  EXPECT_EQ(EnumFontFamiliesExW(screen_, every, List, reinterpret_cast<int64_t>(&list), 0), 0);
  // Small appears once although it has two sizes, and Behind is missing because the callback
  // stopped before it.
  EXPECT_EQ(list, (Listed{"Small 1", "Signs 4", "Stop 4"}));
  list.clear();
  EnumFontFamiliesExW(screen_, {.character_set = ANSI_CHARSET, .face = u"small"}, List,
                      reinterpret_cast<int64_t>(&list), 0);
  // Asked for by name, the raster face gives one line for each of its two sizes.
  EXPECT_EQ(list, (Listed{"Small 1", "Small 1"}));
}

// Shows which cell a font gets. Arial has none of its own and takes the first one, 8 by 16,
// although 40 was asked for. Courier New takes its cell for height 0 unless one was laid down for
// exactly the height asked for, as for -5. A width in the description replaces only the width of
// the cell: 7 by 6 in the last row.
TEST(DesktopFontCells, TestsLayDownCellsByFaceAndHeight) {
  UseFixedMetrics(true);
  SetFontCell(u"", 0, {.width = 8, .height = 16, .ascent = 12});
  SetFontCell(u"Courier New", 0,
              {.width = 10, .height = 20, .ascent = 15, .internal_leading = 2, .external_leading = 1});
  SetFontCell(u"Courier New", -5, {.width = 3, .height = 6, .ascent = 5});
  const struct {
    LogFont description;
    int32_t width, height;
  } rows[] = {
      {{.height = 40, .face = u"Arial"}, 8, 16},
      {{.height = 40, .face = u"COURIER NEW"}, 10, 20},
      {{.height = -5, .face = u"Courier New"}, 3, 6},
      {{.height = -5, .width = 7, .face = u"Courier New"}, 7, 6},
  };
  const Handle screen = GetDC(nullptr);
  for (const auto& row : rows) {
    const Handle font = CreateFontIndirectW(row.description), former = SelectObject(screen, font);
    TextMetrics metrics;
    GetTextMetricsW(screen, metrics);
    EXPECT_EQ(metrics.average_width, row.width);
    EXPECT_EQ(metrics.height, row.height);
    SelectObject(screen, former);
    DeleteObject(font);
  }
  ReleaseDC(nullptr, screen);
  EXPECT_TRUE(ResetAll().empty());
}

}  // namespace
}  // namespace platform
