/*
 * Turns the drawings of a run into boxes of the layout. A constructor does the whole job: a
 * drawing goes through BuildDrawing, a VML picture or object through BuildVmlChildren, which
 * leaves each shape to a VMLDrawing, and an object may need both. ReadPicture gathers what the XML
 * says in a FramedPicture, in EMU, and warns of what can't be shown. BuildInline or BuildAnchor
 * then sizes a box in points, and FillBox puts the image into it. Reading comes before building,
 * because ReadPicture throws on missing tags and the parent must not have got a box by then.
 */
#include "OOXML/Shapes/FlowShapeBuilder.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <numbers>
#include <optional>
#include <span>
#include <string_view>
#include <utility>

#include "Common/Geometry/PointMath.h"
#include "Layout/Base/RunInfo.h"
#include "Layout/Model/SimpleBox.h"
#include "Layout/Model/SimpleFloatingBox.h"
#include "Layout/Model/SimpleImage.h"
#include "OOXML/Base/ChildIterator.h"
#include "OOXML/Base/ConversionContext.h"
#include "OOXML/OOXMLException.h"
#include "OOXML/Schema/Schema.h"
#include "OOXML/Schema/ValueParsers.h"
#include "OOXML/Shapes/ShapePlacement.h"
#include "OOXML/Shapes/VMLDrawing.h"

