/*
 * Walks the page's /Annots array in order and paints what is valid, visible and may meet the drawn
 * area. A stored appearance stream is drawn as it is, unless the form wants its text and choice
 * values made anew. Without a stream, links may get a border, and others, popups aside, an
 * appearance made on a temporary copy. Stored and made-up appearances go through the same
 * placement step. An error ends only the annotation it occurs in, while the temporary document and
 * the byte budget are shared by the whole pass.
 */
#include "PDF/Render/AnnotationPass.h"

#include "Common/Exception.h"
#include "Common/ScopeExit.h"
#include "Filters/FilterReader.h"
#include "PDF/Annots/AnnotsUtil.h"
#include "PDF/Annots/Points.h"
#include "PDF/Content/Read/IElementReader.h"
#include "PDF/Forms/Field.h"
#include "PDF/Forms/FormOperations.h"
#include "PDF/OCG/Context.h"
#include "PDF/Render/RasterizerBase.h"
#include "SDF/DocImpl.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF {

namespace {

// For the appearances that are made up for one page. Annotations can share a few numbers that stand for
// megabytes of waves or clouds.
constexpr std::uint64_t s_max_made_up_bytes = 32 << 20;

Rect Shrunk(Rect rect, double amount) {
  rect.Inflate(-amount);
  return rect;
}

// Decodes the whole stream just to measure it, because the stored length of repetitive drawing
// operators can be far smaller.
std::uint64_t GetDecodedSize(const SDF::Obj& stream) {
  const std::unique_ptr<Filters::Filter> data = stream.GetDecodedStream();
  std::vector<std::uint8_t> bytes;
  return Filters::FilterReader(*data).ReadAll(bytes);
}

// What is made up for a missing appearance may lie beside the rectangle: a level line has one without height,
// so edges count, and marks follow the text.
bool MayBeSeen(const Annot& annot, const Rect& area) {
  return annot.GetRect().Meets(area) ||
         Annots::MayMeet(SDF::FindArray(annot.GetSDFObj(), SDF::e_QuadPoints), area);
}

// A signature field counts as signed once its value is a dictionary with /Contents. Both /FT and
// /V may sit on a parent field, hence the inherited lookups.
bool IsSigned(const Field& field) {
  if (!SDF::IsNamed(field.FindInheritedAttribute(SDF::e_FT), "Sig")) return false;
  const SDF::Obj* const value = field.FindInheritedAttribute(SDF::e_V);
  return value && value->IsDict() && value->FindObj(SDF::e_Contents);
}

}  // namespace

// Works on its own copy of the page's job, so these settings don't reach the caller's. The clip is
// taken once from the full job, because DrawAppearance narrows the area for each appearance.
AnnotationPass::AnnotationPass(RasterizerBase& rasterizer, IPDFElementReader& reader, const Page& page,
                               const RenderRequest& job)
    : m_rasterizer(rasterizer),
      m_reader(reader),
      m_page(page),
      m_needs_appearances(page.GetSDFObj()->GetDoc() &&
                          acroforms::NeedsAppearances(*page.GetSDFObj()->GetDoc())),
      m_job(job) {
  m_job.mode = OutputMode::e_direct_locked;
  m_job.may_blend = true;
  // An appearance has an area of its own, but must stay on the page.
  m_job.pixel_clip = job.GetPixelBox();
}

AnnotationPass::~AnnotationPass() = default;

void AnnotationPass::Run() {
  const SDF::Obj* const annots = SDF::FindArray(m_page.GetSDFObj(), SDF::e_Annots);
  m_rasterizer.m_options.overprint_active = false;
  for (std::size_t i = 0; annots && i < annots->Size() && !(m_job.cancel && *m_job.cancel); ++i) {
    try {
      const Annot annot(annots->GetAt(i));
      // Validity comes first, since the other tests read the annotation's dictionary.
      if (annot.IsValid() && IsShown(annot) && MayBeSeen(annot, m_job.area)) Draw(annot);
    } catch (const Common::Exception& error) {
      m_rasterizer.ReportError(error);
    }
  }
}

void AnnotationPass::Draw(const Annot& annot) {
  SDF::Obj* const appearance = annot.GetAppearance();
  if (appearance && appearance->IsStream()) {
    // False from DrawValueAnew also covers a failed attempt, so the stored stream is the fallback.
    if (!DrawValueAnew(annot)) DrawAppearance(*appearance, annot.GetRect());
  } else if (annot.GetType() == Annot::e_Popup || annot.GetFlag(Annot::e_invisible)) {
    // Returning here also skips the highlight below.
    return;
  } else {
    DrawWithoutAppearance(annot);
  }
  if (m_rasterizer.m_page_options.highlight_fields && annot.GetType() == Annot::e_Widget)
    HighlightField(annot);
}

