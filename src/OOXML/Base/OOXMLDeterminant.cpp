/*
 * Translates words and values of the document's schema into alignments, areas, colours, borders
 * and ligatures of the layout. Text words go through small tables and Find, tokens through
 * switches, and no call leaves state behind for the next. Colours take two steps: DetermineColor
 * gives a plain or automatic colour, and ToARGB settles the automatic one where its meaning is
 * known. Shading and its warning both rest on DetermineShadePercentage, so a pattern that gets a
 * share there is mixed and not warned of.
 */
#include "OOXML/Base/OOXMLDeterminant.h"

#include <algorithm>
#include <cmath>

#include "Common/Numbers.h"
#include "Layout/Style/SimpleTextStyle.h"
#include "OOXML/Base/ConversionContext.h"
#include "OOXML/Schema/Schema.h"

namespace flx::OOXML::OOXMLDeterminant {
namespace {

struct RGB {
  explicit RGB(Layout::ARGB color) : red(color >> 16 & 0xFF), green(color >> 8 & 0xFF), blue(color & 0xFF) {}

  // Doubles, so that differences between channels can be negative and fractions last until the
  // final rounding.
  double red, green, blue;
};

template <class Value>
struct Word {
  std::string_view text;
  Value value;
};

// The comparison is exact, including case. An unknown word gives the zero value of the type, so an
// enum used here needs its zero to mean invalid.
template <class Value, std::size_t size>
Value Find(const Word<Value> (&words)[size], std::string_view text) {
  for (const auto& word : words)
    if (word.text == text) return word.value;
  return Value{};
}

}  // namespace

// Left and right are kept apart from start and end, which swap sides in a paragraph that runs from
// right to left. A word without a case gives the start, so the caller can't tell it from a start
// that was given.
Layout::TextJustification DetermineJustificationType(Token jc) {
  switch (jc) {
    case Token::e_left:
      return Layout::TextJustifyLeft;
    case Token::e_right:
      return Layout::TextJustifyRight;
    case Token::e_center:
      return Layout::TextJustifyCenter;
    case Token::e_end:
      return Layout::TextJustifyEnd;
    case Token::e_both:
      return Layout::TextJustifyBoth;
    case Token::e_distribute:
    case Token::e_thaiDistribute:
      return Layout::TextJustifyDistribute;
    default:
      return Layout::TextJustifyStart;
  }
}

Layout::NumberFormat DetermineNumberFormat(Token format) {
  switch (format) {
    case Token::e_lowerRoman:
      return Layout::NumberFormat::LowerRoman;
    case Token::e_upperRoman:
      return Layout::NumberFormat::UpperRoman;
    case Token::e_lowerLetter:
      return Layout::NumberFormat::LowerLetter;
    case Token::e_upperLetter:
      return Layout::NumberFormat::UpperLetter;
    // Formats without a counterpart here are counted in plain digits rather than dropped.
    default:
      return Layout::NumberFormat::Decimal;
  }
}

// The views point to literals, so they stay valid for good. An empty one means that the gap before
// the stop stays blank.
std::string_view DetermineLeader(Token leader) {
  switch (leader) {
    case Token::e_dot:
      return ".";
    case Token::e_hyphen:
      return "-";
    case Token::e_middleDot:
      return "·";
    case Token::e_underscore:
    // There is no heavier character for it, so it shares the underscore.
    case Token::e_heavy:
      return "_";
    default:
      return {};
  }
}

// The words starting with "from-" align like the plain ones. Horizontal and vertical words share
// the same values, so the caller has to know which axis it asked about.
Layout::ContentAlignment DetermineAlignmentType(std::string_view position) {
  static constexpr Word<Layout::ContentAlignment> words[] = {
      {"left", Layout::AlignmentBegin},      {"top", Layout::AlignmentBegin},
      {"from-top", Layout::AlignmentBegin},  {"from-left", Layout::AlignmentBegin},
      {"center", Layout::AlignmentMiddle},   {"right", Layout::AlignmentEnd},
      {"bottom", Layout::AlignmentEnd},      {"from-bottom", Layout::AlignmentEnd},
      {"from-right", Layout::AlignmentEnd},  {"inside", Layout::AlignmentInside},
      {"outside", Layout::AlignmentOutside},
  };
  return Find(words, position);
}

Layout::ContentAlignment DetermineAlignmentType(Token align) {
  switch (align) {
    case Token::e_left:
    case Token::e_top:
      return Layout::AlignmentBegin;
    case Token::e_center:
      return Layout::AlignmentMiddle;
    case Token::e_right:
    case Token::e_bottom:
      return Layout::AlignmentEnd;
    case Token::e_inside:
      return Layout::AlignmentInside;
    case Token::e_outside:
      return Layout::AlignmentOutside;
    default:
      return Layout::eContentAlignmentInvalid;
  }
}

Layout::ContentAlignment DetermineVerticalTextAnchor(std::string_view anchor) {
  static constexpr Word<Layout::ContentAlignment> words[] = {
      {"top", Layout::AlignmentBegin},
      {"middle", Layout::AlignmentMiddle},
      {"bottom", Layout::AlignmentEnd},
  };
  // "top-center" is cut at index 3 to "top". Without a hyphen find gives npos, and substr then
  // keeps the whole word.
  return Find(words, anchor.substr(0, anchor.find('-')));
}

// The result doesn't tell the axis: the left and the top margin both become LeadingMargin, the
// right and the bottom one TrailingMargin.
Layout::PageArea DeterminePageArea(std::string_view relative_to) {
  using Layout::PageArea;
  static constexpr Word<PageArea> words[] = {
      {"left-margin-area", PageArea::LeadingMargin},
      {"top-margin-area", PageArea::LeadingMargin},
      {"right-margin-area", PageArea::TrailingMargin},
      {"page", PageArea::Page},
      {"bottom-margin-area", PageArea::TrailingMargin},
      {"text", PageArea::Paragraph},
      {"margin", PageArea::Content},
      {"char", PageArea::LastElement},
      {"line", PageArea::Line},
      {"inner-margin-area", PageArea::InnerMargin},
      {"outer-margin-area", PageArea::OuterMargin},
  };
  return Find(words, relative_to);
}

Layout::PageArea DeterminePageArea(Token table_anchor) {
  switch (table_anchor) {
    case Token::e_text:
      return Layout::PageArea::Paragraph;
    case Token::e_page:
      return Layout::PageArea::Page;
    case Token::e_margin:
      return Layout::PageArea::Content;
    default:
      return Layout::PageArea::ePageAreaInvalid;
  }
}

std::optional<std::uint32_t> DetermineColor(const Value::Color& color) {
  // The mask keeps a given colour apart from s_auto_color: white becomes 0x00FFFFFF, never
  // 0xFFFFFFFF. A given value wins over the token.
  if (color.given) return color.value & 0xFFFFFF;
  if (color.token == Token::e_auto) return s_auto_color;
  return std::nullopt;
}

std::optional<Layout::ARGB> DetermineShadingColor(const CT::Shd* shading) {
  if (!shading) return std::nullopt;
  const std::uint32_t fill = DetermineColor(shading->fill).value_or(s_auto_color);
  const bool is_clear = shading->val == Token::e_clear || shading->val == Token::e_unset;
  // A missing fill counts as automatic, so a clear pattern without a fill also gives 0. With nil
  // even a given fill is ignored.
  if (shading->val == Token::e_nil || (is_clear && fill == s_auto_color)) return 0;

  // An automatic fill is white here and an automatic pattern black, as on paper. Quarter shading,
  // e_pct25, with both automatic gives 255 + (0 - 255) * 0.25 = 191.25 for each channel, rounded
  // to 191: 0xFFBFBFBF.
  const RGB background(ToARGB(fill, 0xFFFFFFFF));
  const RGB pattern(ToARGB(DetermineColor(shading->color).value_or(s_auto_color)));
  const double part = DetermineShadePercentage(shading->val);
  const auto mix = [part](double from, double to) {
    return static_cast<std::uint32_t>(Common::Round(from + (to - from) * part));
  };
  // The share lies between 0 and 1, so each mixed channel stays within 0 to 255 and the shifted
  // parts don't overlap.
  return Layout::s_black | mix(background.red, pattern.red) << 16 |
         mix(background.green, pattern.green) << 8 | mix(background.blue, pattern.blue);
}

void WarnOfStripes(const CT::Shd* shading, ConversionContext& context) {
  const Token pattern = shading ? shading->val : Token::e_unset;
  // These also have a share of 0 but lose nothing when drawn plain, so they are ruled out before
  // the share is tested.
  const bool is_even = pattern == Token::e_unset || pattern == Token::e_clear || pattern == Token::e_nil;
  if (!is_even && DetermineShadePercentage(pattern) == 0)
    context.Warn("Striped and hatched shading shows only its background");
}

void WarnOfVerticalText(const CT::TextDirection* direction, ConversionContext& context) {
  const Token way = direction ? direction->val : Token::e_unset;
  if (way == Token::e_tbRl || way == Token::e_btLr || way == Token::e_rl || way == Token::e_lr)
    context.Warn("Vertical text is set upright");
}

// When layers are merged, the 0 of e_none covers a highlight from an earlier layer, while no value
// lets that highlight through. The colours are opaque, so none of them can be mistaken for 0.
std::optional<Layout::ARGB> DetermineHighlightColor(const CT::Highlight* highlight) {
  switch (highlight ? highlight->val : Token::e_unset) {
    case Token::e_none:
      return 0;
    case Token::e_black:
      return 0xFF000000;
    case Token::e_blue:
      return 0xFF0000FF;
    case Token::e_cyan:
      return 0xFF00FFFF;
    case Token::e_green:
      return 0xFF00FF00;
    case Token::e_magenta:
      return 0xFFFF00FF;
    case Token::e_red:
      return 0xFFFF0000;
    case Token::e_yellow:
      return 0xFFFFFF00;
    case Token::e_white:
      return 0xFFFFFFFF;
    case Token::e_darkBlue:
      return 0xFF000080;
    case Token::e_darkCyan:
      return 0xFF008080;
    case Token::e_darkGreen:
      return 0xFF008000;
    case Token::e_darkMagenta:
      return 0xFF800080;
    case Token::e_darkRed:
      return 0xFF800000;
    case Token::e_darkYellow:
      return 0xFF808000;
    case Token::e_darkGray:
      return 0xFF808080;
    case Token::e_lightGray:
      return 0xFFB4B4B4;
    default:
      return std::nullopt;
  }
}

// The default of 0 serves clear, nil and striped patterns alike: mixing then leaves the background
// alone. WarnOfStripes relies on this 0 to find the striped ones, so a new case here also ends the
// warning for its pattern.
double DetermineShadePercentage(Token pattern) {
  switch (pattern) {
    case Token::e_pct5:
      return 0.05;
    case Token::e_pct10:
      return 0.1;
    case Token::e_pct12:
      return 0.12;
    case Token::e_pct15:
      return 0.15;
    case Token::e_pct20:
      return 0.2;
    case Token::e_pct25:
      return 0.25;
    case Token::e_pct30:
      return 0.3;
    case Token::e_pct35:
      return 0.35;
    case Token::e_pct37:
      return 0.37;
    case Token::e_pct40:
      return 0.4;
    case Token::e_pct45:
      return 0.45;
    case Token::e_pct50:
      return 0.5;
    case Token::e_pct55:
      return 0.55;
    case Token::e_pct60:
      return 0.6;
    case Token::e_pct62:
      return 0.62;
    case Token::e_pct65:
      return 0.65;
    case Token::e_pct70:
      return 0.7;
    case Token::e_pct75:
      return 0.75;
    case Token::e_pct80:
      return 0.8;
    case Token::e_pct85:
      return 0.85;
    case Token::e_pct87:
      return 0.87;
    case Token::e_pct90:
      return 0.9;
    case Token::e_pct95:
      return 0.95;
    case Token::e_solid:
      return 1;
    default:
      return 0;
  }
}

// Weighs the channels by how bright they look, green most. Pure blue gives 0.114 * 255 = 29.07 and
// is dark; pure red gives 76.245 and isn't. Alpha is ignored, so 0, which stands for no background
// elsewhere, counts as black: rule it out before asking.
bool IsDark(Layout::ARGB background) {
  const RGB color(background);
  return 0.299 * color.red + 0.587 * color.green + 0.114 * color.blue < 64;
}

std::optional<FlowBorder> DetermineBorder(const CT::Border* border) {
  // Word draws no thinner and no thicker lines.
  constexpr double thinnest = 0.25, thickest = 12;
  // No element leaves an earlier layer's border in place, whereas none or nil below gives a
  // thickness of 0 that overrides it.
  if (!border) return std::nullopt;
  FlowBorder side;
  if (border->val == Token::e_none || border->val == Token::e_nil) {
    side.thickness = 0;
    return side;
  }
  // The size is in eighths of a point: 4 gives 0.5. A missing size or 0 is raised to 0.25, and
  // 200, which would be 25, is cut to 12.
  side.thickness = std::clamp(border->sz.Or(0) / 8.0, thinnest, thickest);
  side.color = DetermineColor(border->color).value_or(s_auto_color);
  // The given space ends at the edge of the line, but the offset is measured to its middle. With a
  // space of 1 and a thickness of 0.5 it is 1.25.
  side.offset = border->space.Or(0) + *side.thickness / 2;
  return side;
}

Layout::SimpleBorder ToSimpleBorder(const FlowBorder& border) {
  Layout::SimpleBorder line;
  line.SetThickness(Layout::ToLayoutUnits(border.thickness.value_or(0)));
  line.SetOffset(Layout::ToLayoutUnits(border.offset.value_or(0)));
  // Tested after the conversion to layout units, so a side without a visible line keeps the colour
  // that SimpleBorder starts with.
  if (line.GetThickness() > 0) line.SetColor(ToARGB(border.color.value_or(s_auto_color)));
  return line;
}

void DetermineLigatures(Token ligatures, Layout::SimpleTextStyle& style) {
  // e_all has no case below. It sets the four flags here and then passes through the default.
  const bool is_all = ligatures == Token::e_all;
  bool standard = is_all, contextual = is_all, historical = is_all, discretional = is_all;
  switch (ligatures) {
    case Token::e_standard:
      standard = true;
      break;
    case Token::e_contextual:
      contextual = true;
      break;
    case Token::e_historical:
      historical = true;
      break;
    case Token::e_discretional:
      discretional = true;
      break;
    case Token::e_standardContextual:
      standard = contextual = true;
      break;
    case Token::e_standardHistorical:
      standard = historical = true;
      break;
    case Token::e_contextualHistorical:
      contextual = historical = true;
      break;
    case Token::e_standardDiscretional:
      standard = discretional = true;
      break;
    case Token::e_contextualDiscretional:
      contextual = discretional = true;
      break;
    case Token::e_historicalDiscretional:
      historical = discretional = true;
      break;
    case Token::e_standardContextualHistorical:
      standard = contextual = historical = true;
      break;
    case Token::e_standardContextualDiscretional:
      standard = contextual = discretional = true;
      break;
    case Token::e_standardHistoricalDiscretional:
      standard = historical = discretional = true;
      break;
    case Token::e_contextualHistoricalDiscretional:
      contextual = historical = discretional = true;
      break;
    default:
      break;
  }
  // All four are written, even when false, so a word without a case switches off ligatures that
  // the style had before.
  style.SetStandardLigatures(standard)
      .SetContextualLigatures(contextual)
      .SetHistoricalLigatures(historical)
      .SetDiscretionaryLigatures(discretional);
}

}  // namespace flx::OOXML::OOXMLDeterminant
