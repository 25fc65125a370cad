/*
 * Reads elements one by one and sends each to the method that draws its type, after checking that
 * it can be seen and setting up blend mode and soft mask. Forms and groups lead back into the same
 * loop one level deeper, either in this engine or in a child that draws into a buffer. Parent and
 * child share hinter, caches and allowances, so nesting doesn't multiply the limits. Clip, hinter
 * and reader levels must be opened and closed in step. Even unseen elements may have to be read,
 * because later hinting and the flattener's ids depend on them.
 */
#include "PDF/Render/PDFAGG/Engine/RenderPage.h"

#include "Common/Exception.h"
#include "PDF/Content/Element.h"
#include "PDF/Render/PDFAGG/Caches/SoftMaskCache.h"
#include "PDF/Render/PDFAGG/Caches/TileCache.h"
#include "PDF/Render/PDFAGG/DrawingPrices.h"
#include "PDF/Render/PDFAGG/Engine/ImageRenderer.h"
#include "PDF/Render/PDFAGG/Engine/RenderScopes.h"
#include "PDF/Render/PDFAGG/Engine/RenderState.h"
#include "PDF/Render/PDFAGG/Pixels/FlattenTracker.h"

namespace flx::PDF {

using Common::Matrix2D;

namespace {

constexpr std::int32_t MaxZElements() { return FlattenTracker::s_max_elements; }

// The corners go round the quad, so its first side is either level or upright. The comparison is
// exact: the slightest slant makes the clip go through the rasterizer.
bool IsRectilinearQuad(const std::array<Common::Point, 4>& q) {
  return (q[0].x == q[3].x && q[1].x == q[2].x && q[0].y == q[1].y && q[2].y == q[3].y) ||
         (q[0].x == q[1].x && q[2].x == q[3].x && q[1].y == q[2].y && q[0].y == q[3].y);
}

Rect BoxAround(const std::array<Common::Point, 4>& quad) {
  // Starts from a corner, not from an empty box at the origin, which would draw the origin in.
  Rect box(quad[0].x, quad[0].y, quad[0].x, quad[0].y);
  for (const Common::Point& corner : quad) box.ExpandToPoint(corner.x, corner.y);
  return box;
}

// All that the element may paint; none when that isn't known.
std::optional<Rect> FindDeviceBox(const Element& element, const Matrix2D& device) {
  Rect box;
  // Without a box the callers can't cull the element, and treat it as if it might paint anywhere
  // in the clip.
  if (!element.GetBBox(box)) return std::nullopt;
  box = box.Transform(device);
  box.Normalize();
  // Hairlines are widened and edges snapped.
  double margin = 1;
  if (element.GetType() == Element::e_path && element.IsStroked()) {
    // Square caps and mitres reach beyond the box.
    const GState& gs = *element.GetGState();
    const Matrix2D m = device * element.GetCTM();
    // Counted in half line widths. The least value of 2 covers a square cap, whose corner lies
    // about 1.41 away.
    const double reach = gs.GetLineJoin() == GState::e_miter_join ? std::max(gs.GetMiterLimit(), 2.0) : 2.0;
    // The farthest that a step of one unit along both axes can move a point in x or in y, which is
    // never less than the true stretch along either.
    const double scale = std::max(std::abs(m.m_a) + std::abs(m.m_c), std::abs(m.m_b) + std::abs(m.m_d));
    // A line of width 4 at scale 1 with a mitre limit of 10 gives 1 + 4 * 10 / 2 = 21 pixels, and
    // with another join 1 + 4 * 2 / 2 = 5.
    margin += std::abs(gs.GetLineWidth()) * scale * reach / 2;
  }
  box.Inflate(margin);
  return box;
}

}  // namespace

// The outermost engine, which owns the output and all that is shared. Its hinter is the shared
// one.
RenderPage::RenderPage()
    : mp_output(std::make_unique<Output>()),
      mp_own_shared(std::make_unique<Shared>()),
      mp_shared(mp_own_shared.get()) {
  mp_hinter = &mp_shared->hinter;
}

// A child engine borrows the parent's hinter and shared state and has no output, so mp_output is
// null in it. The parent must outlive it.
RenderPage::RenderPage(RenderPage& parent) : mp_hinter(parent.mp_hinter), mp_shared(parent.mp_shared) {}

RenderPage::~RenderPage() = default;

void RenderPage::SetOptions(const RenderOptions& options) {
  // The table is built only when gamma changes. Values below 1e-8 get the default table instead of
  // a power.
  if (options.gamma != m_options.gamma)
    m_ras.SetGamma(options.gamma >= 1e-8 ? CoverTable::Power(options.gamma) : CoverTable());
  m_painter.SetAntiAliasing(options.antialias);
  m_options = options;
}

void RenderPage::ClearCaches() {
  mp_shared->glyphs.Clear();
  mp_shared->images.Clear();
  mp_images.reset();
  ReleaseOffscreenMemory();
  // Another thread may be converting the internal picture in UpdateOutput, so it is dropped under
  // the lock. With the surface emptied, ReuseOutput finds nothing to reuse.
  const auto lock = LockOutput();
  mp_output->internal = {};
  mp_output->internal_memory.Release();
}

// The child goes with its own buffers and those of its children, which is why the shared count can
// return to 0. No offscreen drawing may be under way.
void RenderPage::ReleaseOffscreenMemory() {
  mp_child.reset();
  mp_soft_masks.reset();
  mp_tiles.reset();
  m_offscreen_memory.Release();
  m_pattern_memory.Release();
  mp_shared->offscreen_bytes = 0;
}

// Objects of the document may be others by the next job.
void RenderPage::ResetJobState() {
  if (mp_soft_masks) mp_soft_masks->Forget();
  mp_tiles.reset();
  m_shading_colors.Clear();
  mp_shared->images.Clear();
  if (mp_images) mp_images->ForgetColors();
  // Each child passes this on to its own child, so all levels are reached.
  if (mp_child) mp_child->ResetJobState();
}

// Sets clip, paint state and text state aside while the content of a form is drawn. The reader
// must have entered the form already, because the destructor ends that level.
RenderPage::ContentScope::ContentScope(RenderPage& engine)
    : m_engine(engine),
      m_clip(engine),
      m_paint(engine.m_pixfmt),
      m_outer_text(std::exchange(engine.m_text, {})) {
  engine.mp_hinter->PushOffset(0, 0);
}

RenderPage::ContentScope::~ContentScope() {
  m_engine.m_text = std::move(m_outer_text);
  m_engine.mp_hinter->PopOffset();
  m_engine.mp_reader->End();
}

void RenderPage::ReportError(const char* text) const {
  if (m_options.error_proc) m_options.error_proc(text, m_options.error_data);
}

void RenderPage::ReportOrRethrow(const Common::Exception& error) const {
  // The bare throw passes on the exception being handled, so this may be called only from within a
  // catch block. Flattening can't skip a broken element, and lack of memory isn't the fault of a
  // single one.
  if (m_options.flattening || dynamic_cast<const Common::BadAllocException*>(&error)) throw;
  ReportError(error.ToString().c_str());
}

void RenderPage::IncrementZId() {
  ++m_z_id;
  // Checked before the tracker sees the id, so ids stay below the maximum.
  FLX_CHECK(m_z_id < MaxZElements(), "Document has too many elements for flattener");
  mp_flatten_tracker->SetElementId(m_z_id);
}

Element* RenderPage::NextElement(bool nested) {
  // Only the outermost engine has an output, so children don't make this call. It comes before the
  // check for cancelling, so a cancel that it raises takes effect at once.
  if (mp_output && mp_output->request.between_elements) (*mp_output->request.between_elements)();
  if (IsCancelled()) return nullptr;
  // The flattener's ids count elements, so it can't go on without one.
  Element* const element = m_options.flattening
                               ? mp_reader->Next()
                               : NextSkippingErrors(*mp_reader, [this](const Common::Exception& error) {
                                   ReportError(error.ToString().c_str());
                                 });
  // Only elements that aren't nested get an id. The content of a group shares the id of the
  // group's element.
  if (element && mp_flatten_tracker && !nested) IncrementZId();
  return element;
}

// Draws the rest of the reader's current level, until it ends, the job is cancelled or the shared
// allowance is used up.
void RenderPage::ProcessElements(const Matrix2D& device, bool nested) {
  ContentAllowance& allowance = mp_shared->allowance;
  if (allowance.IsUsedUp()) return;
  Element* element = NextElement(nested);
  // The first element is read beforehand, as the allowance takes the container from it. An empty
  // level has none.
  allowance.Enter(element ? element->GetContainerObj() : nullptr);
  for (; element && !allowance.IsUsedUp(); element = NextElement(nested))
    allowance.Spend(ProcessElement(*element, device, nested));
}

double RenderPage::ProcessElement(Element& element, const Matrix2D& device, bool nested) {
  try {
    DispatchElement(element, device, nested);
  } catch (const Common::Exception& error) {
    ReportOrRethrow(error);
  }
  // The cost is returned after a reported error too, since the work was done. Taking the counts
  // resets them, so nested elements have already taken theirs and are not charged again to the
  // form around them.
  return Prices::s_element + Prices::s_edge * static_cast<double>(m_ras.TakeEdgeCount()) +
         mp_shared->price_of_pixel * static_cast<double>(m_painter.TakeWork());
}

void RenderPage::DispatchElement(Element& element, const Matrix2D& device, bool nested) {
  switch (element.GetType()) {
    case Element::e_path:
      return ProcessPath(element, device, nested);
    case Element::e_text_begin:
      // A block that begins inside an open one ends that one first, and the new block stays open.
      if (std::exchange(m_text.is_open, true)) EndText();
      return;
    case Element::e_text:
      // Text outside a block is reported but still drawn.
      if (!m_text.is_open) ReportError("Bad text block");
      return DrawText(device, element, nested);
    case Element::e_text_end:
      if (!std::exchange(m_text.is_open, false)) ReportError("Bad text block");
      return EndText();
    case Element::e_image:
    case Element::e_inline_image:
      return ProcessImage(element, device);
    case Element::e_shading:
      return ProcessShading(element, device);
    case Element::e_form:
      return ProcessForm(element, device, nested);
    case Element::e_group_begin:
      return PushClip();
    case Element::e_group_end:
      return PopClip();
    default:
      return;
  }
}

bool RenderPage::IsCulled(const Rect& device_box) const {
  const std::vector<IntBox>& strips = m_painter.strips();
  // While flattening, the clip alone doesn't cull: what it hides may still count, so the wider
  // flattening box decides.
  if (strips.empty() && m_clip_stack.flattening()) return !device_box.Meets(m_clip_stack.flatten_box());
  if (m_clip_stack.pixel_box().IsEmpty() || !device_box.Meets(m_clip_stack.box())) return true;
  // With strips at rows 0 to 100 and 300 to 400, an element at rows 150 to 200 meets neither and
  // is culled.
  return !strips.empty() && std::none_of(strips.begin(), strips.end(), [&](const IntBox& strip) {
    return device_box.Meets(ToRect(strip));
  });
}

bool RenderPage::PrepareElement(const Element& element, const std::optional<Rect>& box,
                                const Matrix2D& device) {
  if (!element.IsOCVisible() || (box && IsCulled(*box))) return false;
  const GState& gs = *element.GetGState();
  const IntBox& clip = m_clip_stack.pixel_box();
  // The area matters only for a soft mask, which is then drawn just for the pixels that the
  // element can touch.
  return PreparePaint(gs, device, box && gs.GetSoftMask() ? Intersection(TouchedPixels(*box), clip) : clip);
}

void RenderPage::ProcessPath(Element& path, const Matrix2D& device, bool nested) {
  const std::optional<Rect> box = FindDeviceBox(path, device);
  const bool clips = path.IsClippingPath();
  if (box && IsCulled(*box)) {
    // The hinter still has to see the path, because edges that come later may follow those of
    // earlier ones.
    HintUnseenPath(path, *box, device);
    // A clipping path that lies out of sight hides all that follows on its level.
    if (clips) SkipClippedLevel(device, nested);
    return;
  }
  // The clip of a path holds even where its paint is hidden.
  const bool paints = (path.IsFilled() || path.IsStroked()) && PrepareElement(path, box, device);
  if (paints || clips) DrawPath(device, path, !paints);
}

void RenderPage::ProcessImage(Element& image, const Matrix2D& device) {
  const std::optional<Rect> box = FindDeviceBox(image, device);
  // As with unseen paths, later edges may follow its own.
  if (m_options.draws_parts && box && IsCulled(*box) && image.IsOCVisible()) PlaceImage(device, image);
  if (!PrepareElement(image, box, device)) return;
  if (box) {
    const IntBox area = Intersection(TouchedPixels(*box), m_clip_stack.pixel_box());
    // Larger images are read in up to twice the size.
    const double pixel_count = 2.0 * area.Width() * area.Height();
    // An image of 1000 by 1000 shown on 500 by 500 pixels counts as larger, as 1,000,000 exceeds
    // 500,000. The factors of type double keep the products from overflowing an int.
    const bool is_larger = 1.0 * image.GetImageWidth() * image.GetImageHeight() > pixel_count;
    m_painter.CountAsPainted(area, is_larger ? Prices::s_reduced_image : Prices::s_image);
  }
  if (m_painter.strips().empty()) return DrawImage(device, image);
  for (const IntBox& strip : m_painter.strips()) {
    // The clip is narrowed to one strip at a time and widened again before the next. The price was
    // counted once, ahead of the loop.
    const ClipScope clip(*this);
    if (m_clip_stack.IntersectClipBox(ToRect(strip))) DrawImage(device, image);
  }
}

void RenderPage::ProcessShading(Element& element, const Matrix2D& device) {
  if (!PrepareElement(element, FindDeviceBox(element, device), device)) return;
  const GState& gs = *element.GetGState();
  const PaintStateGuard paint(m_pixfmt);
  m_pixfmt.SetConstantAlpha(gs.GetAISFlag(), gs.GetFillOpacity(), false);
  RenderShading(element.GetShading(), device * element.GetCTM(), nullptr,
                {gs.GetFillOverprint(), gs.GetOverprintMode()}, nullptr);
}

void RenderPage::ProcessForm(Element& element, const Matrix2D& device, bool nested) {
  if (!element.IsOCVisible()) return;
  const FormXObj& form = *element.GetFormXObj();
  const ClipScope clip(*this);
  Rect box;
  // The form's own matrix applies first, then the element's and the device's. A form whose box
  // leaves no clip is skipped without being entered.
  if (form.GetBBox(box) && !ClipToRect(box, device * element.GetCTM() * form.GetMatrix())) return;
  // While flattening, the content is read even when out of sight, so that its elements get their
  // ids.
  if (!m_clip_stack.flattening() && IsCulled(m_clip_stack.box())) return;

  bool isolated = false, knockout = false;
  if (form.IsTransparencyGroup(isolated, knockout)) {
    if (!mp_reader->IsFormEmpty())
      DrawTransparencyGroup(element, isolated && !m_options.no_groups, knockout && !m_options.no_groups,
                            device);
    return;
  }
  // FormBegin comes before ContentScope, whose destructor ends the level again.
  mp_reader->FormBegin();
  const ContentScope content(*this);
  ProcessElements(device, nested);
}

// Nothing can be seen until the graphics state is restored, so it is enough to look for that.
void RenderPage::SkipClippedLevel(const Matrix2D& device, bool nested) {
  const bool counts = mp_flatten_tracker && !nested;
  // Counts the levels opened in here. After begin, end, end, the first end lowers 1 to 0 and the
  // second finds 0: it closes the level of the clipping path, and drawing resumes.
  for (int inner_levels = 0; Element* const element = NextElement(nested);) {
    const Element::Type type = element->GetType();
    // The skipped text isn't drawn, but the flag must be right for what follows the level.
    if (type == Element::e_text_begin || type == Element::e_text_end)
      m_text.is_open = type == Element::e_text_begin;
    if (counts && type == Element::e_text)
      mp_flatten_tracker->MarkFlattenGroup(m_z_id, FlattenTracker::e_clipped);
    if (counts && type == Element::e_form) SkipForm(*element);
    if (const auto box = type == Element::e_path ? FindDeviceBox(*element, device) : std::nullopt)
      HintUnseenPath(*element, *box, device);
    if (type == Element::e_group_begin) {
      // Clip and hinter are pushed and popped as in drawing, so that both are at the right depth
      // when the level ends.
      PushClip();
      ++inner_levels;
    } else if (type == Element::e_group_end) {
      PopClip();
      if (inner_levels-- == 0) return;
    }
  }
}

// Counts the z-ids that the form's content would have had. A group has only the one of its element, and so
// has a hidden form.
void RenderPage::SkipForm(const Element& form) {
  bool isolated = false, knockout = false;
  if (!form.IsOCVisible() || form.GetFormXObj()->IsTransparencyGroup(isolated, knockout)) return;
  mp_reader->FormBegin();
  const ContentScope content(*this);
  while (Element* const element = NextElement(false)) {
    if (element->GetType() == Element::e_form) SkipForm(*element);
  }
}

bool RenderPage::PreparePaint(const GState& gs, const Matrix2D& device, const IntBox& device_box) {
  SetBlendMode(gs.GetBlendMode());
  // Cleared first, so that the mask of the element before can't carry over, not even when the new
  // one fails.
  m_pixfmt.State().soft_mask = {};
  if (!gs.GetSoftMask()) return true;
  try {
    RenderSoftMask(gs, device, device_box);
    return true;
  } catch (const Common::Exception& error) {
    ReportOrRethrow(error);
    // The caller then leaves the element out instead of painting it without its mask.
    return false;
  }
}

void RenderPage::SetBlendMode(GState::BlendMode mode) {
  using enum BlendCode;
  // Indexed by the value of GState::BlendMode, so its order must follow that enum. Value 2, for
  // instance, gives e_multiply.
  static constexpr BlendCode codes[] = {e_normal,     e_normal,  e_multiply,    e_screen,     e_difference,
                                        e_darken,     e_lighten, e_color_dodge, e_color_burn, e_exclusion,
                                        e_hard_light, e_overlay, e_soft_light,  e_luminosity, e_hue,
                                        e_saturation, e_color};
  if (m_options.no_blend_modes) mode = GState::e_bl_normal;
  // A value beyond the table leaves the present mode as it is. The cast makes negative ones too
  // large as well.
  if (static_cast<unsigned>(mode) < std::size(codes)) m_pixfmt.SetBlendMode(codes[mode]);
}

void RenderPage::PushClip() {
  m_clip_stack.Push();
  mp_hinter->PushClip();
}

void RenderPage::PopClip() {
  // The lowest level stays, so a surplus restore in the content does nothing, and the hinter isn't
  // popped either.
  if (m_clip_stack.depth() == 1) return;
  m_clip_stack.Pop();
  mp_hinter->PopClip();
}

// False means that nothing is left to draw within the clip.
bool RenderPage::ClipToRect(const Rect& rect, const Matrix2D& to_device) {
  Quad quad = {{{rect.x1, rect.y1}, {rect.x2, rect.y1}, {rect.x2, rect.y2}, {rect.x1, rect.y2}}};
  Common::TransformQuad(quad, to_device);
  // Snapping would give a pixel to what has no area.
  if (rect.x1 != rect.x2 && rect.y1 != rect.y2) mp_hinter->HintRect(quad);
  // An upright box can narrow the clip directly, at quarter turns too. Any other quad is
  // rasterized and becomes a clip path.
  if (IsRectilinearQuad(quad)) return m_clip_stack.IntersectClipBox(BoxAround(quad));
  m_ras.Reset(m_clip_stack.box());
  m_ras.AddPolygon(quad);
  return m_clip_stack.IntersectClipPath(m_ras, BoxAround(quad));
}

}  // namespace flx::PDF