bool AnnotationPass::IsShown(const Annot& annot) const {
  if (annot.GetSDFObj()->FindObj("removed") || annot.GetFlag(Annot::e_hidden)) return false;
  // Printing needs the print flag to be set, while the screen only needs no_view to be unset.
  if (m_rasterizer.GetPrintMode() ? !annot.GetFlag(Annot::e_print) : annot.GetFlag(Annot::e_no_view))
    return false;
  OCG::Context* const context = m_rasterizer.mp_context;
  if (!context) return true;
  // Drops what the previous annotation pushed below. Nothing pops it, so without this one hidden
  // annotation could hide those after it.
  context->ResetMarkedContent();
  SDF::Obj* const optional_content = annot.GetOptionalContent();
  if (!optional_content || !optional_content->IsDict()) return context->IsContentDrawn();
  context->PushMarkedContent(optional_content);
  return context->IsContentDrawn();
}

bool AnnotationPass::DrawValueAnew(const Annot& annot) {
  if (!m_needs_appearances || annot.GetType() != Annot::e_Widget) return false;
  // The type may be inherited from a parent field. Other types, such as buttons, keep their stored
  // appearance.
  const SDF::Obj* const type = Field(annot.GetSDFObj()).FindInheritedAttribute(SDF::e_FT);
  if (!SDF::IsNamed(type, "Tx") && !SDF::IsNamed(type, "Ch")) return false;
  try {
    return DrawNewAppearance(annot);
  } catch (const Common::Exception&) {
    // The old one is better than none.
    return false;
  }
}

void AnnotationPass::DrawWithoutAppearance(const Annot& annot) {
  if (annot.GetType() == Annot::e_Link) return DrawLinkBorder(annot);
  if (annot.GetSDFObj()->FindObj(SDF::e_Subtype)) DrawNewAppearance(annot);
}

bool AnnotationPass::DrawNewAppearance(const Annot& annot) {
  // Checked before the new appearance is made, so the last one may overshoot: at 30 MB another 10
  // MB is still drawn, and the next call fails. Run reports that failure, but DrawValueAnew
  // catches it and falls back to the stored stream.
  FLX_CHECK(m_made_up_bytes <= s_max_made_up_bytes, "Too many annotations without an appearance");
  // A new one now and then bounds the memory; the copies in one share their fonts.
  if (m_temp_count++ % 1000 == 0) {
    mp_temp_doc = std::make_unique<SDF::SDFDoc>();
    mp_temp_doc->GetImpl().EnableDiskCaching(false);
    mp_temp_doc->GetTrailer()->Put(SDF::e_Root, mp_temp_doc->CreateIndirectDict());
  }
  Annot copy = Annots::CreateTempAnnot(mp_temp_doc.get(), annot, m_page);
  copy.RefreshAppearance(true);
  SDF::Obj* const appearance = copy.GetAppearance();
  if (!appearance || !appearance->IsStream()) return false;
  // Counted before drawing, so an appearance whose drawing fails uses up the budget too.
  m_made_up_bytes += GetDecodedSize(*appearance);
  DrawAppearance(*appearance, copy.GetRect());
  return true;
}

// Cuts the visible part in page space, then maps it back to the appearance's own space, where the
// reader's content lives. With an identity /Matrix and a placement that doubles and shifts by
// (200, 300), a visible part of 200 to 300 by 300 to 400 becomes 0 to 50 by 0 to 50, which is then
// cut to /BBox.
void AnnotationPass::DrawAppearance(SDF::Obj& appearance, const Rect& rect) {
  const std::optional<Common::Matrix2D> placement = Annots::GetAppearancePlacement(appearance, rect);
  Rect visible;
  if (!placement || !visible.IntersectRect(rect, m_job.area)) return;
  const Common::Matrix2D to_page = *placement * ReadMatrixFromArray(appearance.FindObj(SDF::e_Matrix));
  SDF::Obj* const box = appearance.FindObj(SDF::e_BBox);
  RenderRequest job = m_job;
  if (!job.area.IntersectRect(box ? Rect(box) : rect, visible.Transform(to_page.Inverse()))) return;
  job.device_matrix *= to_page;

  // The matrix is already part of to_page, so the reader must ignore it or it would apply twice.
  m_reader.Begin(&appearance, nullptr, m_rasterizer.mp_context, /*ignore_matrix=*/true);
  // Ends the reader even when Render throws, because the next annotation uses the same one.
  const Common::ScopeExit end([this] { m_reader.End(); });
  m_rasterizer.Render(m_reader, job);
}

void AnnotationPass::DrawLinkBorder(const Annot& link) {
  if (!Annots::ShowsLinkBorder(link)) return;
  const Annot::BorderStyle style = link.GetBorderStyle();
  ColorPt color = link.GetColorAsRGB();
  color[3] = 1;
  const std::vector<double> dashes = Annots::GetDrawnDashes(link);
  m_rasterizer.DrawRectBorder(Shrunk(link.GetRect(), style.width), m_job, color,
                              {style.width, style.style == Annot::BorderStyle::e_underline, dashes});
}

void AnnotationPass::HighlightField(const Annot& widget) {
  if (IsSigned(Field(widget.GetSDFObj()))) return;
  // A negative width would enlarge the rectangle, so it counts as 0.
  const Rect inside = Shrunk(widget.GetRect(), std::max(widget.GetBorderStyle().width, 0.0));
  m_rasterizer.FillRect(inside, m_job, ColorPt(0.87, 0.894, 1, 1));
}

}  // namespace flx::PDF
