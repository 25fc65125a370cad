/*
 * Turns a stream of XPS elements into PDF content, keeping a stack of frames for the canvases that
 * are open. Paths and glyph runs are measured, their brushes inspected, and then go through
 * PaintElement, which sets transform, clip and mask and decides whether the parts must first be
 * gathered in a form. A canvas with opacity or a mask collects its children in a form in the same
 * way, and that form is drawn when the canvas ends. Begin and end elements must reach Convert in
 * document order, and Finish closes what is still open. m_shape and m_clip are reused from element
 * to element, so their contents hold only for the one being converted.
 */
#include "XPS2PDF/ElementConversion.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "Common/Exception.h"
#include "Common/Geometry/PointMath.h"
#include "XPS/Elements/Glyphs.h"
#include "XPS/Elements/Path.h"
#include "XPS/Elements/PathGeometry.h"
#include "XPS/Package.h"
#include "XPS/PackageAllowance.h"
#include "XPS2PDF/Level.h"

namespace flx::XPSImport {

using Common::Matrix2D;
using PDF::GState;

namespace {

// Opacities from here up count as full, so that rounding in a product of opacities doesn't cost a
// group.
constexpr double s_solid = 0.999999;
constexpr double s_visible = 1e-6;

GState::LineCap ToLineCap(xps::LineCap cap) {
  // Indexed by the XPS value, so the order must follow that enumeration. PDF has just three caps,
  // and the fourth value becomes a butt cap.
  constexpr GState::LineCap caps[] = {GState::e_butt_cap, GState::e_round_cap, GState::e_square_cap,
                                      GState::e_butt_cap};
  return caps[cap];
}

void SetLineStyle(GState& state, const xps::Path& path, double scale) {
  double phase = 0;
  const std::vector<double> dashes = GetDashes(path, scale, phase);
  // A PDF path has one cap for all its ends: the dash cap when there are dashes, else the cap of
  // the start.
  state.SetLineCap(ToLineCap(dashes.empty() ? path.GetStrokeStartLineCap() : path.GetStrokeDashCap()));
  state.SetDashPattern(dashes, phase);
  state.SetLineWidth(path.GetStrokeThickness());
  constexpr GState::LineJoin joins[] = {GState::e_miter_join, GState::e_bevel_join, GState::e_round_join};
  state.SetLineJoin(joins[path.GetStrokeLineJoin()]);
  // PDF takes no miter limit below 1.
  if (path.GetStrokeLineJoin() == xps::e_miter_join)
    state.SetMiterLimit(std::max(path.GetStrokeMiterLimit(), 1.0));
}

// How far the pen reaches beyond the line.
double GetReach(const xps::Path& path) {
  // Half the thickness times the longest corner: a pen of 4 with a miter limit of 10 reaches 20,
  // and with round joins 3. The floor of 1.5 also covers the corner of a square cap, which lies
  // about 1.42 half widths away.
  const double miter =
      path.GetStrokeLineJoin() == xps::e_miter_join ? std::clamp(path.GetStrokeMiterLimit(), 1.5, 20.0) : 1.5;
  return path.GetStrokeThickness() / 2 * miter;
}

bool HasClip(const xps::Element& element) { return element.GetClip() && !element.GetClip()->IsEmpty(); }

// What can be seen of the box.
std::optional<PDF::Rect> GetVisiblePart(const Place& place, const PDF::Rect& box) {
  // The level knows its visible area in its base space, so that goes back through the inverse to
  // meet the box in the element's space. The transform must be invertible, which is why singular
  // ones are turned away before anything is painted.
  PDF::Rect part;
  const PDF::Rect visible = place.level->GetVisible().Transform(place.to_base.Inverse());
  if (!part.IntersectRect(visible, box)) return std::nullopt;
  return part;
}

}  // namespace

// One for each open canvas, skipped ones included, so that each end finds the frame of its own
// beginning.
struct ElementConversion::Frame {
  // A copy, since the canvas is gone when its end comes.
  std::unique_ptr<xps::Element> canvas;
  bool is_skipped = false;
  bool is_linked = false;
  bool is_saved = false;
  // Of the children, and of the canvas itself, between which there may be a group.
  Place place;
  Place outside;
  // Set only for a group. It lowers the count of open levels when the frame goes, thus after the
  // group has been drawn.
  std::optional<NestedLevel> nested;
  std::unique_ptr<Level> group;
  Blend blend;
};

ElementConversion::ElementConversion(ImportContext& context, const Place& place, bool has_links,
                                     bool is_repeated)
    : m_context(context),
      m_painter(context),
      m_place(place),
      m_has_links(has_links),
      m_is_repeated(is_repeated) {}

ElementConversion::~ElementConversion() = default;

const Place& ElementConversion::GetPlace() const {
  return m_frames.empty() ? m_place : m_frames.back()->place;
}

void ElementConversion::Convert(const xps::Element& element) {
  // Canvas ends are handled before the test for skipping, or the stack would lose its balance
  // inside a skipped canvas.
  if (element.GetType() == xps::Element::e_canvas) return BeginCanvas(element);
  if (element.GetType() == xps::Element::e_end) return EndCanvas();
  if (!m_frames.empty() && m_frames.back()->is_skipped) return;
  // Opened and closed outside Try, so an element that fails can't leave its link open.
  const bool is_linked = m_has_links && m_context.links.Open(element);
  Try([&] {
    if (element.GetType() == xps::Element::e_path) {
      ConvertPath(static_cast<const xps::Path&>(element));
    } else {
      ConvertGlyphs(static_cast<const xps::Glyphs&>(element));
    }
  });
  if (is_linked) m_context.links.Close();
}

void ElementConversion::Finish() {
  while (!m_frames.empty()) EndCanvas();
}

bool ElementConversion::Try(const std::function<void()>& convert) const {
  try {
    convert();
    return true;
  } catch (const Common::BadAllocException&) {
    // Running out of memory ends the conversion; other library exceptions cost just the piece that
    // threw.
    throw;
  } catch (const Common::Exception& error) {
    if (m_context.report) m_context.report(error);
    return false;
  }
}

ElementConversion::Blend ElementConversion::GetBlend(const xps::Element& element) const {
  Blend blend;
  blend.opacity = element.GetOpacity();
  if (!element.GetOpacityMask()) return blend;
  blend.mask = m_painter.Inspect(element.GetOpacityMask());
  // A mask that paints nothing lets nothing through. A plain one folds into the opacity: 0.5 on
  // the element and 0.4 in the mask give 0.2 and no mask.
  blend.is_hidden = !blend.mask;
  blend.opacity *= blend.mask.opacity;
  // A mask that is the same everywhere is an opacity.
  if (!blend.mask.needs_mask && !blend.mask.IsTile()) blend.mask = {};
  return blend;
}

bool ElementConversion::NeedsState(const xps::Element& element) {
  return !element.GetRenderTransform().IsIdentity() || HasClip(element);
}

void ElementConversion::AssignShape(Shape& shape, const xps::PathGeometry& geometry) {
  const bool is_repeated = (geometry.GetID() != 0 && m_context.IsRepeated(geometry.GetID())) || m_is_repeated;
  shape.Assign(geometry);
  // Charged after Assign, when the number of points is known, and only for repeated geometry,
  // which can make a small package grow into much output.
  if (is_repeated)
    m_context.package->GetAllowance().SpendOnRepeated(shape.fill.points.size() + shape.stroke.points.size());
}

Place ElementConversion::Enter(const Place& place, const xps::Element& element) {
  const Matrix2D& transform = element.GetRenderTransform();
  // The transform goes first because the clip is given in the element's own coordinates. Callers
  // ask NeedsState beforehand and save, since neither can be undone otherwise.
  if (!transform.IsIdentity()) place.level->Concat(transform);
  if (HasClip(element)) {
    AssignShape(m_clip, *element.GetClip());
    place.level->Clip(m_clip.fill, m_clip.is_non_zero);
  }
  return place.Inside(transform);
}

void ElementConversion::AddLinkArea(const xps::Element& element, const PDF::Rect& box) {
  if (m_has_links && m_context.links.IsOpen())
    m_context.links.AddArea(box.Transform(GetPlace().to_page * element.GetRenderTransform()));
}

// --- Canvases

void ElementConversion::BeginCanvas(const xps::Element& canvas) {
  auto frame = std::make_unique<Frame>();
  frame->is_skipped = !m_frames.empty() && m_frames.back()->is_skipped;
  if (!frame->is_skipped) {
    frame->is_linked = m_has_links && m_context.links.Open(canvas);
    // OpenCanvas may set the flag itself, so it is read after Try has run. A canvas that fails is
    // skipped with all its children, but its frame is still pushed.
    frame->is_skipped = !Try([&] { OpenCanvas(canvas, *frame); }) || frame->is_skipped;
  }
  m_frames.push_back(std::move(frame));
}

void ElementConversion::OpenCanvas(const xps::Element& canvas, Frame& frame) {
  const Place place = GetPlace();
  // The mask in the blend points to a brush of the canvas and is used when the canvas ends, so the
  // blend must be taken from the copy.
  if (canvas.GetOpacityMask()) frame.canvas = canvas.Clone();
  frame.blend = GetBlend(frame.canvas ? *frame.canvas : canvas);
  frame.is_skipped = frame.blend.is_hidden || IsSingular(canvas.GetRenderTransform());
  if (frame.is_skipped) return;
  const bool is_group = frame.blend.opacity < s_solid || frame.blend.mask;
  if (is_group) frame.nested.emplace(m_context);
  if (NeedsState(canvas) || frame.blend.mask) {
    place.level->Save();
    // Noted right after the Save, so that EndCanvas restores even if Enter throws.
    frame.is_saved = true;
  }
  frame.outside = frame.place = Enter(place, canvas);
  if (!is_group) return;
  // The form's base is the space inside the canvas, so the visible area is brought there and the
  // new place starts with no transform of its own. The way to the page stays the same, which link
  // areas and line scales depend on.
  frame.group = std::make_unique<Level>(place.level->GetVisible().Transform(frame.outside.to_base.Inverse()));
  m_context.package->GetAllowance().SpendOnForm();
  frame.group->BeginForm(m_context.doc);
  frame.place = {frame.group.get(), {}, frame.outside.to_page};
}

void ElementConversion::EndCanvas() {
  if (m_frames.empty()) return;
  const std::unique_ptr<Frame> frame = std::move(m_frames.back());
  // Popped first, so that GetPlace answers the place around the canvas, on whose level the Save
  // was made. The group is drawn before the Restore, while the clip and transform of the canvas
  // still hold.
  m_frames.pop_back();
  if (frame->group && frame->group->HasPainted())
    Try([&] { DrawGroup(frame->outside, *frame->group, frame->group->GetPainted(), frame->blend); });
  if (frame->is_saved) GetPlace().level->Restore();
  if (frame->is_linked) m_context.links.Close();
}

void ElementConversion::DrawGroup(const Place& place, Level& group, const PDF::Rect& box,
                                  const Blend& blend) {
  const std::optional<PDF::Rect> part = GetVisiblePart(place, box);
  if (!part) return;
  if (blend.mask) m_painter.SetMask(place, blend.mask, *part);
  SDF::Obj* const form = group.EndForm(*part, "DeviceRGB");
  // These belong to the state around the form, so they must be set before it is drawn, and fade it
  // as one picture.
  place.level->GetState().SetFillOpacity(blend.opacity);
  place.level->GetState().SetStrokeOpacity(blend.opacity);
  place.level->AddPainted(part->Transform(place.to_base));
  place.level->Draw(form, {});
}

// --- What is drawn

void ElementConversion::PaintElement(const xps::Element& element, const Blend& blend, const PDF::Rect& box,
                                     bool has_parts, bool has_own_mask, const Paint& paint) {
  if (blend.is_hidden || IsSingular(element.GetRenderTransform())) return;
  const bool has_mask = static_cast<bool>(blend.mask);
  const SavedState saved(*GetPlace().level, NeedsState(element) || has_mask);
  const Place place = Enter(GetPlace(), element);
  place.level->AddPainted(box.Transform(place.to_base));
  // Parts that overlap would show through each other: at opacity 0.5, fill and stroke together
  // cover 0.75 where they meet. A soft mask within the paint would replace the element's. In both
  // cases a group is needed; all else is painted directly.
  if (!(has_parts && (blend.opacity < s_solid || has_mask)) && !(has_mask && has_own_mask)) {
    if (has_mask) m_painter.SetMask(place, blend.mask, box);
    return paint(place, blend.opacity);
  }
  const std::optional<PDF::Rect> part = GetVisiblePart(place, box);
  if (!part) return;
  const NestedLevel nested(m_context);
  Level group(*part);
  m_context.package->GetAllowance().SpendOnForm();
  group.BeginForm(m_context.doc);
  // Full opacity inside, since DrawGroup applies the blend to the whole.
  paint({&group, {}, place.to_page}, 1);
  DrawGroup(place, group, *part, blend);
}

void ElementConversion::ConvertPath(const xps::Path& path) {
  if (!path.GetPathData()) return;
  AssignShape(m_shape, *path.GetPathData());
  PDF::Rect box;
  if (!m_shape.GetBox(box)) return;
  // Before the brushes are looked at, so a path that paints nothing can still be clicked.
  AddLinkArea(path, box);

  BrushUse fill = m_painter.Inspect(path.GetFill());
  BrushUse stroke;
  if (path.GetStrokeThickness() > s_visible) stroke = m_painter.Inspect(path.GetStroke());
  if (!fill && !stroke) return;
  Blend blend = GetBlend(path);
  // Only without a stroke, which would lose the mask if it moved into the fill's picture. Once
  // taken, it must leave the blend, or it would count twice.
  if (!stroke && m_painter.TakeMask(fill, blend.mask)) blend.mask = {};
  if (stroke) box.Inflate(GetReach(path));
  const double scale = Common::LargestStretch(GetPlace().Inside(path.GetRenderTransform()).to_page);
  // One path element can do both jobs only when the same outline serves fill and stroke and the
  // pen can draw it. A translucent stroke, masks or a tiled fill also call for two steps.
  const bool is_separate = fill && stroke &&
                           (stroke.opacity < s_solid || NeedsOutlineStroke(m_shape, path, scale) ||
                            m_shape.stroke_differs || stroke.needs_mask || fill.needs_mask || fill.IsTile());
  PaintElement(path, blend, box, is_separate,
               blend.mask && (m_painter.HasMasks(fill) || m_painter.HasMasks(stroke)),
               [&](const Place& place, double opacity) {
                 PaintPath(place, path, fill, stroke, opacity, box, is_separate);
               });
}

void ElementConversion::PaintPath(const Place& place, const xps::Path& path, const BrushUse& fill,
                                  const BrushUse& stroke, double opacity, const PDF::Rect& box,
                                  bool is_separate) {
  if (!fill || !stroke || is_separate) {
    // What goes wrong with one of the two leaves the other.
    if (fill) {
      Try([&] {
        m_painter.Fill(place, fill, fill.opacity * opacity, box, m_shape.fill, m_shape.is_non_zero);
      });
    }
    if (stroke) Try([&] { PaintStroke(place, path, stroke, stroke.opacity * opacity, box); });
    return;
  }
  Level& level = *place.level;
  if (!m_painter.SetPaint(place, fill, GState::e_fill, fill.opacity * opacity, box) ||
      !m_painter.SetPaint(place, stroke, GState::e_stroke, stroke.opacity * opacity, box))
    return;
  SetLineStyle(level.GetState(), path, Common::LargestStretch(place.to_page));
  PDF::Element* const element = level.GetBuilder().CreatePath(m_shape.fill.points, m_shape.fill.types);
  element->SetPathFill(true);
  element->SetPathStroke(true);
  element->SetWindingFill(m_shape.is_non_zero);
  level.GetWriter().WriteElement(element);
}

void ElementConversion::PaintStroke(const Place& place, const xps::Path& path, const BrushUse& stroke,
                                    double opacity, const PDF::Rect& box) {
  if (NeedsOutlineStroke(m_shape, path, Common::LargestStretch(place.to_page))) {
    const std::optional<PDF::Rect> part = GetVisiblePart(place, box);
    if (!part) return;
    Outline outline;
    // Lines the pen can't draw are filled as an outline, by the non-zero rule so that overlapping
    // pieces don't cut holes. If no outline comes back, the ordinary stroke below takes over.
    if (MakeStrokeOutline(m_shape, path, place.to_page, *part, m_context.dash_room, outline))
      return m_painter.Fill(place, stroke, opacity, box, outline, true);
  }
  Level& level = *place.level;
  // The gradient's mask holds up to the next Restore and mustn't reach later elements.
  const SavedState saved(level, stroke.needs_mask);
  if (stroke.needs_mask) m_painter.SetMask(place, stroke, box);
  if (!m_painter.SetPaint(place, stroke, GState::e_stroke, opacity, box)) return;
  SetLineStyle(level.GetState(), path, Common::LargestStretch(place.to_page));
  const Outline& outline = m_shape.GetStroke();
  PDF::Element* const element = level.GetBuilder().CreatePath(outline.points, outline.types);
  element->SetPathFill(false);
  element->SetPathStroke(true);
  level.GetWriter().WriteElement(element);
}

void ElementConversion::ConvertGlyphs(const xps::Glyphs& glyphs) {
  const GlyphRun run = m_context.glyphs.Place(glyphs, *m_context.package);
  if (run.glyphs.empty()) return;
  AddLinkArea(glyphs, run.box);
  BrushUse fill = m_painter.Inspect(glyphs.GetFill());
  // For bold letters the brush's opacity moves in here: 0.5 in the brush and 0.8 on the element
  // make a blend of 0.4 and a fill of 1, so the run fades once, as a group.
  Blend blend = GetBlend(glyphs);
  // Bold letters are filled and stroked, and must not shine through themselves.
  if (run.is_bold) blend.opacity *= std::exchange(fill.opacity, 1);
  // Letters may reach far out of their lines.
  PDF::Rect box = run.box;
  box.Inflate(run.em_size);
  PaintElement(glyphs, blend, box, fill && run.is_bold, blend.mask && m_painter.HasMasks(fill),
               [&](const Place& place, double opacity) {
                 PaintGlyphs(place, run, fill, opacity * fill.opacity, box);
               });
}

void ElementConversion::PaintGlyphs(const Place& place, const GlyphRun& run, const BrushUse& fill,
                                    double opacity, const PDF::Rect& box) {
  Level& level = *place.level;
  if (!fill) {
    // Without a brush the text is still written, unseen, so that it can be searched and selected.
    level.GetState().SetTextRenderMode(GState::e_invisible_text);
    return GlyphConversion::Write(run, level);
  }
  const auto draw = [&] {
    GState& state = level.GetState();
    state.SetTextRenderMode(run.is_bold ? GState::e_fill_stroke_text : GState::e_fill_text);
    // The outline takes the same brush as the fill. At an em of 12 the pen is 0.24 wide and adds
    // 0.12 on each side. Dashes are cleared because an earlier path may have left some in the
    // state.
    if (run.is_bold) {
      m_painter.SetPaint(place, fill, GState::e_stroke, opacity, box);
      state.SetLineWidth(run.em_size / 50);
      state.SetLineJoin(GState::e_round_join);
      state.SetDashPattern({}, 0);
    }
    GlyphConversion::Write(run, level);
  };
  const auto clip = [&] {
    // In PDF such a clip takes hold at the end of the text object, which Write closes.
    level.GetState().SetTextRenderMode(GState::e_clip_text);
    GlyphConversion::Write(run, level);
  };
  m_painter.Fill(place, fill, opacity, box, {draw, clip, true, false});
}

}  // namespace flx::XPSImport
