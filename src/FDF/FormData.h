#pragma once
#include <cstdint>
#include <vector>

#include "FDF/FDFDoc.h"

// Values and annotations on their way between a PDF and an FDF document.
namespace flx::PDF {

// What is extracted. All but the first also say how each page maps to pixels at 96 an inch.
enum ExtractMode : std::uint32_t {
  e_forms_only,
  e_annots_only,
  e_both,
  e_links_only,
  e_page_matrices_only,
  e_annots_but_links
};

// The copies of annotations have the index of their page as /Page, counted from 0, while their destinations
// count from 1. Widgets say what their fields are, and signatures have no value. The document is only read.
FDF::FDFDoc IMPL_FLX_PDFDocFDFExtract(const SDF::SDFDoc& doc, ExtractMode mode);

// What a document has no place for, and what it has lost.
struct UnmergedData {
  struct Choice {
    UString field, choice;
  };
  // Those without a page.
  std::vector<SDF::Obj*> annots;
  // Those that their fields don't have.
  std::vector<Choice> choices;
  // Answers that the document had until now, and the data leave empty.
  std::vector<Choice> lost_answers;
};

// Gives each field the value of the FDF field of its name, or none if that has none, and draws what changed.
// Signatures stay. Annotations but widgets are added to their pages, or update those that are there already
// and have no later date. Data that can't be read throw before anything changes.
UnmergedData IMPL_FLX_PDFDocFDFMerge(SDF::SDFDoc& doc, const FDF::FDFDoc& data);

}  // namespace flx::PDF
