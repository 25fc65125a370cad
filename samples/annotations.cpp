// The command that lists comments, links and form fields: annotations.
#include <cstdio>

#include "Commands.h"
#include "PDF/Annots/Markup.h"

using flx::UString;
using flx::PDF::Annot;
using flx::PDF::Annots::Markup;

// Walks the pages in order and their valid annotations by index, and prints a line for each: page
// number, type, author and contents, with tabs between. Only markup has an author. ToLine turns
// tabs and line breaks into spaces, so that a text can't shift the columns.
void ShowAnnotations(const Arguments& arguments) {
  const flx::PDF::PDFDoc doc = Open(arguments.operands[0], arguments);
  int page_number = 1;
  for (auto page = doc.GetPageIterator(); page != doc.PageEnd(); ++page, ++page_number) {
    for (std::size_t i = 0; i < page->GetNumAnnots(); ++i) {
      const Annot annot(page->GetAnnot(i));
      if (!annot.IsValid()) continue;
      const UString author = annot.IsMarkup() ? Markup(annot.GetSDFObj()).GetTitle() : UString();
      std::printf("%d\t%s\t%s\t%s\n", page_number,
                  flx::SimpleEnumMapper<Annot::Type>::GetName(annot.GetType()), ToLine(author).c_str(),
                  ToLine(annot.GetContents()).c_str());
    }
  }
}
