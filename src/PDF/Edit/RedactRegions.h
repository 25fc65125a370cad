#pragma once
#include <span>
#include <vector>

#include "PDF/Base/Rect.h"

namespace flx::PDF {

enum class Coverage { kept, partial, removed };

// The regions of one page. All rectangles and boxes are normalised.
class RedactRegions {
public:
  RedactRegions(std::vector<Rect> positives, std::vector<Rect> negatives);

  bool HasNegatives() const { return !m_negatives.empty(); }
  // A box that isn't finite counts as removed.
  Coverage ClassifyRect(const Rect& box) const;
  // Whether one positive region takes enough of a glyph's box, and whether one negative region holds all of
  // it.
  bool CoversGlyph(const Rect& box) const;
  bool Spares(const Rect& box) const;
  // What is to go of the box and of a thin margin around it.
  std::vector<Rect> GetRemovedAreas(Rect box) const;

private:
  std::span<const Rect> GetPositivesNear(const Rect& box) const;

  // By their lower edges.
  std::vector<Rect> m_positives;
  double m_tallest_positive = 0;
  std::vector<Rect> m_negatives;
};

bool IsFinite(const Rect& box);

}  // namespace flx::PDF
