// The command stamp: a translucent watermark across the pages.
#include "Commands.h"
#include "PDF/Edit/Stamp/Stamper.h"
#include "PDF/Pages/PageSet.h"
#include "SDF/SDFDoc.h"

using flx::PDF::Stamper;

void Stamp(const Arguments& arguments) {
  flx::PDF::PDFDoc doc = Open(arguments.operands[0], arguments);
  flx::PDF::PageSet pages;
  for (const std::uint32_t number : ChoosePages(arguments, doc)) pages.AddPage(number);

  // The scale is relative, so the text follows the size of its page.
  Stamper stamper(Stamper::e_relative_scale, 0.8, 0.8);
  stamper.SetRotation(-45);
  stamper.SetOpacity(0.3);
  stamper.SetFontColor(flx::PDF::ColorPt(0.4, 0.4, 0.4));
  stamper.SetTextAlignment(Stamper::e_align_center);
  stamper.StampText(doc, flx::UString(arguments.operands[2], flx::UString::e_utf8), pages);
  WarnOfMissingCharacters(doc);
  // Made before the save and asked after it, when there is an output to look at.
  const ArchiveWatch archive(arguments, doc);
  // No flags: this save is neither incremental, nor does it ask to drop unused objects.
  SaveTo(arguments.operands[1], doc, 0);
  archive.Check(arguments.operands[1]);
}
