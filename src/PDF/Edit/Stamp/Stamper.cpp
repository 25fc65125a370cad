/*
 * Turns a text, an image or a page into one XObject in the target document and draws it on each
 * chosen page. The setters only record values; StampText, StampImage and StampPage store the
 * content and pass on to Stamp, which can therefore also repeat the last one. Stamp first lets a
 * Prepare method make the XObject and one matrix per page, then marks the XObject, and only then
 * lets Write change the pages.
 */
#include "PDF/Edit/Stamp/Stamper.h"

#include <cmath>

#include "Common/Exception.h"
#include "PDF/Annots/Annot.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/Write/ElementWriter.h"
#include "PDF/Edit/Stamp/OwnResources.h"
#include "PDF/Edit/Stamp/StampLayout.h"
#include "PDF/Edit/Stamp/StampMarks.h"
#include "PDF/Edit/Stamp/StampText.h"
#include "PDF/Import/PageImport.h"
#include "PDF/PDFDoc.h"
#include "PDF/Pages/PageSet.h"
#include "SDF/DocImpl.h"
#include "SDF/Ownership.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF {

using Common::Matrix2D;
using SDF::Obj;

namespace {

void PutBBox(Obj& xobject, const Rect& box) { xobject.PutRect(SDF::e_BBox, box.x1, box.y1, box.x2, box.y2); }

// The copy must be one of its own, also where the original is a direct object or has no document.
Obj* Import(SDF::SDFDoc& doc, Obj* obj) {
  Obj* const reference = SDF::GetReference(obj);
  return doc.AddObj(doc.ImportObj(SDF::Exists(reference) ? reference : obj, true));
}

// Throws for a page that doesn't exist.
std::vector<Page> GetPages(const PDFDoc& doc, const PageSet& set) {
  // A page that is listed twice gets one stamp: 3, 1, 3 becomes 1, 3.
  const PageSet numbers = set.GetSortedUnique();
  std::vector<Page> pages;
  for (const std::uint32_t number : numbers.GetPages()) pages.push_back(doc.GetPage(number));
  return pages;
}

// The box is in the page's own space.
void AddAnnotation(const Page& page, Obj& appearance, const Rect& box, bool is_printed) {
  // The appearance's /BBox and the annotation's rectangle are the same box, so a viewer that fits
  // one into the other neither moves nor scales the stamp.
  PutBBox(appearance, box);
  appearance.PutName(SDF::e_Subtype, SDF::e_Form);
  Annot annot = Annot::Create(*appearance.GetDoc(), Annot::e_Stamp, box);
  annot.GetSDFObj()->PutName(SDF::e_Name, "Unknown");
  annot.SetFlag(Annot::e_print, is_printed);
  annot.SetAppearance(&appearance);
  page.AnnotPushBack(annot);
}

}  // namespace

// What the Prepare methods hand to Write. The XObject belongs to the target document, `box`
// becomes its /BBox, and matrices[i] is for the i-th target page, so both vectors must keep the
// same order and length.
struct Stamper::PlacedStamp {
  Obj* xobject;
  Rect box;
  std::vector<Matrix2D> matrices;
};

Stamper::Stamper(SizeType size_type, double a, double b) : mp_scratch_doc(std::make_unique<SDF::SDFDoc>()) {
  mp_scratch_doc->GetImpl().EnableDiskCaching(false);
  SetSize(size_type, a, b);
}

// Defined here because the unique_ptr needs the complete SDFDoc to delete it.
Stamper::~Stamper() = default;

void Stamper::SetSize(SizeType size_type, double a, double b) {
  FLX_CHECK(size_type==e_absolute_size || size_type==e_relative_scale || size_type==e_font_size,
            "Not a valid SizeType");
  // The comparison also refuses NaN. The checks come before the first assignment, so a refused
  // call leaves the earlier size in force.
  if (size_type == e_font_size) FLX_CHECK(a > 0, "font size must be greater than 0");
  m_layout.size_type = size_type;
  m_layout.width = a;
  m_layout.height = b;
  m_uses_font_size = size_type == e_font_size;
}

