/*
 * Draws into small bitmaps and compares the result pixel by pixel, mostly as text pictures written
 * next to the calls. A Canvas supplies a bitmap with its device context, and Show turns the bitmap
 * into such a picture. Where pixels would say too little, RecordDrawing collects the drawing calls
 * and DrawingCalls hands them back for a bitmap. The fixture sets fixed metrics, on which the
 * expected text sizes rest, and its destructor demands that ResetAll has nothing to report.
 */
#include <gtest/gtest.h>

#include <functional>
#include <thread>

#include "platform/code_page.h"
#include "platform/desktop/drawing/drawing.h"
#include "platform/desktop/test_hooks.h"
#include "platform/failure_plan.h"
#include "tests/support/reset_all.h"

namespace platform {
namespace {

constexpr uint32_t kRed = RGB(255, 0, 0), kWhite = RGB(255, 255, 255), kBlack = RGB(0, 0, 0);

// A white bitmap with a device context, and its picture as text: "." white, "#" black, "r" red, "?" other.
class Canvas {
 public:
  Canvas(int32_t width, int32_t height) : width_(width) {
    const Handle screen = GetDC(nullptr);
    context = CreateCompatibleDC(screen);
    bitmap = CreateCompatibleBitmap(screen, width, height);
    ReleaseDC(nullptr, screen);
    SelectObject(context, bitmap);
  }
  // The context goes first, so that the bitmap is no longer selected anywhere when it is deleted.
  ~Canvas() {
    DeleteDC(context);
    DeleteObject(bitmap);
  }
  std::string Show() const {
    std::string text = "\n";
    for (uint32_t pixel : GetBitmapPicture(bitmap).pixels) {
      // The text starts with a line break, as the raw strings in the tests do, so a row is full
      // whenever the length is a multiple of width + 1. With a width of 8 the breaks come at
      // lengths 9, 18 and so on, and none follows the last row.
      if (text.size() % (width_ + 1) == 0) text += '\n';
      // Pixels hold alpha, red, green and blue from the highest byte down, whereas RGB puts red
      // into the lowest, so kRed cannot be compared with them directly.
      text += pixel == 0xFFFFFFFF ? '.' : pixel == 0xFF000000 ? '#' : pixel == 0xFFFF0000 ? 'r' : '?';
    }
    return text;
  }

  Handle context, bitmap;

