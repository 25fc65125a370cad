#pragma once
#include <vector>

#include "PDF/Base/QuadPoint.h"
#include "PDF/Edit/Redact/Redactor.h"

namespace flx::PDF {
class Page;

// The regions of one page in the caller's order, normalised and in the page's own space.
struct PageRedactions {
  std::vector<Redactor::Redaction> m_positives, m_negatives;
  // They go without a mark.
  std::vector<QuadPoint> m_letters;
  // The boxes of content that was removed.
  std::vector<Rect> m_removed;
};

std::vector<Rect> GetRects(std::span<const Redactor::Redaction> redactions);

// Draws boxes, borders, texts and marks over a page that has been redacted.
void DrawOverlay(const Page& page, const PageRedactions& redactions, const Redactor::Appearance& appearance);
// Draws plain boxes over a form. The regions are in the space of its content.
void DrawBoxes(SDF::Obj& form, std::span<const Rect> regions, const ColorPt& color);
// Puts one colour, and the marks, in the place of all content.
void DrawRemovedPage(const Page& page, const Redactor::Appearance& appearance);

}  // namespace flx::PDF
