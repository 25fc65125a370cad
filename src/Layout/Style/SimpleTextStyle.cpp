/*
 * Works out how high a line must be for text of a given font, and holds the parts of a text style
 * that take more than a field access: replacing the shared font name, comparing and writing out.
 * GetLineHeight needs no style object, just the paragraph's rule and the font's metrics. It
 * changes the line it is given, so calls for several runs build on each other.
 */
#include "Layout/Style/SimpleTextStyle.h"

#include "Layout/Base/Dump.h"
#include "Layout/Base/LayoutException.h"
#include "Layout/Style/SimpleParagraphStyle.h"

namespace flx::Layout {

// The flags and the East Asian language share one 32-bit word. 15 of the 24 flag bits are in use,
// so another flag costs no space, while another field may.
static_assert(sizeof(SimpleTextStyle) <= 64, "every run of text has one");

SimpleTextStyle& SimpleTextStyle::SetFontFace(std::string_view face) {
  // Setting the name it already has keeps the string that copies share. A new name gets a string
  // of its own, so the copies keep the old one.
  if (!face.empty() && face != GetFontFace()) mp_font_face = std::make_shared<const std::string>(face);
  return *this;
}

void SimpleTextStyle::GetLineHeight(const SimpleParagraphStyle& paragraph, const LineMetrics& metrics,
                                    Direction stacking, Shape& line) {
  const std::int32_t natural = metrics.ascent + metrics.descent + metrics.line_gap;
  const std::int32_t set = ToLayoutUnits(paragraph.GetLineHeightValue());
  std::int32_t before = 0;
  std::int32_t after = 0;
  switch (paragraph.GetLineHeightMode()) {
    case eLineHeightMultiplier:
      before = metrics.ascent;
      // All of the extra height goes after the baseline. With ascent 400, descent 100 and gap 20,
      // a multiplier of 1.5 adds 260 to 120, and 400 + 380 is 1.5 times 520. A multiplier below 1
      // takes height away here.
      after = std::max(metrics.descent + metrics.line_gap, 0) +
              CutLength(Common::Round((paragraph.GetLineHeightMultiplier() - 1) * natural));
      break;
    case eLineHeightAtLeast:
    case eLineHeightExact: {
      const std::int32_t height =
          paragraph.GetLineHeightMode() == eLineHeightExact ? set : std::max(natural, set);
      // The font's own proportions don't matter here: a height of 600 is always split into 480
      // before the baseline and 120 after it.
      before = Common::Round(0.8 * height);
      after = Common::Round((1 - 0.8) * height);
      break;
    }
    default:
      FLX_LAYOUT_CHECK(!"Unexpected line spacing");
  }

  const auto raise = [&](Direction d, std::int32_t wanted) {
    std::int32_t& extent = line.extents[d];
    std::int32_t& margin = line.margins[d];
    const std::int32_t whole = std::max(extent + margin, wanted);
    if (margin < 0) {
      extent = whole;
    } else {
      // The extent grows into the margin first. Extent 300 and margin 200 with 400 wanted become
      // 400 and 100, so the whole stays 500.
      extent = std::max(extent, wanted);
      margin = whole - extent;
    }
  };
  raise(Opposite(stacking), before);
  raise(stacking, after);
  // Lines without a height would never fill a page.
  if (line.Distance(stacking) == 0) line.extents[Opposite(stacking)] += 1;
}

void SimpleTextStyle::Serialize(KeyValueSerializerBase& serializer) const {
  serializer.PutCString("Type", "iTextStyle").PutDouble("PointSize", GetPointSize());
  PutEmptyObject(serializer, "TextBorder");
  // The style's own name, so it is empty where the default style's font is meant.
  serializer.PutString("FontFace", GetFontFace())
      .PutBool("Bold", GetBold())
      .PutBool("Italic", GetItalic())
      .PutBool("AllCaps", GetAllCaps())
      .PutBool("SmallCaps", GetSmallCaps())
      .PutBool("SuperScript", GetSuperScript())
      .PutInt("SpacingAdjust", GetSpacingAdjust())
      .PutBool("SubScript", GetSubScript())
      .PutBool("Underline", GetUnderline())
      .PutBool("StrikeThrough", GetStrikeThrough());
  PutColor(serializer, "Color", GetColor());
  PutColor(serializer, "StrokeColor", GetStrokeColor());
  serializer.PutInt("StrokeWidth", GetStrokeWidth())
      .PutBool("Kerning", GetKerning())
      .PutBool("StandardLigatures", GetStandardLigatures())
      .PutBool("ContextualLigatures", GetContextualLigatures())
      .PutBool("ContextualAlternates", GetContextualAlternates())
      .PutBool("HistoricalLigatures", GetHistoricalLigatures())
      .PutBool("DiscretionaryLigatures", GetDiscretionaryLigatures());
  PutColor(serializer, "TextBackgroundColor", GetTextBackgroundColor());
  serializer.PutUInt("ExpectedPUAMapping", GetExpectedPUAMapping());
}

bool SimpleTextStyle::IsEqual(const SimpleTextStyle& other) const {
  // Copies mostly share their name, so comparing the pointers first often spares comparing the
  // text.
  return m_size == other.m_size && m_flags == other.m_flags &&
         m_east_asian_language == other.m_east_asian_language && m_spacing_adjust == other.m_spacing_adjust &&
         m_rise == other.m_rise && m_stroke_color == other.m_stroke_color && m_color == other.m_color &&
         m_stroke_width == other.m_stroke_width && m_pua_mapping == other.m_pua_mapping &&
         m_border == other.m_border && m_border.GetOffset() == other.m_border.GetOffset() &&
         m_background_color == other.m_background_color &&
         (mp_font_face == other.mp_font_face || GetFontFace() == other.GetFontFace());
}

}  // namespace flx::Layout
