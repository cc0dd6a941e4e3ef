// The fonts of controls: their stored description, and one font object for all that share one.
#include "ui/controls/control.h"
#include "zqkrnl/wutwindow.h"

using namespace controls;
using namespace platform;

namespace {

constexpr int kOutputPrecisionShift = 8, kWeightShift = 16;

constexpr struct {
  uint32_t style;
  uint8_t precision;
} kClipBits[] = {
    {kCtlFontClipCharacter, CLIP_CHARACTER_PRECIS},
    {kCtlFontClipStroke, CLIP_STROKE_PRECIS},
    {kCtlFontClipMask, CLIP_MASK},
    {kCtlFontClipAngles, CLIP_LH_ANGLES},
    {kCtlFontClipEmbedded, CLIP_EMBEDDED},
};

std::u16string_view FaceOf(const char16_t (&face)[32]) { return {face, wcsnlen(face, std::size(face) - 1)}; }

auto KeyOf(const QrvlFont& font) {
  return std::tuple(font.size, font.style, std::u16string(FaceOf(font.face)));
}

}  // namespace

Handle controls::UseFont(const QrvlFont& font) {
  if (font.size == 0) return nullptr;
  SharedFont& shared = CurrentTask()->fonts[KeyOf(font)];
  if (shared.uses++ == 0) {
    LogFont description;
    CtlCnvQrvlFontToLogFontV(&font, &description, true);
    shared.handle = CreateFontIndirectW(description);
  }
  return shared.handle;
}

void controls::ReleaseFont(const QrvlFont& font) {
  if (font.size == 0) return;
  auto& fonts = CurrentTask()->fonts;
  const auto shared = fonts.find(KeyOf(font));
  if (shared == fonts.end() || --shared->second.uses > 0) return;
  DeleteObject(shared->second.handle);
  fonts.erase(shared);
}

void CtlCnvQrvlFontToLogFontV(const QrvlFont* font, void* logical_font, bool rescale) {
  if (!font || !logical_font) return;
  const uint32_t style = font->style;
  LogFont& described = *static_cast<LogFont*>(logical_font) = {};
  described.height = font->size > 0 ? -WutCnvPtToPixX(nullptr, Bounded(font->size)) : Bounded(font->size);
  described.weight = static_cast<int32_t>(style >> kWeightShift);
  described.italic = (style & kCtlFontItalic) != 0;
  described.underline = (style & kCtlFontUnderline) != 0;
  described.strike_out = (style & kCtlFontStrikeOut) != 0;
  described.output_precision = (style & kCtlFontOutputPrecision) >> kOutputPrecisionShift;
  for (const auto& clip : kClipBits) {
    if (style & clip.style) described.clip_precision |= clip.precision;
  }
  described.quality = style & kCtlFontProofQuality ? PROOF_QUALITY : DRAFT_QUALITY;
  described.pitch_and_family =
      (style & kCtlFontVariablePitch ? VARIABLE_PITCH : FIXED_PITCH) | (style & kCtlFontFamily);
  CopyCut(described.face, FaceOf(font->face));
  if (rescale) described.height = WutFindNewFontSizeI(&described);
}

void CtlCnvLogFontToQrvlFontV(const void* logical_font, QrvlFont* font) {
  if (!font || !logical_font) return;
  const LogFont& described = *static_cast<const LogFont*>(logical_font);
  uint32_t style = static_cast<uint32_t>(described.weight) << kWeightShift;
  style |= described.output_precision << kOutputPrecisionShift & kCtlFontOutputPrecision;
  for (const auto& clip : kClipBits) {
    if ((described.clip_precision & clip.precision) == clip.precision) style |= clip.style;
  }
  if (described.quality == PROOF_QUALITY) style |= kCtlFontProofQuality;
  if ((described.pitch_and_family & (FIXED_PITCH | VARIABLE_PITCH)) != FIXED_PITCH)
    style |= kCtlFontVariablePitch;
  style |= described.pitch_and_family & kCtlFontFamily;
  if (described.strike_out) style |= kCtlFontStrikeOut;
  if (described.underline) style |= kCtlFontUnderline;
  if (described.italic) style |= kCtlFontItalic;
  *font = {static_cast<int32_t>(WutCnvPixToPtU(nullptr, std::abs(Bounded(described.height)))), style, {}, 0};
  CopyCut(font->face, FaceOf(described.face));
}
