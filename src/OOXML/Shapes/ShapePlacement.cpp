/*
 * Turns where a floating drawing stands and how text wraps round it into settings of a layout
 * floating box. There are two ways in: ApplyAnchor reads an anchor measured in EMU, and
 * ApplyShapePosition reads a shape's style measured in twips. Both set padding, wrap mode,
 * stacking and position, with small lookups that map words of the file to page areas and
 * alignments. PlaceInCell rewrites the ranges that either of them has set, so it has to run after
 * them. ApplyPercentageSize works on a bare size and belongs before whatever is derived from that
 * size.
 */
#include "OOXML/Shapes/ShapePlacement.h"

#include <algorithm>
#include <cstdint>
#include <vector>

#include "Common/Numbers.h"
#include "Layout/Model/PaginationDescription.h"
#include "Layout/Model/SimpleFloatingBox.h"
#include "OOXML/Base/OOXMLDeterminant.h"
#include "OOXML/OOXMLException.h"
#include "OOXML/Schema/Schema.h"
#include "OOXML/Schema/ValueParsers.h"
#include "OOXML/Shapes/StyleDataStorage.h"

namespace flx::OOXML {
namespace {

using Layout::PageArea;

constexpr double s_emu_per_point = 12700;
// The points of a wrap polygon count in parts of the drawing: 21600 stands for its full width and
// also for its full height.
constexpr double s_wrap_polygon_size = 21600;

// ToLayoutUnits takes points, hence the division first: 25400 EMU are 2 points, and below, 40
// twips are 2 points as well.
std::int32_t UnitsOfEMU(double length) { return Layout::ToLayoutUnits(length / s_emu_per_point); }
std::int32_t UnitsOfTwips(double length) { return Layout::ToLayoutUnits(length / 20); }

// The polygon is borrowed from the anchor's element tree, and null for modes without an outline or
// when the file gives none.
struct WrapChoice {
  Layout::SpaceFillingMode mode = Layout::eSpaceFillingNone;
  const CT::WrapPath* polygon = nullptr;
};

// The first wrap element found in this order decides. An anchor that has none of them is treated
// like one with wrapNone, so text runs on as if the drawing weren't there.
WrapChoice FindWrapMode(const CT::Anchor& anchor) {
  if (anchor.Child_wrapNone()) return {};
  if (const CT::WrapThrough* const wrap = anchor.Child_wrapThrough())
    return {Layout::eSpaceFillingThrough, wrap->Child_wrapPolygon()};
  if (const CT::WrapTight* const wrap = anchor.Child_wrapTight())
    return {Layout::eSpaceFillingTight, wrap->Child_wrapPolygon()};
  if (anchor.Child_wrapTopAndBottom()) return {Layout::eSpaceFillingTopAndBottom};
  if (anchor.Child_wrapSquare()) return {Layout::eSpaceFillingSquare};
  return {};
}

// The same choice for a VML wrap element, which carries its mode as an attribute. A missing
// element and an unset type both mean no wrapping.
Layout::SpaceFillingMode FindWrapMode(const CT::Wrap* wrap) {
  if (!wrap) return Layout::eSpaceFillingNone;
  switch (wrap->type) {
    case Token::e_unset:
    case Token::e_none:
      return Layout::eSpaceFillingNone;
    case Token::e_tight:
      return Layout::eSpaceFillingTight;
    case Token::e_through:
      return Layout::eSpaceFillingThrough;
    case Token::e_topAndBottom:
      return Layout::eSpaceFillingTopAndBottom;
    // Takes square itself and also types that aren't listed above, so an unknown word still keeps
    // text off the shape.
    default:
      return Layout::eSpaceFillingSquare;
  }
}

// Scales the polygon to the drawing, so the size must be in EMU. In a drawing 1270000 EMU wide, an
// x of 10800 is half the width, 635000 EMU or 50 points. Missing coordinates count as 0, children
// that aren't points are skipped, and the order of the points is kept.
std::vector<Layout::Point> ReadWrapPath(const CT::WrapPath& path, Common::Point size) {
  std::vector<Layout::Point> points;
  for (const ParserBranch* const child : path.Children()) {
    if (const auto* const point = As<CT::Point2D>(child)) {
      points.push_back({UnitsOfEMU(static_cast<double>(point->x.Or(0)) / s_wrap_polygon_size * size.x),
                        UnitsOfEMU(static_cast<double>(point->y.Or(0)) / s_wrap_polygon_size * size.y)});
    }
  }
  return points;
}

// Leading is the left side here and trailing the right. An unset or unknown word means the column.
PageArea FindHorizontalRange(Token relative_from) {
  switch (relative_from) {
    case Token::e_page:
      return PageArea::Page;
    case Token::e_margin:
      return PageArea::Content;
    case Token::e_character:
      return PageArea::LastElement;
    case Token::e_leftMargin:
      return PageArea::LeadingMargin;
    case Token::e_rightMargin:
      return PageArea::TrailingMargin;
    case Token::e_insideMargin:
      return PageArea::InnerMargin;
    case Token::e_outsideMargin:
      return PageArea::OuterMargin;
    default:
      return PageArea::Column;
  }
}

// The same areas as across, but leading now is the top and trailing the bottom. An unset or
// unknown word means the paragraph.
PageArea FindVerticalRange(Token relative_from) {
  switch (relative_from) {
    case Token::e_page:
      return PageArea::Page;
    case Token::e_margin:
      return PageArea::Content;
    case Token::e_line:
      return PageArea::LastElement;
    case Token::e_topMargin:
      return PageArea::LeadingMargin;
    case Token::e_bottomMargin:
      return PageArea::TrailingMargin;
    case Token::e_insideMargin:
      return PageArea::InnerMargin;
    case Token::e_outsideMargin:
      return PageArea::OuterMargin;
    default:
      return PageArea::Paragraph;
  }
}

// Serves both axes. A missing position, one without an alignment and an unknown word all give
// AlignmentBegin, the value under which the offset counts.
template <class Position>
Layout::ContentAlignment FindAlignment(const Position* position) {
  const auto* const align = position ? position->Child_align() : nullptr;
  const Layout::ContentAlignment alignment =
      OOXMLDeterminant::DetermineAlignmentType(align ? align->value : Token::e_unset);
  return alignment == Layout::eContentAlignmentInvalid ? Layout::AlignmentBegin : alignment;
}

// Gives 0 for a missing position and for one that is aligned instead of offset, so the result can
// be set in either case.
template <class Position>
std::int32_t FindOffset(const Position* position) {
  const CT::SimplePositionOffset* const offset = position ? position->Child_posOffset() : nullptr;
  return offset ? UnitsOfEMU(offset->value.Or(0)) : 0;
}

// Along one axis.
struct AxisPosition {
  PageArea range;
  Layout::ContentAlignment alignment;
  // In layout units. FindPosition sets either this or the relative offset and leaves the other at
  // 0.
  std::int32_t offset = 0;
  // A fraction of the range's length.
  double relative_offset = 0;
};

// Alignment goes before the relative offset, and that before the plain distance. With an alignment
// to the beginning, the corner is taken off so that the visible edge of a turned shape meets the
// edge of the range: a corner at -100 twips moves the shape on by 5 points.
AxisPosition FindPosition(std::string_view align, std::string_view relative_to, PageArea text,
                          double distance, std::optional<double> permille, double corner) {
  PageArea range = OOXMLDeterminant::DeterminePageArea(relative_to);
  // The caller says what "text" means along its axis: the column across, the paragraph down.
  // Unknown words fall back to the same area.
  if (range == PageArea::ePageAreaInvalid || range == PageArea::Paragraph) range = text;
  const Layout::ContentAlignment alignment = OOXMLDeterminant::DetermineAlignmentType(align);
  // A shape that is aligned keeps the distance that it had before.
  if (alignment == Layout::AlignmentBegin) return {range, alignment, UnitsOfTwips(-corner)};
  // The layout works out the place by itself here, so no offset goes with it.
  if (alignment != Layout::eContentAlignmentInvalid) return {range, alignment};
  // A value of 250 becomes 0.25 of the range, and the distance in twips is dropped.
  if (permille) return {range, Layout::AlignmentBegin, 0, *permille / 1000};
  return {range, Layout::AlignmentBegin, UnitsOfTwips(distance)};
}

// A margin that is no area along this axis gives nothing.
std::optional<double> FindRelativeWidth(std::string_view relative_to,
                                        const Layout::SimpleSectionDescription& page) {
  // In points: a page 612 wide with margins of 72 on both sides leaves 468.
  if (relative_to == "margin") return page.GetPageWidth() - page.GetLeftMargin() - page.GetRightMargin();
  if (relative_to == "page") return page.GetPageWidth();
  // Inner counts as left and outer as right, without regard to odd and even pages.
  if (relative_to == "left-margin-area" || relative_to == "inner-margin-area") return page.GetLeftMargin();
  if (relative_to == "right-margin-area" || relative_to == "outer-margin-area") return page.GetRightMargin();
  return std::nullopt;
}

// Also in points, with nothing for an unknown word, which makes the caller keep the size it has.
std::optional<double> FindRelativeHeight(std::string_view relative_to,
                                         const Layout::SimpleSectionDescription& page) {
  if (relative_to == "margin") return page.GetPageHeight() - page.GetTopMargin() - page.GetBottomMargin();
  if (relative_to == "page") return page.GetPageHeight();
  if (relative_to == "top-margin-area") return page.GetTopMargin();
  if (relative_to == "bottom-margin-area") return page.GetBottomMargin();
  // Inner and outer margins lie at the sides of a page, so their widths serve as the measure for a
  // height too.
  if (relative_to == "inner-margin-area") return page.GetLeftMargin();
  if (relative_to == "outer-margin-area") return page.GetRightMargin();
  return std::nullopt;
}

}  // namespace

std::optional<Common::Point> ReadSimplePosition(const CT::Anchor& anchor) {
  // The schema wants a simplePos element in each anchor, so its presence tells nothing and the
  // flag has to decide.
  if (!anchor.simplePos.Or(false)) return std::nullopt;
  const CT::Point2D* const point = anchor.Child_simplePos();
  FLX_CHECK_WITH_TEXT(OOXMLShapeException, point && point->x.given && point->y.given,
                      "Point2DToInches(simplePosIter, &inches)", "invalid simple position!");
  return Common::Point{static_cast<double>(point->x.value), static_cast<double>(point->y.value)};
}

// The size serves to scale a wrap polygon and doesn't set the size of the box. A simple position
// ends the work early, so settings that apply to every anchor have to stand before it.
void ApplyAnchor(const CT::Anchor& anchor, Common::Point size, Layout::SimpleFloatingBox& floating_box) {
  // Text keeps clear of shadows too.
  const CT::EffectExtent* const effect = anchor.Child_effectExtent();
  // The pointer to a member lets four sides share one rule. A distance of 114300 EMU with an
  // effect of 12700 gives 127000, or 10 points; a negative extent counts as 0, so it can't draw
  // text nearer than the distance.
  const auto set_distance = [&](Layout::Direction side, const auto& distance, auto extent) {
    const double effect_extent = effect ? static_cast<double>((effect->*extent).Or(0)) : 0;
    floating_box.SetExtraOuterPadding(side, UnitsOfEMU(distance.Or(0) + std::max(effect_extent, 0.)));
  };
  set_distance(Layout::eLeftDir, anchor.distL, &CT::EffectExtent::l);
  set_distance(Layout::eUpDir, anchor.distT, &CT::EffectExtent::t);
  set_distance(Layout::eRightDir, anchor.distR, &CT::EffectExtent::r);
  set_distance(Layout::eDownDir, anchor.distB, &CT::EffectExtent::b);

  const WrapChoice wrap = FindWrapMode(anchor);
  floating_box.SetSpaceFillingMode(wrap.mode);
  if (wrap.polygon) floating_box.SetBoundingPolygon(ReadWrapPath(*wrap.polygon, size));
  floating_box.SetIsBehindText(anchor.behindDoc.Or(false));
  // Saturating keeps a height beyond 32 signed bits at the top. Wrapped round it would turn
  // negative and sink below the others.
  floating_box.SetZHeight(Common::SaturatedInteger<std::int32_t>(anchor.relativeHeight.Or(0)));

  // A simple position outweighs positionH and positionV. Ranges and alignments aren't touched, so
  // they stay as the box had them.
  if (const std::optional<Common::Point> position = ReadSimplePosition(anchor)) {
    floating_box.SetXPosition(UnitsOfEMU(position->x));
    floating_box.SetYPosition(UnitsOfEMU(position->y));
    return;  // on the page
  }
  // Either element may be missing. The helpers take null and then give the column or paragraph,
  // AlignmentBegin and an offset of 0.
  const CT::PosH* const horizontal = anchor.Child_positionH();
  const CT::PosV* const vertical = anchor.Child_positionV();
  floating_box.SetHorizontalRange(
      FindHorizontalRange(horizontal ? horizontal->relativeFrom : Token::e_unset));
  floating_box.SetVerticalRange(FindVerticalRange(vertical ? vertical->relativeFrom : Token::e_unset));
  floating_box.SetHorizontalAlignment(FindAlignment(horizontal));
  floating_box.SetVerticalAlignment(FindAlignment(vertical));
  floating_box.SetXPosition(FindOffset(horizontal));
  floating_box.SetYPosition(FindOffset(vertical));
}

// The style always has wrap distances, since its fields start with defaults, so these are set
// whether or not text wraps.
void ApplyShapePosition(const StyleDataStorage& style, const CT::Wrap* wrap, Common::Point corner,
                        std::span<const Common::Point> wrap_polygon,
                        Layout::SimpleFloatingBox& floating_box) {
  floating_box.SetExtraOuterPadding(Layout::eLeftDir, UnitsOfTwips(style.wrap_distance_left));
  floating_box.SetExtraOuterPadding(Layout::eUpDir, UnitsOfTwips(style.wrap_distance_top));
  floating_box.SetExtraOuterPadding(Layout::eRightDir, UnitsOfTwips(style.wrap_distance_right));
  floating_box.SetExtraOuterPadding(Layout::eDownDir, UnitsOfTwips(style.wrap_distance_bottom));

  const Layout::SpaceFillingMode mode = FindWrapMode(wrap);
  floating_box.SetSpaceFillingMode(mode);
  // The vertices are added to those that the box has, so this must run once, on a box whose
  // polygon is still empty. Other modes go by the box itself.
  if (mode == Layout::eSpaceFillingTight || mode == Layout::eSpaceFillingThrough) {
    for (const Common::Point point : wrap_polygon)
      floating_box.GetBoundingPolygon().AddVertex({UnitsOfTwips(point.x), UnitsOfTwips(point.y)});
  }
  // One number gives both the stacking and the side of the text: -5 lies behind it, 0 and 5 in
  // front. Text that isn't a number counts as 0.
  const double z_order = ParseDouble(style.z_index).value_or(0);
  floating_box.SetZHeight(Common::Round(z_order));
  floating_box.SetIsBehindText(z_order < 0);

  // As in CSS, the margin adds to the position, so a left of 100 and a margin-left of 50 make 150
  // twips.
  const AxisPosition horizontal =
      FindPosition(style.position_horizontal, style.position_horizontal_relative, PageArea::Column,
                   style.left + style.margin_left, style.left_percent, corner.x);
  floating_box.SetHorizontalRange(horizontal.range);
  floating_box.SetHorizontalAlignment(horizontal.alignment);
  floating_box.SetXPosition(horizontal.offset);
  floating_box.SetXRelativeOffset(horizontal.relative_offset);
  const AxisPosition vertical =
      FindPosition(style.position_vertical, style.position_vertical_relative, PageArea::Paragraph,
                   style.top + style.margin_top, style.top_percent, corner.y);
  floating_box.SetVerticalRange(vertical.range);
  floating_box.SetVerticalAlignment(vertical.alignment);
  floating_box.SetYPosition(vertical.offset);
  floating_box.SetYRelativeOffset(vertical.relative_offset);
}

// Reads the ranges back from the box and replaces them. The column gives way to the cell's text
// even for a drawing laid out apart from the cell; trailing, inner and outer margins stay as they
// are.
void PlaceInCell(bool is_laid_out_in_cell, Layout::SimpleFloatingBox& floating_box) {
  const auto find_range = [=](PageArea range) {
    const bool is_of_page =
        range == PageArea::Page || range == PageArea::Content || range == PageArea::LeadingMargin;
    return range == PageArea::Column || (is_of_page && is_laid_out_in_cell) ? PageArea::Paragraph : range;
  };
  floating_box.SetHorizontalRange(find_range(floating_box.GetHorizontalRange()));
  floating_box.SetVerticalRange(find_range(floating_box.GetVerticalRange()));
}

// Width and height are handled apart, so one may be relative while the other keeps its length. A
// width of 500 on a page of 612 points is half of it: 306 points, or 6120 twips. A percentage of 0
// or less, or an unknown area, changes nothing.
void ApplyPercentageSize(const StyleDataStorage& style, const Layout::SimpleSectionDescription& page,
                         Common::Point& size) {
  constexpr double twips_per_point = 20;
  if (style.width_percent > 0) {
    if (const std::optional<double> width = FindRelativeWidth(style.width_relative, page))
      size.x = *width * style.width_percent / 1000 * twips_per_point;
  }
  if (style.height_percent > 0) {
    if (const std::optional<double> height = FindRelativeHeight(style.height_relative, page))
      size.y = *height * style.height_percent / 1000 * twips_per_point;
  }
}

}  // namespace flx::OOXML