void Stamper::SetAlignment(HorizontalAlignment horizontal_alignment, VerticalAlignment vertical_alignment) {
  FLX_CHECK(horizontal_alignment==e_horizontal_center || horizontal_alignment==e_horizontal_left || horizontal_alignment==e_horizontal_right,
            "Horizontal alignment must be e_horizontal_center, e_horizontal_left or e_horizontal_right");
  FLX_CHECK(vertical_alignment==e_vertical_center || vertical_alignment==e_vertical_bottom || vertical_alignment==e_vertical_top,
            "Vertical alignment must be e_vertical_center, e_vertical_bottom or e_vertical_top");
  m_layout.horizontal_alignment = horizontal_alignment;
  m_layout.vertical_alignment = vertical_alignment;
}

void Stamper::SetPosition(double horizontal, double vertical, bool relative) {
  m_layout.offset_x = horizontal;
  m_layout.offset_y = vertical;
  m_layout.has_relative_offsets = relative;
}

// The sign is kept: 450 becomes 90, and -450 becomes -90.
void Stamper::SetRotation(double angle) { m_layout.rotation = std::fmod(angle, 360); }

void Stamper::SetFont(const Font& font) {
  m_font = Font(Import(*mp_scratch_doc, font ? font.GetSDFObj() : nullptr));
}

void Stamper::SetTextAlignment(TextAlignment text_alignment) {
  FLX_CHECK(text_alignment >= e_align_left && text_alignment <= e_align_right, "enum value is out of range");
  m_text_alignment = text_alignment;
}

void Stamper::StampText(PDFDoc& doc, const UString& text, const PageSet& pages) {
  m_content.text = text;
  m_content.kind = StampContent::e_text;
  Stamp(doc, pages);
}

void Stamper::StampImage(PDFDoc& doc, const Image& image, const PageSet& pages) {
  // Checked before m_content changes, so that after a refused call Stamp still repeats the earlier
  // content.
  FLX_CHECK(!m_uses_font_size, "Font sizes cannot be applied to image stamps");
  m_content.image = Image(Import(*mp_scratch_doc, image.GetSDFObj()));
  m_content.kind = StampContent::e_image;
  Stamp(doc, pages);
}

void Stamper::StampPage(PDFDoc& doc, const Page& page, const PageSet& pages) {
  FLX_CHECK(!m_uses_font_size, "Font sizes cannot be applied to PDF::Page stamps");
  // Unlike the image, the page isn't imported into the scratch document. PreparePage brings it
  // into the target at each stamping.
  m_content.page = page;
  m_content.kind = StampContent::e_page;
  Stamp(doc, pages);
}

void Stamper::Stamp(PDFDoc& doc, const PageSet& pages) {
  if (m_content.kind == StampContent::e_not_set)
    FLX_CHECK(false, "Stamper::Stamp() bug: content type was not set.");
  const std::vector<Page> targets = GetPages(doc, pages);
  // Leaves before anything is added to the document, so an empty set has no effect.
  if (targets.empty()) return;
  // Preparing may add objects to the document but doesn't touch the target pages, so a failure in
  // it leaves none of them half stamped.
  const PlacedStamp stamp = m_content.kind == StampContent::e_image  ? PrepareImage(doc, targets)
                            : m_content.kind == StampContent::e_text ? PrepareText(doc, targets)
                                                                     : PreparePage(doc, targets);
  stamper::AddWatermarkOptionalContent(doc, *stamp.xobject, m_show_on_screen, m_show_on_print);
  // The form from StampText::CreateForm has no /BBox until here.
  PutBBox(*stamp.xobject, stamp.box);
  stamper::MarkXObject(*stamp.xobject);
  Write(stamp, targets);
}

Stamper::PlacedStamp Stamper::PrepareImage(PDFDoc& doc, const std::vector<Page>& pages) const {
  const double width = m_content.image.GetImageWidth(), height = m_content.image.GetImageHeight();
  PlacedStamp stamp{nullptr, Rect(0, 0, width, height), {}};
  for (const Page& page : pages) {
    // An image fills the unit square, so it is first stretched to its size in pixels: for 200 by
    // 100 the corner (1, 1) goes to (200, 100). PlaceRectangle's matrix then takes that rectangle
    // to the page.
    stamp.matrices.push_back(stamper::PlaceRectangle(m_layout, page, width, height) *
                             Matrix2D(width, 0, 0, height, 0, 0));
  }
  // Imported only once all places are known, so that a failure above leaves no unused image in the
  // document.
  stamp.xobject = Import(doc.GetSDFDoc(), m_content.image.GetSDFObj());
  return stamp;
}

