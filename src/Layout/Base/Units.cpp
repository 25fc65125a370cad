/*
 * Computes where content lies within an area, and gives the names of layout enumerators for
 * output. Extents are measured from a shape's origin to its edges, so the offsets tell how far the
 * content's origin lies from the area's, counted towards the given direction. The begin side is
 * the opposite of that direction. The names come from tables indexed by the enumerator's value.
 */
#include "Layout/Base/Units.h"

#include "Layout/Base/LayoutException.h"

namespace flx::Layout {

// Swaps left with up and right with down, so applying it twice gives the direction back. Any other
// value throws.
Direction Orthogonal(Direction m_val) {
  if (m_val == eLeftDir) return eUpDir;
  if (m_val == eUpDir) return eLeftDir;
  if (m_val == eRightDir) return eDownDir;
  FLX_LAYOUT_CHECK(m_val ==eDownDir);
  return eRightDir;
}

// What remains on each axis after the content and the collapsed margins of both sides. Nothing
// limits it at 0: an area of 100 with margins of 5 and 5 leaves 30 for content of 60, but -10 for
// content of 100.
Point RoomLeft(const Shape& area, const Shape& content) {
  const auto room = [&](Direction from, Direction to) {
    return area.extents[from] + area.extents[to] - Collapse(content.margins[from], area.margins[from]) -
           Collapse(content.margins[to], area.margins[to]) - content.Distance(to);
  };
  return {room(eLeftDir, eRightDir), room(eUpDir, eDownDir)};
}

// Puts the content's begin edge one collapsed margin inside the area's. With begin extents of 10
// for the area and 4 for the content, and a margin of 3, the offset is 3 - 10 + 4 = -3. The
// content's edge is then at -7, which is 3 past the area's at -10.
std::int32_t BeginOffset(Direction d, const Shape& area, const Shape& content) {
  const Direction o = Opposite(d);
  return Collapse(area.margins[o], content.margins[o]) - area.extents[o] + content.extents[o];
}

// Mirrors BeginOffset at the far edge: extents of 90 and 40 with a margin of 3 give 47, so the
// content ends at 87.
std::int32_t EndOffset(Direction d, const Shape& area, const Shape& content) {
  return area.extents[d] - Collapse(area.margins[d], content.margins[d]) - content.extents[d];
}

std::int32_t CentredOffset(Direction d, const Shape& area, const Shape& content) {
  const Direction o = Opposite(d);
  // Margins aren't taken off here, and the room is negative when the content is larger than the
  // area.
  const std::int32_t room = area.extents[o] + area.extents[d] - content.extents[o] - content.extents[d];
  // The shift rounds down for negative room too: -3 gives -2, where a division would give -1.
  const std::int32_t centre = content.extents[o] - area.extents[o] + (room >> 1);
  const std::int32_t begin = BeginOffset(d, area, content);
  // Content that fills the area is centred, whatever its margins ask for.
  if (area.extents[d] - area.margins[d] < content.extents[d] + begin) return centre;
  // A begin margin of at least half the room wins over centring. With room 40 and both origins at
  // the begin edge, the centre is 20, and a margin of 25 gives 25.
  if (begin >= centre) return begin;
  return std::min(std::max(content.margins[d], area.margins[d]) + room + begin, centre);
}

namespace {

// A value beyond the table, or a negative one, which the cast makes huge, gets the first name, the
// invalid one. An enumerator added without a name would therefore show up as invalid. Each table
// has to list its names in the order of the enum's values, starting at 0.
template <std::size_t count, class Enum>
const char* NameIn(const char* const (&names)[count], Enum value) {
  const auto index = static_cast<std::size_t>(value);
  return names[index < count ? index : 0];
}

}  // namespace

const char* GetName(ContentAlignment value) {
  static constexpr const char* names[] = {"eContentAlignmentInvalid", "AlignmentBegin",
                                          "AlignmentMiddle",          "AlignmentEnd",
                                          "AlignmentInside",          "AlignmentOutside"};
  return NameIn(names, value);
}

const char* GetName(BoxScalability value) {
  static constexpr const char* names[] = {"eBoxScalabilityInvalid", "BoxSizeFixed", "BoxExpandToFill",
                                          "BoxExpandToContents", "BoxExpandToNeighbours"};
  return NameIn(names, value);
}

const char* GetName(SeriesAlignment value) {
  static constexpr const char* names[] = {"eSeriesAlignmentInvalid", "SeriesPlacementStart",
                                          "SeriesPlacementCentered", "SeriesPlacementBaseline",
                                          "SeriesPlacementEnd",      "SeriesPlacementNextTo"};
  return NameIn(names, value);
}

const char* GetName(TextJustification value) {
  static constexpr const char* names[] = {
      "eTextJustificationInvalid", "TextJustifyLeft", "TextJustifyRight", "TextJustifyCenter",
      "TextJustifyStart",          "TextJustifyEnd",  "TextJustifyBoth",  "TextJustifyDistribute"};
  return NameIn(names, value);
}

const char* GetName(PageArea value) {
  static constexpr const char* names[] = {
      "ePageAreaInvalid", "Page",          "Content",        "Column",      "Line",       "LastElement",
      "Paragraph",        "LeadingMargin", "TrailingMargin", "InnerMargin", "OuterMargin"};
  return NameIn(names, value);
}

// Shares words with the table of PageArea, but at other positions: "Page" is 2 here and 1 there,
// so a value has to be passed with its own type.
const char* GetName(InternalRefPos value) {
  static constexpr const char* names[] = {"eInternalRefPosInvalid",
                                          "Unspecified",
                                          "Page",
                                          "Content",
                                          "Column",
                                          "Character",
                                          "Paragraph",
                                          "CurrentPos",
                                          "InnerMargin",
                                          "OuterMargin",
                                          "LeftMargin",
                                          "RightMargin",
                                          "TopMargin",
                                          "BottomMargin",
                                          "ParentBox"};
  return NameIn(names, value);
}

const char* GetName(NumberFormat value) {
  static constexpr const char* names[] = {"eNumberFormatInvalid", "Decimal",     "LowerRoman",
                                          "UpperRoman",           "LowerLetter", "UpperLetter"};
  return NameIn(names, value);
}

// Value 2 gives "TotalNumPages", and 3 falls back to the invalid name.
const char* GetName(DynamicContentType value) {
  static constexpr const char* names[] = {"eDynamicContentTypeInvalid", "PageNum", "TotalNumPages"};
  return NameIn(names, value);
}

}  // namespace flx::Layout
