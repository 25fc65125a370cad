#pragma once
#include <cstdint>
#include <optional>
#include <string_view>

#include "OOXML/Base/FlowProperties.h"
#include "OOXML/Schema/Values.h"

namespace flx::Layout {
class SimpleBorder;
class SimpleTextStyle;
}  // namespace flx::Layout
namespace flx::OOXML {
class ConversionContext;
}

// What values of the document mean for the layout. A word that has no meaning there gives the invalid value:
// treat it as if it weren't given.
namespace flx::OOXML::OOXMLDeterminant {

Layout::TextJustification DetermineJustificationType(Token jc);
// Of page numbers.
Layout::NumberFormat DetermineNumberFormat(Token format);

// What is repeated up to a tab stop.
std::string_view DetermineLeader(Token leader);

// Where something stands in its area: a word of a VML style, or of a drawing or table.
Layout::ContentAlignment DetermineAlignmentType(std::string_view position);
Layout::ContentAlignment DetermineAlignmentType(Token align);
// For text in a VML box. Only the first word counts, as in "middle-center".
Layout::ContentAlignment DetermineVerticalTextAnchor(std::string_view anchor);
// What a position refers to: a word of a VML style, or the anchor of a table.
Layout::PageArea DeterminePageArea(std::string_view relative_to);
Layout::PageArea DeterminePageArea(Token table_anchor);

// 0xRRGGBB or s_auto_color; none when the file doesn't give any.
std::optional<std::uint32_t> DetermineColor(const Value::Color& color);
constexpr Layout::ARGB ToARGB(std::uint32_t color, Layout::ARGB automatic = Layout::s_black) {
  return color == s_auto_color ? automatic : Layout::s_black | color;
}

// The background of a paragraph, text or cell. Patterns become the colour that they look like from afar. 0
// says that there is none; without an element nothing is said.
std::optional<Layout::ARGB> DetermineShadingColor(const CT::Shd* shading);
std::optional<Layout::ARGB> DetermineHighlightColor(const CT::Highlight* highlight);
// How much of a pattern is in its own colour, from 0 to 1.
double DetermineShadePercentage(Token pattern);
// Of patterns that don't become a colour.
void WarnOfStripes(const CT::Shd* shading, ConversionContext& context);
void WarnOfVerticalText(const CT::TextDirection* direction, ConversionContext& context);
// Whether automatic text on it is white.
bool IsDark(Layout::ARGB background);

// All fields are set, unless the side says that it has no line. Of a paragraph, text, cell or table.
std::optional<FlowBorder> DetermineBorder(const CT::Border* border);
Layout::SimpleBorder ToSimpleBorder(const FlowBorder& border);

void DetermineLigatures(Token ligatures, Layout::SimpleTextStyle& style);

}  // namespace flx::OOXML::OOXMLDeterminant
