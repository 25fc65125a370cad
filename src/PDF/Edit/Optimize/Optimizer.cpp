/*
 * Runs the optimization in stages that need this order: Begin works on the streams and the
 * catalog, ProcessPage on the pages, and images and fonts come last. Each page leaves its images
 * and unseen resources with the ContentOptimizer in Run. The last counted page triggers
 * FinishPages, which turns them into the list of images to process. Fonts wait until then too,
 * since a later page may need further glyphs. Apart from that, ProcessAnnotation works out which
 * part of an annotation shows and how it maps to the page.
 */
#include "PDF/Edit/Optimize/Optimizer.h"

#include <algorithm>
#include <string>
#include <vector>

#include "Common/Exception.h"
#include "PDF/Annots/AnnotsUtil.h"
#include "PDF/Edit/Optimize/ContentOptimizer.h"
#include "PDF/Edit/Optimize/DuplicateStreams.h"
#include "PDF/Edit/Optimize/ImageOptimizer.h"
#include "PDF/Edit/Optimize/PlainStreams.h"
#include "PDF/Edit/Optimize/StandardKeys.h"
#include "PDF/Edit/UnusedResourceRemover.h"
#include "PDF/Font/Creation/EmbeddedFontWriter.h"
#include "PDF/Font/Font.h"
#include "PDF/Font/FontImpl.h"
#include "PDF/PDFDoc.h"
#include "SDF/Indirect.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"
#include "SDF/Write/Reachability.h"