Stamper::PlacedStamp Stamper::PrepareText(PDFDoc& doc, const std::vector<Page>& pages) const {
  SDF::SDFDoc& objects = doc.GetSDFDoc();
  const Font font = m_font ? Font::CreateFromFont(objects, m_font, &m_content.text)
                           : Font::CreateFromName(objects, "Arial Unicode MS", &m_content.text);
  // The rotation goes into the layout itself, so the boxes below already enclose the turned text.
  const stamper::StampText text(m_content.text, font, m_text_alignment, stamper::GetRotation(m_layout));
  // The form is written once, at this size, and shared by all pages, so what differs from page to
  // page has to be in the matrices. A layout 8 wide at size 1 is 96 wide in a form of size 12.
  const double form_size = stamper::GetInitialFontSize(m_layout, doc, text.GetBox(1));
  PlacedStamp stamp{nullptr, text.GetBox(form_size), {}};
  for (const Page& page : pages)
    stamp.matrices.push_back(stamper::PlaceText(m_layout, page, text.GetBox(1), form_size));
  stamp.xobject = &text.CreateForm(objects, form_size, m_font_color);
  return stamp;
}

Stamper::PlacedStamp Stamper::PreparePage(PDFDoc& doc, const std::vector<Page>& pages) const {
  Page source = m_content.page;
  FLX_CHECK(source.IsValid(), "The page is not valid");
  PlacedStamp stamp{nullptr, source.GetBox(Page::e_crop), {}};
  // The form shows the page upright, from the origin on.
  const stamper::Size size = stamper::GetVisibleSize(source);
  for (const Page& page : pages)
    stamp.matrices.push_back(stamper::PlaceRectangle(m_layout, page, size.width, size.height));
  // Objects can't refer to those of another document, so a foreign page is imported first. One
  // from the target document is used as it is.
  if (source.GetSDFObj()->GetDoc() != &doc.GetSDFDoc())
    source = IMPL_FLX_PDFDocImportPages(doc.GetSDFDoc(), {source}, false, true).front();
  // The group set below matters for content with opacities of its own. Where the page sets 0.5 and
  // the stamp 0.3, the group gives 0.5 * 0.3 = 0.15; without it the 0.5 would simply replace the
  // 0.3.
  stamp.xobject = ElementBuilder().CreateForm(source)->GetXObject();
  // Otherwise the page's own opacities would take the place of the stamp's.
  if (m_opacity < 1) stamp.xobject->PutDict(SDF::e_Group)->PutName(SDF::e_S, "Transparency");
  return stamp;
}

void Stamper::Write(const PlacedStamp& stamp, const std::vector<Page>& pages) const {
  ElementBuilder builder;
  ElementWriter writer;
  for (std::size_t i = 0; i < pages.size(); ++i) {
    const Page& page = pages[i];
    if (m_as_annotation) {
      writer.Begin(*stamp.xobject->GetDoc());
    } else {
      // Has to precede Begin: the writer adds the stamp to the page's resources, which other pages
      // may share or inherit.
      stamper::MakeResourcesOwn(*page.GetSDFObj());
      writer.Begin(page, m_as_background ? ElementWriter::e_behind : ElementWriter::e_over, false);
    }
    // The stamp's matrix leads to the page as it is shown, while content is written in the page's
    // own space, hence the inverse below. For an unrotated page whose crop box starts at (10, 20),
    // a stamp shown at (0, 0) is written at (10, 20).
    const Matrix2D to_visible =
        IMPL_FLX_PageGetDefaultMatrixForBox(page.GetSDFObj(), false, Page::e_crop, Page::e_0);
    // Without this the matrix and opacity of the page before could carry over.
    builder.Reset();
    Element* const element = builder.CreateForm(stamp.xobject);
    GState& state = *element->GetGState();
    state.Concat(to_visible.Inverse() * stamp.matrices[i]);
    state.SetFillOpacity(m_opacity);
    state.SetStrokeOpacity(m_opacity);
    Rect box;
    // Taken after Concat, so the box is in the page's own space, as AddAnnotation needs it.
    element->GetBBox(box);
    writer.WritePlacedElement(element);
    Obj& content = *writer.End();
    stamper::MarkAsStamp(content);
    if (m_as_annotation) AddAnnotation(page, content, box, m_show_on_print);
  }
}

bool Stamper::HasStamps(PDFDoc& doc, const PageSet& pages) { return stamper::HasStamps(doc, pages); }
void Stamper::DeleteStamps(PDFDoc& doc, const PageSet& pages) { stamper::DeleteStamps(doc, pages); }

}  // namespace flx::PDF
