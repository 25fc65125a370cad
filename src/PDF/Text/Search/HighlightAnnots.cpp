/*
 * Turns the quadrilaterals of highlights into annotations on the pages, each with an appearance of
 * its own that is drawn as a filled rectangle and multiplied with the page.
 */
#include "PDF/Text/Search/HighlightAnnots.h"

#include "PDF/Annots/TextMarkup/TextMarkup.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/Write/ElementWriter.h"
#include "PDF/PDFDoc.h"

namespace flx::PDF {

void AddHighlightAnnotations(PDFDoc& doc, const Highlights& highlights) {
  const ColorPt cyan(0, 1, 1);
  std::vector<HighlightQuad> records;
  highlights.GetQuadRecords(doc, records);
  for (const HighlightQuad& record : records) {
    // The annotation is an upright box, so a slanted quad is covered by the box around it.
    const Rect rect = GetQuadBBox(record.quad);
    Annots::Highlight annot = Annots::Highlight::Create(doc.GetSDFDoc(), rect);
    annot.SetColor(cyan);
    annot.SetAppearance(CreateHighlightAppearance(doc, rect, cyan));
    // The page exists, since GetQuadRecords leaves out entries beside the document.
    doc.GetPage(record.page).AnnotPushBack(annot);
  }
}

void AddHighlightAnnotations(PDFDoc& doc, const UString& highlight_file) {
  Highlights highlights;
  highlights.Load(highlight_file);
  AddHighlightAnnotations(doc, highlights);
}

SDF::Obj* CreateHighlightAppearance(PDFDoc& doc, const Rect& rect, const ColorPt& color) {
  ElementBuilder builder;
  // Wider than the box, so that no soft edge shows inside it.
  Element* const path = builder.CreateRect(rect.x1 - 2, rect.y1, rect.x2 - rect.x1 + 4, rect.y2 - rect.y1);
  path->SetPathFill(true);
  path->SetPathStroke(false);
  GState& gs = *path->GetGState();
  gs.SetFillColorSpace(ColorSpace::CreateDeviceRGB());
  gs.SetFillColor(color);
  // Multiplying keeps dark text readable: under cyan (0, 1, 1), white turns to cyan and black
  // stays black.
  gs.SetBlendMode(GState::e_bl_multiply);

  ElementWriter writer;
  writer.Begin(doc.GetSDFDoc());
  writer.WriteElement(path);
  return Annot::AddDefaultApp(writer.End(), rect);
}

}  // namespace flx::PDF
