#pragma once
#include <vector>

#include "PDF/Base/Rect.h"

namespace flx::PDF {
class Page;
class RedactRegions;
class RedactTraces;

// Writes the page anew without what the regions remove, and redacts in place the forms, images, soft masks
// and pattern cells that it draws. Returns the boxes of the visible text, and of the images, that lost
// something. Catches nothing: content that can't be read can't be known to be harmless.
std::vector<Rect> RedactContent(const Page& page, const RedactRegions& regions, RedactTraces& traces);

// The same for a form that no page draws, such as the appearance of an annotation. The resources that it
// lacks are those of the page, which may be null.
void RedactForm(SDF::Obj& form, SDF::Obj* page, const RedactRegions& regions, RedactTraces& traces);

}  // namespace flx::PDF