namespace flx::PDF {

using SDF::Obj;

namespace {

// The subset would be made of the glyphs of a substitute.
bool HasBrokenProgram(const Font& font) {
  // A composite font is judged by its descendant. A font that isn't embedded passes as unbroken,
  // so ProcessFonts can still embed it.
  const Font glyph_source = font.IsSimple() ? font : font.GetDescendant();
  return font.IsEmbedded() && !(glyph_source && glyph_source.GetImpl()->LoadFontFace());
}

void GenerateAppearance(Annot& annot) {
  Obj& obj = *annot.GetSDFObj();
  const SDF::SDFDoc* const doc = obj.GetDoc();
  const bool ismodified = obj.IsModified(), doc_ismodified = doc && doc->IsModified();
  // The reset at the end relies on this: in an unmodified document the annotation must be
  // unmodified as well, or an earlier change would lose its mark.
  FLX_CHECK(!doc || !ismodified || (ismodified && doc_ismodified),
            "Document is not marked modified even though some object is.");
  annot.RefreshAppearance();
  // With earlier changes in the document, the marks stay as they are.
  if (!doc || doc_ismodified) return;
  SDF::DirtCleaner cleaner;
  if (Obj* const appearances = obj.FindObj(SDF::e_AP)) appearances->Accept(cleaner);
  obj.SetModified(false);
}

}  // namespace

struct Optimizer::Run {
  PDFDoc& doc;
  optimizer::ImagePolicy image_policy;
  TextSettings text_settings;
  // Begin fills the members up to here by position, so their order has to match its braces.
  optimizer::ContentOptimizer content;
  // Counted, since a page can be listed twice.
  std::size_t pages_left = 0;
  // For each page so far, whether its resources may offer more than it draws.
  std::vector<bool> pages_to_clean = {};
  ResourceWalk appearances = {};
  // Filled after the last page.
  std::vector<optimizer::ImageUse> images = {};
  // Also the index of the next image, so it never passes the size of the list.
  std::size_t images_done = 0;
};

// Defaulted here because the unique_ptr can only delete a Run whose definition is known.
Optimizer::Optimizer() = default;
Optimizer::~Optimizer() = default;

void Optimizer::Optimize(PDFDoc& doc, const ImageSettings& color, const ImageSettings& gray,
                         const MonoImageSettings& mono, const TextSettings& text) {
  Begin(doc, color, gray, mono, text);
  for (PageIterator page = doc.GetPageIterator(), end = doc.PageEnd(); page != end; ++page)
    ProcessPage(*page, true);
  ProcessImages(mp_run->images.size());
  ProcessFonts();
}

void Optimizer::Begin(PDFDoc& doc, const ImageSettings& color, const ImageSettings& gray,
                      const MonoImageSettings& mono, const TextSettings& text) {
  mp_run.reset(new Run{doc, {color, gray, mono}, text, {m_fonts, m_rewrite_content, m_process_annotations}});
  SDF::SDFDoc& objects = doc.GetSDFDoc();
  optimizer::MergeDuplicateStreams(objects);
  if (m_rewrite_content) {
    optimizer::ReencodeStreams(objects);
    optimizer::StripUnlistedKeys(optimizer::KeyList::catalog, SDF::Require(objects.GetRoot()));
  }
  for (PageIterator page = doc.GetPageIterator(), end = doc.PageEnd(); page != end; ++page)
    ++mp_run->pages_left;
}

void Optimizer::ProcessPage(const Page& page, bool include) {
  FLX_CHECK(mp_run, "The optimizer has not begun");
  // Further calls are ignored, so FinishPages runs once. In a document without pages it doesn't
  // run at all, and the list of images stays empty.
  if (mp_run->pages_left == 0) return;
  // Pages without `include` get their entry too, so that the index stays the position of the page.
  // The answer is negated: true asks for cleaning.
  mp_run->pages_to_clean.push_back(!mp_run->content.OptimizePage(page, include));
  if (--mp_run->pages_left == 0) FinishPages();
}

void Optimizer::FinishPages() {
  Run& run = *mp_run;
  if (m_rewrite_content && std::count(run.pages_to_clean.begin(), run.pages_to_clean.end(), true) > 0)
    RemoveUnusedResources(run.doc, run.pages_to_clean);
  // Both walks have to be filled before Select, whose condition asks them about each image.
  run.content.GetUnseenResources().AddCatalog(run.doc.GetSDFDoc());
  for (PageIterator page = run.doc.GetPageIterator(), end = run.doc.PageEnd(); page != end; ++page)
    run.appearances.AddAppearances(*page->GetSDFObj());
  // An image that a page and an annotation share is left out when annotations aren't processed,
  // since the annotation would show the changed image too.
  run.images = run.content.GetImages().Select([&](const Obj& image) {
    return run.content.GetUnseenResources().Reaches(image) ||
           (!m_process_annotations && run.appearances.Reaches(image));
  });
}

bool Optimizer::ProcessNextImage() {
  FLX_CHECK(mp_run, "The optimizer has not begun");
  // With two images, the first call answers true; the second does the last image and the fonts,
  // and answers false. Before the last page the list is empty, so the answer is false and no font
  // is touched.
  if (mp_run->images_done < mp_run->images.size()) ProcessImages(1);
  if (mp_run->images_done < mp_run->images.size()) return true;
  ProcessFonts();
  return false;
}

double Optimizer::GetImageProgress() const {
  // Without images this also avoids a division by zero, and the progress stays 0 to the end.
  if (!mp_run || mp_run->images.empty()) return 0;
  return static_cast<double>(mp_run->images_done) / static_cast<double>(mp_run->images.size());
}

void Optimizer::ProcessImages(std::size_t count) {
  // The count must not exceed the images that are left, or subspan is undefined. Optimize passes
  // them all, ProcessNextImage one.
  optimizer::OptimizeImages(std::span(mp_run->images).subspan(mp_run->images_done, count),
                            mp_run->image_policy);
  mp_run->images_done += count;
}

void Optimizer::ProcessFonts() const {
  const TextSettings& settings = mp_run->text_settings;
  // Pages that weren't read may need any glyph.
  if (mp_run->pages_left > 0 || !(settings.m_subset_fonts || settings.m_embed_fonts)) return;
  int serial = 0;
  for (const auto& [obj_num, codes] : m_fonts.GetFonts()) {
    Obj& dict = *mp_run->doc.GetSDFDoc().GetObj(obj_num);
    // The kit's own fonts are cut down by the save.
    if (dict.FindObj(SDF::e_private_Subst) || mp_run->appearances.Reaches(dict) ||
        mp_run->content.GetUnseenResources().Reaches(dict))
      continue;
    const Font font(&dict);
    // Evaluated per font: an embedded one depends on m_subset_fonts, any other on m_embed_fonts.
    // The serial number only advances for fonts that are written.
    if ((font.IsEmbedded() ? settings.m_subset_fonts : settings.m_embed_fonts) && !HasBrokenProgram(font))
      Fnt::WriteEmbeddedFont(dict, codes.GetAll(), std::to_string(serial++));
  }
}

bool ProcessAnnotation(const Page& page, Annot& annot, Common::Matrix2D& matrix, Rect& visible_box) {
  const Annot::Type type = annot.GetType();
  if (annot.GetFlag(Annot::e_hidden)) return false;
  Rect rect = annot.GetRect(), on_page;
  rect.Normalize();
  // Only on_page is cut to the crop box. The placement below needs the whole rectangle, or a half
  // visible annotation would be squeezed into its visible half.
  if (!on_page.IntersectRect(rect, page.GetBox(Page::e_crop))) return false;
  if (!annot.GetAppearance()) {
    if (type == Annot::e_Popup || annot.GetFlag(Annot::e_invisible)) return false;
    GenerateAppearance(annot);
  }
  visible_box = rect;
  // Asked again, since generating may have yielded nothing.
  const Obj* const appearance = annot.GetAppearance();
  if (!appearance) return false;
  if (Obj* const box = appearance->FindObj(SDF::e_BBox)) visible_box = Rect(box);
  visible_box.Normalize();
  const std::optional<Common::Matrix2D> placement = Annots::GetAppearancePlacement(*appearance, rect);
  if (!placement) return false;
  // The right factor applies first: the appearance's own matrix, then the placement.
  matrix = *placement * ReadMatrixFromArray(appearance->FindObj(SDF::e_Matrix));
  // The visible part of the page is taken back into the appearance's space. If the matrix doubles
  // sizes, 100 points on the page are 50 there.
  return visible_box.IntersectRect(visible_box, on_page.Transform(matrix.Inverse()));
}

}  // namespace flx::PDF
