/*
 * Joins the two parts of an icon around a fill colour operator, turns the result for the page's
 * rotation, and writes it over the annotation's appearance stream or into a new one.
 */
#include "PDF/Annots/Drawing/Icons.h"

#include <string>

#include "Common/Numbers.h"
#include "Filters/Filter.h"
#include "Filters/NumberText.h"
#include "PDF/Annots/AnnotsUtil.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF::Annots {

namespace {

std::string GetFillOperator(const Annot& annot) {
  // An annotation without a colour gets a white icon.
  const ColorPt color = annot.GetColorCompNum() > 0 ? annot.GetColorAsRGB() : ColorPt(1, 1, 1);
  std::string text;
  for (int i = 0; i < 3; ++i) text += Filters::NumberToText(Common::Clip(color[i], 0, 1)) + ' ';
  return text + "rg ";
}

}  // namespace

void WriteIconAppearance(Annot& annot, const IconArt& art, Page::Rotate page_rotation) {
  // Each turn also shifts the icon back into its box: the second entry takes (0, 0) to (20, 0) and
  // (20, 0) to (20, 20).
  constexpr const char* turns[] = {"", "0 1 -1 0 20 0 cm ", " -1 0 0 -1 20 20 cm ", "0 -1 1 0 0 20 cm "};
  std::string content = art.uncolored + GetFillOperator(annot) + art.colored;
  if (page_rotation != Page::e_0) content = std::string("q ") + turns[page_rotation] + content + " Q ";
  const std::span bytes(reinterpret_cast<const std::uint8_t*>(content.data()), content.size());

  SDF::Obj* stream = annot.GetAppearance();
  if (stream && stream->IsStream()) {
    stream->SetStreamData(bytes, nullptr);
    // The turn is part of the content, so an old matrix would be applied on top of it.
    stream->Erase(SDF::e_Matrix);
  } else {
    stream = GetDocOf(annot).CreateIndirectStream(bytes);
  }
  annot.SetAppearance(Annot::AddDefaultApp(stream, Rect(0, 0, 20, 20)));
}

}  // namespace flx::PDF::Annots
