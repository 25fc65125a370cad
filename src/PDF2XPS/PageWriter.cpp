/*
 * Writes one page of a PDF as a FixedPage. The first attempt writes markup: annotations below the
 * content, the content, annotations above it, a picture of what blends, and links. All of them
 * share m_record, which collects the area that needs a picture, the element count and the names of
 * the parts used. If the limits are exceeded or an element asks for it, the page is taken back and
 * written again as one picture with links over it. A failing step is reported and the others go
 * on.
 */
#include "PDF2XPS/PageWriter.h"

#include <algorithm>
#include <cmath>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Common/ScopeExit.h"
#include "PDF/Annots/AnnotsUtil.h"
#include "PDF/Annots/Interactive/Link.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/OCG/Context.h"
#include "PDF/Render/RasterizerBase.h"
#include "PDF2XPS/Package/LinkTargets.h"
#include "PDF2XPS/Package/PartSink.h"
#include "PDF2XPS/Paint/Outline.h"
#include "PDF2XPS/TextListener.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"
#include "XPS/Elements/Brush.h"
#include "XPS/Elements/Path.h"
#include "XPS/Elements/PathGeometry.h"
#include "XPS/FixedPage.h"

namespace flx::pdf2xps {
namespace {

// The canvas maps page space to the XPS page, so all that lies below this layer can keep PDF
// coordinates.
LayerPtr MakeRoot(const PDF::Page& page) {
  auto canvas = std::make_shared<xps::Canvas>();
  canvas->SetRenderTransform(xps::Matrix2D(GetPageMatrix(page)));
  auto root = std::make_shared<Layer>();
  root->box = GetPageBox(page);
  root->depth = 1;
  root->canvas = std::move(canvas);
  return root;
}

}  // namespace

MadeUpAppearances::MadeUpAppearances() = default;
MadeUpAppearances::~MadeUpAppearances() = default;

// Makes an appearance for an annotation that has none, on a copy, so that the source document
// isn't changed. The result points into a document held by m_docs and is valid only as long as
// this object.
PDF::Annot MadeUpAppearances::Make(const PDF::Annot& annot, const PDF::Page& page) {
  // The copies in one document share their fonts.
  if (m_count++ % 1000 == 0) {
    // A new document after every thousand copies keeps each one from growing without end. The
    // older ones stay, since their forms may still be in use.
    m_docs.push_back(std::make_unique<SDF::SDFDoc>());
    m_docs.back()->GetTrailer()->Put(SDF::e_Root, m_docs.back()->CreateIndirectDict());
  }
  PDF::Annot copy = PDF::Annots::CreateTempAnnot(m_docs.back().get(), annot, page);
  copy.RefreshAppearance(true);
  return copy;
}

PageWriter::PageWriter(Conversion& conversion, LinkTargets& links, PDF::OCG::Context* optional_content,
                       MadeUpAppearances& appearances, const PDF::Page& page)
    : m_conversion(conversion),
      m_links(links),
      mp_optional_content(optional_content),
      m_appearances(appearances),
      m_page(page),
      m_root(MakeRoot(page)) {
  // The allowance and the pictures are shared by all pages of the conversion. Without a restart,
  // what earlier pages used up would count against this one.
  conversion.allowance.Restart(page.GetSDFObj());
  conversion.pictures.Restart(PixelGrid(m_root->box, conversion.context.m_settings.m_dpi / 72.0));
  m_record.to_view = GetPageMatrix(page);
  m_record.simulates_overprint = PDF::RasterizerBase::SimulatesOverprint(
      static_cast<PDF::RasterizerBase::OverprintMode>(conversion.context.m_settings.m_overprint_mode),
      page.GetSDFObj()->GetDoc());
  // Otherwise the record keeps the limit it has by default, and Write reports a page that exceeds
  // it as incomplete.
  if (HasElementLimit()) m_record.most_elements = conversion.context.m_settings.m_element_limit;
}

// Browsers are too slow for a page of very many elements, so it becomes a picture.
bool PageWriter::HasElementLimit() const {
  const xps::PackageWriterContext& context = m_conversion.context;
  // Rendering has to be allowed, as there would be no picture to fall back on.
  return !context.IsXpsLayout() && !context.HasPrivateMarkup() && context.m_settings.m_allows_rendering;
}

PageEntry PageWriter::Write(PartSink& sink) {
  xps::PackageWriterContext& context = m_conversion.context;
  const bool is_xps = context.IsXpsLayout();
  const std::string number = std::to_string(context.m_page_number);
  PageEntry entry;
  entry.part_name = context.m_pages_folder + number + (is_xps ? ".fpage" : ".xaml");
  const PDF::Rect& box = m_root->box;
  // A page of 612 points is 816 units wide. Tiny pages are raised to 1, so that no size is near
  // zero.
  entry.width = std::max(1.0, (box.x2 - box.x1) * s_units_per_point);
  entry.height = std::max(1.0, (box.y2 - box.y1) * s_units_per_point);
  // The box is that of the unturned page, while the matrix turns the content.
  if (m_page.GetRotation() == PDF::Page::e_90 || m_page.GetRotation() == PDF::Page::e_270)
    std::swap(entry.width, entry.height);

  // Writes the whole part, from the declaration to the closing tag, and ends it. The sink has no
  // part open afterwards, so the page can be taken back and written a second time.
  const auto write_page = [&](auto&& write_elements) {
    Filters::FilterWriter& output = sink.PartBegin(entry.part_name);
    output.WriteString(s_xml_declaration);
    xps::FixedPage page(entry.width, entry.height, "EN");
    page.Write(context, output);
    ElementSink elements(context, output);
    write_elements(elements);
    elements.CloseAll();
    output.WriteString("</FixedPage>");
    sink.PartEnd();
  };
  // Images up to this count were waiting before this page, and others may refer to them. Only what
  // the first attempt adds may be dropped.
  const std::size_t image_count = m_conversion.images.CountPending();
  // Elements may change the mode while they are written, so it is set anew for each page and
  // compared afterwards.
  context.m_settings.m_page_render_mode = s_as_markup;
  write_page([this](ElementSink& elements) { WriteContents(elements); });
  entry.is_whole = !m_conversion.allowance.IsUsedUp();
  if (!entry.is_whole && m_conversion.report)
    m_conversion.report("Error: Page " + number + " draws too much in forms");

  const bool has_endless_pictures = m_conversion.pictures.IsUsedUp();
  if (has_endless_pictures && m_conversion.report)
    m_conversion.report("Error: Page " + number + " draws too many masks and patterns" +
                        (context.m_settings.m_allows_rendering ? ", and becomes a picture" : ""));
  // Running out of pictures leaves the page incomplete only if it can't be drawn as a whole
  // instead. An allowance that was used up counts in either case.
  entry.is_whole &= !has_endless_pictures || context.m_settings.m_allows_rendering;
  const bool is_too_large = m_record.element_count > m_record.most_elements;
  if (is_too_large && !HasElementLimit()) {
    entry.is_whole = false;
    if (m_conversion.report) m_conversion.report("Error: Page " + number + " has too many elements");
  }
  const bool becomes_picture = has_endless_pictures || (is_too_large && HasElementLimit()) ||
                               context.m_settings.m_page_render_mode != s_as_markup;
  if (becomes_picture && context.m_settings.m_allows_rendering) {
    // The second attempt has the same part name, so the first has to go, along with the text,
    // images, tiles and part names it left behind. Otherwise the relationships would name images
    // that are no longer written.
    sink.DiscardPart();
    if (m_conversion.text_listener) m_conversion.text_listener->OnDiscard();
    m_conversion.images.DropPending(image_count);
    m_conversion.tiles.clear();
    m_record.part_names.clear();
    m_record.overlay = {};
    // Makes WriteOverlay draw the whole page and not just the area that blends.
    m_record.needs_picture = true;
    write_page([&](ElementSink& elements) {
      WriteOverlay(elements);
      if (context.m_settings.m_annotation_output == 0) WriteLinks(elements);
    });
  }
  context.NotifyPartWritten(entry.part_name, context.m_page_number);
  // Comes after the page has ended, as the sink takes one part at a time, and after a second
  // attempt, so that it lists the parts of the final page.
  if (is_xps) WritePageRelationships(sink, context, entry.part_name, m_record.part_names);
  return entry;
}

// What goes wrong in a step is reported, unless nothing can be written any more.
template <class Step>
void PageWriter::Try(const ElementSink& elements, const char* subject, Step&& step) {
  try {
    step();
  } catch (const Common::BadAllocException&) {
    throw;
  } catch (const Common::Exception& error) {
    // A broken output would fail for each further step too, so the error goes up. Otherwise the
    // caller goes on, and elements written before the error stay.
    if (elements.IsBroken()) throw;
    if (m_conversion.report) m_conversion.report(std::string(subject) + "Error: " + error.GetMessage());
  }
}

// The order of the steps is the order of painting: what is written later covers what came before.
void PageWriter::WriteContents(ElementSink& elements) {
  const bool draws_annotations = m_conversion.context.m_settings.m_annotation_output == 0;
  Annotations annotations;
  if (draws_annotations) annotations = FindAnnotations(elements);
  WriteAppearances(elements, annotations.below);
  // They are done, however they blend.
  m_record.overlay = {};
  Try(elements, "Corrupt Page ", [&] {
    // The optional content context is shared, and IsShown leaves its last annotation's entry
    // pushed.
    if (mp_optional_content) mp_optional_content->ResetMarkedContent();
    PDF::ElementReader reader;
    reader.Begin(m_page, mp_optional_content);
    // Ends the reader even if the writer throws. It is declared after the reader and so runs
    // before that is destroyed.
    const Common::ScopeExit end([&] { reader.End(); });
    ContentWriter(m_conversion, m_record, reader, elements, {}, m_root).Run();
  });
  WriteAppearances(elements, annotations.above);
  if (m_conversion.context.m_settings.m_allows_rendering)
    Try(elements, "Corrupt Page ", [&] { WriteOverlay(elements); });
  // Last, so that nothing lies over the areas that take the clicks.
  if (draws_annotations) WriteLinks(elements);
}

// --- Annotations

PageWriter::Annotations PageWriter::FindAnnotations(const ElementSink& elements) {
  Annotations result;
  std::vector<Appearance> markers;
  // Where each marker belongs in the order of the others.
  std::vector<std::size_t> places;
  const SDF::Obj* const annots = SDF::FindArray(m_page.GetSDFObj(), SDF::e_Annots);
  for (std::size_t i = 0; annots && i < annots->Size(); ++i) {
    Try(elements, "Annotation ", [&] {
      const PDF::Annot annot(annots->GetAt(i));
      // A return leaves only the lambda, so the loop goes on with the next annotation.
      if (!annot.IsValid() || !IsShown(annot)) return;
      const std::optional<Appearance> appearance = FindAppearance(annot);
      if (!appearance) return;
      const auto type = annot.GetType();
      // Without pictures, highlights would hide the text.
      if (type == PDF::Annot::e_Highlight && !m_conversion.context.m_settings.m_allows_rendering) {
        result.below.push_back(*appearance);
        return;
      }
      if (type == PDF::Annot::e_Highlight || type == PDF::Annot::e_Ink) {
        markers.push_back(*appearance);
        // The index that the marker gets in the list above, so this has to come before the push.
        places.push_back(result.above.size());
      }
      result.above.push_back(*appearance);
    });
  }
  if (markers.empty()) return result;
  std::vector<bool> are_below;
  // If this fails or gives nothing, the list is empty and all markers stay above.
  Try(elements, "Annotation ", [&] { are_below = FindMarkersBelow(markers); });
  // From the back, so that the remaining places stay right. With markers at 0 and 2 of three,
  // erasing 0 first would leave only two entries, and 2 would be past the end.
  for (std::size_t i = are_below.size(); i-- > 0;) {
    if (are_below[i]) result.above.erase(result.above.begin() + static_cast<std::ptrdiff_t>(places[i]));
  }
  // Forwards again, to keep the markers in their order among themselves.
  for (std::size_t i = 0; i < are_below.size(); ++i) {
    if (are_below[i]) result.below.push_back(markers[i]);
  }
  return result;
}

// The text over them stays sharp, which a picture of both wouldn't.
std::vector<bool> PageWriter::FindMarkersBelow(const std::vector<Appearance>& markers) {
  PDF::Rect area;
  for (const Appearance& marker : markers) {
    PDF::Rect box = marker.box.Transform(marker.to_page);
    // The first box replaces the empty area. Uniting with that would stretch the result to
    // wherever an empty rectangle lies.
    if (&marker != &markers.front()) box.Unite(area);
    area = box;
  }
  // Takes a copy of the area, since the result is written into the same rectangle. Markers wholly
  // off the page give an empty list, and none moves.
  if (!area.IntersectRect(PDF::Rect(area), m_root->box)) return {};
  const PixelGrid grid(area, m_conversion.context.m_settings.m_dpi / 72.0);
  return m_conversion.pictures.CanLieBelow(markers, m_page, grid, GetPictureOptions());
}

bool PageWriter::IsShown(const PDF::Annot& annot) const {
  if (annot.GetFlag(PDF::Annot::e_hidden)) return false;
  // Print asks for a flag that permits it, while the screen asks for the absence of one that
  // forbids it.
  if (m_conversion.is_print_mode ? !annot.GetFlag(PDF::Annot::e_print) : annot.GetFlag(PDF::Annot::e_no_view))
    return false;
  if (!mp_optional_content) return true;
  mp_optional_content->ResetMarkedContent();
  SDF::Obj* const optional_content = annot.GetOptionalContent();
  // Tested as if the annotation were marked content of its layer. The entry stays pushed, so
  // whoever uses the context next has to reset it.
  if (optional_content && optional_content->IsDict())
    mp_optional_content->PushMarkedContent(optional_content);
  return mp_optional_content->IsContentDrawn();
}

// Finds the form to draw, its matrix and the visible part of its box. None for annotations without
// anything to draw or wholly outside the page.
std::optional<Appearance> PageWriter::FindAppearance(const PDF::Annot& annot) {
  SDF::Obj* form = annot.GetAppearance();
  PDF::Rect rect = annot.GetRect();
  if (!form || !form->IsStream()) {
    const auto type = annot.GetType();
    if (type == PDF::Annot::e_Popup || type == PDF::Annot::e_Link || annot.GetFlag(PDF::Annot::e_invisible))
      return std::nullopt;
    const PDF::Annot copy = m_appearances.Make(annot, m_page);
    form = copy.GetAppearance();
    // The copy may have another rectangle, and the placement has to fit the form that is drawn.
    // The copy itself goes out of scope here, but its form lives on in m_appearances.
    rect = copy.GetRect();
    if (!form || !form->IsStream()) return std::nullopt;
  }
  const std::optional<Common::Matrix2D> placement = PDF::Annots::GetAppearancePlacement(*form, rect);
  PDF::Rect visible;
  if (!placement || !visible.IntersectRect(rect, m_root->box)) return std::nullopt;
  Appearance result;
  result.form = form;
  // The form's own matrix applies first, then the placement that fits the result into the
  // rectangle.
  result.to_page = *placement * PDF::ReadMatrixFromArray(form->FindObj(SDF::e_Matrix));
  SDF::Obj* const box = form->FindObj(SDF::e_BBox);
  PDF::Rect form_box = box ? PDF::Rect(box) : rect;
  form_box.Normalize();
  // The visible rectangle is in page space and the form's box isn't, so it is mapped back before
  // the two are intersected.
  if (!result.box.IntersectRect(form_box, visible.Transform(result.to_page.Inverse()))) return std::nullopt;
  return result;
}

void PageWriter::WriteAppearances(ElementSink& elements, const std::vector<Appearance>& appearances) {
  for (const Appearance& appearance : appearances) {
    // Asked before each one, because the annotations draw on the same allowance as the page's
    // content.
    if (m_conversion.allowance.IsUsedUp()) return;
    Try(elements, "Annotation ", [&] {
      // A space of its own, cut to the appearance's box.
      auto layer = std::make_shared<Layer>();
      layer->parent = m_root;
      layer->depth = m_root->depth + 1;
      layer->box = appearance.box;
      auto canvas = std::make_shared<xps::Canvas>();
      canvas->SetRenderTransform(xps::Matrix2D(appearance.to_page));
      canvas->SetClip(MakeGeometry(layer->box));
      layer->canvas = std::move(canvas);

      if (mp_optional_content) mp_optional_content->ResetMarkedContent();
      PDF::ElementReader reader;
      // The matrix is part of to_page already, and would apply twice if the reader added it.
      reader.Begin(appearance.form, nullptr, mp_optional_content, /*ignore_matrix=*/true);
      const Common::ScopeExit end([&] { reader.End(); });
      ContentWriter(m_conversion, m_record, reader, elements, appearance.to_page, layer)
          .RunForm(appearance.form);
    });
  }
}

void PageWriter::WriteLinks(ElementSink& elements) {
  const SDF::Obj* const annots = SDF::FindArray(m_page.GetSDFObj(), SDF::e_Annots);
  for (std::size_t i = 0; annots && i < annots->Size(); ++i) {
    Try(elements, "Annotation ", [&] {
      const PDF::Annots::Link link(annots->GetAt(i));
      if (!link.IsValid() || link.GetType() != PDF::Annot::e_Link || !IsShown(link)) return;
      PDF::Rect area;
      // Cuts the area to the page, so that links outside it are left out.
      if (!area.IntersectRect(link.GetRect(), m_root->box)) return;
      const auto target = m_links.Resolve(link.GetAction());
      if (!target) return;
      xps::Path path;
      path.SetPathData(MakeGeometry(area));
      // Wholly transparent, but a fill all the same: a path without one wouldn't take clicks in
      // its inside.
      path.SetFill(std::make_shared<xps::SolidColorBrush>(xps::Color::ColorFromRGB(0, 0, 0, 0)));
      path.SetNavigateUri(target->uri, target->fragment);
      elements.Write(path, m_root);
    });
  }
}

// --- Pictures

// In pixels a point. The text in a small picture is as sharp in print as that around it.
double PageWriter::GetOverlayResolution(const PDF::Rect& box) const {
  constexpr double print_resolution = 300 / 72.0, most_pixels = 2'000'000;
  const double resolution = m_conversion.context.m_settings.m_dpi / 72.0;
  if (!m_conversion.context.IsXpsLayout()) return resolution;
  // The resolution at which the box has two million pixels. A square of 72 points reaches the full
  // 300 dpi with 300 by 300 pixels. A page of 612 by 792 gets about 2.03 pixels a point, or 146
  // dpi, unless the setting asks for more. The box must have an area, which WriteOverlay sees to.
  const double affordable = std::sqrt(most_pixels / ((box.x2 - box.x1) * (box.y2 - box.y1)));
  return std::max(resolution, std::min(print_resolution, affordable));
}

Pictures::PageOptions PageWriter::GetPictureOptions() const {
  Pictures::PageOptions options;
  options.context = mp_optional_content;
  options.is_print_mode = m_conversion.is_print_mode;
  options.simulates_overprint = m_record.simulates_overprint;
  options.draws_annotations = m_conversion.context.m_settings.m_annotation_output == 0;
  return options;
}

// A few kilobytes can blend a page with itself thousands of times, each time with all its pixels. This is how
// many of them are affordable, which is all for most pages.
double PageWriter::GetBlendingShare(const PixelGrid& page) const {
  constexpr double most_pixels = 6e8, least_share = 1.0 / 64;
  const double page_area = (page.box.x2 - page.box.x1) * (page.box.y2 - page.box.y1);
  // Blended area in pages, times the pixels of a page. With a million pixels, 600 blendings of the
  // full page are affordable. At 1200 the share is 0.5, and it never falls below 1/64.
  const double pixels = m_record.blended_area / page_area * page.width * page.height;
  // At least one pixel, so that a page that blends nothing doesn't divide by zero, and gets a
  // share of 1.
  return Common::Clip(most_pixels / std::max(pixels, 1.0), least_share, 1);
}

// Lays a picture over the markup where it blends, or draws the whole page as one if needs_picture
// is set.
void PageWriter::WriteOverlay(ElementSink& elements) {
  PDF::Rect box = m_root->box;
  if (!m_record.needs_picture) {
    PDF::Rect wanted = m_record.overlay;
    // Nothing on the page asked for a picture.
    if (wanted.x1 >= wanted.x2 || wanted.y1 >= wanted.y2) return;
    if (!box.IntersectRect(wanted, m_root->box)) return;
  }
  const Pictures::PageOptions options = GetPictureOptions();
  const double resolution = GetOverlayResolution(box);
  // The smaller share wins. That of the pictures counts only for a whole page, while that of
  // blending is worked out for the full page even if the box is small, since blended_area is
  // measured against it.
  const double share = std::min(m_record.needs_picture ? m_conversion.pictures.GetAffordableShare() : 1,
                                GetBlendingShare(PixelGrid(m_root->box, resolution)));
  const PixelGrid grid(box, resolution, share);
  const Picture picture = m_record.needs_picture ? m_conversion.pictures.DrawPage(m_page, grid, options)
                                                 : m_conversion.pictures.DrawBlending(m_page, grid, options);
  if (picture.part_name.empty()) return;
  // WritePageRelationships lists the parts from this set, so a picture missing here would have no
  // relationship.
  m_record.part_names.insert(picture.part_name);
  xps::Path path;
  // Uses the box that the picture reports, which the brush is made for as well, and not the one
  // asked for.
  path.SetPathData(MakeGeometry(picture.box));
  path.SetFill(MakeBrush(picture));
  elements.Write(path, m_root);
}

}  // namespace flx::pdf2xps
