/*
 * Turns VML shapes and groups into layout content: outlines, pictures and text boxes, in the line
 * or in a floating box. The constructor sizes and places the outermost object, then hands it to
 * AddGrowingFrame, AddShape or AddGroup. Groups go through ForEachShape to AddMember, which may
 * enter AddGroup again, with a matrix that gathers the placement on the way down. Shape types and
 * the count of outline points are kept in SharedShapes, so a type must be met before the shapes
 * that name it. What is drawn goes through mp_content, which has to be set first.
 */
#include "OOXML/Shapes/VMLDrawing.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <optional>
#include <span>

#include "Common/Geometry/Matrix2D.h"
#include "Common/Geometry/PointMath.h"
#include "Common/Numbers.h"
#include "Layout/Model/SimpleBox.h"
#include "Layout/Model/SimpleFixedContentElement.h"
#include "Layout/Model/SimpleFloatingBox.h"
#include "Layout/Model/SimpleGroup.h"
#include "OOXML/Base/ConversionContext.h"
#include "OOXML/Base/OOXMLDeterminant.h"
#include "OOXML/Base/Story.h"
#include "OOXML/OOXMLException.h"
#include "OOXML/Schema/Schema.h"
#include "OOXML/Shapes/ShapePlacement.h"
#include "OOXML/Shapes/StyleDataStorage.h"
#include "OOXML/Shapes/VMLParser.h"

