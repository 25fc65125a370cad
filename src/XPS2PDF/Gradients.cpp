/*
 * Turns XPS linear and radial gradient brushes into PDF patterns, painting either their colours or
 * their alpha as gray. Create moves the box into the brush's own space and picks a builder, which
 * takes a dictionary from CreateShading, adds geometry and a function of the stops, and wraps it
 * in a pattern whose matrix leads back to the base. Repeated and mirrored gradients are unrolled
 * into as many periods as the box needs. Where that would take too many, linear ones become a
 * tiling and radial ones a calculated function, which also serves a focus outside the circle.
 * Share joins dictionaries with equal text, so functions and shadings are shared before what
 * refers to them.
 */
#include "XPS2PDF/Gradients.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "Common/Geometry/PointMath.h"
#include "Filters/NumberText.h"
#include "PDF/Content/Write/ContentOutput.h"
#include "SDF/Dict.h"
#include "SDF/Obj.h"
#include "SDF/Ownership.h"
#include "SDF/SDFDoc.h"
#include "XPS/Elements/Brush.h"
#include "XPS/Elements/GradientStops.h"
#include "XPS2PDF/ColorConversion.h"
#include "XPS2PDF/Level.h"

namespace flx::XPSImport {

using Common::Matrix2D;
using Common::Point;
using SDF::Obj;

namespace {

// Leaves room for rounding, so an alpha a hair below 1 still counts as opaque.
constexpr double s_opaque = 0.999999;
// Each period takes an entry in a stitching function, so this bounds the size of those functions.
constexpr double s_max_periods = 256;

std::array<Point, 4> GetCorners(const PDF::Rect& box) {
  return {{{box.x1, box.y1}, {box.x2, box.y1}, {box.x2, box.y2}, {box.x1, box.y2}}};
}

void PutNumbers(Obj& dict, const char* key, std::initializer_list<double> numbers) {
  Obj* const array = dict.PutArray(key);
  for (const double number : numbers) array->PushBackNumber(number);
}

// A circle and the point in it that the colours start from. Larger circles follow beyond the first.
struct Cone {
  Point focus, center;
  double radius;

  Point GetOffset() const { return focus - center; }
  // The margin keeps the divisor in CountPeriods clear of zero: at 0.9999 of the radius it is
  // still about 0.0002 of the squared radius.
  bool HasFocusInside() const { return Length(GetOffset()) < radius * 0.9999; }
  // How many periods lie between the focus and the point.
  double CountPeriods(Point point) const {
    // Solves |way + s * offset| = s * radius for s, the scale at which the circle grown from the
    // focus passes through the point. It needs the focus inside the circle, which makes room
    // positive and this root the one that isn't negative. With the focus in the centre, radius 10
    // and a point 25 away, it gives sqrt(100 * 625) / 100 = 2.5.
    const Point way = point - focus, offset = GetOffset();
    const double room = radius * radius - Dot(offset, offset), along = Dot(way, offset);
    return (along + std::sqrt(std::max(along * along + room * Dot(way, way), 0.0))) / room;
  }
};

}  // namespace

bool GradientStops::IsTransparent() const {
  return std::any_of(stops.begin(), stops.end(), [](const Stop& stop) { return stop.alpha < s_opaque; });
}

std::optional<double> GradientStops::GetCommonAlpha() const {
  for (const Stop& stop : stops) {
    // Compared exactly, without the tolerance of IsTransparent, so the first alpha can stand for
    // all of them.
    if (stop.alpha != stops.front().alpha) return std::nullopt;
  }
  // No stops count as fully transparent.
  return stops.empty() ? 0 : stops.front().alpha;
}

GradientStops ReadGradientStops(const xps::GradientBrush& brush, xps::Package& package) {
  GradientStops result;
  for (const xps::GradientStop& stop : xps::NormalizeGradientStops(brush.GetGradientStops(), &package)) {
    // Stops may come in other colour spaces; as RGB they fit the three function outputs and the
    // colour space that CreateShading sets.
    const xps::Color color = stop.color.ConvertToRGB(&package);
    result.stops.push_back(
        {stop.offset, color.m_components[0], color.m_components[1], color.m_components[2], color.m_alpha});
  }
  return result;
}

// What the builders need from one call of Create. It refers to the caller's stops, so it must not
// outlive that call.
struct Gradients::Request {
  std::vector<double> GetValues(const GradientStops::Stop& stop) const {
    if (channel == e_alpha) return {stop.alpha};
    return {stop.red, stop.green, stop.blue};
  }
  // The number of outputs must match the length of GetValues and the components of the shading's
  // colour space: one for alpha, three for colour.
  void PutRange(Obj& function) const {
    Obj* const range = function.PutArray("Range");
    for (int i = 0; i < (channel == e_alpha ? 1 : 3); ++i) {
      range->PushBackNumber(0);
      range->PushBackNumber(1);
    }
  }