 private:
  const int32_t width_;
};

class DesktopDrawing : public testing::Test {
 protected:
  DesktopDrawing() { UseFixedMetrics(true); }
  ~DesktopDrawing() override { EXPECT_EQ(ResetAll(), std::vector<std::string>()); }
};

TEST_F(DesktopDrawing, ShapesCoverExactlyTheirPixels) {
  // Each row is drawn on a fresh white canvas, so no pen, brush or mode carries over. Pictures
  // must be five lines of eight characters.
  const struct {
    const char* name;
    std::function<void(Handle)> draw;
    const char* picture;
  } rows[] = {
      {"an area is filled without its right and bottom edge",
       [](Handle dc) {
         FillRect(dc, {1, 1, 4, 3}, GetStockObject(BLACK_BRUSH));
       },
       R"(
........
.###....
.###....
........
........)"},
      {"a frame",
       [](Handle dc) {
         FrameRect(dc, {1, 0, 6, 4}, GetStockObject(BLACK_BRUSH));
       },
       R"(
.#####..
.#...#..
.#...#..
.#####..
........)"},
      {"a rectangle has an outline and an inside",
       [](Handle dc) {
         SelectObject(dc, GetStockObject(GRAY_BRUSH));
         Rectangle(dc, 0, 0, 5, 4);
       },
       R"(
#####...
#???#...
#???#...
#####...
........)"},
      {"without an outline it is one pixel less wide and high",
       [](Handle dc) {
         SelectObject(dc, GetStockObject(BLACK_BRUSH));
         SelectObject(dc, GetStockObject(NULL_PEN));
         Rectangle(dc, 0, 0, 5, 4);
       },
       R"(
####....
####....
####....
........
........)"},
      {"the null brush leaves the inside alone",
       [](Handle dc) {
         // A system colour plus one stands for its brush; the one keeps colour 0 apart from a null
         // handle. On this black ground a default white brush would leave a visible hole.
         FillRect(dc, {0, 0, 8, 5}, reinterpret_cast<Handle>(COLOR_WINDOWTEXT + 1));
         SelectObject(dc, GetStockObject(NULL_BRUSH));
         Rectangle(dc, 0, 0, 5, 4);
       },
       R"(
########
########
########
########
########)"},
      {"a line leaves out its last point",
       [](Handle dc) {
         // The first line covers x 1 to 5, the second starts at the left-out point (6,1) and ends
         // at (6,3), and the third runs from (6,4) over (5,3) to (4,2).
         MoveToEx(dc, 1, 1, nullptr);
         LineTo(dc, 6, 1);
         LineTo(dc, 6, 4);
         LineTo(dc, 3, 1);
       },
       R"(
........
.######.
....#.#.
.....##.
......#.)"},
      {"an inverted area comes back",
       [](Handle dc) {
         FillRect(dc, {0, 0, 3, 5}, GetStockObject(BLACK_BRUSH));
         // Columns 1 and 2 turn white, 3 and 4 black. The second call inverts columns 3 and 4 of
         // row 1 again, which makes them white as before.
         InvertRect(dc, {1, 1, 5, 3});
         InvertRect(dc, {3, 1, 5, 2});
       },
       R"(
###.....
#.......
#..##...
###.....
###.....)"},
      {"a focus rectangle is dotted",
       [](Handle dc) {
         // Only pixels with an even sum of x and y are touched, so the sides at x 0 and 6 show
         // dots in even rows only.
         DrawFocusRect(dc, {0, 0, 7, 5});
       },
       R"(
#.#.#.#.
........
#.....#.
........
#.#.#.#.)"},
      {"a hatch runs on from area to area, on the background colour or on what is there",
       [](Handle dc) {
         const Handle hatch = CreateHatchBrush(HS_BDIAGONAL, kRed);
         SetBkColor(dc, kBlack);
         // The pattern is fixed to the origin and not to the filled area: red falls on (0,0) and
         // wherever x + y is 8. So the line runs unbroken across the seam at x 4, although two
         // calls draw it.
         FillRect(dc, {0, 0, 4, 5}, hatch);
         SetBkMode(dc, TRANSPARENT);
         FillRect(dc, {4, 0, 8, 5}, hatch);
         DeleteObject(hatch);
       },
       R"(
r###....
####...r
####..r.
####.r..
####r...)"},
      {"filling with the background colour",
       [](Handle dc) {
         SetBkColor(dc, kRed);
         const Rect left{0, 0, 3, 2};
         // With ETO_OPAQUE and no text, the call just fills the rectangle with the background
         // colour.
         ExtTextOutW(dc, 0, 0, ETO_OPAQUE, &left, nullptr, 0, nullptr);
         const Handle brush = CreateSolidBrush(GetBkColor(dc));
         const Handle former = SelectObject(dc, brush);
         // PatBlt takes a width and a height where FillRect takes corners: 2 by 3 pixels from
         // (4,1).
         PatBlt(dc, 4, 1, 2, 3, PATCOPY);
         SelectObject(dc, former);
         DeleteObject(brush);
       },
       R"(
rrr.....
rrr.rr..
....rr..
....rr..
........)"},
  };
  for (const auto& row : rows) {
    Canvas canvas(8, 5);
    row.draw(canvas.context);
    EXPECT_EQ(canvas.Show(), row.picture) << row.name;
  }
}

TEST_F(DesktopDrawing, RoundShapesAreRound) {
  Canvas canvas(25, 12);
  Ellipse(canvas.context, 0, 0, 12, 12);
  SelectObject(canvas.context, GetStockObject(BLACK_BRUSH));
  SelectObject(canvas.context, GetStockObject(NULL_PEN));
  // Without a pen the shape loses one pixel in each direction: 3 to 10 gives six columns, 3 to 8.
  Ellipse(canvas.context, 3, 3, 10, 10);
  SelectObject(canvas.context, GetStockObject(BLACK_PEN));
  SelectObject(canvas.context, GetStockObject(WHITE_BRUSH));
  RoundRect(canvas.context, 13, 0, 25, 12, 4, 4);
  EXPECT_EQ(canvas.Show(), R"(
....####......##########.
..##....##...#..........#
.#........#..#..........#
.#..####..#..#..........#
#..######..#.#..........#
#..######..#.#..........#
#..######..#.#..........#
#..######..#.#..........#
.#..####..#..#..........#
.#........#..#..........#
..##....##...#..........#
....####......##########.)");
}

TEST_F(DesktopDrawing, ObjectsLiveOnWhereTheyAreSelected) {
  Canvas canvas(2, 1);
  const Handle brush = CreateSolidBrush(kRed);
  const Handle white = SelectObject(canvas.context, brush);
  EXPECT_EQ(white, GetStockObject(WHITE_BRUSH));
  // Deleting a selected brush kills only the handle. A second deletion and a fill by handle fail,
  // but the context goes on painting with the brush until another is selected.
  EXPECT_TRUE(DeleteObject(brush));
  EXPECT_FALSE(DeleteObject(brush));
  EXPECT_FALSE(FillRect(canvas.context, {0, 0, 2, 1}, brush));
  EXPECT_TRUE(PatBlt(canvas.context, 0, 0, 1, 1, PATCOPY));
  EXPECT_EQ(canvas.Show(), "\nr.");
  EXPECT_EQ(SelectObject(canvas.context, white), brush) << "the former object, dead or not";

  // No handle, a dead one, one of the wrong kind and an invalid one are all refused, without
  // disturbing what is selected.
  for (Handle foreign : {Handle{}, brush, canvas.context, kInvalidHandle}) {
    EXPECT_EQ(SelectObject(canvas.context, foreign), nullptr);
    EXPECT_FALSE(DeleteObject(foreign));
  }
  // Deleting a stock object or a system brush reports success but has no effect, as the next
  // selection shows.
  EXPECT_TRUE(DeleteObject(GetStockObject(SYSTEM_FONT)));
  EXPECT_TRUE(DeleteObject(GetSysColorBrush(COLOR_WINDOW)));
  EXPECT_EQ(SelectObject(canvas.context, GetStockObject(SYSTEM_FONT)), GetStockObject(SYSTEM_FONT));
  EXPECT_EQ(GetStockObject(99), nullptr);
  EXPECT_EQ(GetStockObject(-1), nullptr);
}

TEST_F(DesktopDrawing, ContextsBringBackTheirWholeState) {
  Canvas canvas(4, 2);
  const Handle dc = canvas.context;
  const Handle other = CreateCompatibleBitmap(dc, 4, 2);
  // Two states are saved, one inside the other. The inner restore lifts only the empty clip, so
  // the PatBlt still goes to the other bitmap, moved three pixels to the right. The outer restore
  // brings back everything else, and a third finds nothing saved.
  ASSERT_TRUE(SaveDC(dc));
  SelectObject(dc, other);
  SelectObject(dc, GetStockObject(BLACK_BRUSH));
  SelectObject(dc, GetStockObject(SYSTEM_FIXED_FONT));
  SetTextColor(dc, kRed);
  SetBkColor(dc, kRed);
  SetBkMode(dc, TRANSPARENT);
  SetMapMode(dc, MM_ANISOTROPIC);
  SetViewportOrgEx(dc, 3, 0, nullptr);
  ASSERT_TRUE(SaveDC(dc));
  IntersectClipRect(dc, 0, 0, 0, 0);
  EXPECT_TRUE(RestoreDC(dc, -1));
  EXPECT_TRUE(PatBlt(dc, 0, 0, 1, 1, PATCOPY));
  EXPECT_TRUE(RestoreDC(dc, -1));
  EXPECT_FALSE(RestoreDC(dc, -1));

  EXPECT_EQ(canvas.Show(), "\n....\n....");
  EXPECT_EQ(GetBitmapPicture(other).pixels[3], 0xFF000000);
  // Each of these calls returns the former value, so it checks what was restored while setting
  // something new. The black brush selected here then paints (0,0), which also shows that the
  // origin is back.
  EXPECT_EQ(SelectObject(dc, GetStockObject(BLACK_BRUSH)), GetStockObject(WHITE_BRUSH));
  EXPECT_EQ(SelectObject(dc, GetStockObject(SYSTEM_FONT)), GetStockObject(SYSTEM_FONT));
  EXPECT_EQ(SetTextColor(dc, 0), kBlack);
  EXPECT_EQ(SetBkColor(dc, 0), kWhite);
  EXPECT_EQ(SetBkMode(dc, OPAQUE), OPAQUE);
  EXPECT_EQ(SetMapMode(dc, MM_TEXT), MM_TEXT);
  PatBlt(dc, 0, 0, 1, 1, PATCOPY);
  EXPECT_EQ(canvas.Show(), "\n#...\n....");
  DeleteObject(other);
}

TEST_F(DesktopDrawing, LogicalUnitsAreScaledAndMoved) {
  Canvas canvas(9, 6);
  const Handle dc = canvas.context;
  Point former;
  // A logical unit becomes 288 / 96 = 3 pixels wide and 192 / 96 = 2 high. The refused zero extent
  // changes nothing.
  SetWindowExtEx(dc, 96, 96, nullptr);
  EXPECT_FALSE(SetWindowExtEx(dc, 0, 96, nullptr));
  SetViewportExtEx(dc, 300, 192, nullptr);
  EXPECT_TRUE(SetViewportExtEx(dc, 288, 192, &former));
  EXPECT_EQ(former, (Point{300, 192}));
  SetViewportOrgEx(dc, 1, 0, nullptr);
  FillRect(dc, {0, 0, 1, 1}, GetStockObject(BLACK_BRUSH));  // extents count only in the next mapping mode
  SetMapMode(dc, MM_ANISOTROPIC);
  // From 1 + 1 * 3 = 4 to 7 across and from 2 to 4 down, since the origin was moved by one pixel.
  FillRect(dc, {1, 1, 2, 2}, GetStockObject(BLACK_BRUSH));

  const Handle clip = CreateRectRgn(8, 4, 9, 6);  // in device units
  // The context keeps the area for itself, so the region may be deleted at once. Selecting it
  // afterwards fails.
  EXPECT_TRUE(SelectClipRgn(dc, clip));
  DeleteObject(clip);
  FillRect(dc, {0, 0, 9, 9}, GetStockObject(BLACK_BRUSH));
  EXPECT_FALSE(SelectClipRgn(dc, clip));
  SelectClipRgn(dc, nullptr);
  // Unlike the region, these rectangles are in logical units: the first removes the pixel rows
  // above 4, the second leaves the columns 1 to 3.
  ExcludeClipRect(dc, 0, 0, 9, 2);
  IntersectClipRect(dc, 0, 0, 1, 9);
  FillRect(dc, {0, 0, 9, 9}, GetStockObject(BLACK_BRUSH));
  EXPECT_EQ(canvas.Show(), R"(
.#.......
.........
....###..
....###..
.###....#
.###....#)");
  TextMetrics metrics;
  GetTextMetricsW(dc, metrics);
  // Text measures come in logical units here and do not grow with the mapping: four characters of
  // 8 make 32.
  EXPECT_EQ(metrics.height, 16);
  EXPECT_EQ(metrics.average_width, 8);
  Point size;
  GetTextExtentPoint32W(dc, u"four", 4, size);
  EXPECT_EQ(size, (Point{32, 16}));
}

TEST_F(DesktopDrawing, PicturesAreCopiedStretchedAndCombined) {
  Canvas source(3, 2), canvas(6, 4);
  FillRect(source.context, {0, 0, 2, 1}, GetStockObject(BLACK_BRUSH));
  EXPECT_TRUE(BitBlt(canvas.context, 1, 0, 3, 2, source.context, 0, 0, SRCCOPY));
  // Source column -1 is outside and counts as white, which leaves the target unchanged under
  // SRCAND. The two black pixels land at x 2 and 3, and the part beyond the canvas is cut off.
  EXPECT_TRUE(BitBlt(canvas.context, 1, 1, 6, 2, source.context, -1, 0, SRCAND))
      << "beyond the edges it is white";
  EXPECT_EQ(canvas.Show(), "\n.##...\n..##..\n......\n......");
  // Source and target overlap by one row and column. The result must be as if the source had been
  // read completely first; copying row by row from the top would smear the first row downwards.
  EXPECT_TRUE(BitBlt(canvas.context, 1, 1, 5, 3, canvas.context, 0, 0, SRCCOPY)) << "onto itself";
  EXPECT_EQ(canvas.Show(), "\n.##...\n..##..\n...##.\n......");
  EXPECT_TRUE(StretchBlt(canvas.context, 0, 0, 6, 4, source.context, 0, 0, 3, 2, SRCCOPY));
  EXPECT_EQ(canvas.Show(), "\n####..\n####..\n......\n......");
  EXPECT_FALSE(BitBlt(canvas.context, 0, 0, 1, 1, source.context, 0, 0, 0x12345678));
  EXPECT_FALSE(BitBlt(canvas.context, 0, 0, 1, 1, source.bitmap, 0, 0, SRCCOPY));
}

TEST_F(DesktopDrawing, ALargerScreenShowsTheSameWithoutGaps) {
  // Measured before any zoom is set, as the standard for all the zooms below.
  const int32_t text_width = [] {
    const Canvas canvas(1, 1);
    Point size;
    GetTextExtentPoint32W(canvas.context, u"Orders", 6, size);
    return size.x;
  }();
  for (const int32_t percent : {125, 150, 175, 200, 383}) {
    SetScreenZoom({percent});
    const Canvas canvas(61, 43);
    BitmapInfo info{};
    // Programs still see the logical size, although the picture behind it has more pixels.
    EXPECT_TRUE(GetObjectW(canvas.bitmap, info) && info.width == 61 && info.height == 43);
    Point size;
    GetTextExtentPoint32W(canvas.context, u"Orders", 6, size);
    EXPECT_EQ(size.x, text_width);

    // The tiles meet at edges that often fall between two pixels. Both neighbours must round such
    // an edge alike, or a white gap would stay. The last tiles stick out over the canvas, as 61
    // and 43 are no multiples of 2 and 3.
    for (int32_t y = 0; y < 43; y += 3)
      for (int32_t x = 0; x < 61; x += 2)
        FillRect(canvas.context, {x, y, x + 2, y + 3}, GetStockObject(BLACK_BRUSH));
    Picture picture = GetBitmapPicture(canvas.bitmap);
    EXPECT_NEAR(picture.width, 61 * percent / 100, 1);
    EXPECT_EQ(std::ranges::count(picture.pixels, 0xFF000000), std::ssize(picture.pixels)) << percent;

    // A frame is equally thick on all sides.
    FrameRect(canvas.context, {0, 0, 61, 43}, GetStockObject(WHITE_BRUSH));
    picture = GetBitmapPicture(canvas.bitmap);
    // Walks inwards from an edge and counts white pixels up to the first black one, so it depends
    // on the black filling above. It starts at 20, away from the corners, where it would run along
    // a side of the frame instead of across it.
    const auto thickness = [&](int32_t x, int32_t y, int32_t dx, int32_t dy) {
      int32_t pixels = 0;
      while (picture.pixels[(y + pixels * dy) * picture.width + x + pixels * dx] == 0xFFFFFFFF) ++pixels;
      return pixels;
    };
    const int32_t right = picture.width - 1, bottom = picture.height - 1, top_line = thickness(20, 0, 0, 1);
    // Lines grow only by whole pixels: 1 at 125 to 175 percent, 2 at 200 and 3 at 383.
    EXPECT_EQ(top_line, percent / 100);
    EXPECT_EQ(thickness(20, bottom, 0, -1), top_line) << percent;
    EXPECT_EQ(thickness(0, 20, 1, 0), top_line) << percent;
    EXPECT_EQ(thickness(right, 20, -1, 0), top_line) << percent;
  }
}

TEST_F(DesktopDrawing, WildCoordinatesAreClipped) {
  constexpr int32_t kLeast = INT32_MIN, kMost = INT32_MAX;
  Canvas canvas(2, 2), source(1, 1);
  const Handle dc = canvas.context;
  FillRect(source.context, {0, 0, 1, 1}, GetStockObject(BLACK_BRUSH));
  for (int32_t mode : {MM_TEXT, MM_ANISOTROPIC}) {
    SetMapMode(dc, mode);
    // In the second round the factor 600 / 96 = 6.25 carries the largest coordinates far beyond 32
    // bits. In MM_TEXT the extents do not count.
    SetViewportExtEx(dc, 600, 600, nullptr);
    SetWindowExtEx(dc, 96, 96, nullptr);
    FillRect(dc, {kLeast, kLeast, kMost, kMost}, GetStockObject(BLACK_BRUSH));
    EXPECT_EQ(canvas.Show(), "\n##\n##");
    SelectObject(dc, GetStockObject(WHITE_BRUSH));
    PatBlt(dc, -5, -5, kMost, kMost, PATCOPY);
    EXPECT_EQ(canvas.Show(), "\n..\n..");
    StretchBlt(dc, -5, -5, kMost, kMost, source.context, 0, 0, 1, 1, SRCCOPY);
    EXPECT_EQ(canvas.Show(), "\n##\n##");
    const Handle region = CreateRectRgn(kLeast, kLeast, kMost, 1);
    SelectClipRgn(dc, region);
    DeleteObject(region);
    // From here to the reset of the origin no picture is compared: the calls only have to come
    // back without harm, however far the origin and coordinates add up.
    SetViewportOrgEx(dc, kMost, kLeast, nullptr);
    Ellipse(dc, kLeast, kLeast, kMost, kMost);
    RoundRect(dc, kLeast, kLeast, kMost, kMost, kMost, kMost);
    MoveToEx(dc, kLeast, 7, nullptr);
    LineTo(dc, kMost, kLeast);
    InvertRect(dc, {kMost, kMost, kLeast, kLeast});
    DrawFocusRect(dc, {kLeast, kLeast, kMost, kMost});
    TextOutW(dc, kMost, kMost, u"far", 3);
    BitBlt(dc, kMost, kMost, kMost, kMost, source.context, kLeast, kLeast, SRCAND);
    // The next round expects to fill the whole canvas, so origin and clip must be put back.
    SetViewportOrgEx(dc, 0, 0, nullptr);
    SelectClipRgn(dc, nullptr);
  }
}

TEST_F(DesktopDrawing, ThreadsShareFontsAndBitmaps) {
  UseFixedMetrics(false);
  Canvas shared(64, 32);
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i)
    threads.emplace_back([&] {
      Canvas own(200, 20);
      // A context belongs to the thread that made it, so drawing into it from another one fails.
      // Bitmaps and fonts have no such owner.
      EXPECT_FALSE(FillRect(shared.context, {0, 0, 9, 9}, GetStockObject(BLACK_BRUSH)))
          << "the context is another's";
      for (int32_t height = 8; height < 20; ++height) {
        const Handle font = CreateFontIndirectW({.height = height, .face = u"Arial"});
        const Handle former = SelectObject(own.context, font);
        TextOutW(own.context, 0, 0, u"Same text in every thread \u00E9", 28);
        SelectObject(own.context, former);
        DeleteObject(font);
      }
      // The bitmap may be selected in several contexts at once. All threads paint it the same
      // black, so their order does not matter for the check after the joins.
      const Handle bitmap = SelectObject(own.context, shared.bitmap);
      FillRect(own.context, {0, 0, 64, 32}, GetStockObject(BLACK_BRUSH));
      SelectObject(own.context, bitmap);
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(GetBitmapPicture(shared.bitmap).pixels[0], 0xFF000000);
}

TEST_F(DesktopDrawing, TheScreenAnswersItsMeasures) {
  const Handle screen = GetDC(nullptr);
  EXPECT_EQ(GetDeviceCaps(screen, LOGPIXELSY), 96);
  EXPECT_EQ(GetDeviceCaps(screen, RASTERCAPS), RC_STRETCHDIB);
  // Overrides this one value and leaves the others, such as LOGPIXELSX, as they were.
  SetScreenTraits({.caps = {{LOGPIXELSY, 0}}});
  EXPECT_EQ(GetDeviceCaps(screen, LOGPIXELSY), 0);
  EXPECT_EQ(GetDeviceCaps(screen, LOGPIXELSX), 96);
  EXPECT_EQ(GetNearestColor(screen, kRed), kRed);
  SetNearestColor(kRed, kBlack);
  EXPECT_EQ(GetNearestColor(screen, kRed), kBlack);
  EXPECT_TRUE(FillRect(screen, {0, 0, 9, 9}, GetStockObject(BLACK_BRUSH))) << "goes nowhere";
  EXPECT_FALSE(ReleaseDC(screen, screen));
  EXPECT_TRUE(ReleaseDC(nullptr, screen));
  EXPECT_FALSE(ReleaseDC(nullptr, screen));
  // The measures are still answered after the context has been released.
  EXPECT_EQ(GetDeviceCaps(screen, LOGPIXELSY), 0);
}

TEST_F(DesktopDrawing, FailsWhereATestWantsIt) {
  const Handle screen = GetDC(nullptr);
  // The screen context is fetched before this, so that it does not use up the planned failure.
  // Each plan fails one call, and the second bitmap below succeeds.
  for (Operation operation :
       {Operation::kBrush, Operation::kFont, Operation::kBitmap, Operation::kDeviceContext})
    PlanFailure({.operation = operation, .fail = 1});
  EXPECT_EQ(CreateSolidBrush(0), nullptr);
  EXPECT_EQ(CreateFontIndirectW({}), nullptr);
  EXPECT_EQ(CreateCompatibleBitmap(screen, 1, 1), nullptr);
  EXPECT_EQ(CreateCompatibleDC(screen), nullptr);
  const Handle bitmap = CreateCompatibleBitmap(screen, 1, 1);
  EXPECT_NE(bitmap, nullptr);
  // 2^20 by 2^20 would be 2^40 pixels; such a size is refused, and so is an empty one.
  EXPECT_EQ(CreateCompatibleBitmap(screen, 1 << 20, 1 << 20), nullptr);
  EXPECT_EQ(CreateCompatibleBitmap(screen, 0, 1), nullptr);
  DeleteObject(bitmap);
  ReleaseDC(nullptr, screen);
}

TEST_F(DesktopDrawing, WhatIsDrawnCanBeReadBack) {
  Canvas canvas(100, 40);
  RecordDrawing(true);
  SetTextColor(canvas.context, kRed);
  TextOutW(canvas.context, 5, 6, u"Name", 4);
  FillRect(canvas.context, {1, 2, 3, 4}, GetSysColorBrush(COLOR_HIGHLIGHT));
  RecordDrawing(false);
  // Repeats the fill with recording off, and it must not appear among the two calls.
  FillRect(canvas.context, {1, 2, 3, 4}, GetSysColorBrush(COLOR_HIGHLIGHT));

  const std::vector<DrawingCall> calls = DrawingCalls(canvas.bitmap);
  ASSERT_EQ(calls.size(), 2u);
  EXPECT_EQ(calls[0].kind, DrawingCall::kText);
  EXPECT_EQ(calls[0].text, u"Name");
  // Four characters of 8 by 16 from (5,6) reach to 5 + 32 = 37 and 6 + 16 = 22.
  EXPECT_EQ(calls[0].place, (Rect{5, 6, 37, 22}));
  EXPECT_EQ(calls[0].color, kRed);
  EXPECT_EQ(calls[0].background, kWhite);
  EXPECT_EQ(std::u16string(calls[0].font.face), u"System");
  EXPECT_EQ(calls[1].kind, DrawingCall::kFill);
  EXPECT_EQ(calls[1].color, GetSysColor(COLOR_HIGHLIGHT));
  // Calls are kept under the bitmap that was drawn on, not under the context.
  EXPECT_TRUE(DrawingCalls(canvas.context).empty());
}

// ---- Text

std::vector<std::string> Texts(Handle target) {
  std::vector<std::string> texts;
  for (const DrawingCall& call : DrawingCalls(target))
    if (call.kind == DrawingCall::kText)
      texts.push_back(std::to_string(call.place.left) + "," + std::to_string(call.place.top) + " " +
                      Utf8(call.text));
  return texts;
}

TEST_F(DesktopDrawing, TextIsLaidOutInItsRectangle) {
  using Lines = std::vector<std::string>;
  // The area starts at (10,10) and is 100 wide and high, with characters of 8 by 16. "one" is 24
  // wide, so centring puts it at 10 + 38 = 48 and 10 + 42 = 52, and DT_RIGHT at 110 - 24 = 86.
  // Vertical placement needs DT_SINGLELINE. Tabs stop every eight characters (10 + 64 = 74) unless
  // the flags set a distance, three in the row with 34. A line holds twelve characters, but a
  // longer word stays whole. Empty text draws nothing, yet is one line high.
  const struct {
    const char16_t* text;
    uint32_t flags;
    Lines lines;
    int32_t height, width;
  } rows[] = {
      {u"one", 0, {"10,10 one"}, 16, 24},
      {u"one\r\ntwo\rx\ny", 0, {"10,10 one", "10,26 two", "10,42 x", "10,58 y"}, 64, 24},
      {u"one", DT_CENTER | DT_VCENTER | DT_SINGLELINE, {"48,52 one"}, 16, 24},
      {u"one", DT_RIGHT | DT_BOTTOM | DT_SINGLELINE, {"86,94 one"}, 16, 24},
      {u"one", DT_CENTER | DT_VCENTER, {"48,10 one"}, 16, 24},
      {u"a\nb", DT_SINGLELINE, {"10,10 a\nb"}, 16, 24},
      {u"&Save && go", 0, {"10,10 Save & go"}, 16, 72},
      {u"&Save && go", DT_NOPREFIX, {"10,10 &Save && go"}, 16, 88},
      {u"a\tb", DT_EXPANDTABS, {"10,10 a", "74,10 b"}, 16, 72},
      {u"a\tb", 0x3C0, {"10,10 a", "34,10 b"}, 16, 32},
      {u"a\tb", 0, {"10,10 a\tb"}, 16, 24},
      {u"one two three four", DT_WORDBREAK, {"10,10 one two", "10,26 three four"}, 32, 80},
      {u"incomprehensibilities of it", DT_WORDBREAK, {"10,10 incomprehensibilities", "10,26 of it"}, 32, 168},
      {u"", 0, {}, 16, 0},
  };
  Canvas canvas(200, 200);
  for (const auto& row : rows) {
    const std::string name = Utf8(row.text) + " " + std::to_string(row.flags);
    RecordDrawing(true);
    Rect area{10, 10, 110, 110};
    EXPECT_EQ(DrawTextW(canvas.context, row.text, -1, area, row.flags), row.height) << name;
    EXPECT_EQ(Texts(canvas.bitmap), row.lines) << name;
    EXPECT_EQ(area, (Rect{10, 10, 110, 110})) << name;
    if (row.flags & DT_TABSTOP) continue;  // the bit is then part of the tab distance
    // Recording anew drops the calls of the first pass. DT_CALCRECT must then only measure: it
    // shrinks the area to the text and draws nothing.
    RecordDrawing(true);
    EXPECT_EQ(DrawTextW(canvas.context, row.text, -1, area, row.flags | DT_CALCRECT), row.height) << name;
    EXPECT_EQ(area, (Rect{10, 10, 10 + row.width, 10 + row.height})) << name;
    EXPECT_TRUE(DrawingCalls(nullptr).empty()) << name;
  }
}

TEST_F(DesktopDrawing, CharactersAreCellsWithAPatternOfTheirOwn) {
  SetFontCell(u"", 0, {.width = 6, .height = 10, .ascent = 9});
  Canvas canvas(20, 10);
  // Three cells of six columns leave the last two columns empty, and the row below the ascent of 9
  // stays empty too. As the patterns differ, a wrong character shows up in a picture.
  TextOutW(canvas.context, 0, 0, u"aB\u00E9", 3);
  EXPECT_EQ(canvas.Show(), R"(
....................
....................
....................
....................
....................
..##....#...####....
..##....#...####....
....#....#..##..#...
....#....#..##..#...
....................)");
}

TEST_F(DesktopDrawing, PatternsStayInsideTheSmallestCells) {
  for (int32_t height = 1; height <= 4; ++height)
    for (bool italic : {false, true}) {
      Canvas canvas(4, 6);
      const Handle font = CreateFontIndirectW({.height = height, .width = 1, .italic = italic});
      SelectObject(canvas.context, font);
      TextOutW(canvas.context, 0, 0, u"\uFFFF", 1);
      // Wipes exactly the one cell, so any pixel that is left was drawn outside it, for instance
      // by the slant of an italic font.
      FillRect(canvas.context, {0, 0, 1, height}, GetStockObject(WHITE_BRUSH));
      EXPECT_EQ(canvas.Show(), Canvas(4, 6).Show()) << height << (italic ? " italic" : "");
      DeleteObject(font);
    }
}

TEST_F(DesktopDrawing, TextFillsItsCellsUnlessItIsTransparent) {
  Canvas canvas(12, 3);
  SetFontCell(u"", 0, {.width = 4, .height = 2, .ascent = 2});
  SetBkColor(canvas.context, kRed);
  TextOutW(canvas.context, 1, 0, u"  ", 2);
  SetBkMode(canvas.context, TRANSPARENT);
  // Overlaps the first text by one row. The third row stays white, which shows that transparent
  // spaces paint nothing.
  TextOutW(canvas.context, 1, 1, u"  ", 2);
  EXPECT_EQ(canvas.Show(), "\n.rrrrrrrr...\n.rrrrrrrr...\n............");
  // Only two columns wide, while the two spaces need eight.
  Rect area{1, 0, 3, 3};
  SetBkMode(canvas.context, OPAQUE);
  SetBkColor(canvas.context, kBlack);
  DrawTextW(canvas.context, u"  ", 2, area, 0);
  EXPECT_EQ(canvas.Show(), "\n.##rrrrrr...\n.##rrrrrr...\n............") << "clipped to the rectangle";
}

}  // namespace
}  // namespace platform