namespace flx::OOXML {
namespace {

using Common::Matrix2D;
using Common::Point;
using VMLParser::BareNumber;

constexpr std::uint32_t s_shape_failure = 1;
// What a shape measures that doesn't tell, in twips. One that has its own outline is empty then.
constexpr double s_unknown_side = 994;

// An element that brings its own outline gets 0, and others, groups among them, get 994 twips, or
// 49.7 points.
double GetUnknownSide(const CT::vmlObject& object) {
  return object.GetTypeId() == TypeId::Shape ? 0 : s_unknown_side;
}

Matrix2D MoveTo(Point place) { return {1, 0, 0, 1, place.x, place.y}; }

// The point is a copy, because Matrix2D::Map writes its result over its arguments.
Point Map(const Matrix2D& matrix, Point point) {
  matrix.Map(point.x, point.y);
  return point;
}

// Turns and mirrors about the middle of the box.
Matrix2D MakeTurn(const StyleDataStorage& style, const ShapeRect& box) {
  // The word may hold both letters, as in "xy", so each is searched for by itself.
  const bool is_flipped_x = style.flip.find('x') != std::string_view::npos;
  const bool is_flipped_y = style.flip.find('y') != std::string_view::npos;
  if (style.rotation == 0 && !is_flipped_x && !is_flipped_y) return {};
  const Point middle = {(box.top_left.x + box.bottom_right.x) / 2, (box.top_left.y + box.bottom_right.y) / 2};
  const double angle = style.rotation * std::numbers::pi / 180;
  const double cosine = std::cos(angle), sine = std::sin(angle);
  // The rightmost factor acts first: the middle goes to the origin, then the shape is turned, then
  // mirrored, then moved back. Turning and mirroring don't commute, so their order matters for a
  // shape that has both.
  return MoveTo(middle) * Matrix2D(is_flipped_x ? -1 : 1, 0, 0, is_flipped_y ? -1 : 1, 0, 0) *
         Matrix2D(cosine, sine, -sine, cosine, 0, 0) * MoveTo({-middle.x, -middle.y});
}

// Of the box when it is turned.
ShapeRect GetBounds(const ShapeRect& box, const Matrix2D& turn) {
  // Starts from a turned corner and not from zero, as the bounds may lie wholly away from the
  // origin. A box of 100 by 40 turned by 90 degrees about (50, 20) gets bounds from (30, -30) to
  // (70, 70).
  const Point corner = Map(turn, box.top_left);
  ShapeRect bounds = {corner, corner};
  for (const Point other : {Point{box.bottom_right.x, box.top_left.y}, box.bottom_right,
                            Point{box.top_left.x, box.bottom_right.y}}) {
    const Point turned = Map(turn, other);
    bounds.top_left = {std::min(bounds.top_left.x, turned.x), std::min(bounds.top_left.y, turned.y)};
    bounds.bottom_right = {std::max(bounds.bottom_right.x, turned.x),
                           std::max(bounds.bottom_right.y, turned.y)};
  }
  return bounds;
}

Layout::Point ToUnits(Point twips) {
  return {Layout::ToLayoutUnits(twips.x / 20), Layout::ToLayoutUnits(twips.y / 20)};
}

// The box is that of the shape before it is turned.
void PlaceByAnchor(const CT::Anchor& anchor, const ShapeRect& box, double rotation,
                   Layout::SimpleFloatingBox& floating_box) {
  // A twentieth of a point, 12700 / 20.
  constexpr double emu_per_twip = 635;
  const Point size = box.bottom_right - box.top_left;
  // Must come first, as the alignments and positions that it sets are read and corrected below.
  ApplyAnchor(anchor, size * emu_per_twip, floating_box);
  // One that stands closer to its side than upright is placed as if it lay on it.
  const double angle = rotation * std::numbers::pi / 180;
  // At 60 degrees the sine is 0.87 and the cosine 0.5, so the shape counts as lying on its side;
  // at 30 degrees it doesn't.
  const bool is_on_side = std::fabs(std::sin(angle)) > std::fabs(std::cos(angle));
  // Swaps width and height about the same middle. A box of 200 by 100 has a shift of 50, and its
  // corner goes to (50, -50), the top left of a box of 100 by 200.
  const double shift = is_on_side ? (size.x - size.y) / 2 : 0;
  const Layout::Point corner = ToUnits({box.top_left.x + shift, box.top_left.y - shift});
  // The anchor tells where the box's corner goes, but drawing starts from the shape's origin, so
  // the way between them is taken off. Other alignments have no offset to correct.
  if (floating_box.GetHorizontalAlignment() == Layout::AlignmentBegin)
    floating_box.SetXPosition(floating_box.GetXPosition() - corner.x);
  if (floating_box.GetVerticalAlignment() == Layout::AlignmentBegin)
    floating_box.SetYPosition(floating_box.GetYPosition() - corner.y);
}

// The flag is looked up in the text box's own style, not in that of the shape around it.
bool IsFitToText(const CT::Textbox& text_box) {
  return StyleDataStorage(text_box.style, BareNumber::e_pixel).is_fit_to_text;
}

// Whether the outline runs once round the box.
bool IsRectangle(const ShapeCommands& commands) {
  const ShapeRect& box = commands.box;
  // Scaling leaves fractions, so a point less than one twip away still counts as on the edge.
  const auto is_near = [](double a, double b) { return std::fabs(a - b) < 1; };
  const bool has_corners = std::all_of(commands.points.begin(), commands.points.end(), [&](Point point) {
    return (is_near(point.x, box.top_left.x) || is_near(point.x, box.bottom_right.x)) &&
           (is_near(point.y, box.top_left.y) || is_near(point.y, box.bottom_right.y));
  });
  const auto count = [&](ShapeCommands::Kind kind) {
    return std::count(commands.kinds.begin(), commands.kinds.end(), kind);
  };
  // Three lines are enough, since closing the outline can draw the fourth side. An outline without
  // points passes the corner test but fails here for want of a move.
  return has_corners && count(ShapeCommands::e_move) == 1 && count(ShapeCommands::e_line) >= 3 &&
         count(ShapeCommands::e_curve) == 0;
}

// Whether the shape is only a frame for text and fits it. The outlines of others keep their size.
bool IsGrowingFrame(const CT::vmlShape& element, const StyleDataStorage& style,
                    const ShapeCommands& commands) {
  // A shape that passes is set as a bordered box whose height follows its text. A picture, a text
  // path or a turn can't be shown by such a box, so those shapes are drawn with their outlines
  // instead.
  const CT::Textbox* const text_box = element.Child_textbox();
  return text_box && text_box->Child_txbxContent() && IsFitToText(*text_box) && !element.Child_imagedata() &&
         !element.Child_textpath() && style.rotation == 0 && IsRectangle(commands);
}

// The opacity goes into the top byte, cut off to a whole number: 0.5 gives 127, or 0x7F. It must
// lie between 0 and 1 to fit. What is off becomes 0, fully clear.
Layout::ARGB ToARGB(bool is_on, std::uint32_t color, double opacity) {
  return is_on ? color | static_cast<std::uint32_t>(255 * opacity) << 24 : 0;
}

// Colour, opacity and weight are carried over; dashes, joins and arrowheads have no counterpart
// here. A stroke that is off gets a thickness of 0 as well, so it takes no room.
void PaintFrame(Layout::SimpleBox& box, const ShapePaint& paint) {
  Layout::SimpleBoxBorder& borders = box.GetOrCreateBorders();
  borders.SetBackground(ToARGB(paint.fill.is_on, paint.fill.color, paint.fill.opacity));
  borders.SetColor(ToARGB(paint.stroke.is_on, paint.stroke.color, paint.stroke.opacity));
  borders.SetThickness(paint.stroke.is_on ? Layout::ToLayoutUnits(paint.stroke.weight) : 0);
}

// Left, top, right and bottom, as fractions of the picture. A side that isn't given is not
// cropped.
Layout::PerSide<double> ReadCrop(const CT::ImageData& picture) {
  return {VMLParser::ParseFraction(picture.cropleft, 0), VMLParser::ParseFraction(picture.croptop, 0),
          VMLParser::ParseFraction(picture.cropright, 0), VMLParser::ParseFraction(picture.cropbottom, 0)};
}

// A picture that is "washed out" to lie behind text: on paper that is the same as one that shines through.
double ReadOpacity(const CT::ImageData& picture) {
  // The gain matters just when the black level is raised. A gain of 0.3 then gives an opacity of
  // 0.3, and clipping holds larger gains at 1.
  if (VMLParser::ParseFraction(picture.blacklevel, 0) <= 0) return 1;
  return Common::Clip(VMLParser::ParseFraction(picture.gain, 1), 0, 1);
}

// Some programs write the frames of text so. Without a colour they are clear, though the standard fills them.
bool IsTextFrame(const CT::vmlShape& shape) {
  return shape.GetTypeId() == TypeId::Rect && shape.Child_textbox() && shape.id.empty();
}

// Neither has such a frame a border unless it says so, nor does it keep the text off its edges.
bool IsPlainFrame(const CT::vmlShape& shape) {
  // A stroke element, a colour or a weight each count as asking for a border, so all three must be
  // missing.
  return IsTextFrame(shape) && !shape.Child_stroke() && shape.strokecolor.empty() &&
         shape.strokeweight.empty();
}

// Left, top, right and bottom, in points.
std::array<double, 4> ReadInsets(std::string_view text) {
  // In twips until the loop divides them: 7.2 points at the sides, 3.6 above and below.
  std::array<double, 4> insets = {144, 72, 144, 72};
  const std::vector<std::optional<double>> values = VMLParser::ParseLengthList(text, BareNumber::e_pixel);
  // A value that is missing or unreadable keeps its default, so a list of two sets left and top
  // alone. The division comes after that choice, since given values and defaults are both in
  // twips.
  for (std::size_t i = 0; i < insets.size(); ++i) {
    if (i < values.size()) insets[i] = values[i].value_or(insets[i]);
    insets[i] /= 20;
  }
  return insets;
}

}  // namespace

// Goes through the children in document order and registers shape types on the way, without
// passing them to the callback.
void ForEachShape(ConversionContext& context, const ParserBranch& container,
                  const std::function<void(const CT::vmlObject&)>& build) {
  for (const ParserBranch* const child : container.Children()) {
    // Stands inside the loop so that a shape that fails costs a warning and its neighbours are
    // still built.
    try {
      if (const auto* const type = As<CT::Shapetype>(child)) {
        auto& types = context.GetState<SharedShapes>().m_types;
        // The first type with an id is kept, and later ones with the same id are ignored.
        if (types.find(type->id.view()) == types.end()) types.emplace(type->id.view(), VMLShapeType(*type));
      } else if (child->GetTypeId() == TypeId::Image) {
        context.Warn("Linked pictures are left out");
      } else if (const auto* const object = As<CT::vmlObject>(child)) {
        if (!object->href.empty()) context.Warn("Links can't be clicked");
        build(*object);
      }
    } catch (const OOXMLBadDocxException&) {
      // Has to stand before the wider clause below, which would turn a broken document into a mere
      // warning.
      throw;
    } catch (const OOXMLException& e) {
      context.Warn(e, s_shape_failure);
    }
  }
}

// Hidden objects return before anything is added to the parent, and growing frames return without
// setting mp_content. The rise is in points, unlike the sizes here, which are in twips.
VMLDrawing::VMLDrawing(ConversionContext& context, const CT::vmlObject& object, const CT::Drawing* newer,
                       Layout::iContentNode& parent, double rise)
    : m_context(context), m_shared(context.GetState<SharedShapes>()) {
  const StyleDataStorage style(object.style, BareNumber::e_pixel);
  if (style.IsHidden()) return;
  const double unknown = GetUnknownSide(object);
  Point size = {style.width.value_or(unknown), style.height.value_or(unknown)};
  // Comes before fitting, because the outline is scaled to this size.
  ApplyPercentageSize(style, *context.Section().mp_description, size);
  // A horizontal rule reaches from side to side unless it says how far.
  if (size.x == 0 && IsOn(object.hr, false)) size.x = 20 * context.GetStory().m_content_width;

  const auto* const group = As<CT::Group>(&object);
  std::optional<FittedShape> shape;
  if (!group) shape.emplace(FitShape(*As<CT::vmlShape>(&object), size, nullptr));
  // A group has no outline of its own, so its box is its size, starting at the origin.
  const ShapeRect box = shape ? shape->commands.box : ShapeRect{{}, size};
  const ShapeRect bounds = GetBounds(box, MakeTurn(style, box));

  const CT::Anchor* const anchor = newer ? newer->Child_anchor() : nullptr;
  // An anchor outweighs a style that says in line. Without one, either the style or an inline
  // element in the newer drawing keeps the object in the line.
  const bool is_in_line = !anchor && (style.IsInline() || (newer && newer->Child_inline()));
  Layout::iContentNode* holder = &parent;
  bool is_closely_wrapped = false;
  if (!is_in_line) {
    Layout::SimpleFloatingBox& floating_box = parent.AddFloatingBox();
    if (anchor) {
      // Takes the box before the turn and handles the turn itself, while the style's way below
      // takes the corner of the turned bounds.
      PlaceByAnchor(*anchor, box, style.rotation, floating_box);
    } else {
      ApplyShapePosition(style, object.Child_wrap(), bounds.top_left,
                         shape ? shape->commands.wrap_polygon : ReadWrapPolygon(object.wrapcoords, size),
                         floating_box);
    }
    // Both sources count a drawing as laid out in its cell when they don't say. PlaceInCell
    // follows the calls above because it rewrites the ranges they set.
    const bool is_laid_out_in_cell = anchor ? anchor->layoutInCell.Or(true) : IsOn(object.allowincell, true);
    if (context.GetStory().GetTableDepth() > 0) PlaceInCell(is_laid_out_in_cell, floating_box);
    const Layout::SpaceFillingMode mode = floating_box.GetSpaceFillingMode();
    is_closely_wrapped = mode == Layout::eSpaceFillingTight || mode == Layout::eSpaceFillingThrough;
    holder = &floating_box;
  }
  if (shape && IsGrowingFrame(shape->element, style, shape->commands)) {
    AddGrowingFrame(*shape, is_in_line, *holder);
    return;
  }

  // AddShape and AddGroup draw through this element, so it must exist before either is called.
  mp_content = &holder->AddFixedContentElement();
  // In a line it stands on the pen's height.
  const Matrix2D placement = is_in_line ? MoveTo({0, -bounds.bottom_right.y - rise * 20}) : Matrix2D();
  // Under a tight or through wrap, text follows the polygon, so no bounding box is given to the
  // content.
  if (!is_closely_wrapped) {
    // The placement merely moves and the bounds hold the turn already, so two corners are enough.
    // In a line with no rise, bounds from 0 to 1440 twips come to lie from -72 to 0 points, wholly
    // above the pen.
    const Layout::Point corner = ToUnits(Map(placement, bounds.top_left));
    const Layout::Point far_corner = ToUnits(Map(placement, bounds.bottom_right));
    mp_content->GetContentHandler().AddBoundingBox(
        {corner.x, corner.y, far_corner.x - corner.x, far_corner.y - corner.y});
  }
  if (shape) {
    AddShape(*shape, style, placement);
  } else {
    AddGroup(*group, size, style, placement, VMLGroupTransform(*group, size));
  }
}

// Gathers the outline and the paint of one shape. The group is null for an outermost shape. The
// points are counted against a limit shared through SharedShapes, not one per drawing.
VMLDrawing::FittedShape VMLDrawing::FitShape(const CT::vmlShape& element, Point size,
                                             const VMLGroupTransform* group) {
  FittedShape fitted = {element, size, {}, {}};
  if (const auto* const shape = As<CT::Shape>(&element)) {
    // Stands in when the named type isn't known, so that the shape's own outline and paint still
    // count.
    static const VMLShapeType no_type;
    std::string_view id = shape->type;
    // Shapes refer to a type as "#id", but types are stored under the bare id.
    if (id.starts_with('#')) id.remove_prefix(1);
    const auto found = m_shared.m_types.find(id);
    // Once the limit is passed, types are no longer used, which spares the work of building
    // outlines that would be cleared below.
    const bool has_type =
        found != m_shared.m_types.end() && m_shared.m_outline_points <= s_max_outline_points;
    const VMLShapeType& type = has_type ? found->second : no_type;
    // The order gives precedence: the type's paint first, then the shape's own words over it. The
    // outline is made last because it is handed the merged paint.
    fitted.paint = type.GetPaint();
    ApplyPaint(fitted.paint, element);
    fitted.commands = type.GetShapeCommands(*shape, size, fitted.paint);
  } else {
    // These are starting values, set before ApplyPaint so that what the element says can still
    // override them.
    fitted.paint.stroke.is_on = !IsPlainFrame(element);
    fitted.paint.fill.is_on = !IsTextFrame(element) || !element.fillcolor.empty() || element.Child_fill();
    ApplyPaint(fitted.paint, element);
    fitted.commands = GetPreDefShapeCommands(element, size, group);
  }
  // In a colour, they would hide what lies below.
  if (FillProperties& fill = fitted.paint.fill; fill.is_on && fill.is_picture) {
    m_context.Warn("Pictures and patterns that fill shapes are left out");
    fill.is_on = false;
  }
  m_shared.m_outline_points += fitted.commands.points.size() + fitted.commands.wrap_polygon.size();
  // The total isn't lowered again, so later shapes lose their outlines too. Box, text area and
  // wrap polygon stay, which keeps the place, the wrapping and the text of the shape.
  if (m_shared.m_outline_points > s_max_outline_points) {
    m_context.Warn("There are too many outlines, and some are left out");
    fitted.commands.kinds.clear();
    fitted.commands.points.clear();
  }
  return fitted;
}

void VMLDrawing::AddShape(const FittedShape& shape, const StyleDataStorage& style,
                          const Matrix2D& placement) {
  // The turn acts first, in the shape's own coordinates, and the placement then moves the result.
  const Matrix2D turned = placement * MakeTurn(style, shape.commands.box);
  const CT::ImageData* const picture = shape.element.Child_imagedata();
  const CT::TextPath* const text_path = shape.element.Child_textpath();
  if (picture && !picture->id.empty()) {
    AddPicture(*picture, shape.size, turned);
    // A picture has a border only when it asks for one, so the attribute is read here with a
    // default of off; the stroke in the paint starts as on.
    if (IsOn(shape.element.stroked, false)) {
      ShapePaint frame = shape.paint;
      // The picture has been added by now, and a filled outline would cover it.
      frame.fill.is_on = false;
      DrawShape(mp_content->GetContentHandler(), shape.commands, frame, turned);
    }
  } else if (text_path && !text_path->string.empty()) {
    // The outline only guides the letters.
    m_context.Warn("WordArt is left out");
  } else {
    DrawShape(mp_content->GetContentHandler(), shape.commands, shape.paint, turned);
  }
  // Text goes on whichever of the three ways was taken. Without an area of its own it fills the
  // shape's whole box.
  if (shape.element.Child_textbox())
    AddTextBox(shape.element, shape.commands.text_box.value_or(shape.commands.box), style, turned);
}

void VMLDrawing::AddGroup(const CT::Group& group, Point size, const StyleDataStorage& style,
                          const Matrix2D& placement, const VMLGroupTransform& transform) {
  // Groups can hold groups, and this bounds the recursion through AddMember. When the level tests
  // false, the members of this group are left out.
  const NestingLevel level(m_context);
  if (!level) return;
  // A group turns about the middle of its whole box, and the members take that turn over through
  // the matrix.
  const Matrix2D turned = placement * MakeTurn(style, {{}, size});
  ForEachShape(m_context, group, [&](const CT::vmlObject& member) { AddMember(member, transform, turned); });
}

void VMLDrawing::AddMember(const CT::vmlObject& object, const VMLGroupTransform& group,
                           const Matrix2D& placement) {
  // Numbers without a unit are coordinates of the group here, not pixels as in the constructor.
  const StyleDataStorage style(object.style, BareNumber::e_coordinate);
  if (style.IsHidden()) return;
  const double unknown = GetUnknownSide(object);
  const Point scaled = group.Scale({style.width.value_or(0), style.height.value_or(0)});
  // The size for an unknown side is in twips already and mustn't be scaled: a rectangle without a
  // width is 994 twips wide whatever the group's scale.
  const Point size = {style.width ? scaled.x : unknown, style.height ? scaled.y : unknown};
  const Point corner = {style.left + style.margin_left, style.top + style.margin_top};
  // Maps the corner from the group's coordinates to twips first, then applies the placement of the
  // groups around it.
  const Matrix2D own_placement = placement * MoveTo(group.MapPosition(corner));
  if (const auto* const inner_group = As<CT::Group>(&object)) {
    VMLGroupTransform transform(*inner_group, size);
    // Some programs let all members count in the coordinates of the outermost group.
    if (inner_group->coordsize.empty() && inner_group->coordorigin.empty()) {
      // Keeps the outer scale but counts from the inner group's corner, as own_placement has moved
      // there already. With the corner at 500, a member with a left of 600 lies 100 units to its
      // right; without the new origin the 500 would count twice.
      transform = group;
      transform.coordinate_origin = corner;
    }
    AddGroup(*inner_group, size, style, own_placement, transform);
  } else {
    AddShape(FitShape(*As<CT::vmlShape>(&object), size, &group), style, own_placement);
  }
}

void VMLDrawing::AddPicture(const CT::ImageData& picture, Point size, const Matrix2D& placement) {
  // An empty result means there is nothing to draw, and the shape goes on without its picture.
  const std::span<const std::uint8_t> data = m_context.LoadImage(picture.id);
  if (data.empty()) return m_context.Warn("Linked and missing pictures are left out");
  if (IsOn(picture.grayscale, false) || IsOn(picture.bilevel, false) || !picture.recolortarget.empty())
    m_context.Warn("Pictures keep their own colours where the document changes them");
  const Layout::Point corner = ToUnits(Map(placement, {}));
  // The determinant is negative when one axis is mirrored. Mirroring both is the same as half a
  // turn, and the angle covers that.
  const bool is_mirrored = placement.m_a * placement.m_d - placement.m_b * placement.m_c < 0;
  Layout::iContentHandler& handler = mp_content->GetContentHandler();
  handler.MoveBy(corner.x, corner.y);
  // Turn and mirroring are split into an angle and the sign of the height. A flip on x alone makes
  // m_a -1, so the angle is 180 degrees and the height negative, which together mirror left to
  // right.
  handler.AddImage({data, size.x / 20, is_mirrored ? -size.y / 20 : size.y / 20,
                    std::atan2(placement.m_b, placement.m_a), ReadCrop(picture), ReadOpacity(picture)});
  // Other shapes and outlines of the drawing use the same handler, so the pen must go back to
  // where it was.
  handler.MoveBy(-corner.x, -corner.y);
}

void VMLDrawing::AddTextBox(const CT::vmlShape& element, const ShapeRect& area, const StyleDataStorage& style,
                            const Matrix2D& placement) {
  if (!element.Child_textbox()->Child_txbxContent()) return;
  // One group takes the text boxes of the whole drawing and is made with the first of them, so a
  // drawing without text has none.
  if (!mp_text_boxes) {
    mp_text_boxes = &mp_content->AddGroup();
    // Each box stands by its distances from the pen.
    mp_text_boxes->SetHorizontalPlacement(Layout::SeriesPlacementBaseline);
    mp_text_boxes->SetVerticalPlacement(Layout::SeriesPlacementBaseline);
  }

  // Text stays upright in a turned shape.
  const double width = (area.bottom_right.x - area.top_left.x) / 20;
  const double height = (area.bottom_right.y - area.top_left.y) / 20;
  // Just the middle goes through the matrix; width and height stay as they were, so the upright
  // box is centred where the turned area lies.
  const Point middle = Map(
      placement, {(area.top_left.x + area.bottom_right.x) / 2, (area.top_left.y + area.bottom_right.y) / 2});
  const double left = middle.x / 20 - width / 2, top = middle.y / 20 - height / 2;
  Layout::SimpleBox& box = mp_text_boxes->AddBox();
  // Each size is a distance outwards from the pen, hence the signs. A box from 10 to 110 points
  // across gets -10 to the left and 110 to the right, 100 in all.
  box.SetSize(Layout::eLeftDir, -left);
  box.SetSize(Layout::eUpDir, -top);
  box.SetSize(Layout::eRightDir, left + width);
  box.SetSize(Layout::eDownDir, top + height);
  const Layout::ContentAlignment anchor = OOXMLDeterminant::DetermineVerticalTextAnchor(style.text_anchor);
  // Must be set before FillTextBox, which reads the justification to choose the bottom padding.
  if (anchor != Layout::eContentAlignmentInvalid) box.SetVerticalJustification(anchor);
  FillTextBox(element, width, box);
}

void VMLDrawing::AddGrowingFrame(const FittedShape& shape, bool is_in_line, Layout::iContentNode& holder) {
  // Word often keeps a height that has nothing to do with the text.
  constexpr double least_height = 1;
  const double width = shape.size.x / 20;
  Layout::SimpleBox& box = holder.AddBox();
  box.SetWidth(width);
  // In a line the box grows up from the pen's height, and in a floating box down from its top. One
  // point is just the start, since FillTextBox lets a box that fits its text expand.
  box.SetSize(is_in_line ? Layout::eUpDir : Layout::eDownDir, least_height);
  PaintFrame(box, shape.paint);
  FillTextBox(shape.element, width, box);
}

// The shape must have a text box with content; both callers make sure of that. The width is in
// points and includes the insets.
void VMLDrawing::FillTextBox(const CT::vmlShape& shape, double width, Layout::SimpleBox& box) {
  const CT::Textbox& element = *shape.Child_textbox();
  // A plain frame without an inset attribute gets zeros in place of the usual defaults.
  const bool has_insets = !element.inset.empty() || !IsPlainFrame(shape);
  const std::array<double, 4> insets = has_insets ? ReadInsets(element.inset) : std::array<double, 4>();
  // The insets are indexed by direction, so the order in ReadInsets has to match the values of
  // Layout::Direction.
  for (const Layout::Direction side : Layout::s_all_sides) box.SetInnerPadding(side, insets[side]);
  if (element.style.view().find("layout-flow:vertical") != std::string_view::npos)
    m_context.Warn("Vertical text is set upright");
  if (IsFitToText(element)) {
    box.SetVerticalScalability(Layout::BoxExpandToContents);
  } else if (box.GetVerticalJustification() == Layout::AlignmentBegin) {
    // The text of a full box reaches to its edge. Besides, some files don't tell that there are no insets.
    box.SetInnerPaddingBottom(0);
  }
  Story story(Story::e_text_box, m_context.GetStory(), *element.Child_txbxContent());
  // The constructor measures horizontal rules by this width. A box narrower than its insets gets
  // 0: 10 points less 7.2 on both sides would be -4.4.
  story.m_content_width = std::max(width - insets[Layout::eLeftDir] - insets[Layout::eRightDir], 0.);
  m_context.BuildStory(story, box.AddGroup());
}

}  // namespace flx::OOXML