  const std::vector<GradientStops::Stop>& stops;
  Channel channel;
  xps::SpreadMethod spread;
  // In the brush's own space, from which the matrix leads to the base of the content.
  PDF::Rect box;
  Matrix2D to_base;
};

std::optional<PDF::PatternColor> Gradients::Create(const xps::GradientBrush& brush,
                                                   const GradientStops& stops, Channel channel,
                                                   const PDF::Rect& box, const Matrix2D& to_base) {
  const Matrix2D& transform = brush.GetTransformationMatrix();
  // The brush's coordinates are used unchanged, so the box goes through the inverse transform and
  // the transform itself joins the pattern matrix.
  const Request request{stops.stops, channel, brush.GetSpreadType(), box.Transform(transform.Inverse()),
                        to_base * transform};
  Obj* const pattern = brush.GetBrushType() == xps::Brush::e_linear_gradient
                           ? CreateLinear(static_cast<const xps::LinearGradientBrush&>(brush), request)
                           : CreateRadial(static_cast<const xps::RadialGradientBrush&>(brush), request);
  if (!pattern) return std::nullopt;
  return PDF::PatternColor(pattern);
}

Obj* Gradients::CreateLinear(const xps::LinearGradientBrush& brush, const Request& request) {
  const Point start{brush.GetGradientOrigin().x, brush.GetGradientOrigin().y};
  const Point way = Point{brush.GetGradientEnd().x, brush.GetGradientEnd().y} - start;
  const double square = Dot(way, way);
  // Written as a negation so that NaN is turned away as well as a zero length, by which the
  // positions below would be divided.
  if (!(square > 0)) return nullptr;
  double first = 0, last = 1;
  if (request.spread != xps::e_pad) {
    first = HUGE_VAL;
    last = -HUGE_VAL;
    // Position is linear across the box, so its extremes lie at corners. With the gradient from x
    // = 0 to 10 and a box from x = -5 to 25, positions run from -0.5 to 2.5, which gives first =
    // -1, last = 3 and an axis from x = -10 to 30.
    for (const Point& corner : GetCorners(request.box)) {
      const double position = Dot(corner - start, way) / square;
      first = std::min(first, std::floor(position));
      last = std::max(last, std::ceil(position));
    }
    // If all corners lie at one whole position, floor and ceil agree; this keeps one period, so
    // the axis has a length.
    last = std::max(last, first + 1);
    // Besides the number of periods this limits how far away they start, which keeps the casts to
    // int below in range. NaN fails the comparison and goes to the tiles too.
    if (!(last - first <= s_max_periods) || !(std::fabs(first) < 1e6))
      return CreateLinearTiles(brush, request);
  }
  std::unique_ptr<Obj> shading = CreateShading(request, 2);
  const Point from = start + way * first, to = start + way * last;
  PutNumbers(*shading, "Coords", {from.x, from.y, to.x, to.y});
  // The domain starts at 0 whatever first is; CreatePeriods gets first to know which periods are
  // mirrored.
  PutNumbers(*shading, "Domain", {0, last - first});
  SDF::PutValue(*shading, "Function",
                request.spread == xps::e_pad
                    ? CreateStopsFunction(request)
                    : CreatePeriods(request, static_cast<int>(first), static_cast<int>(last - first)));
  // With padding, the end colours must go on beyond both ends of the axis.
  Obj* const extend = shading->PutArray("Extend");
  extend->PushBackBool(true);
  extend->PushBackBool(true);
  return CreateShadingPattern(Share(std::move(shading)), request.to_base);
}

// Too fine to be more than a shimmer: one cell holds the gradient forth and, when it is mirrored, back.
Obj* Gradients::CreateLinearTiles(const xps::LinearGradientBrush& brush, const Request& request) {
  const Point start{brush.GetGradientOrigin().x, brush.GetGradientOrigin().y};
  const Point way = Point{brush.GetGradientEnd().x, brush.GetGradientEnd().y} - start;
  const int count = request.spread == xps::e_reflect ? 2 : 1;
  // A mirrored gradient repeats after two lengths: a length of 3 gives a step of 6 and a domain
  // from 0 to 2, with the second half running back.
  const double length = Length(way), step = length * count;
  std::unique_ptr<Obj> shading = CreateShading(request, 2);
  PutNumbers(*shading, "Coords", {0, 0, step, 0});
  PutNumbers(*shading, "Domain", {0, static_cast<double>(count)});
  SDF::PutValue(*shading, "Function", CreatePeriods(request, 0, count));

  constexpr std::string_view content = "/Sh0 sh";
  Obj* const cell =
      m_doc.CreateIndirectStream({reinterpret_cast<const std::uint8_t*>(content.data()), content.size()});
  SDF::PutValue(*cell->PutDict("Resources")->PutDict("Shading"), "Sh0", Share(std::move(shading)));
  cell->PutName("Type", "Pattern");
  cell->PutNumber("PatternType", 1);
  cell->PutNumber("PaintType", 1);
  cell->PutNumber("TilingType", 1);
  // The colour doesn't change across the gradient, so the height of the cell is free; a square
  // will do.
  cell->PutRect("BBox", 0, 0, step, step);
  cell->PutNumber("XStep", step);
  cell->PutNumber("YStep", step);
  const Point axis = way * (1 / length);
  // Turns the cell's x axis into the gradient's direction and puts its corner at the start, so
  // period 0 begins where the brush begins.
  cell->PutMatrix("Matrix", request.to_base * Matrix2D(axis.x, axis.y, -axis.y, axis.x, start.x, start.y));
  return cell;
}

Obj* Gradients::CreateRadial(const xps::RadialGradientBrush& brush, const Request& request) {
  const double radius = brush.GetRadialXRadius(), scale = brush.GetRadialYRadius() / radius;
  // A zero x radius has made scale infinite or NaN by now, and is caught here before anything is
  // divided by scale.
  if (!(radius > 0 && scale > 0) || !std::isfinite(scale)) return nullptr;
  // Where the ellipse is a circle.
  const Matrix2D squeeze(1, 0, 0, scale, 0, 0);
  // Dividing y by scale makes the ellipse a circle with the x radius: with radii 10 and 5, scale
  // is 0.5 and y = 4 becomes 8. The matrix of the pattern undoes this.
  const Point origin{brush.GetGradientOrigin().x, brush.GetGradientOrigin().y / scale};
  const Cone cone{origin, {brush.GetGradientEnd().x, brush.GetGradientEnd().y / scale}, radius};
  if (!cone.HasFocusInside()) return CreateCalculated(brush, request);
  double count = 1;
  if (request.spread != xps::e_pad) {
    // The count is a convex function of the point, so no point of the box needs more periods than
    // its worst corner.
    for (const Point& corner : GetCorners(request.box.Transform(squeeze.Inverse())))
      count = std::max(count, std::ceil(cone.CountPeriods(corner)));
    if (!(count <= s_max_periods)) return CreateCalculated(brush, request);
  }
  std::unique_ptr<Obj> shading = CreateShading(request, 3);
  // Centre and radius grow together from the focus, so each whole step of the domain ends on the
  // brush's circle enlarged that many times, and step 1 on the circle itself.
  const Point last_center = cone.focus + (cone.center - cone.focus) * count;
  PutNumbers(*shading, "Coords",
             {cone.focus.x, cone.focus.y, 0, last_center.x, last_center.y, count * radius});
  PutNumbers(*shading, "Domain", {0, count});
  SDF::PutValue(*shading, "Function",
                request.spread == xps::e_pad ? CreateStopsFunction(request)
                                             : CreatePeriods(request, 0, static_cast<int>(count)));
  Obj* const extend = shading->PutArray("Extend");
  // The first circle has radius 0, so nothing lies before it; beyond the last one the colour must
  // go on.
  extend->PushBackBool(false);
  extend->PushBackBool(true);
  return CreateShadingPattern(Share(std::move(shading)), request.to_base * squeeze);
}

Obj* Gradients::CreatePeriods(const Request& request, int first, int count) {
  Obj* const stops = CreateStopsFunction(request);
  // A single period that runs forwards needs no stitching, as the function of the stops already
  // has the domain 0 to 1.
  if (count == 1 && (request.spread == xps::e_repeat || first % 2 == 0)) return stops;
  auto function = std::make_unique<SDF::Dict>();
  function->PutNumber("FunctionType", 3);
  PutNumbers(*function, "Domain", {0, static_cast<double>(count)});
  request.PutRange(*function);
  Obj* const functions = function->PutArray("Functions");
  Obj* const bounds = function->PutArray("Bounds");
  Obj* const encode = function->PutArray("Encode");
  for (int i = 0; i < count; ++i) {
    SDF::InsertValue(*functions, i, stops);
    if (i > 0) bounds->PushBackNumber(i);
    // Counted from the brush's start, odd periods run backwards. The test is against 0 because -1
    // % 2 is -1. With first = -1 and count = 4, the periods -1 and 1 are mirrored, 0 and 2 are
    // not.
    const bool is_mirrored = request.spread == xps::e_reflect && (first + i) % 2 != 0;
    // Encoding 1 to 0 runs the same shared function backwards, so no mirrored copy is needed.
    encode->PushBackNumber(is_mirrored ? 1 : 0);
    encode->PushBackNumber(is_mirrored ? 0 : 1);
  }
  return Share(std::move(function));
}

// Counts on stops in rising order from 0 to 1, since the domain is fixed to that. Two stops make
// one linear ramp, more are stitched together.
Obj* Gradients::CreateStopsFunction(const Request& request) {
  const auto put_ramp = [&](Obj& function, const GradientStops::Stop& from, const GradientStops::Stop& to) {
    function.PutNumber("FunctionType", 2);
    PutNumbers(function, "Domain", {0, 1});
    request.PutRange(function);
    function.PutNumber("N", 1);
    Obj* const start = function.PutArray("C0");
    for (const double value : request.GetValues(from)) start->PushBackNumber(value);
    Obj* const end = function.PutArray("C1");
    for (const double value : request.GetValues(to)) end->PushBackNumber(value);
  };
  auto function = std::make_unique<SDF::Dict>();
  const std::vector<GradientStops::Stop>& stops = request.stops;
  if (stops.size() == 2) {
    put_ramp(*function, stops[0], stops[1]);
    return Share(std::move(function));
  }
  function->PutNumber("FunctionType", 3);
  PutNumbers(*function, "Domain", {0, 1});
  request.PutRange(*function);
  Obj* const ramps = function->PutArray("Functions");
  Obj* const bounds = function->PutArray("Bounds");
  Obj* const encode = function->PutArray("Encode");
  for (std::size_t i = 1; i < stops.size(); ++i) {
    // Two stops in one place change the colour at once.
    if (!(stops[i].offset - stops[i - 1].offset > 1e-6)) continue;
    // A stitching function takes one bound fewer than it has functions, so the first ramp adds
    // none. Offsets 0, 0.4, 0.4 and 1 give two ramps and the single bound 0.4, where the colour
    // jumps.
    if (ramps->Size() > 0) bounds->PushBackNumber(stops[i - 1].offset);
    put_ramp(*ramps->PushBackDict(), stops[i - 1], stops[i]);
    encode->PushBackNumber(0);
    encode->PushBackNumber(1);
  }
  return Share(std::move(function));
}

// Where the focus lies outside the circle, each point has two places in a PDF shading, which takes the wrong
// one.
Obj* Gradients::CreateCalculated(const xps::RadialGradientBrush& brush, const Request& request) {
  const double radius = brush.GetRadialXRadius(), scale = brush.GetRadialYRadius() / radius;
  const Matrix2D squeeze(1, 0, 0, scale, 0, 0);
  const Point focus{brush.GetGradientOrigin().x, brush.GetGradientOrigin().y / scale};
  const Point offset = focus - Point{brush.GetGradientEnd().x, brush.GetGradientEnd().y / scale};
  // A function-based shading paints just its domain, so the domain must cover the whole box in the
  // space of the circle.
  const PDF::Rect domain = request.box.Transform(squeeze.Inverse());

  const auto text = [](double number) { return Filters::NumberToText(number) + ' '; };
  // Used where no circle reaches the point, and after the last stop.
  std::string last_values;
  for (const double value : request.GetValues(request.stops.back())) last_values += text(value);
  // With d as the way from the focus, this leaves |d| over the distance of the circle in that direction.
  std::string program = "{ " + text(focus.y) + "sub exch " + text(focus.x) + "sub\n" +  //
                        "dup " + text(offset.y) + "mul 2 index " + text(offset.x) + "mul sub\n" +
                        "dup mul neg 2 index dup mul 2 index dup mul add dup 5 1 roll\n" +
                        text(radius * radius) + "mul add\n" +  //
                        "dup 0 lt { pop pop pop pop " + last_values + "} {\n" + "sqrt exch " +
                        text(offset.x) + "mul neg add exch " + text(offset.y) +
                        "mul neg add dup 0 ne { div } { pop } ifelse\n" +  //
                        "dup 0 lt { pop " + last_values + "} {\n";
  // Indexed by the spread method, so the order must follow that enum: pad, reflect, repeat. They
  // bring the quotient into 0 to 1: 1.3 becomes 1, 0.7 and 0.3.
  constexpr const char* folds[] = {
      "dup 1 gt { pop 1 } if\n", "dup 2 div floor 2 mul sub dup 1 ge { 2 exch sub } if\n", "dup floor sub\n"};
  program += folds[request.spread];
  std::string end;
  for (std::size_t i = 1; i < request.stops.size(); ++i) {
    const GradientStops::Stop &from = request.stops[i - 1], &to = request.stops[i];
    const double length = to.offset - from.offset;
    // Leaves out jumps, which would divide by almost zero; the next ramp takes over just after the
    // offset.
    if (!(length > 1e-6)) continue;
    program += "dup " + text(to.offset) + "le { ";
    const std::vector<double> start = request.GetValues(from), goal = request.GetValues(to);
    for (std::size_t value = 0; value < start.size(); ++value) {
      const double slope = (goal[value] - start[value]) / length;
      // Puts each value below the position, which stays on top for the next one. From 0.2 at
      // offset 0.5 to 0.8 at 1, the slope is 1.2 and the constant -0.4, so position 0.75 gives
      // 0.5.
      program += "dup " + text(slope) + "mul " + text(start[value] - slope * from.offset) + "add exch\n";
    }
    program += "pop } {\n";
    // Each ramp sits in the else branch of the one before, so the closing parts are gathered and
    // follow the innermost branch.
    end += "} ifelse\n";
  }
  program += "pop " + last_values + end + "} ifelse } ifelse }";

  Obj* const function =
      m_doc.CreateIndirectStream({reinterpret_cast<const std::uint8_t*>(program.data()), program.size()});
  function->PutNumber("FunctionType", 4);
  PutNumbers(*function, "Domain", {domain.x1, domain.x2, domain.y1, domain.y2});
  request.PutRange(*function);
  std::unique_ptr<Obj> shading = CreateShading(request, 1);
  PutNumbers(*shading, "Domain", {domain.x1, domain.x2, domain.y1, domain.y2});
  // Some viewers paint nothing without one.
  shading->PutMatrix("Matrix", {});
  SDF::PutValue(*shading, "Function", function);
  return CreateShadingPattern(Share(std::move(shading)), request.to_base * squeeze);
}

std::unique_ptr<Obj> Gradients::CreateShading(const Request& request, int type) {
  auto shading = std::make_unique<SDF::Dict>();
  shading->PutNumber("ShadingType", type);
  // Alpha is a single value, so it needs a space with one component.
  if (request.channel == e_alpha) {
    shading->PutName("ColorSpace", "DeviceGray");
  } else {
    SDF::PutValue(*shading, "ColorSpace", m_colors.GetSRGB().GetSDFObj());
  }
  return shading;
}

Obj* Gradients::CreateShadingPattern(Obj* shading, const Matrix2D& matrix) {
  auto pattern = std::make_unique<SDF::Dict>();
  pattern->PutName("Type", "Pattern");
  pattern->PutNumber("PatternType", 2);
  pattern->PutMatrix("Matrix", matrix);
  SDF::PutValue(*pattern, "Shading", shading);
  return Share(std::move(pattern));
}

// Takes over the dictionary: a new one passes to the document, a repeated one is destroyed on
// return. Callers must go on with the returned object, not with the one they gave.
Obj* Gradients::Share(std::unique_ptr<Obj> dict) {
  PDF::ContentOutput output;
  output.WriteOperand(*dict);
  const auto bytes = output.GetData();
  // A text not met before gets a null entry here, which the next line fills.
  Obj*& shared = m_shared[std::string(bytes.begin(), bytes.end())];
  if (!shared) shared = m_doc.AddObj(dict.release());
  return shared;
}

}  // namespace flx::XPSImport
