#pragma once
#include <vector>

namespace flx::PDF {
class PDFDoc;

// Erases the names of the images, forms and shadings that the resources of pages offer and no page draws, so
// that a save with SaveRemoveUnused leaves them out. Dictionaries stay whole when anything else can reach
// them: an appearance, the form's default resources, or a page that isn't selected or can't be read to its
// end.
void RemoveUnusedResources(PDFDoc& doc);
// One flag for each page, from the first. Pages beyond the list aren't selected.
void RemoveUnusedResources(PDFDoc& doc, const std::vector<bool>& selection);

}  // namespace flx::PDF