namespace flx::OOXML {
namespace {

using Common::Point;

// An inch has 914,400 EMU and 72 points, so 12,700 EMU make one point.
double PointsOfEMU(double length) { return length / 12700; }

// A picture in its frame. The sizes are in EMU.
struct FramedPicture {
  // The frame is the room on the page, and its sides are swapped for a picture that lies on its
  // side. The size is that of the picture before it is turned.
  Point frame, size;
  // Not owned here. Empty means that there is no image to show, though the frame still takes its
  // room.
  std::span<const std::uint8_t> data;
  Layout::PerSide<double> crop;
  double opacity = 1;
  // In radians.
  double rotation = 0;
  Layout::PerAxis<bool> is_mirrored;
  // The line round it.
  Layout::SimpleBorder border;
};

// Enters whatever isn't a picture, so that one inside a group is found too. The search ends at the
// first picture, and null means that there is none.
const CT::GvmlPicture* FindPicture(const CT::GraphicalObjectData& data) {
  ChildIteratorStack walk{ChildIterator(data)};
  return As<CT::GvmlPicture>(FindNextItem(walk, [](const ParserBranch& element) {
    return element.GetTypeId() == TypeId::GvmlPicture ? Visit::e_take : Visit::e_enter;
  }));
}

const CT::Blip* GetBlip(const CT::GvmlPicture& picture) {
  const CT::BlipFillProperties* const fill = picture.Child_blipFill();
  return fill ? fill->Child_blip() : nullptr;
}

// An embedded image goes before a linked one. Without either the path is empty.
std::string_view GetImagePath(const CT::GvmlPicture& picture) {
  const CT::Blip* const blip = GetBlip(picture);
  if (!blip) return {};
  return blip->embed.empty() ? blip->link : blip->embed;
}

const CT::Transform2D* GetTransform(const CT::GvmlPicture& picture) {
  const CT::ShapeProperties* const properties = picture.Child_spPr();
  return properties ? properties->Child_xfrm() : nullptr;
}

// A picture that is smaller than its frame stands at the top left.
Point GetPictureSize(const CT::GvmlPicture& picture, Point frame) {
  const CT::Transform2D* const transform = GetTransform(picture);
  const CT::PositiveSize2D* const size = transform ? transform->Child_ext() : nullptr;
  // A side that is missing, zero or negative fills the frame, and a longer one is cut down to it:
  // in a frame of 1,000,000, a side of 800,000 stays and one of 2,000,000 becomes 1,000,000.
  const auto fit = [](const auto& side, double available) {
    return side.Or(0) > 0 ? std::min(static_cast<double>(side.value), available) : available;
  };
  return size ? Point{fit(size->cx, frame.x), fit(size->cy, frame.y)} : frame;
}

Layout::PerSide<double> GetCrop(const CT::GvmlPicture& picture) {
  const CT::BlipFillProperties* const fill = picture.Child_blipFill();
  const CT::RelativeRect* const source = fill ? fill->Child_srcRect() : nullptr;
  if (!source) return {};
  // The file counts in thousandths of a percent, so 25,000 cuts off a quarter of the image.
  const auto part = [](const auto& side) { return static_cast<double>(side.Or(0)) / 100'000; };
  return {part(source->l), part(source->t), part(source->r), part(source->b)};
}

// A picture that is "washed out" to lie behind text is brighter and has less contrast.
double GetOpacity(const CT::GvmlPicture& picture) {
  const CT::Blip* const blip = GetBlip(picture);
  if (!blip) return 1;
  constexpr double whole = 100'000;
  const auto part = [](std::string_view text, double otherwise = 0) {
    const auto value = ParseMeasure(text, 0, whole / 100);
    return value ? static_cast<double>(*value) / whole : otherwise;
  };
  // Lack of contrast is shown as transparency, but only for a picture that is also brightened. A
  // brightness of 70,000 with a contrast of -70,000 gives 1 - 0.7 = 0.3. Positive contrast would
  // lead above 1, hence the clamp at the end.
  double opacity = 1;
  if (const CT::AlphaModulateFixedEffect* const effect = blip->Child_alphaModFix())
    opacity = part(effect->amt, 1);
  if (const CT::LuminanceEffect* const effect = blip->Child_lum(); effect && part(effect->bright) > 0)
    opacity *= 1 + part(effect->contrast);
  return std::clamp(opacity, 0., 1.);
}

// Serves only to warn. Brightness and transparency aren't asked for, because GetOpacity deals with
// them.
bool IsRecolored(const CT::GvmlPicture& picture) {
  const CT::Blip* const blip = GetBlip(picture);
  return blip &&
         (blip->Child_grayscl() || blip->Child_biLevel() || blip->Child_duotone() ||
          blip->Child_clrChange() || blip->Child_clrRepl() || blip->Child_tint() || blip->Child_hsl());
}

bool IsCutToShape(const CT::GvmlPicture& picture) {
  const CT::ShapeProperties* const properties = picture.Child_spPr();
  if (!properties) return false;
  // A plain rectangle, or a shape without a name, cuts nothing off. An outline of the document's
  // own counts as a cut whatever it looks like.
  const CT::PresetGeometry2D* const shape = properties->Child_prstGeom();
  return properties->Child_custGeom() ||
         (shape && shape->prst != Token::e_rect && shape->prst != Token::e_unset);
}

// None for the colours of a theme other than black and white.
std::optional<Layout::ARGB> FindColor(const CT::SolidColorFillProperties& fill) {
  constexpr Layout::ARGB white = 0xFFFFFFFF;
  if (const CT::SRgbColor* const color = fill.Child_srgbClr()) return Layout::s_black | color->val.Or(0);
  // The file holds the value that the system colour had last, so the system itself needn't be
  // asked.
  if (const CT::SystemColor* const color = fill.Child_sysClr()) return Layout::s_black | color->lastClr.Or(0);
  const CT::SchemeColor* const color = fill.Child_schemeClr();
  // Children change the colour, for example by making it lighter, so the plain black or white
  // below would be wrong for them.
  if (!color || !color->Children().empty()) return std::nullopt;
  if (color->val == Token::e_tx1 || color->val == Token::e_dk1) return Layout::s_black;
  if (color->val == Token::e_bg1 || color->val == Token::e_lt1) return white;
  return std::nullopt;
}

Layout::SimpleBorder ReadBorder(const CT::GvmlPicture& picture, ConversionContext& context) {
  // In EMU, which makes 0.75 points. It holds where the line gives no width.
  constexpr std::int32_t usual_width = 9525;
  const CT::ShapeProperties* const properties = picture.Child_spPr();
  const CT::LineProperties* const line = properties ? properties->Child_ln() : nullptr;
  Layout::SimpleBorder border;
  // The untouched border has no thickness, which FillBox takes as no border at all.
  if (!line || line->Child_noFill()) return border;
  const CT::SolidColorFillProperties* const fill = line->Child_solidFill();
  if (const std::optional<Layout::ARGB> color = fill ? FindColor(*fill) : std::nullopt) {
    border.SetThickness(Layout::ToLayoutUnits(PointsOfEMU(line->w.Or(usual_width))));
    border.SetColor(*color);
  } else if (fill || line->Child_gradFill() || line->Child_pattFill()) {
    context.Warn("Frames of pictures are left out where their colour comes from the theme");
  }
  return border;
}

// Pictures that stand closer to their side than upright have the room of one that lies on it.
bool IsOnSide(double rotation) { return std::fabs(std::sin(rotation)) > std::fabs(std::cos(rotation)); }

// How far a turned picture reaches beyond its frame, to each side.
Point GetOverhang(const FramedPicture& picture) {
  // The upright rectangle round a turned one is width * cosine + height * sine wide. For 200 by
  // 100 at 30 degrees that is 223.2, so 11.6 stick out at the left and at the right of a frame of
  // 200. The frame must have its sides swapped already where the picture lies on its side; at 90
  // degrees nothing sticks out then.
  const double cosine = std::fabs(std::cos(picture.rotation)), sine = std::fabs(std::sin(picture.rotation));
  const auto [width, height] = picture.size;
  return {std::max(width * cosine + height * sine - picture.frame.x, 0.) / 2,
          std::max(width * sine + height * cosine - picture.frame.y, 0.) / 2};
}

std::string_view DescribeMissingKind(std::string_view uri) {
  if (uri.ends_with("/chart")) return "Charts are left out";
  if (uri.ends_with("/diagram")) return "Diagrams are left out";
  return "Drawings that aren't made of pictures are left out";
}

FramedPicture ReadPicture(ConversionContext& context, const CT::PositiveSize2D* extentIter,
                          const CT::GraphicalObject* graphicIter) {
  FLX_CHECK_AS(OOXMLShapeException, extentIter, "Missing <extent> tag");
  FLX_CHECK_AS(OOXMLShapeException, graphicIter, "Missing <graphic> tag");
  const CT::GraphicalObjectData* const graphicDataIter = graphicIter->Child_graphicData();
  FLX_CHECK_AS(OOXMLShapeException, graphicDataIter, "Missing <graphicData> tag");

  const Point frame = {static_cast<double>(extentIter->cx.Or(0)), static_cast<double>(extentIter->cy.Or(0))};
  FramedPicture framed;
  // This also serves a drawing without a picture: it is returned with its frame but no data, and
  // the callers keep its room free.
  framed.frame = framed.size = frame;
  const CT::GvmlPicture* const picture = FindPicture(*graphicDataIter);
  if (!picture) {
    context.Warn(DescribeMissingKind(graphicDataIter->uri));
    return framed;
  }
  // This compares the picture with the frame as the file gives it, so it has to come before the
  // sides of the frame are swapped below.
  framed.size = GetPictureSize(*picture, frame);
  framed.data = context.LoadImage(GetImagePath(*picture));
  framed.crop = GetCrop(*picture);
  framed.opacity = GetOpacity(*picture);
  framed.border = ReadBorder(*picture, context);
  if (IsRecolored(*picture)) context.Warn("Pictures keep their own colours where the document changes them");
  if (IsCutToShape(*picture)) context.Warn("Pictures that are cut to the outline of a shape are shown whole");
  if (const CT::Transform2D* const transform = GetTransform(*picture)) {
    constexpr double units_per_degree = 60'000;
    // A value of 5,400,000 is 90 degrees, or half of pi.
    framed.rotation = transform->rot.Or(0) / units_per_degree * std::numbers::pi / 180;
    framed.is_mirrored = {transform->flipH.Or(false), transform->flipV.Or(false)};
    // An extent of 200 by 100 at 90 degrees takes a room of 100 by 200. The size stays 200 by 100,
    // since the image is turned by SetTurn.
    if (IsOnSide(framed.rotation)) std::swap(framed.frame.x, framed.frame.y);
  }
  if (framed.data.empty()) context.Warn("Linked and missing pictures are left out");
  return framed;
}

// The box has its size and the padding around the frame.
void FillBox(Layout::SimpleBox& box, const FramedPicture& picture) {
  // The box keeps the size that it was given, so the text around it stays in its place.
  if (picture.data.empty()) return;
  Layout::SimpleImage& image = box.AddImage();
  image.SetImageReference(picture.data);
  image.SetImageWidth(PointsOfEMU(picture.size.x));
  image.SetImageHeight(PointsOfEMU(picture.size.y));
  image.SetCrop(picture.crop);
  image.SetOpacity(picture.opacity);
  image.SetTurn(picture.rotation, picture.is_mirrored);
  if (picture.border.GetThickness() == 0) return;
  for (const Layout::Direction side : Layout::s_all_sides) {
    Layout::SimpleBorder line = picture.border;
    // The padding holds the room for shadows and turned corners. Moving the line in by as much
    // puts it round the frame instead of round that room, which is why the padding must be set
    // before this call.
    line.SetOffset(-Layout::ToLayoutUnits(box.GetInnerPadding(side)));
    box.SetBorder(side, line);
  }
}

}  // namespace

FlowShapeBuilder::FlowShapeBuilder(ConversionContext& context, const CT::Drawing& drawing,
                                   Layout::iContentNode& parent, double rise)
    : m_context(context), m_parent(parent), m_rise(rise) {
  BuildDrawing(drawing);
}

FlowShapeBuilder::FlowShapeBuilder(ConversionContext& context, const CT::Picture& picture,
                                   Layout::iContentNode& parent, double rise)
    : m_context(context), m_parent(parent), m_rise(rise) {
  // The drawing inside the picture isn't built itself. It only goes along to each shape as its
  // place.
  BuildVmlChildren(picture, picture.Child_drawing());
}

FlowShapeBuilder::FlowShapeBuilder(ConversionContext& context, const CT::Object& object,
                                   Layout::iContentNode& parent, double rise)
    : m_context(context), m_parent(parent), m_rise(rise) {
  // Here the drawing is no place for the shapes but content of its own, built after them.
  BuildVmlChildren(object, nullptr);
  if (const CT::Drawing* const drawing = object.Child_drawing()) BuildDrawing(*drawing);
}

// The VMLDrawing does its work while it is constructed, so the temporary object is enough. The
// time counts until the end of the scope.
void FlowShapeBuilder::BuildVmlChildren(const ParserBranch& container, const CT::Drawing* place) {
  const Layout::TimedWork work(m_context.GetRunInfo().GetTimeStats(), Layout::TimeCategory::OOXMLShape);
  ForEachShape(m_context, container,
               [&](const CT::vmlObject& object) { VMLDrawing(m_context, object, place, m_parent, m_rise); });
}

void FlowShapeBuilder::BuildDrawing(const CT::Drawing& drawing) {
  const Layout::TimedWork work(m_context.GetRunInfo().GetTimeStats(), Layout::TimeCategory::OOXMLImage);
  const auto warn_of_link = [&](const CT::NonVisualDrawingProps* properties) {
    if (properties && properties->Child_hlinkClick()) m_context.Warn("Links can't be clicked");
  };
  // An inline element goes before an anchor. A drawing with neither adds nothing.
  if (const CT::Inline* const element = drawing.Child_inline()) {
    warn_of_link(element->Child_docPr());
    BuildInline(*element);
  } else if (const CT::Anchor* const anchor = drawing.Child_anchor()) {
    warn_of_link(anchor->Child_docPr());
    BuildAnchor(*anchor);
  }
}

void FlowShapeBuilder::BuildInline(const CT::Inline& element) {
  FramedPicture picture = ReadPicture(m_context, element.Child_extent(), element.Child_graphic());
  // Columns don't widen, and the text of the next cell must stay free.
  const Story& story = m_context.GetStory();
  // The content width is in points and the frame in EMU. A width of 200 points gives a room of
  // 2,540,000, and a frame of 5,080,000 is then halved, together with the picture in it, so that
  // the proportions stay. A width of 0 can't be scaled to and is passed over.
  const double room = story.m_content_width * 12700;
  if (story.GetTableDepth() > 0 && room > 0 && picture.frame.x > room) {
    const double scale = room / picture.frame.x;
    picture.frame = picture.frame * scale;
    picture.size = picture.size * scale;
  }
  // Shadows and the like take room in the line. Not all programs count the corners of turned pictures in.
  const CT::EffectExtent* const effects = element.Child_effectExtent();
  // The larger of the two counts, not their sum: a shadow of 12,700 and an overhang of 25,400 make
  // 2 points. The overhang is never negative, so neither is the result.
  const auto get_room = [&](auto side, double overhang) {
    const double effect = effects ? static_cast<double>((effects->*side).Or(0)) : 0;
    return PointsOfEMU(std::max(effect, overhang));
  };
  // Taken after the scaling, so that it fits the picture as it is shown.
  const Point overhang = GetOverhang(picture);
  const Layout::PerSide<double> room_around = {
      get_room(&CT::EffectExtent::l, overhang.x), get_room(&CT::EffectExtent::t, overhang.y),
      get_room(&CT::EffectExtent::r, overhang.x), get_room(&CT::EffectExtent::b, overhang.y)};
  Layout::SimpleBox& box = m_parent.AddBox();
  box.SetWidth(room_around.left + PointsOfEMU(picture.frame.x) + room_around.right);
  // The rise moves the box without changing its height: with 100 points of content and a rise of 3
  // it reaches 103 up and -3 down, so its lower edge is 3 points above the baseline.
  box.SetSize(Layout::eUpDir, room_around.up + PointsOfEMU(picture.frame.y) + room_around.down + m_rise);
  box.SetSize(Layout::eDownDir, -m_rise);
  for (const Layout::Direction side : Layout::s_all_sides) box.SetInnerPadding(side, room_around[side]);
  FillBox(box, picture);
}

void FlowShapeBuilder::BuildAnchor(const CT::Anchor& element) {
  // Comes first, so that a hidden drawing causes no warnings either.
  if (element.hidden.Or(false)) return;
  const FramedPicture picture = ReadPicture(m_context, element.Child_extent(), element.Child_graphic());
  ReadSimplePosition(element);  // throws before anything is built
  Layout::SimpleFloatingBox& floating_box = m_parent.AddFloatingBox();
  // The frame is still in EMU here, with its sides already swapped for a picture on its side.
  ApplyAnchor(element, picture.frame, floating_box);
  if (m_context.GetStory().GetTableDepth() > 0) PlaceInCell(element.layoutInCell.Or(true), floating_box);
  // It hangs from the place that the anchor gives.
  Layout::SimpleBox& box = floating_box.AddBox();
  // Unlike in the line, no room is added for shadows or turned corners, so the border runs along
  // the edge of the box.
  box.SetSize(Layout::eRightDir, PointsOfEMU(picture.frame.x));
  box.SetSize(Layout::eDownDir, PointsOfEMU(picture.frame.y));
  FillBox(box, picture);
}

}  // namespace flx::OOXML
